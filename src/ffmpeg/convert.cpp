
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "base/time.h"
#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/outputs.h"
#include "ffmpeg/work_files.h"

namespace ffmpeg {

namespace {

// The converter's progress: lines "key=value", a block ends with "progress=".
class ProgressReader {
public:
    explicit ProgressReader(const ProgressCallback& report) : report_(report) {}

    void add(std::string_view bytes) {
        text_ += bytes;
        base::take_lines(text_, [&](std::string_view line) { take_line(line); });
    }

private:
    void take_line(std::string_view line) {
        size_t equals = line.find('=');
        if (equals == std::string_view::npos) return;
        std::string_view key = line.substr(0, equals), value = base::trim(line.substr(equals + 1));
        if (value.starts_with('+')) value.remove_prefix(1);
        auto number = base::parse_int<uint64_t>(value);  // "N/A" and negative times change nothing
        if (key == "frame") frames_ = number.value_or(frames_);
        if (key == "out_time_us") time_us_ = number.value_or(time_us_);
        if (key == "progress" && report_) report_(frames_, time_us_);
    }

    const ProgressCallback& report_;
    std::string text_;
    uint64_t frames_ = 0, time_us_ = 0;
};

// Only the end of what may be endless.
class Tail {
public:
    void add(std::string_view bytes) {
        text_ += bytes;
        if (text_.size() > 2 * kBytes) text_.erase(0, text_.size() - kBytes);
    }
    std::string text() const {
        std::string valid = base::repair_utf8(text_);
        return std::string(base::trim(base::last_chars(valid, kCharacters)));
    }

private:
    static constexpr size_t kCharacters = 2000, kBytes = 4 * kCharacters;
    std::string text_;
};

bool ended_well(const base::ExitStatus& status, const Tail& errors) {
    return status.ok() && !last_write_failed(errors.text());
}

base::ProcessOptions converter_options(const fs::path& converter, const fs::path& folder,
                                       const std::vector<std::string>& arguments) {
    base::ProcessOptions options;
    options.program = converter;
    options.arguments = {"-hide_banner", "-nostdin", "-v", "error", "-y"};
    options.arguments.insert(options.arguments.end(), arguments.begin(), arguments.end());
    options.folder = folder;
    options.output = options.errors = base::Stream::pipe;
    options.niceness = kNiceness;
    return options;
}

std::string limit_text(std::chrono::milliseconds limit) {
    if (limit == std::chrono::minutes(1)) return "минуту";
    return fmt::format("{} с", std::chrono::ceil<std::chrono::seconds>(limit).count());
}

}  // namespace

base::Result<> run_ffmpeg_timed(const fs::path& converter, const fs::path& folder,
                                const std::vector<std::string>& arguments, std::chrono::milliseconds limit) {
    auto child = base::Process::start(converter_options(converter, folder, arguments));
    if (!child) return base::fail("FFmpeg не запустился: {}", child.error().text);
    Head errors;
    Tail last_errors;
    auto take_errors = [&](std::string_view bytes) {
        errors.add(bytes);
        last_errors.add(bytes);
    };
    Outputs outputs(
        *child, [](std::string_view) {}, take_errors);
    int64_t deadline = base::steady_millis() + limit.count();
    std::optional<base::ExitStatus> status;
    while (!(status = outputs.step()))
        if (base::steady_millis() >= deadline)
            return base::fail("FFmpeg не уложился в {}", limit_text(limit));
    if (!ended_well(*status, last_errors)) return base::fail("{}: {}", status->text(), errors.text());
    return {};
}

bool watch_status_loop(const FfmpegControl& control) {
    while (!control.cancel.is_set() && control.must_wait()) base::sleep_ms(kWatchEvery.count());
    return !control.cancel.is_set();
}

FfmpegOutcome run_with_progress(const fs::path& converter, const fs::path& folder,
                                const std::vector<std::string>& arguments, const FfmpegControl& control,
                                const ProgressCallback& on_progress) {
    if (!watch_status_loop(control)) return {FfmpegOutcome::cancelled, ""};
    std::vector<std::string> reporting = {"-progress", "pipe:1", "-nostats"};
    reporting.insert(reporting.end(), arguments.begin(), arguments.end());
    base::ProcessOptions options = converter_options(converter, folder, reporting);
    options.background = control.background;
    auto child = base::Process::start(options);  // killed and reaped however this function ends
    if (!child)
        return {FfmpegOutcome::not_started, fmt::format("{} ({})", kConverterMissing, child.error().text)};

    ProgressReader progress(on_progress);
    Tail errors;
    Outputs outputs(
        *child, [&](std::string_view bytes) { progress.add(bytes); },
        [&](std::string_view bytes) { errors.add(bytes); });
    bool waits = false;
    int64_t asked_at = base::steady_millis();
    std::optional<base::ExitStatus> status;
    while (!status && !control.cancel.is_set()) {
        status = outputs.step();
        if (status || base::steady_millis() - asked_at < kWatchEvery.count()) continue;
        asked_at = base::steady_millis();
        if (const bool waited = std::exchange(waits, control.must_wait()); waited != waits)
            waits ? child->pause() : child->resume();
    }
    if (control.cancel.is_set()) return {FfmpegOutcome::cancelled, ""};
    if (ended_well(*status, errors)) return {FfmpegOutcome::finished, errors.text()};
    return {FfmpegOutcome::failed, fmt::format("{}: {}", status->text(), errors.text())};
}

}  // namespace ffmpeg
