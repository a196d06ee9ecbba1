#include "llm_run/edit.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
#include "llm_run/answers.h"
#include "llm_run/excerpts.h"
#include "llm_run/server.h"
#include "llm_run/transcript.h"

namespace llm_run {

using record_files::Utterance;

namespace {

using Lines = std::span<Utterance* const>;
using Texts = std::vector<std::string>;

// The model answers line by line, so that a text of several lines would lose all but the first.
std::string on_one_line(std::string_view text) {
    std::vector<std::string> lines;
    for (std::string_view line : base::split_lines(text))
        if (!base::is_blank(line)) lines.emplace_back(base::trim(line));
    return base::join(lines, " ");
}

std::string numbered(const std::vector<std::string>& texts) {
    std::string all;
    for (size_t i = 0; i < texts.size(); ++i)
        all += fmt::format("{}{}. {}", i == 0 ? "" : "\n", i + 1, texts[i]);
    return all;
}

// The first lines that fit, at least one.
std::string_view first_lines(std::string_view text, size_t limit) {
    if (text.size() <= limit) return text;
    const size_t end = text.rfind('\n', limit);
    return text.substr(0, end == std::string_view::npos ? text.find('\n') : end);
}

size_t count_lines(std::string_view text) {
    return static_cast<size_t>(std::ranges::count(text, '\n')) + 1;
}

bool is_in_words_of(std::string_view before, std::string_view text) {
    constexpr size_t kLongWord = 4;  // characters
    std::vector<std::string> words = words_of(text);
    std::erase_if(words, [](const std::string& word) { return base::char_count(word) < kLongWord; });
    const std::vector<std::string> known = words_of(before);
    const auto found = std::ranges::count_if(
        words, [&](const std::string& word) { return std::ranges::find(known, word) != known.end(); });
    return found > 0 && 2 * found >= std::ssize(words);
}

// Whether a line below a text belongs to it or is a remark. A long text may come back as a letter, or in
// another language; only below one that stands there whole and in its own words a remark shows by its words.
bool belongs_to(std::string_view text, std::string_view before, std::string_view line) {
    constexpr size_t kLongText = 200;  // characters
    const size_t length = base::char_count(before);
    const bool is_there =
        !text.contains('\n') && base::char_count(text) * 3 >= length * 2 && is_in_words_of(before, text);
    if (length >= kLongText && !is_there) return !words_of(line).empty();
    return is_in_words_of(before, line);
}

// Nothing when a number is missing.
std::optional<Texts> numbered_texts(std::string_view reply, std::span<const std::string> before) {
    Texts texts;
    for (std::string_view line : base::split_lines(reply)) {
        const size_t mark = line.find_first_of(".)");
        std::string_view digits = base::trim(line.substr(0, mark));
        if (digits.starts_with('+')) digits.remove_prefix(1);
        const auto number = mark == line.npos ? std::nullopt : base::parse_int<uint64_t>(digits);
        if (number && *number != texts.size() + 1) return std::nullopt;
        if (number)
            texts.emplace_back(base::trim(line.substr(mark + 1)));
        else if (!texts.empty() && texts.size() <= before.size() &&
                 belongs_to(texts.back(), before[texts.size() - 1], line))
            texts.back().append("\n").append(base::trim(line));
    }
    return texts;
}

// Of an "э-э" nothing is left without the words that fill pauses: such a line stays. False when too little
// came for that.
bool fill_gaps(Texts& texts, std::span<const std::string> before) {
    const auto gaps = std::ranges::count(texts, "");
    if (gaps > 0 && 2 * gaps >= std::ssize(texts)) return false;
    for (size_t i = 0; i < texts.size(); ++i)
        if (texts[i].empty()) texts[i] = before[i];
    return true;
}

// The texts of an answer that was cut somewhere in its last one.
Texts finished_texts(std::string_view reply, std::span<const std::string> before) {
    Texts texts = numbered_texts(reply, before).value_or(Texts());
    if (texts.empty() || texts.size() > before.size()) return {};
    texts.pop_back();
    return fill_gaps(texts, before) ? texts : Texts();
}

class Edit {
public:
    Edit(const Run& run, const std::string& instruction, const std::vector<Utterance>& before)
        : run_(run),
          order_(fmt::format("Ты правишь расшифровку разговора. Тебе дают пронумерованные строки. "
                             "Верни РОВНО столько же строк, с теми же номерами, в том же порядке. "
                             "Строки не объединяй, не дроби и не выбрасывай. Ничего не добавляй от "
                             "себя: ни заголовков, ни пояснений, ни пустых строк. Задача: {}",
                             instruction)),
          answers_(run),
          // An answer is as long as its part, and both have to fit.
          most_(text_limit(run, run.endpoint.local_server ? 5200 : 22'000) / 2),
          limit_(most_),
          before_(before),
          lines_(before) {
        for (Utterance& line : lines_)  // an empty line would make the model lose count
            if (!base::is_blank(line.text)) filled_.push_back(&line);
    }

    Outcome result() {
        if (auto awake = wake_server(run_); !awake) return std::unexpected(awake.error());
        size_t parts = 0, skipped = 0;
        bool has_answers = false;
        for (size_t next = 0; next < filled_.size();) {
            const std::string rest = numbered(texts_from(next));
            const auto known = answers_.find_start(order_, rest);
            const std::string_view part = known ? known->part : first_lines(rest, limit_);
            const size_t count = count_lines(part);
            tell_place(parts, rest);
            auto edited = known ? read_numbered(known->answer, texts_from(next, count)).value_or(Texts())
                                : edit_part(rest, part, texts_from(next, count));
            if (!edited && edited.error().kind == llm::LlmErrorKind::too_long && count > 1) {
                most_ = limit_ = part.size() / 2;
                lower_text_limit(run_, std::max(part.size(), kSmallestPass));
                continue;
            }
            ++parts;
            if (!edited && ends_all_parts(edited.error()))
                return std::unexpected(has_answers ? with_rest_kept(edited.error()) : edited.error());
            has_answers |= edited.has_value();
            last_error_ = edited ? llm::LlmError() : edited.error();
            const Texts made = edited.value_or(Texts());
            take(made, next);
            // Of an answer that was cut the lines that came count; the others are asked for anew.
            if (made.size() * 4 >= count) {
                next += made.size();
            } else {
                ++skipped;
                next += count;
            }
        }
        if (!has_answers) return std::unexpected(last_error_);
        // Nobody may have seen the result, as the window can be closed: the same edit gives it once more at
        // once, and tries what was left. After that it begins anew.
        answers_.forget(order_, asked_ ? Answers::Which::empty : Answers::Which::all);
        return summed_up(skipped);
    }

private:
    Texts texts_from(size_t next, size_t count = std::dynamic_extent) const {
        Texts texts;
        for (const Utterance* line : Lines(filled_).subspan(next, count))
            texts.push_back(on_one_line(line->text));
        return texts;
    }

    // A line that the model left alone keeps its line ends, too.
    void take(const Texts& made, size_t next) {
        for (size_t i = 0; i < made.size(); ++i)
            if (made[i] != on_one_line(filled_[next + i]->text)) filled_[next + i]->text = made[i];
    }

    void tell_place(size_t done, std::string_view rest) const {
        size_t all = done;
        for (; !rest.empty(); ++all)
            rest.remove_prefix(std::min(first_lines(rest, most_).size() + 1, rest.size()));
        report(run_, {.phase = "edit",
                      .note = fmt::format("Правлю по частям: {} из {}", done + 1, all),
                      .pct = static_cast<double>(done) / static_cast<double>(all)});
    }

    bool ends_all_parts(const llm::LlmError& error) const {
        using enum llm::LlmErrorKind;
        // One part may make a server stumble; over two in a row only a broken one does.
        if (error.kind == upstream) return last_error_.kind == upstream;
        return error.cancelled || error.kind == auth || error.kind == network || error.kind == rate_limit ||
               error.kind == no_credit;
    }

    // The new texts of the part's lines, or of the first of them; none when the model didn't keep to its
    // order.
    llm::LlmResult<Texts> edit_part(std::string_view rest, std::string_view part, const Texts& before) {
        asked_ = true;
        auto reply = ask_about(run_, part,
                               run_.request({{"system", order_}, {"user", std::string(part)}},
                                            std::clamp<size_t>(part.size() / 2, 512, 8000)));
        if (!reply) return std::unexpected(reply.error());
        Texts texts = reply->broken.empty() ? read_numbered(reply->text, before).value_or(Texts())
                                            : finished_texts(reply->text, before);
        if (texts.size() == before.size()) {
            limit_ = std::min(limit_ * 2, most_);
        } else if (!texts.empty()) {
            // A small model may lose itself after a line or two, which must not make all that follows tiny.
            const size_t half = part.size() / 2;
            part = first_lines_of(part, texts.size());
            limit_ = std::max({part.size(), half, kSmallestPass});
        }
        answers_.keep(order_, rest, part.size(), numbered(texts));
        return texts;
    }

    static std::string_view first_lines_of(std::string_view text, size_t count) {
        size_t end = 0;
        for (; count > 0; --count) end = text.find('\n', end + 1);
        return text.substr(0, end);
    }

    Json summed_up(size_t skipped) const {
        size_t changed = 0;
        Json utterances = Json::array();
        for (size_t i = 0; i < lines_.size(); ++i) {
            if (base::trim(lines_[i].text) != base::trim(before_[i].text)) ++changed;
            Json& line = utterances.emplace_back(Json{{"start", base::json_number(lines_[i].start)},
                                                      {"end", base::json_number(lines_[i].end)},
                                                      {"text", lines_[i].text}});
            if (lines_[i].text != before_[i].text) line["was"] = before_[i].text;
        }
        return {{"changed", changed},
                {"skipped", skipped},
                {"total", lines_.size()},
                {"utterances", std::move(utterances)}};
    }

    const Run& run_;
    const std::string order_;
    Answers answers_;
    size_t most_;   // bytes of a part, as far as the server takes it
    size_t limit_;  // and as far as the last answers came whole
    bool asked_ = false;
    const std::vector<Utterance>& before_;
    std::vector<Utterance> lines_;
    std::vector<Utterance*> filled_;
    llm::LlmError last_error_;  // of the part before
};

}  // namespace

std::optional<Texts> read_numbered(std::string_view reply, std::span<const std::string> before) {
    auto texts = numbered_texts(reply, before);
    return texts && texts->size() == before.size() && fill_gaps(*texts, before) ? std::move(texts)
                                                                                : std::nullopt;
}

Result<> start_edit(const Emit& emit, const Ask& ask, std::string_view instruction) {
    instruction = base::trim(instruction);
    if (instruction.empty()) return base::fail("Не сказано, что именно поправить");
    auto run = make_run(config::load(), emit, "edit", ask);
    if (!run) return base::pass(run);
    auto record = record_files::load_transcript(run->record);
    if (!record) return base::fail("Расшифровки этой записи больше нет на диске");
    auto transcript = read_transcript(*record);
    if (!transcript) return base::pass(transcript);
    if (transcript_lines(*transcript, {}).empty()) return base::fail("В этой записи нечего править");
    std::ranges::stable_sort(transcript->lines, {}, &Utterance::start);
    return start(std::move(*run),
                 [lines = std::move(transcript->lines), instruction = std::string(instruction)](
                     const Run& run) { return Edit(run, instruction, lines).result(); });
}

}  // namespace llm_run
