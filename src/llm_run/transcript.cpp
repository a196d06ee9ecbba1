#include "llm_run/transcript.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"

namespace llm_run {

using record_files::Utterance;

namespace {

bool is_line(const Json& value) {
    const Json& speaker = base::json_member(value, "speaker");
    return base::json_member(value, "start").is_number() && base::json_member(value, "end").is_number() &&
           base::json_member(value, "text").is_string() &&
           (speaker.is_null() || speaker.is_number_unsigned());
}

Utterance line_of(const Json& value) {
    const Json& speaker = base::json_member(value, "speaker");
    Utterance line{value["start"], value["end"], value["text"], std::nullopt};
    if (!speaker.is_null()) line.speaker = speaker.get<uint32_t>();
    return line;
}

}  // namespace

Result<Transcript> read_transcript(const Json& record) {
    Transcript transcript;
    if (record.contains("utterances")) {
        const Json& lines = record["utterances"];
        if (!lines.is_array() || !std::ranges::all_of(lines, is_line))
            return base::fail("Расшифровка записи не читается");
        std::ranges::transform(lines, std::back_inserter(transcript.lines), line_of);
    }
    const Json& names = base::json_member(record, "names");
    if (names.is_array() && std::ranges::all_of(names, &Json::is_string))
        transcript.names = names.get<std::vector<std::string>>();
    const Json& chat = base::json_member(base::json_member(record, "ai"), "chat");
    if (chat.is_array()) transcript.chat = chat;
    return transcript;
}

Result<Transcript> load_transcript(std::string_view key) {
    if (auto record = record_files::load_transcript(key)) return read_transcript(*record);
    base::log_warn("нейронка: записи нет на диске");
    return base::fail(
        "Расшифровки этой записи больше нет на диске — похоже, запись удалили. Откройте её заново из "
        "истории");
}

bool has_summary(std::string_view key) {
    const Json record = record_files::load_transcript(key).value_or(Json());
    return !base::is_blank(
        base::json_string(base::json_member(base::json_member(record, "ai"), "summary"), "text"));
}

std::vector<std::string> transcript_lines(const Transcript& transcript, const SummaryOpts& options) {
    std::vector<std::string> lines;
    for (const Utterance& line : transcript.lines) {
        if (base::is_blank(line.text)) continue;
        std::string& out = lines.emplace_back();
        if (options.timestamps) out += fmt::format("[{}] ", base::clock_text(line.start));
        if (options.speakers && line.speaker) {
            const uint32_t speaker = *line.speaker;
            out += speaker < transcript.names.size() ? transcript.names[speaker]
                                                     : fmt::format("Спикер {}", uint64_t{speaker} + 1);
            out += ": ";
        }
        out += base::trim(line.text);
    }
    return lines;
}

namespace {

// "на немецком", "по-немецки", "перевод на немецкий"; a German partner or money to transfer is no such wish.
// Who tells the model itself to translate may name any language.
// An order with "unless the question asks for another language" doesn't do: a small model kept to its first
// half. Where a wish is seen and none is meant ("на немецком рынке"), only the order is missing.
bool asks_for_language(std::string_view wish) {
    static constexpr std::string_view kLanguages[] = {"английск",  "русск",   "украинск",  "немецк",
                                                      "французск", "испанск", "итальянск", "китайск",
                                                      "казахск",   "турецк",  "польск"};
    const std::string words = fmt::format(" {} ", base::lower(wish));
    const bool translates = words.contains("перев");
    return words.contains("переведи") || words.contains("translate ") || words.contains("in english") ||
           words.contains("to english") || std::ranges::any_of(kLanguages, [&](std::string_view name) {
               return words.contains(fmt::format(" на {}ом", name)) ||
                      words.contains(fmt::format(" по-{}и", name)) ||
                      words.contains(fmt::format(" по {}и ", name)) ||
                      (translates && words.contains(fmt::format(" на {}ий", name)));
           });
}

}  // namespace

std::string_view language_order(const SummaryOpts& options, std::string_view wish) {
    if (asks_for_language(wish)) return "";
    if (options.lang.empty() || options.lang == "ru")
        return "Пиши ответ целиком на русском языке. Ни одного слова на других языках.";
    if (options.lang == "en") return "Write the entire answer in English only.";
    return "Пиши ответ на том языке, на котором говорят в расшифровке. Весь ответ — на одном языке.";
}

}  // namespace llm_run
