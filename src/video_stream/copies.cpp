#include "video_stream/copies.h"

#include <algorithm>

#include "base/cache.h"
#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "ffmpeg/encoders.h"
#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/outputs.h"
#include "ffmpeg/work_files.h"
#include "shell/shell.h"
#include "video_stream/folder.h"
#include "video_stream/session.h"

namespace video_stream {

namespace {

ffmpeg::Arguments copy_arguments(const fs::path& source, const ffmpeg::Encoder& encoder,
                                 const fs::path& part) {
    ffmpeg::Arguments arguments = ffmpeg::media_input(source);
    ffmpeg::append(arguments,
                   {"-sn", "-dn", "-vf", playable_picture(source, 720), "-c:a", "aac", "-b:a", "128k"});
    // No encoder takes any number of microphones.
    if (const auto tracks = ffmpeg::find_sound_tracks(source, {}); !tracks.unnamed.empty()) {
        const size_t heard = tracks.heard.front();
        ffmpeg::append(arguments, {"-map", "0:v:0?", "-map", fmt::format("0:a:{}", heard), "-af",
                                   "anull" + ffmpeg::mix_of_unnamed(tracks, heard)});
    }
    ffmpeg::append(arguments, encoder.arguments);
    // Key frames close together make seeking quick.
    ffmpeg::append(arguments, {"-g", "60", ffmpeg::file_url(part)});
    return arguments;
}

base::Result<> build_preview_copy(const fs::path& source, const fs::path& copy, const base::CancelFlag& stop,
                                  const std::function<void(double)>& report) {
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::pass(converter);
    if (auto made = base::make_private_folder(copy.parent_path()); !made) return made;
    const auto duration = ffmpeg::ffprobe_duration(source);
    auto on_progress = [&](uint64_t, uint64_t us) {
        if (duration) report(std::min(us / 1e6 / *duration, 1.0));
    };
    const fs::path part = part_path(copy);
    base::ScopeGuard clear_up([&] { base::remove_quietly(part); });
    auto encoders = ffmpeg::h264_encoders(25, {"-preset", "ultrafast"});
    // They lack only a table of their places. To encode hours of sound takes a small computer minutes, in
    // which the user waits for the place that he has chosen.
    const std::string type = base::extension(source);
    if (type == "mp3" || type == "aac" || type == "amr" || type == "opus")
        encoders.insert(encoders.begin(), {"звук без перекодирования",
                                           {"-vn", "-c:a", "copy", "-f", type == "amr" ? "mov" : "mp4"}});
    std::string problem;
    for (const ffmpeg::Encoder& encoder : encoders) {
        const auto ran = ffmpeg::run_with_progress(*converter, {}, copy_arguments(source, encoder, part),
                                                   {.cancel = stop, .background = true}, on_progress);
        if (ran.kind == ran.cancelled || shell::EXITING) return base::fail_cancelled();
        // A copy is used for ever, so it must at least open.
        if (ran.kind == ran.finished && !ffmpeg::was_pulled_out(source, ran.text, stop) &&
            ffmpeg::ffprobe_duration(part))
            return base::move_durably(part, copy);
        problem = ran.kind == ran.finished ? "копия не читается" : ran.text;
        base::log_warn("копия для просмотра: {} не подошёл: {}", encoder.name,
                       base::first_chars(problem, 600));
    }
    return base::fail("предпросмотр не собрался: {}", ffmpeg::export_error_text(problem));
}

}  // namespace

base::Result<> CopyBuilder::start(const std::string& file, const fs::path& source, const fs::path& copy) {
    std::lock_guard lock(mutex_);
    std::erase_if(threads_, [&](const auto& thread) { return !unfinished_.contains(thread.first); });
    if (unfinished_.contains(copy)) return {};
    auto thread = base::spawn("kv-preview",
                              [=, this](const base::CancelFlag& stop) { build(file, source, copy, stop); });
    if (!thread) return base::pass(thread);
    unfinished_.insert(copy);
    threads_[copy] = std::move(*thread);
    return {};
}

void CopyBuilder::build(const std::string& file, const fs::path& source, const fs::path& copy,
                        const base::CancelFlag& stop) {
    const int64_t started = base::steady_millis();
    base::log_info("копия для просмотра: собираю {}", file);
    base::Result<> built = base::fail_text(base::kInternalError);
    base::run_guarded("kv-preview", [&] {
        built = build_preview_copy(source, copy, stop, [&](double pct) {
            emit_("preview:progress", {{"file", file}, {"pct", pct}});
        });
    });
    // Whoever asks again on hearing of a failure gets a new build.
    std::lock_guard lock(mutex_);
    unfinished_.erase(copy);
    if (built) {
        base::log_info("копия для просмотра готова за {} с", (base::steady_millis() - started + 500) / 1000);
        emit_("preview:ready", {{"file", file}, {"path", base::path_text(copy)}});
    } else if (!built.error().cancelled()) {
        base::log_warn("копия для просмотра не собралась: {}", built.error().text);
        emit_("preview:error", {{"file", file}, {"message", built.error().text}});
    }
}

void CopyBuilder::stop(const fs::path& source) {
    std::vector<base::Thread> ended;  // joined without the lock, which they need for their end
    std::lock_guard lock(mutex_);
    for (auto& [copy, thread] : threads_)
        if (base::may_come_from(copy, source, kStemOtherwise)) ended.push_back(std::move(thread));
}

std::vector<fs::path> CopyBuilder::parts() const {
    std::lock_guard lock(mutex_);
    std::vector<fs::path> parts;
    for (const fs::path& copy : unfinished_) parts.push_back(part_path(copy));
    return parts;
}

}  // namespace video_stream
