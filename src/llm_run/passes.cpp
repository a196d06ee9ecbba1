#include "llm_run/passes.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "llm_run/answers.h"
#include "llm_run/server.h"
#include "llm_run/transcript.h"
#include "ollama/ollama.h"

namespace llm_run {

using llm::LlmError;
using llm::LlmErrorKind;
using llm::LlmResult;

namespace {

constexpr size_t kShortestChunk = 400;

// Bytes that one request usually may carry.
size_t usual_pass(const llm::AiEndpoint& endpoint) {
    if (endpoint.local_server) return 12'288;
    return llm::is_gateway(endpoint) ? 360'000 : 24'000;
}

std::string option_orders(const SummaryOpts& options) {
    const std::pair<bool, const char*> orders[] = {
        {options.sections, "Раздели ответ на смысловые разделы с заголовками."},
        {options.bullets, "Пиши списком, а не сплошным текстом."},
        {options.actions, "В конце добавь раздел «Что делать дальше» со списком задач."},
        {options.key_only, "Только самое важное. Подробности и детали опусти."},
        {options.timestamps,
         "Ставь таймкод из текста в квадратных скобках там, где начинается то, о чём пишешь: в списке — в "
         "начале пункта, в связном тексте — в начале абзаца или предложения. Если таймкода для этого места в "
         "тексте нет — просто не ставь его и ни словом не упоминай, что таймкодов нет."}};
    std::vector<std::string> wanted;
    for (const auto& [on, order] : orders)
        if (on) wanted.emplace_back(order);
    return base::join(wanted, " ");
}

std::string keep_order(const SummaryOpts& options) {
    if (!options.timestamps && !options.speakers) return "";
    const char* what = !options.speakers     ? "Таймкоды в квадратных скобках"
                       : !options.timestamps ? "Имена говорящих"
                                             : "Таймкоды в квадратных скобках и имена говорящих";
    return fmt::format(" {} переноси в пересказ дословно, как они стоят в тексте.", what);
}

constexpr std::string_view kRetell =
    "Сожми фрагмент длинного разговора примерно в пять раз. Оставь только факты, решения, договорённости, "
    "имена и числа; воду, повторы и вежливые обороты выброси. Не пересказывай реплику за репликой и не "
    "переписывай текст целиком — это сжатие, а не расшифровка. Выводов о разговоре целиком не делай: это "
    "только часть.";
constexpr std::string_view kBringTogether =
    "Объедини пересказы соседних кусков разговора в один, без повторов. Ничего не теряй.";

std::string reading_order(bool is_talk, const SummaryOpts& options) {
    return std::string(is_talk ? kRetell : kBringTogether) + keep_order(options);
}

// Where a line that is too long ends best: after a sentence, else after a word.
size_t cut_position(std::string_view line, size_t limit) {
    const std::string_view head = base::first_bytes(line, limit);
    size_t cut = 0;
    for (std::string_view end : {". ", "! ", "? ", "; "})
        if (size_t found = head.rfind(end); found != std::string_view::npos)
            cut = std::max(cut, found + end.size());
    if (cut == 0) cut = head.rfind(' ') + 1;
    return cut == 0 ? head.size() : cut;
}

// The text's beginning that one request may carry, without white space at its end.
std::string_view first_chunk(std::string_view text, size_t budget) {
    const size_t limit = std::max(budget, kShortestChunk);
    if (text.size() <= limit) return text;
    size_t end = text.substr(0, limit + 1).rfind('\n');
    if (end == std::string_view::npos || end == 0) end = cut_position(text, limit);
    return base::trim(text.substr(0, end));
}

// When even little pieces are too long.
LlmError too_small_model() {
    return {.text =
                "Текст не помещается даже мелкими кусками — у модели слишком маленький контекст. Возьмите "
                "модель побольше или конспект по части записи"};
}

class Reader {
public:
    // plan tells the user how the talk is read: anew when the parts have to be smaller.
    Reader(const Run& run, const SummaryOpts& options, std::function<std::string()> plan = {})
        : run_(run),
          answers_(run),
          options_(options),
          language_(language_order(options)),
          plan_(std::move(plan)) {}

    bool has_left_out() const { return left_out_; }  // a part of which the model told nothing

    size_t pass() const { return std::min(most_, text_limit(run_, usual_pass(run_.endpoint))); }

    // So much was too long: less from now on, unless that is too little to be of any use.
    LlmResult<void> give_way(size_t bytes) {
        if (bytes / 2 < kSmallestPass) return std::unexpected(too_small_model());
        most_ = std::min(pass(), bytes) / 2;
        lower_text_limit(run_, most_);
        return {};
    }

    // Each part, of at most so many bytes, shortened to about a fifth. is_talk: what was said itself, not
    // what was made of it.
    LlmResult<std::string> round(std::string_view text, bool is_talk, size_t most = SIZE_MAX) {
        const std::string order = reading_order(is_talk, options_);
        std::vector<std::string> told;
        size_t done = 0;
        for (std::string_view rest = base::trim(text); !rest.empty();) {
            if (auto known = answers_.find_start(order, rest)) {
                told.push_back(std::move(known->answer));
                rest = base::trim(rest.substr(known->part.size()));
                ++done;
                continue;
            }
            const std::string_view part = first_chunk(rest, std::min(pass(), most));
            tell_place(is_talk, done, done + split_into_chunks(rest, std::min(pass(), most)).size());
            auto reply = shorten(order, part);
            if (!reply && reply.error().kind == LlmErrorKind::too_long) {
                if (auto smaller = give_way(part.size()); !smaller) return std::unexpected(smaller.error());
                report(
                    run_,
                    {.phase = "map", .note = reply.error().text, .detail = is_talk && plan_ ? plan_() : ""});
                continue;
            }
            if (!reply) return std::unexpected(done > 0 ? with_rest_kept(reply.error()) : reply.error());
            left_out_ |= reply->empty();
            if (!reply->empty()) {
                answers_.keep(order, rest, part.size(), *reply);
                told.push_back(std::move(*reply));
            }
            rest = base::trim(rest.substr(part.size()));
            ++done;
        }
        if (told.empty()) return std::unexpected(llm::empty_answer());
        return base::join(told, "\n\n");
    }

private:
    void tell_place(bool is_talk, size_t done, size_t all) const {
        const std::string place = fmt::format("{} из {}", done + 1, all);
        if (!is_talk)
            return report(run_, {.phase = "reduce",
                                 .note = "свожу части: " + place,
                                 .pct = 0.8,
                                 .step = "Свожу пересказы частей"});
        report(run_, {.phase = "map",
                      .note = fmt::format("Длинная запись, читаю по частям: {}", place),
                      .pct = static_cast<double>(done) / static_cast<double>(all + 1),
                      .step = fmt::format("Часть {}", place)});
    }

    LlmResult<std::string> shorten(const std::string& order, std::string_view part) const {
        // Retellings have to become shorter, also where a model reads little at once.
        const size_t least = std::min<size_t>(500, pass() / 12);
        auto reply =
            ask_about(run_, part,
                      run_.request({{"system", order}, {"user", fmt::format("{}\n\n{}", part, language_)}},
                                   std::clamp<size_t>(part.size() / 12, least, 3000)));
        if (!reply && reply.error().kind == LlmErrorKind::no_answer) {
            base::log_warn("конспект: о части текста модель ничего не сказала");
            return "";
        }
        if (!reply && reply.error().kind == LlmErrorKind::too_long)
            reply.error().text = "текст не влез — дроблю мельче";
        if (!reply) return std::unexpected(reply.error());
        if (!reply->broken.empty()) base::log_info("конспект: пересказ части оборван");
        // Whatever a server makes of the answer's limit, every round has to end with less text.
        const std::string_view whole = reply->text;
        return std::string(base::first_bytes(whole, std::max(part.size() / 4 * 3, kShortestChunk)));
    }

    const Run& run_;
    Answers answers_;
    const SummaryOpts options_;
    const std::string_view language_;
    const std::function<std::string()> plan_;
    bool left_out_ = false;
    size_t most_ = SIZE_MAX;  // bytes of a part; each try with more may cost a slow computer ten minutes
};

class Summary {
public:
    Summary(const Run& run, std::string talk, std::string order, const SummaryOpts& options)
        : run_(run),
          reader_(run, options, [this] { return plan(); }),
          text_(std::move(talk)),
          order_(std::move(order)),
          language_(language_order(options, order_)) {}

    LlmResult<std::string> write() {
        if (auto awake = wake_server(run_); !awake) return std::unexpected(awake.error());
        if (run_.endpoint.local_server) check_window();
        base::log_info("конспект: {} КБ текста, {} {}, {}", text_.size() / 1024,
                       llm::url_host(run_.endpoint.base_url), run_.model,
                       text_.size() <= reader_.pass()
                           ? "одним заходом"
                           : fmt::format("по частям до {} КБ", reader_.pass() / 1024));
        report(run_, {.phase = "plan", .detail = plan()});
        for (;;) {
            if (text_.size() <= reader_.pass()) {
                auto reply = write_at_once();
                if (reply) return reply;
                if (reply.error().kind != LlmErrorKind::too_long)
                    return std::unexpected(is_talk_ ? reply.error() : with_rest_kept(reply.error()));
                if (auto smaller = reader_.give_way(text_.size()); !smaller)
                    return std::unexpected(smaller.error());
                report(run_, {.phase = "map",
                              .note = reply.error().text,
                              .step = "Целиком не влезло — делю на части",
                              .detail = is_talk_ ? plan() : ""});
            }
            auto shorter = reader_.round(text_, is_talk_);
            if (!shorter) return shorter;
            text_ = std::move(*shorter);
            is_talk_ = false;
        }
    }

    bool read_in_parts() const { return !is_talk_; }
    bool lacks_part() const { return reader_.has_left_out(); }

private:
    std::string plan() const {
        const size_t size = std::max<size_t>((text_.size() + 1023) / 1024, 1);
        const size_t parts = split_into_chunks(text_, reader_.pass()).size();
        if (parts <= 1)
            return fmt::format(
                "Расшифровка — {} КБ текста. {} прочитает её целиком за один заход и сразу напишет конспект.",
                size, run_.model);
        return fmt::format(
            "Расшифровка длинная — {} КБ текста, а {} за один заход берёт до {} КБ. Поэтому читаю по частям: "
            "перескажу каждую из {}, потом сведу пересказы в один конспект.{}",
            size, run_.model, std::max<size_t>(reader_.pass() / 1024, 1), parts,
            run_.endpoint.local_server
                ? " Модель считает на этом компьютере: первая часть идёт дольше остальных — модель "
                  "загружается в память."
                : "");
    }

    // Only the window that we ask for lets us notice a text that the server cut.
    void check_window() const {
        const Json model =
            ollama::loaded_model(run_.endpoint.base_url, run_.model, std::chrono::seconds(3), run_.cancel());
        const Json& window = base::json_member(model, "context_length");
        if (window.is_number_unsigned() && window != llm::kWindow)
            base::log_warn("нейронка: окно Ollama {}, а просили {} — детектор обрезки слеп",
                           window.get<uint64_t>(), llm::kWindow);
    }

    LlmResult<std::string> write_at_once() const {
        if (is_talk_)
            report(run_, {.phase = "final", .pct = 0.1, .step = "Модель читает расшифровку"});
        else
            report(run_, {.phase = "final",
                          .note = "собираю итог",
                          .pct = 0.9,
                          .step = "Модель читает пересказы частей"});
        auto reply = stream_about(
            run_, text_, {{"system", order_}, {"user", fmt::format("{}\n\n{}", text_, language_)}}, false);
        if (!reply) {
            if (reply.error().kind == LlmErrorKind::too_long)
                reply.error().text = "текст не влез целиком — дроблю на части";
            return std::unexpected(reply.error());
        }
        if (!reply->broken.empty())
            return std::unexpected(LlmError{
                .text = "Конспект не дописан:", .piece = text_to_keep(*reply), .words = reply->broken});
        return std::move(reply->text);
    }

    const Run& run_;
    Reader reader_;
    std::string text_;
    bool is_talk_ = true;
    const std::string order_;
    const std::string_view language_;
};

}  // namespace

std::vector<std::string> split_into_chunks(std::string_view text, size_t budget) {
    std::vector<std::string> chunks;
    for (std::string_view rest = base::trim(text); !rest.empty();) {
        const std::string_view chunk = first_chunk(rest, budget);
        chunks.emplace_back(chunk);
        rest = base::trim(rest.substr(chunk.size()));
    }
    return chunks;
}

LlmResult<std::string> retell(const Run& run, std::string text, const SummaryOpts& options, size_t limit) {
    Reader reader(run, options);
    for (bool is_talk = true; text.size() > limit; is_talk = false) {
        // One answer about a very long part would leave out too much.
        auto shorter = reader.round(text, is_talk, limit);
        if (!shorter) return shorter;
        text = std::move(*shorter);
    }
    return text;
}

LlmResult<std::string> summary_passes(const Run& run, const std::vector<std::string>& lines,
                                      std::string_view prompt, const SummaryOpts& options) {
    const std::string talk = base::join(lines, "\n"),
                      order = fmt::format("{}\n\n{}", prompt, option_orders(options));
    begin_question(run, order, talk, options);
    Summary summary(run, talk, order, options);
    auto written = summary.write();
    if (written && summary.read_in_parts()) end_question(run, order, talk);
    if (written && summary.lacks_part())
        written->append("\n\n— часть записи сюда не вошла: модель ничего о ней не ответила —");
    return written;
}

void begin_question(const Run& run, std::string_view question, std::string_view talk,
                    const SummaryOpts& options) {
    Answers answers(run);
    if (!answers.find_start(question, talk)) return;
    answers.forget(question);
    for (const bool is_talk : {true, false}) answers.forget(reading_order(is_talk, options));
}

void end_question(const Run& run, std::string_view question, std::string_view talk) {
    Answers(run).keep(question, talk, talk.size(), "");
}

}  // namespace llm_run
