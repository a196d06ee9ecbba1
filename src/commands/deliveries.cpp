#include "base/files.h"
#include "commands/areas.h"
#include "commands/lines.h"
#include "record_files/record_files.h"
#include "sinks/sinks.h"

namespace commands {

namespace {

// What the page knows beside the lines.
struct PageOptions {
    std::string title;
    float duration_sec = 0;
    std::string key;  // of the record
    sinks::ExportOptions shape;
};

base::Result<std::string> export_transcript(const pipeline::AppState& jobs, const std::string& format,
                                            const std::string& path,
                                            const std::vector<record_files::Utterance>& lines,
                                            const std::vector<std::string>& names,
                                            const PageOptions& options) {
    sinks::Transcript transcript{
        .title = options.title, .lines = lines, .names = names, .duration_sec = options.duration_sec};
    if (format == "srt" && !options.key.empty()) {
        transcript.words = pipeline::heard_words(jobs, options.key);
        const base::Json record = record_files::read_entry_cached(options.key).value_or(base::Json());
        if (base::json_member(record, "video").is_string())
            transcript.video_start_sec =
                static_cast<float>(base::json_double(record, "video_offset_ms")) / 1000;
    }
    auto written = sinks::export_transcript(format, path, transcript, options.shape);
    if (!written) return base::pass(written);
    return base::path_text(*written);
}

}  // namespace

template <>
struct Read<PageOptions> {
    static base::Result<PageOptions> from(const base::Json& value) {
        if (!value.is_object()) return wrong_type(value, "export options");
        auto title = Read<std::string>::from(base::json_member(value, "title"));
        auto duration = Read<float>::from(base::json_member(value, "durationSec"));
        auto with_times = Read<bool>::from(base::json_member(value, "withTimecodes"));
        if (!title) return base::pass(title);
        if (!duration) return base::pass(duration);
        if (!with_times) return base::pass(with_times);
        PageOptions options{
            std::move(*title), *duration, base::json_string(value, "key"), {.with_times = *with_times}};
        if (const base::Json& summary = base::json_member(value, "summary"); !summary.is_null()) {
            auto text = Read<std::string>::from(summary);
            if (!text) return base::pass(text);
            options.shape.summary = std::move(*text);
        }
        return options;
    }
};

void bind_deliveries(Binder& bind, State& state) {
    bind("export_transcript", [&](const std::string& format, const std::string& path,
                                  const std::vector<record_files::Utterance>& lines,
                                  const std::vector<std::string>& names, const PageOptions& options) {
        return export_transcript(state.jobs, format, path, lines, names, options);
    });
    bind("notion_test", sinks::notion_test);
    bind("webhook_test", sinks::webhook_test);
}

}  // namespace commands
