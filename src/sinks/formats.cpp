#include "sinks/formats.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "base/time.h"

namespace sinks {

namespace {

using record_files::Utterance;

constexpr float kMarkEvery = 60;  // seconds between the times of lines without a speaker

// A summary stands between its heading and the text; formats without a heading have no place for it.
struct Format {
    std::string_view name, extension;
    std::string (*render)(const Transcript&, const ExportOptions&);
    std::string_view summary_heading{}, text_heading{};
};
const Format kFormats[] = {
    {"srt", "srt", [](const Transcript& transcript, const ExportOptions&) { return render_srt(transcript); }},
    {"txt", "txt",
     [](const Transcript& transcript, const ExportOptions& options) {
         return render_text(transcript, options.with_times);
     },
     "КОНСПЕКТ\n\n", "\n\n———\n\nРАСШИФРОВКА\n\n"},
    {"md", "md",
     [](const Transcript& transcript, const ExportOptions&) { return render_markdown(transcript); },
     "# Конспект\n\n", "\n\n---\n\n"},
    {"summary-md", "md",
     [](const Transcript&, const ExportOptions& options) { return options.summary.value_or(""); }},
};

// What is said stays a paragraph, however it begins: "14." would be an item of a list, which counts on by
// itself, "- ", "# " and "> " an item, a heading and a quote; "---" makes a heading of the speaker above it.
std::string paragraph(std::string text) {
    const auto behind = [&](std::string_view signs) {
        return std::min(text.find_first_not_of(signs), text.size());
    };
    const auto is_mark = [&](size_t end) { return end == text.size() || text[end] == ' '; };
    const size_t digits = behind("0123456789"), signs = behind("#-+*=");
    if (digits > 0 && digits < text.size() && (text[digits] == '.' || text[digits] == ')')) {
        if (is_mark(digits + 1)) text.insert(digits, 1, '\\');
    } else if (text.starts_with('>') || (signs > 0 && is_mark(signs))) {
        text.insert(0, 1, '\\');
    }
    return text;
}

}  // namespace

std::vector<std::reference_wrapper<const Utterance>> by_start(const Transcript& transcript) {
    std::vector<std::reference_wrapper<const Utterance>> lines;
    for (const Utterance& line : transcript.lines)
        if (!base::is_blank(line.text)) lines.emplace_back(line);
    std::ranges::stable_sort(lines, {}, [](const Utterance& line) { return line.start; });
    return lines;
}

std::string one_line(std::string_view text) {
    std::string line;
    for (char32_t c : base::to_utf32(text)) base::append_utf8(line, base::is_control(c) ? U' ' : c);
    return line;
}

std::string speaker_name(const Transcript& transcript, uint32_t speaker) {
    if (speaker < transcript.names.size()) return one_line(transcript.names[speaker]);
    return fmt::format("Спикер {}", uint64_t{speaker} + 1);
}

std::string name_before(const Transcript& transcript, const Utterance& line) {
    return line.speaker ? speaker_name(transcript, *line.speaker) + ": " : "";
}

std::vector<Turn> turns_of(const Transcript& transcript) {
    std::vector<Turn> turns;
    for (const Utterance& line : by_start(transcript)) {
        if (turns.empty() || turns.back().speaker != line.speaker)
            turns.push_back({line.start, line.speaker, {}});
        turns.back().text += ' ' + line.text;
    }
    return turns;
}

Transcript transcript_of(const fs::path& source, std::vector<Utterance> lines, std::vector<std::string> names,
                         float duration_sec) {
    std::string title = source.has_stem() ? base::path_text(source.stem()) : "transcript";
    return {std::move(title), source, std::move(lines), std::move(names), duration_sec};
}

std::string render_markdown(const Transcript& transcript) {
    std::string text = fmt::format("# {}\n\nДлительность: {}\n\n", one_line(transcript.title),
                                   base::clock_text(transcript.duration_sec));
    const Utterance* previous = nullptr;
    float last_mark = 0;
    for (const Utterance& line : by_start(transcript)) {
        // Else a line of nobody's would be read as the last speaker's, and the next one of his as nobody's.
        const bool other = !previous || line.speaker != previous->speaker;
        if (line.speaker && other) {
            text += fmt::format("\n**{}** [{}]\n", speaker_name(transcript, *line.speaker),
                                base::clock_text(line.start));
        } else if (!line.speaker && (other || line.start - last_mark >= kMarkEvery)) {
            text += fmt::format("\n**[{}]**\n", base::clock_text(line.start));
            last_mark = line.start;
        }
        previous = &line;
        text += paragraph(line.text) + "\n\n";
    }
    return text;
}

std::string render_text(const Transcript& transcript, bool with_times) {
    std::string text;
    for (const Utterance& line : by_start(transcript)) {
        if (with_times) text += fmt::format("[{}] ", base::clock_text(line.start));
        text += name_before(transcript, line) + line.text + '\n';
    }
    return text;
}

base::Result<fs::path> export_transcript(std::string_view format, const fs::path& path,
                                         const Transcript& transcript, const ExportOptions& options) {
    auto known = std::ranges::find(kFormats, format, &Format::name);
    if (known == std::end(kFormats)) return base::fail("формат {} не поддержан", format);
    std::string text = known->render(transcript, options);
    std::string_view summary = base::trim(options.summary ? *options.summary : std::string_view());
    if (!summary.empty() && !known->summary_heading.empty())
        text = fmt::format("{}{}{}{}", known->summary_heading, summary, known->text_heading, text);
    if (base::is_blank(text)) return base::fail("нечего экспортировать");

    fs::path target = path;
    if (base::extension(path) != known->extension) target += fmt::format(".{}", known->extension);
    if (auto written = base::write_atomic(target, text, 0666); !written) return base::pass(written);
    return target;
}

}  // namespace sinks
