#include "pipeline/compress.h"

#include <algorithm>
#include <cerrno>
#include <cmath>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "ffmpeg/encoders.h"
#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/outputs.h"
#include "pipeline/file_match.h"
#include "pipeline/job_record.h"
#include "pipeline/journal.h"
#include "platform/volumes.h"
#include "record_files/work_folder.h"
#include "shell/shell.h"
#include "sinks/sinks.h"

namespace pipeline {

namespace {

constexpr const char *kSuffixKey = "compression.suffix", *kUsualSuffix = "_compressed";
constexpr size_t kLongestSuffix = 40;
constexpr size_t kLongestName = 255;  // bytes, of most file systems

struct Encoder {
    std::string name;
    std::vector<std::string> arguments;
    std::string label;
    std::vector<std::string> device;  // before the source
    std::string filter;               // after the scaling
    const char* hardware = nullptr;   // what the system shows when it is there
};

struct Codec {
    const char* name;
    const char* label;
};
constexpr Codec kCodecs[] = {{"av1", "AV1"}, {"hevc", "H.265"}, {"h264", "H.264"}};

// The converter lists them without the hardware, too, but then each costs a vain start.
std::vector<Encoder> hardware_encoders(const Codec& codec) {
    constexpr const char *kNvidia = "/dev/nvidiactl", *kGraphics = "/dev/dri/renderD128";
    auto name = [&](const char* maker) { return fmt::format("{}_{}", codec.name, maker); };
    auto label = [&](const char* maker) { return fmt::format("{} · {}", codec.label, maker); };
    std::vector<Encoder> encoders = {
        {name("nvenc"),
         {"-preset", "p5", "-cq", "28", "-b:v", "0"},
         label("NVENC (NVIDIA)"),
         {},
         "",
         kNvidia},
        {name("qsv"), {"-global_quality", "26"}, label("Quick Sync (Intel)"), {}, "", kGraphics},
        {name("vaapi"),
         {"-qp", "26"},
         label("VAAPI"),
         {"-vaapi_device", kGraphics},
         ",format=nv12,hwupload",
         kGraphics}};
    std::erase_if(encoders, [](const Encoder& encoder) {
        std::error_code unknown;
        return !fs::exists(encoder.hardware, unknown);
    });
    return encoders;
}

std::vector<Encoder> encoders_for(const base::Json& settings) {
    std::string wanted = config::get_str(settings, "compression.codec", "h265");
    size_t first = wanted == "av1" ? 0 : wanted == "h265" ? 1 : 2;
    std::vector<Encoder> encoders;
    if (config::is_on(settings, "compression.hardware", true))
        for (size_t i = first; i < std::size(kCodecs); ++i)
            for (Encoder& encoder : hardware_encoders(kCodecs[i])) encoders.push_back(std::move(encoder));
    encoders.push_back(
        {"libx264", {"-preset", "veryfast", "-crf", "25", "-pix_fmt", "yuv420p"}, "H.264 · CPU", {}, ""});
    return encoders;
}

// "720p" is the shorter side: a phone held upright films higher pictures than wide ones.
std::string scaling(int height, const std::optional<ffmpeg::Size>& largest) {
    if (largest) {
        // The converter would give all pictures the size of the first.
        const double share = std::min(1.0, 1.0 * height / std::min(largest->width, largest->height));
        const auto even = [&](int side) { return 2 * std::llround(side * share / 2); };
        return fmt::format("scale={}:{}", even(largest->width), even(largest->height));
    }
    const std::string side = fmt::format("trunc(min({},min(iw,ih))/2)*2", height);
    return fmt::format("scale='if(lt(iw,ih),{0},-2)':'if(lt(iw,ih),-2,{0})'", side);
}

ffmpeg::Arguments arguments_for(const fs::path& converter, const Encoder& encoder, const fs::path& source,
                                const fs::path& part, const std::string& scale) {
    ffmpeg::Arguments arguments = encoder.device;
    auto add = [&](const ffmpeg::Arguments& more) { ffmpeg::append(arguments, more); };
    add(ffmpeg::media_input(source));
    // Gaps in the time stamps stay gaps instead of being filled with frames.
    add({ffmpeg::major_version(converter) >= 6 ? "-fps_mode" : "-vsync", "vfr"});
    add({"-map", "0:V:0", "-map", "0:a?", "-vf", scale + encoder.filter, "-c:v", encoder.name});
    for (size_t track : ffmpeg::find_sound_tracks(source, {}).unreadable)
        add({"-map", fmt::format("-0:a:{}", track)});
    add(encoder.arguments);
    if (encoder.name.starts_with("hevc")) add({"-tag:v", "hvc1"});
    add({"-threads", encoder.hardware ? "0" : ffmpeg::encoder_threads(), "-c:a", "aac", "-b:a", "128k",
         "-movflags", "+faststart", ffmpeg::file_url(part)});
    return arguments;
}

constexpr const char* kHalfCopy = "копия не читается или короче исходника";

// The converter's own words are in the log.
std::string reason_for(const fs::path& source, const fs::path& part, const std::string& problem) {
    if (!base::is_regular_file(source)) return kSourceGone;
    for (auto [words, number] : {std::pair("No space left on device", ENOSPC),
                                 {"Permission denied", EACCES},
                                 {"Read-only file system", EROFS}})
        if (problem.contains(words))
            return platform::failure_at(part, base::system_failure(number)).error().text;
    return problem == kHalfCopy ? kHalfCopy : "FFmpeg остановился с ошибкой, подробности в журнале";
}

// Tries one encoder after another until one brings a whole file; the answer is its label.
base::Result<std::string> encode(const fs::path& source, const fs::path& part, int height,
                                 const base::Json& settings, const Events& events,
                                 const base::CancelFlag& cancel) {
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::pass(converter);
    double duration = ffmpeg::ffprobe_duration(source).value_or(0);
    auto on_progress = [&](uint64_t, uint64_t time_us) {
        if (duration > 0)
            events.stage("compress", std::min(1.0, static_cast<double>(time_us) / 1e6 / duration));
    };
    const std::string scale = scaling(height, ffmpeg::largest_of_several(source, cancel));
    std::string problem;
    for (const Encoder& encoder : encoders_for(settings)) {
        if (!ffmpeg::has_encoder(*converter, encoder.name)) continue;
        ffmpeg::FfmpegControl control{.cancel = cancel, .background = true};
        auto outcome = ffmpeg::run_with_progress(
            *converter, {}, arguments_for(*converter, encoder, source, part, scale), control, on_progress);
        if (outcome.kind == ffmpeg::FfmpegOutcome::cancelled || shell::EXITING) return base::fail_cancelled();
        bool finished = outcome.kind == ffmpeg::FfmpegOutcome::finished;
        bool all_read = !ffmpeg::source_broke_off(outcome.text);
        if (finished && all_read && is_as_long(part, source).value_or(true)) return encoder.label;
        problem = finished ? kHalfCopy : outcome.text;
        base::log_info("сжатие: {} не подошёл: {}", encoder.name, problem);
    }
    return base::fail("{}{}", kNotCompressed, reason_for(source, part, problem));
}

// A blank one too: it is refused, not replaced.
std::string stored_suffix(const base::Json& settings) {
    const base::Json* stored = config::find(settings, kSuffixKey);
    return stored && stored->is_string() ? stored->get<std::string>() : kUsualSuffix;
}

}  // namespace

int usable_height(double height) {
    return static_cast<int>(std::clamp(std::round(height), 240.0, 2160.0));
}

int compression_height(const base::Json& settings) {
    return usable_height(config::get_num(settings, "compression.height", 720));
}

std::string suffix_of_copies(const base::Json& settings) {
    return config::get_str(settings, kSuffixKey, kUsualSuffix);
}

base::Result<std::string> copy_name(const fs::path& source, const std::string& suffix) {
    if (base::is_blank(suffix))
        return base::fail(
            "суффикс имени сжатого файла пуст — результат совпал бы с исходником; "
            "задайте суффикс в настройках сжатия");
    bool is_name = base::char_count(suffix) <= kLongestSuffix &&
                   suffix.find_first_of("/\\") == std::string::npos &&
                   std::ranges::none_of(base::to_utf32(suffix), base::is_control);
    if (!is_name)
        return base::fail(
            "суффикс сжатого файла должен быть коротким фрагментом имени без слешей и служебных символов");
    size_t room = kLongestName - suffix.size() - std::string_view(" (999).mp4").size();
    std::string stem(base::first_bytes(source.stem().native(), room));
    return base::name_for(source.parent_path(), stem + suffix) + ".mp4";
}

std::optional<bool> is_as_long(const fs::path& part, const fs::path& source) {
    auto made = ffmpeg::ffprobe_duration(part), wanted = ffmpeg::header_duration(source);
    if (!made) return false;
    if (!wanted) return std::nullopt;
    return *made >= *wanted - std::max(2.0, *wanted / 100);
}

base::Result<Compressed> compress(const fs::path& source, int height, const base::Json& settings,
                                  const Events& events, const base::CancelFlag& cancel) {
    auto name = copy_name(source, stored_suffix(settings));
    if (!name) return base::pass(name);
    if (shell::EXITING) return base::fail_cancelled();
    const base::FileStamp stamp = base::file_stamp(source).value_or(base::FileStamp());
    auto failed = [&](const base::Error& why) {
        return base::fail("{}{}", kNotCompressed, base::is_regular_file(source) ? why.text : kSourceGone);
    };
    auto work = record_files::WorkFolder::make(source.parent_path());
    if (!work) return failed(work.error());
    const fs::path part = work->path() / "copy.mp4";
    add_to_journal({source, height});
    events.stage("compress", 0);
    int64_t started = base::steady_millis();
    auto label = encode(source, part, height, settings, events, cancel);
    if (shell::EXITING) return base::fail_cancelled();  // the next start goes on with it

    if (!label) return base::pass(label);
    auto free_name = [&] {
        auto target = sinks::unique_path(source.parent_path(), *name);
        if (target) note_own_output(*target);
        return target;
    };
    auto copy = record_files::place(part, free_name, {.cancel = cancel});
    if (!copy) return copy.error().cancelled() ? base::pass(copy) : failed(copy.error());
    events.stage("compress", 1);
    const double seconds = static_cast<double>(std::max<int64_t>(base::steady_millis() - started, 1)) / 1000;
    const double speed = ffmpeg::ffprobe_duration(*copy).value_or(0) / seconds;
    return Compressed{.file = *copy,
                      .bytes = base::size_of(*copy),
                      .source = stamp,
                      .tech = *label,
                      .speed = static_cast<float>(std::round(speed * 10) / 10)};
}

}  // namespace pipeline
