#include "llm_run/passes.h"

#include <algorithm>
#include <numeric>

#include "base/log.h"
#include "base/text.h"
#include "llm_run/transcript.h"
#include "ollama/ollama.h"

namespace llm_run {

using llm::ChatReply;
using llm::LlmError;
using llm::LlmErrorKind;
using llm::LlmResult;

namespace {

constexpr size_t kShortestChunk = 400;
constexpr size_t kGroup = 3;  // retellings brought together at once
constexpr int kReduceCycles = 6;
constexpr int kHalvings = 3;          // of a part whose retelling was cut off
constexpr int kRateLimits = 20;       // in a row, before the quota counts as used up
constexpr size_t kBytesPerToken = 8;  // more than any text has: fewer tokens mean that the server cut it

struct Limits {
    size_t pass;   // bytes that one request may carry
    int restarts;  // with parts half as long
};

Limits limits_of(const llm::AiEndpoint& endpoint) {
    if (endpoint.local_server) return {12'288, 2};
    if (!llm::provider(endpoint.provider).fixed_base.empty()) return {360'000, 5};
    return {24'000, 2};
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

// Where the second half of the lines starts; 0 when there is only one.
size_t middle_line(std::string_view text) {
    const auto lines = base::split_lines(text);
    return lines.empty() ? 0 : static_cast<size_t>(lines[lines.size() / 2].data() - text.data());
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

std::vector<std::string_view> pieces_of(std::string_view line, size_t limit) {
    std::vector<std::string_view> pieces;
    while (line.size() > limit) {
        const size_t cut = cut_position(line, limit);
        pieces.push_back(base::trim(line.substr(0, cut)));
        line = base::trim(line.substr(cut));
    }
    if (!line.empty()) pieces.push_back(line);
    return pieces;
}

class Passes {
public:
    Passes(const Run& run, const std::vector<std::string>& lines, std::string_view prompt,
           const SummaryOpts& options)
        : run_(run),
          local_(run.endpoint.local_server),
          limits_(limits_of(run.endpoint)),
          lines_(lines),
          text_(base::join(lines, "\n")),
          final_order_(fmt::format("{}\n\n{}", prompt, option_orders(options))),
          keep_order_(keep_order(options)),
          language_(language_order(options)) {}

    LlmResult<std::string> summary() {
        if (auto awake = wake_server(run_); !awake) return std::unexpected(awake.error());
        if (local_) check_window();
        const bool at_once = text_.size() <= limits_.pass;
        base::log_info("конспект: {} КБ текста, {} {}, {}", text_.size() / 1024,
                       llm::url_host(run_.endpoint.base_url), run_.model,
                       at_once ? "одним заходом" : fmt::format("по частям до {} КБ", limits_.pass / 1024));
        report(run_, {.phase = "plan", .detail = plan()});
        if (at_once) {
            report(run_, {.phase = "final", .pct = 0.1, .step = "Модель читает расшифровку"});
            auto reply = write(text_);
            const bool cut = reply && was_cut(*reply, text_.size());
            if (reply && !cut) return std::move(reply->text);
            if (!reply && reply.error().kind != LlmErrorKind::too_long) return std::unexpected(reply.error());
            limits_.pass /= 2;
            report(run_, {.phase = "map",
                          .note = cut ? "текст не влез целиком — дроблю на части"
                                      : "текст не влез — дроблю на части",
                          .step = "Целиком не влезло — делю на части",
                          .detail = plan()});
        }
        auto retellings = retell_parts();
        if (retellings) retellings = bring_together(std::move(*retellings));
        if (!retellings) return std::unexpected(retellings.error());
        report(
            run_,
            {.phase = "final", .note = "собираю итог", .pct = 0.9, .step = "Модель читает пересказы частей"});
        auto reply = write(base::join(*retellings, "\n\n"));
        if (!reply) return std::unexpected(reply.error());
        return std::move(reply->text);
    }

private:
    using Texts = std::vector<std::string>;

    std::string plan() const {
        const size_t size = std::max<size_t>((text_.size() + 1023) / 1024, 1);
        const size_t parts = split_into_chunks(lines_, limits_.pass).size();
        if (parts <= 1)
            return fmt::format(
                "Расшифровка — {} КБ текста. {} прочитает её целиком за один заход и сразу напишет конспект.",
                size, run_.model);
        return fmt::format(
            "Расшифровка длинная — {} КБ текста, а {} за один заход берёт до {} КБ. Поэтому читаю по частям: "
            "перескажу каждую из {}, потом сведу пересказы в один конспект.{}",
            size, run_.model, limits_.pass / 1024, parts,
            local_ ? " Модель считает на этом компьютере: первая часть идёт дольше остальных — модель "
                     "загружается в память."
                   : "");
    }

    // Only the window that we ask for lets us notice a text that the server cut.
    void check_window() const {
        const Json model =
            ollama::loaded_model(run_.endpoint.base_url, run_.model, std::chrono::seconds(3), run_.cancel);
        const Json& window = base::json_member(model, "context_length");
        if (window.is_number_unsigned() && window != llm::kWindow)
            base::log_warn("нейронка: окно Ollama {}, а просили {} — детектор обрезки слеп",
                           window.get<uint64_t>(), llm::kWindow);
    }
    bool was_cut(const ChatReply& reply, size_t bytes) const {
        const uint64_t tokens = reply.prompt_tokens.value_or(0);
        return local_ && tokens > 0 && tokens < bytes / kBytesPerToken;
    }

    LlmResult<ChatReply> write(const std::string& text) const {
        return stream_chat(
            run_, {{"system", final_order_}, {"user", fmt::format("{}\n\n{}", text, language_)}}, false);
    }

    llm::ChatRequest shortening(std::string_view order, const std::string& text) const {
        return {.endpoint = run_.endpoint,
                .model = run_.model,
                .messages = {{"system", std::string(order) + keep_order_},
                             {"user", fmt::format("{}\n\n{}", text, language_)}},
                .answer_limit = static_cast<uint32_t>(std::clamp<size_t>(text.size() / 12, 500, 3000)),
                .keep_loaded = true,
                .cancel = run_.cancel};
    }

    // Retells every part; parts that turn out too long are made smaller, and all begins anew.
    LlmResult<Texts> retell_parts() {
        for (int restart = 0;; ++restart) {
            may_restart_ = restart < limits_.restarts;
            Texts retellings;
            auto told = retell_all(retellings);
            if (told) return retellings;
            if (told.error().kind != LlmErrorKind::too_long) return std::unexpected(told.error());
            if (!may_restart_)
                return std::unexpected(
                    LlmError{.text = "Текст не помещается даже мелкими кусками — у модели слишком маленький "
                                     "контекст. Возьмите модель побольше или конспект по части записи"});
            report(run_, {.phase = "map", .note = told.error().text});
            limits_.pass /= 2;
        }
    }

    LlmResult<void> retell_all(Texts& out) {
        const Texts parts = split_into_chunks(lines_, limits_.pass);
        for (size_t i = 0; i < parts.size(); ++i) {
            place_ = fmt::format("{} из {}", i + 1, parts.size());
            report(run_, {.phase = "map",
                          .note = fmt::format("Длинная запись, читаю по частям: {}", place_),
                          .pct = static_cast<double>(i) / static_cast<double>(parts.size() + 1),
                          .step = fmt::format("Часть {}", place_)});
            if (auto told = retell(parts[i], 0, out); !told) return told;
        }
        return {};
    }

    LlmResult<void> retell(const std::string& part, int depth, Texts& out) const {
        const llm::ChatRequest request = shortening(kRetell, part);
        auto reply = ask_patiently(request);
        if (!reply && reply.error().kind == LlmErrorKind::too_long)
            reply.error().text = "текст не влез — дроблю мельче";
        if (!reply) return std::unexpected(reply.error());
        if (may_restart_ &&
            was_cut(*reply, request.messages[0].content.size() + request.messages[1].content.size()))
            return std::unexpected(
                LlmError{LlmErrorKind::too_long, "модель обрезала текст — уменьшаю куски"});

        const size_t middle = reply->cut_off && !local_ && depth < kHalvings ? middle_line(part) : 0;
        if (middle > 0) {
            base::log_info("конспект: кусок {} не уложился в ответ — делю пополам", place_);
            auto first = retell(part.substr(0, middle - 1), depth + 1, out);
            return first ? retell(part.substr(middle), depth + 1, out) : first;
        }
        if (reply->cut_off)
            base::log_warn("конспект: кусок {} оборван{} — итог будет неполным", place_,
                           local_ ? " по длине ответа" : " даже после дробления");
        out.push_back(std::move(reply->text));
        return {};
    }

    LlmResult<ChatReply> ask_patiently(const llm::ChatRequest& request) const {
        for (int refusals = 0;; ++refusals) {
            auto reply = llm::chat_request(request);
            if (reply || reply.error().kind != LlmErrorKind::rate_limit || refusals == kRateLimits)
                return reply;
            llm::wait(std::chrono::seconds(reply.error().wait_seconds), &run_.cancel);
        }
    }

    LlmResult<Texts> bring_together(Texts parts) const {
        auto bytes = [&] {
            return std::accumulate(parts.begin(), parts.end(), size_t{0},
                                   [](size_t sum, const std::string& part) { return sum + part.size() + 2; });
        };
        for (int cycle = 0; cycle < kReduceCycles && parts.size() > 1 && bytes() > limits_.pass; ++cycle) {
            report(run_,
                   {.phase = "reduce", .note = "свожу части", .pct = 0.8, .step = "Свожу пересказы частей"});
            Texts merged;
            for (auto group = parts.begin(); group != parts.end();) {
                auto end = group + std::min<ptrdiff_t>(kGroup, parts.end() - group);
                auto reply = llm::chat_request(shortening(kBringTogether, base::join({group, end}, "\n\n")));
                if (!reply) return std::unexpected(reply.error());
                merged.push_back(std::move(reply->text));
                group = end;
            }
            parts = std::move(merged);
        }
        return parts;
    }

    const Run& run_;
    const bool local_;
    Limits limits_;
    const Texts& lines_;
    const std::string text_;
    const std::string final_order_, keep_order_;
    const std::string_view language_;
    bool may_restart_ = false;
    std::string place_;  // of the part that is read now
};

}  // namespace

std::vector<std::string> split_into_chunks(const std::vector<std::string>& lines, size_t budget) {
    const size_t limit = std::max(budget, kShortestChunk);
    std::vector<std::string> chunks;
    for (const std::string& line : lines) {
        for (std::string_view piece : pieces_of(line, limit)) {
            if (chunks.empty() || chunks.back().size() + 1 + piece.size() > limit)
                chunks.emplace_back(piece);
            else
                chunks.back().append("\n").append(piece);
        }
    }
    return chunks;
}

LlmResult<std::string> summary_passes(const Run& run, const std::vector<std::string>& lines,
                                      std::string_view prompt, const SummaryOpts& options) {
    return Passes(run, lines, prompt, options).summary();
}

}  // namespace llm_run
