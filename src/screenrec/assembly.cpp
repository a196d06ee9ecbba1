#include "screenrec/assembly.h"

#include <algorithm>
#include <atomic>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "live_filters/live_filters.h"
#include "platform/volumes.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"
#include "record_files/work_folder.h"
#include "screenrec/joining.h"

namespace screenrec {

namespace {

using record_files::companion_path;
using record_files::WorkFolder;

bool has_camera(const fs::path& video) {
    const CameraCompanions camera = camera_companion_paths(video);
    return record_files::has_companion(camera.video) && read_camera_meta(camera.description);
}

// The part lies where nobody else may enter, until it gets its name.
Result<> convert(Arguments arguments, const fs::path& part, int64_t duration_ms) {
    append(arguments, {"-f", "mp4", ffmpeg::file_url(part)});
    return run_assembly(arguments, duration_ms);
}

class Assembly {
public:
    explicit Assembly(const RecordingAssembly& recording)
        : recording_(recording), sound_(sound_streams(recording, config::load())) {}
    ~Assembly() { remove_encoded_sound(); }

    Result<fs::path> run() {
        if (!recording_.target.has_parent_path()) return base::fail("нет папки для записи");
        auto work = WorkFolder::make(recording_.target.parent_path());
        if (!work) return base::pass(work);
        if (auto fits = check_disks(work->path()); !fits) return base::pass(fits);
        if (auto prepared = prepare(); !prepared) return base::pass(prepared);
        auto video = make_video(std::move(*work));
        if (!video) return video;
        return complete(*video);
    }

    Result<fs::path> resume() {
        side_by_side(probes());
        if (auto answered = probed(); !answered) return base::pass(answered);
        if (auto answered = video_length_ms(recording_.target); !answered) return base::pass(answered);
        return complete(recording_.target);
    }

private:
    std::vector<std::function<void()>> probes() {
        return {[this] {
                    screen_.emplace(recording_.segments, companion_path(recording_.base, "video.concat.txt"));
                },
                [this] {
                    if (recording_.camera)
                        camera_.emplace(recording_.camera->segments,
                                        companion_path(recording_.base, "camera.concat.txt"));
                }};
    }

    // Encoding the sound is nearly all of the work, and one converter does it on one core.
    Result<> prepare() {
        auto steps = probes();
        std::vector<Result<>> encoded(sound_.size());
        for (size_t n = 0; n < sound_.size(); ++n)
            steps.push_back([&, n] {
                Arguments arguments = sound_[n].arguments;
                append(arguments, {"-f", "mp4", ffmpeg::file_url(encoded_sound_path(recording_.base, n))});
                encoded[n] = run_assembly(arguments, recording_.duration_ms);
            });
        side_by_side(steps);
        for (const Result<>& outcome : encoded)
            if (!outcome) return outcome;
        return probed();
    }

    Result<> probed() const {
        for (const auto* joined : {&screen_, &camera_})
            if (*joined && !(*joined)->probed()) return (*joined)->probed();
        return {};
    }

    void remove_encoded_sound() const {
        for (size_t n = 0; n < sound_.size(); ++n)
            base::remove_quietly(encoded_sound_path(recording_.base, n));
    }

    Result<fs::path> complete(const fs::path& video) {
        remove_encoded_sound();
        bool whole = false;
        std::vector<std::function<void()>> steps = {[&] { whole = screen_->all_in(video); }};
        if (!recording_.one_file)
            for (auto add : {&Assembly::add_tracks, &Assembly::add_camera, &Assembly::add_clean_mic})
                steps.push_back([&, add] { (this->*add)(video); });
        side_by_side(steps);
        if (lacks_room_) return base::system_failure(ENOSPC);
        if (whole)
            remove_sources(video);
        else
            base::log_warn("запись экрана: ролик вышел короче записи — рабочие файлы оставлены в {}",
                           base::path_text(recording_.base.parent_path()));
        return video;
    }

    // A try that can only fail would fill the disk for everybody else.
    Result<> check_disks(const fs::path& work) const {
        uint64_t bytes = 0;
        for (const VideoSegment& segment : recording_.segments) bytes += base::size_of(segment.file);
        for (const fs::path& folder : {recording_.target.parent_path(), work}) {
            if (platform::largest_file(folder).value_or(bytes) < bytes) return base::system_failure(EFBIG);
            if (platform::free_bytes(folder).value_or(bytes) < bytes) return base::system_failure(ENOSPC);
        }
        return {};
    }

    Result<fs::path> make_video(WorkFolder work) {
        const fs::path screen = work.path() / "video.mp4", both = work.path() / "both.mp4";
        fs::path camera = work.path() / "camera.mp4";
        if (auto written = write_video(screen); !written) return base::pass(written);
        const bool joined = recording_.one_file && camera_ && camera_done(join_camera(camera));
        if (lacks_room_) return base::system_failure(ENOSPC);
        const bool burnt = joined && burn_in(camera, screen, both);
        auto video = record_files::place(burnt ? both : screen, [&]() -> Result<fs::path> {
            fs::path name = free_name();
            // Before the video, which after a kill passes for complete. Where the camera can't be put there
            // at all, its segments stay.
            if (joined && !burnt && camera_done(place_camera(camera, name)))
                camera = camera_companion_paths(name).video;
            if (lacks_room_) return base::system_failure(ENOSPC);
            if (auto noted = note_video(burnt ? both : screen, name); !noted) return base::pass(noted);
            return name;
        });
        if (!video)
            return base::fail_because(video.error(), "ролик не переименовался: {}", video.error().text);
        return video;
    }

    // By this the next start after a kill knows it. A file that only has its name may be the video of
    // somebody who recorded the same.
    Result<> note_video(const fs::path& part, const fs::path& video) const {
        auto noted = record_files::modify_history_entry(base::path_text(recording_.base), [&](Json& record) {
            record[record_files::kMadeVideo] = {{"file", base::path_text(video)},
                                                {"size", base::size_of(part)}};
            return true;
        });
        return noted ? Result<>() : base::pass(noted);
    }

    bool burn_in(const fs::path& camera, const fs::path& screen, const fs::path& both) {
        auto burnt = burn_camera(screen, camera, recording_.camera->meta.offset_ms, both);
        if (burnt)
            base::log_info("запись экрана: камера вшита в ролик");
        else
            base::log_warn("запись экрана: камера не вшилась ({}) — оставлена рядом", burnt.error().text);
        camera_burnt_ = burnt && camera_->all_in(camera);
        return burnt.has_value();
    }

    fs::path free_name() const {
        const std::string stem = record_files::display_stem(recording_.target, "запись");
        fs::path video = recording_.target;
        for (int n = 2; is_taken(video); ++n) video.replace_filename(fmt::format("{} ({}).mp4", stem, n));
        return video;
    }

    // Companions that a deleted video has left would pass for ours.
    bool is_taken(const fs::path& video) const {
        std::error_code unknown;
        if (fs::exists(fs::symlink_status(video, unknown))) return true;
        return !recording_.one_file &&
               std::ranges::any_of(record_files::companion_files(video), base::is_regular_file);
    }

    Result<> write_video(const fs::path& part) const {
        auto arguments = screen_->input();
        if (!arguments) return base::pass(arguments);
        for (size_t n = 0; n < sound_.size(); ++n)
            append(*arguments, {"-i", ffmpeg::file_url(encoded_sound_path(recording_.base, n))});
        append(*arguments, screen_->output());
        append(*arguments, {"-c:a", "copy"});
        for (size_t n = 0; n < sound_.size(); ++n) {
            const std::string metadata = fmt::format("-metadata:s:a:{}", n), &title = sound_[n].title;
            append(*arguments,
                   {"-map", fmt::format("{}:a", n + 1), metadata, "handler_name=" + title, metadata,
                    "title=" + title, fmt::format("-disposition:a:{}", n), n == 0 ? "default" : "0"});
        }
        if (recording_.duration_ms > 0) append(*arguments, {"-t", seconds_text(recording_.duration_ms)});
        return convert(*arguments, part, recording_.duration_ms);
    }

    // ---- Companions. The video stands without them, but waits for those that only lacked room.

    void add_tracks(const fs::path& video) const {
        if (sound_.size() < 2) return;
        if (auto copied = copy_sides(video); !copied)
            base::log_warn("запись экрана: дорожки звука отдельными файлами не записались: {}",
                           copied.error().text);
    }

    void add_camera(const fs::path& video) const {
        if (camera_ && !has_camera(video) && camera_done(make_camera(video)))
            base::log_info("запись экрана: камера собрана, сдвиг {} мс", recording_.camera->meta.offset_ms);
    }

    void add_clean_mic(const fs::path& video) const {
        auto clean = write_clean_mic(video);
        if (clean) return;
        base::log_warn("запись экрана: чистая копия микрофона не сохранилась: {}", clean.error().text);
        if (clean.error().full_disk()) lacks_room_ = true;
    }

    bool camera_done(const Result<>& done) const {
        if (done) return true;
        base::log_warn("запись экрана: камера не собралась: {} — отрезки оставлены в {}", done.error().text,
                       base::path_text(recording_.base.parent_path()));
        if (done.error().full_disk()) lacks_room_ = true;
        return false;
    }

    Result<> make_camera(const fs::path& video) const {
        auto work = WorkFolder::make(video.parent_path());
        if (!work) return base::pass(work);
        const fs::path part = work->path() / "camera.mp4";
        if (auto joined = join_camera(part); !joined) return joined;
        return place_camera(part, video);
    }

    Result<> join_camera(const fs::path& part) const {
        auto arguments = camera_->input();
        if (!arguments) return base::pass(arguments);
        append(*arguments, camera_->output());
        append(*arguments, {"-t", seconds_text(camera_->length_ms())});
        return convert(*arguments, part, camera_->length_ms());
    }

    Result<> place_camera(const fs::path& part, const fs::path& video) const {
        if (auto folder = ensure_companion_dir(video); !folder) return base::pass(folder);
        const CameraCompanions files = camera_companion_paths(video);
        if (auto moved = record_files::place_over(part, files.video); !moved) return moved;
        auto described = base::write_atomic(
            files.description, camera_json_text(recording_.camera->meta, recording_.camera->device), 0666);
        if (described) return {};
        base::remove_quietly(files.video);
        return base::fail_because(described.error(), "описание камеры не записалось: {}",
                                  described.error().text);
    }

    // The export takes it in place of the microphone's stream, so it starts where that does.
    Result<> write_clean_mic(const fs::path& video) const {
        if (!recording_.mic || record_files::has_companion(clean_mic_path(video))) return {};
        AssemblyTrack clean = *recording_.mic;
        clean.path = live_filters::clean_copy_path(clean.path);
        if (!base::is_regular_file(clean.path)) return {};
        if (auto folder = ensure_companion_dir(video); !folder) return base::pass(folder);
        auto work = WorkFolder::make(video.parent_path());
        if (!work) return base::pass(work);
        const fs::path part = work->path() / "mic.m4a";
        Arguments arguments = track_input(clean);
        append(arguments, {"-af", lead_filter(clean) + "apad", "-t", seconds_text(recording_.duration_ms),
                           "-c:a", "aac", "-b:a", "160k"});
        if (auto run = convert(arguments, part, recording_.duration_ms); !run) return run;
        return record_files::place_over(part, clean_mic_path(video));
    }

    // The cursor trail stays: the editor reads it.
    void remove_sources(const fs::path& video) const {
        if (camera_ &&
            (camera_burnt_ || (has_camera(video) && camera_->all_in(camera_companion_paths(video).video))))
            camera_->remove_sources();
        const TrackPaths tracks = track_paths(recording_.base);
        if (recording_.one_file || record_files::has_companion(clean_mic_path(video)))
            base::remove_quietly(live_filters::clean_copy_path(tracks.mic48));
        for (const fs::path& file : {live_filters::clean_copy_path(tracks.sys48), tracks.mic48, tracks.sys48})
            base::remove_quietly(file);
        screen_->remove_sources();
    }

    const RecordingAssembly& recording_;
    const std::vector<SoundStream> sound_;
    std::optional<JoinedSegments> screen_, camera_;
    bool camera_burnt_ = false;
    mutable std::atomic<bool> lacks_room_ = false;
};

std::unexpected<base::Error> missing_folder(const fs::path& folder) {
    return base::fail("нет папки «{}»", base::path_text(folder));
}

}  // namespace

Result<fs::path> target_within_reach(const fs::path& target) {
    const fs::path planned = target.parent_path();
    if (base::is_folder_in_reach(planned)) return target;
    auto present = ensure_recordings_dir(config::load());
    if (!present) return missing_folder(planned);
    base::log_warn("запись экрана: папки {} нет — ролик идёт в {}", base::path_text(planned),
                   base::path_text(*present));
    return *present / target.filename();
}

Result<fs::path> assemble_recording(const RecordingAssembly& recording) {
    auto is_too_large = [](const Result<fs::path>& video) { return !video && video.error().too_large(); };
    const fs::path planned = recording.target.parent_path();
    auto video = Assembly(recording).run();
    // Its disk was pulled out.
    if (!video && !base::is_folder_in_reach(planned)) return missing_folder(planned);
    if (!is_too_large(video)) return video;
    auto present = ensure_recordings_dir(config::load());
    if (std::error_code unknown; present && !fs::equivalent(*present, planned, unknown)) {
        base::log_warn("запись экрана: диск папки {} не хранит таких больших файлов — ролик идёт в {}",
                       base::path_text(planned), base::path_text(*present));
        RecordingAssembly elsewhere = recording;
        elsewhere.target = *present / recording.target.filename();
        video = Assembly(elsewhere).run();
    }
    if (is_too_large(video)) return base::fail_because(video.error(), kDiskOfSmallFiles);
    return video;
}

Result<fs::path> complete_assembly(const RecordingAssembly& recording) {
    return Assembly(recording).resume();
}

Json segments_json(const std::vector<VideoSegment>& segments) {
    Json list = Json::array();
    for (const VideoSegment& segment : segments)
        list.push_back({{"n", segment.n},
                        {"at_ms", segment.at_ms},
                        {"video_ms", segment.video_ms ? Json(*segment.video_ms) : Json()}});
    return list;
}

Json camera_fields(const std::optional<CameraTake>& camera) {
    return {{"camera_device", camera ? Json(camera->device) : Json()},
            {"camera_size", camera ? Json{camera->meta.width, camera->meta.height} : Json()},
            {"camera_offset_ms", camera ? Json(camera->meta.offset_ms) : Json()},
            {"camera_segments", camera ? segments_json(camera->segments) : Json()}};
}

}  // namespace screenrec
