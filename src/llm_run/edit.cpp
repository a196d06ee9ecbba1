#include "llm_run/edit.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
#include "llm_run/run.h"
#include "llm_run/transcript.h"

namespace llm_run {

using record_files::Utterance;

namespace {

constexpr size_t kLineOverhead = 8;  // bytes of a number and what stands around it

using Lines = std::span<Utterance* const>;

std::vector<Lines> parts_of(Lines lines, size_t limit) {
    std::vector<Lines> parts;
    size_t start = 0, size = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        const size_t next = lines[i]->text.size() + kLineOverhead;
        if (size > 0 && size + next > limit) {
            parts.push_back(lines.subspan(start, i - start));
            start = i;
            size = 0;
        }
        size += next;
    }
    parts.push_back(lines.subspan(start));
    return parts;
}

// The model answers line by line, so that a text of several lines would lose all but the first.
std::string on_one_line(std::string_view text) {
    std::vector<std::string> lines;
    for (std::string_view line : base::split_lines(text))
        if (!base::is_blank(line)) lines.emplace_back(base::trim(line));
    return base::join(lines, " ");
}

llm::ChatRequest request_for(const Run& run, const std::string& instruction,
                             const std::vector<std::string>& texts) {
    std::string numbered;
    for (size_t i = 0; i < texts.size(); ++i)
        numbered += fmt::format("{}{}. {}", i == 0 ? "" : "\n", i + 1, texts[i]);
    const auto limit = static_cast<uint32_t>(std::clamp<size_t>(numbered.size() / 2, 512, 8000));
    return {.endpoint = run.endpoint,
            .model = run.model,
            .messages = {{"system",
                          fmt::format("Ты правишь расшифровку разговора. Тебе дают пронумерованные строки. "
                                      "Верни РОВНО столько же строк, с теми же номерами, в том же порядке. "
                                      "Строки не объединяй, не дроби и не выбрасывай. Ничего не добавляй от "
                                      "себя: ни заголовков, ни пояснений, ни пустых строк. Задача: {}",
                                      instruction)},
                         {"user", std::move(numbered)}},
            .answer_limit = limit,
            .keep_loaded = true,
            .cancel = run.cancel};
}

// Whether the model's answer replaced the part's texts.
llm::LlmResult<bool> edit_part(const Run& run, const std::string& instruction, Lines part) {
    std::vector<std::string> texts;
    for (const Utterance* line : part) texts.push_back(on_one_line(line->text));
    auto reply = llm::chat_request(request_for(run, instruction, texts));
    if (!reply) return std::unexpected(reply.error());
    auto edited = reply->cut_off ? std::nullopt : read_numbered(reply->text, part.size());
    if (!edited) return false;
    for (size_t i = 0; i < part.size(); ++i)
        if ((*edited)[i] != texts[i]) part[i]->text = std::move((*edited)[i]);
    return true;
}

bool ends_all_parts(const llm::LlmError& error) {
    return error.cancelled || error.kind == llm::LlmErrorKind::auth ||
           error.kind == llm::LlmErrorKind::network;
}

Outcome edit(const Run& run, const std::vector<Utterance>& before, const std::string& instruction) {
    if (auto awake = wake_server(run); !awake) return std::unexpected(awake.error());
    std::vector<Utterance> lines = before;
    std::vector<Utterance*> filled;  // an empty line would make the model lose count
    for (Utterance& line : lines)
        if (!base::is_blank(line.text)) filled.push_back(&line);
    const auto parts = parts_of(filled, run.endpoint.local_server ? 2600 : 11'000);
    size_t skipped = 0, failed = 0, changed = 0;
    for (size_t i = 0; i < parts.size(); ++i) {
        report(run, {.phase = "edit",
                     .note = fmt::format("Правлю по частям: {} из {}", i + 1, parts.size()),
                     .pct = static_cast<double>(i) / static_cast<double>(parts.size())});
        auto edited = edit_part(run, instruction, parts[i]);
        if (!edited && (ends_all_parts(edited.error()) || ++failed == parts.size()))
            return std::unexpected(edited.error());
        if (!edited.value_or(false)) ++skipped;
    }
    Json utterances = Json::array();
    for (size_t i = 0; i < lines.size(); ++i) {
        if (base::trim(lines[i].text) != base::trim(before[i].text)) ++changed;
        utterances.push_back({{"start", base::json_number(lines[i].start)},
                              {"end", base::json_number(lines[i].end)},
                              {"text", lines[i].text}});
    }
    return Json{{"changed", changed},
                {"skipped", skipped},
                {"total", lines.size()},
                {"utterances", std::move(utterances)}};
}

}  // namespace

std::optional<std::vector<std::string>> read_numbered(std::string_view reply, size_t count) {
    std::vector<std::string> texts;
    for (std::string_view line : base::split_lines(reply)) {
        const size_t mark = line.find_first_of(".)");
        if (mark == std::string_view::npos) continue;
        std::string_view digits = base::trim(line.substr(0, mark));
        if (digits.starts_with('+')) digits.remove_prefix(1);
        const auto number = base::parse_int<uint64_t>(digits);
        if (!number) continue;
        const std::string_view text = base::trim(line.substr(mark + 1));
        if (*number != texts.size() + 1 || text.empty()) return std::nullopt;
        texts.emplace_back(text);
    }
    if (texts.size() != count) return std::nullopt;
    return texts;
}

Result<> start_edit(const Emit& emit, const Ask& ask, std::string_view instruction) {
    instruction = base::trim(instruction);
    if (instruction.empty()) return base::fail("Не сказано, что именно поправить");
    auto run = make_run(config::load(), emit, "edit", ask);
    if (!run) return base::pass(run);
    auto record = record_files::load_transcript(ask.key);
    if (!record) return base::fail("Расшифровки этой записи больше нет на диске");
    auto transcript = read_transcript(*record);
    if (!transcript) return base::pass(transcript);
    if (transcript_lines(*transcript, {}).empty()) return base::fail("В этой записи нечего править");
    std::ranges::stable_sort(transcript->lines, {}, &Utterance::start);
    return start(std::move(*run),
                 [lines = std::move(transcript->lines), instruction = std::string(instruction)](
                     const Run& run) { return edit(run, lines, instruction); });
}

}  // namespace llm_run
