#include "screenrec/recorder.h"

#include <atomic>
#include <limits>

#include "base/log.h"
#include "config/config.h"
#include "models/models.h"
#include "platform/machine.h"
#include "record_files/record_files.h"
#include "record_files/work_folder.h"
#include "screenrec/camera_track.h"
#include "screenrec/encoders.h"
#include "screenrec/screen_track.h"
#include "screenrec/sources.h"
#include "screenrec/tracks.h"

namespace screenrec {

using namespace std::chrono_literals;

namespace {

constexpr auto kTurn = 25ms;
constexpr int64_t kSlowChecks = 5000;  // ms
constexpr int kRestarts = 3;
constexpr auto kBeforeDrag = 150ms;    // of the picture before a move are the hand going for the badge
constexpr int64_t kDropIsLate = 1500;  // ms without a button down
constexpr double kFewMinutes = 15;
constexpr const char* kVideoLost = "Видео остановилось. Звук и текст пишутся дальше.";
constexpr const char* kStoppedByUser = "показ остановлен на рабочем столе";

const char* camera_warning(const CameraTrack::Failure& failure) {
    if (failure.reason.busy()) return "Камера занята другой программой\u00a0— экран пишется без неё.";
    if (failure.reason.not_allowed())
        return "Нет доступа к камере\u00a0— экран пишется без неё. Разрешите камеру в настройках системы.";
    return failure.kept ? "Камера отключилась\u00a0— снятое сохранено, экран пишется дальше."
                        : "Камера не включилась\u00a0— экран пишется без неё.";
}

// The editor has to know which filters the microphone has been through already.
Json mic_live_json(const live_filters::LiveTrackResult& live) {
    return {{"failed_at_ms", live.fallback_ms ? Json(*live.fallback_ms) : Json()},
            {"reason", live.reason},
            {"id", live.filter_id},
            {"chain", live.chain}};
}

class Recorder : public VideoRecorder {
public:
    Recorder(VideoPlan plan, RecorderLinks links)
        : plan_(std::move(plan)),
          links_(std::move(links)),
          screen_(plan_.base,
                  {.source = plan_.source,
                   .preset = plan_.preset,
                   .own_window = plan_.own_window,
                   .pointer = plan_.one_file},
                  links_.pauses, *links_.clock) {}

    Result<> launch() {
        auto thread = base::spawn("kv-video-watch", [this](const base::CancelFlag& stop) { run(stop); });
        if (!thread) return base::pass(thread);
        thread_ = std::move(*thread);
        return {};
    }

    bool wants_stop() const override { return wants_stop_; }

    std::optional<RecordingAssembly> end(Instant instant) override {
        thread_ = {};
        instant = std::min(instant, stopped_itself_at_.value_or(instant));
        for (const audio_in::Pause& pause : links_.pauses->all())
            if (pause.start <= instant && instant < pause.end.value_or(Instant::max())) instant = pause.start;
        close_all(instant);
        const auto first = screen_.first_picture();
        if (!first || length_until(instant) <= 0) {
            remove_recording_files(plan_.base);
            return std::nullopt;
        }
        update_record();
        return assembly(instant);
    }

private:
    struct Sound {
        std::unique_ptr<Track> track;
        bool on_disk = false;
        bool warned = false;
    };

    void run(const base::CancelFlag& stop) {
        tracks_origin_ = now();
        if (plan_.camera) camera_.emplace(plan_.base, *plan_.camera, plan_.preset.quality, *links_.clock);
        screen_.start_segment();
        open_tracks();
        const platform::ScreenAwake awake("Запись экрана");
        while (!wants_stop_ && !given_up_ && !stop.wait_for(kTurn)) turn();
    }

    void turn() {
        follow_pauses();
        follow_area();
        if (screen_.start_done()) collect_start();
        if (given_up_) return;
        if (auto trouble = screen_.trouble()) video_stopped(*trouble);
        if (camera_)
            if (auto failure = camera_->watch()) links_.warn("camera_failed", camera_warning(*failure));
        watch_track(mic_, "Звук микрофона не пишется в ролик. Картинка пишется дальше.");
        watch_track(sys_, "Звук компьютера не пишется в ролик. Картинка пишется дальше.");
        watch_filters();
        if (const int64_t time = links_.clock->millis(); time >= next_slow_check_) {
            next_slow_check_ = time + kSlowChecks;
            watch_window();
            watch_display();
            if (stands_still_) go_on();
            watch_disk();
        }
        const bool camera_changed = camera_ && camera_->take_change(), mutes_changed = take_mute_change();
        if (screen_.take_change() || camera_changed || mutes_changed) update_record();
        links_.recorded_bytes(recorded_bytes());
    }

    void ask_for_stop() {
        stopped_itself_at_ = now();
        wants_stop_ = true;
    }

    // ---- Sound

    void open_tracks() {
        using audio_in::CaptureSource;
        const TrackPaths paths = track_paths(plan_.base);
        const TrackTimeline timeline{tracks_origin_, links_.pauses};
        if (plan_.mic)
            mic_.track = Track::open({{CaptureSource::microphone}, paths.mic48, timeline, plan_.mic_chain});
        auto open_system = [&](CaptureSource source) {
            sys_.track = Track::open({source, paths.sys48, timeline, plan_.sys_chain});
        };
        const auto* window = std::get_if<WindowSource>(&plan_.source);
        if (plan_.system_sound && window) {
            if (window->pid > 0) open_system({CaptureSource::application, window->pid});
            if (!sys_.track) {
                base::log_warn(
                    "запись экрана: звук программы для ролика не открылся — пишу весь звук компьютера");
                links_.hears_all_sound();
            }
        }
        if (plan_.system_sound && !sys_.track) open_system({CaptureSource::system});
        if (mic_.track && mic_.track->filtered()) mic_live_ = {.chain = plan_.mic_chain->stored};
        mic_.on_disk = mic_.track != nullptr;
        sys_.on_disk = sys_.track != nullptr;
        mic_.warned = !plan_.mic;
        sys_.warned = !plan_.system_sound;
    }

    void watch_track(Sound& sound, const char* warning) {
        if (sound.track && !sound.track->failed()) return;
        if (!std::exchange(sound.warned, true)) links_.warn("track_failed", warning);
    }

    void watch_filters() {
        if (display_gone_ || !screen_.running()) return;  // that the picture stands matters more
        auto lost = [](const Sound& sound) { return sound.track && sound.track->lost_filters(); };
        if ((lost(mic_) || lost(sys_)) && !std::exchange(told_lost_filters_, true))
            links_.warn("filters_lost", "Фильтры звука не сработали. Звук пишется без них.");
    }

    // ---- The screen's segments

    void picture_runs() {
        links_.clear_warning("video_lost");
        links_.clear_warning("video_resume_failed");
        links_.picture_runs();
    }

    void collect_start() {
        if (!screen_.starting()) return;
        auto started = screen_.collect_start();
        if (started) {
            stands_still_ = false;
            picture_runs();
        } else if (started.error().cancelled()) {
            source_ended(kStoppedByUser);
        } else if (!screen_.first_picture()) {
            give_up(started.error());
        } else if (!watch_window()) {
            // A minimised window gives its first picture when it is back: the next try waits for it at once.
            if (started.error().no_answer()) next_slow_check_ = 0;
            if (std::exchange(stands_still_, true)) return;
            base::log_warn("запись экрана: новый отрезок видео не пошёл: {}", started.error().text);
            links_.warn("video_resume_failed", "Видео не продолжилось. Звук и текст пишутся.");
        }
    }

    void give_up(const base::Error& reason) {
        base::log_warn("запись экрана: видео не пошло: {}", reason.text);
        const char* text = "Видео не записывается. Звук и текст пишутся.";
        if (reason.no_tool())
            text = "Видео не записывается\u00a0— установите пакет ffmpeg. Звук и текст пишутся.";
        if (reason.not_allowed())
            text = "Видео не записывается: сначала запишите экран сами, и рабочий стол спросит разрешение.";
        links_.warn("video_failed", text);
        given_up_ = true;
        mic_.track.reset();
        sys_.track.reset();
        camera_.reset();
        remove_recording_files(plan_.base);
    }

    void go_on() {
        if (screen_.first_picture() && !paused_ && !source_ended_ && !drag_seen_at_ && !screen_.starting() &&
            !screen_.running())
            screen_.start_segment();
    }

    void video_stopped(const base::Error& trouble) {
        if (watch_window()) return;
        if (trouble.cancelled()) return source_ended(kStoppedByUser);
        screen_.close_segment(now());
        if (restarts_ < kRestarts) {
            ++restarts_;
            base::log_warn("запись экрана: видео остановилось ({}) — запускаю заново", trouble.text);
            return go_on();
        }
        base::log_warn("запись экрана: видео остановилось: {}", trouble.text);
        links_.warn("video_lost", kVideoLost);
    }

    // True: the recorded window has been closed.
    bool watch_window() {
        const auto* window = std::get_if<WindowSource>(&plan_.source);
        if (!source_ended_ && window && screen_.first_picture() && !window_by_id(window->number))
            source_ended("окно закрыто");
        return source_ended_;
    }

    // One that has gone gives no pictures until it is back, and the video stands still.
    void watch_display() {
        if (!std::holds_alternative<DisplaySource>(plan_.source) || !screen_.running()) return;
        const bool gone = !screen_request(plan_.source);
        if (std::exchange(display_gone_, gone) == gone) return;
        base::log_info("запись экрана: {}", gone ? "экран отключён, картинка стоит" : "экран вернулся");
        gone ? links_.warn("video_lost", kVideoLost) : picture_runs();
    }

    // Nobody who has ended the picture believes that he is still heard. A call was there before it.
    void source_ended(const char* why) {
        source_ended_ = true;
        screen_.close_segment(now());
        base::log_info("запись экрана: {} — {}", why,
                       plan_.is_call ? "дальше только звук" : "запись закончена");
        if (!plan_.is_call) ask_for_stop();
    }

    // Each pause counts from its own instant, however late it is noticed.
    void follow_pauses() {
        const auto pauses = links_.pauses->all();
        for (; next_pause_ < pauses.size(); ++next_pause_) {
            if (!std::exchange(paused_, true)) pause(pauses[next_pause_].start);
            if (!pauses[next_pause_].end) return;
            paused_ = false;
            go_on();
            if (camera_) camera_->resume();
        }
    }

    void pause(Instant at) {
        if (camera_) camera_->pause(at);
        collect_start();
        screen_.close_segment(at);
    }

    // ---- An area that is dragged isn't filmed until it is dropped

    void follow_area() {
        const auto* area = std::get_if<Area>(&screen_.source());
        if (!area) return;
        for (const AreaMove& move : links_.moves->drain()) {
            collect_start();
            if (move.corner) {
                drop_area({move.corner->first, move.corner->second, area->width, area->height});
                continue;
            }
            screen_.close_segment(move.at - kBeforeDrag);
            screen_.lift_area();
            drag_seen_at_ = links_.clock->millis();
        }
        if (!drag_seen_at_) return;
        if (button_is_down())
            drag_seen_at_ = links_.clock->millis();
        else if (links_.clock->millis() - *drag_seen_at_ >= kDropIsLate)
            drop_area(*area);
    }

    void drop_area(Area area) {
        drag_seen_at_.reset();
        screen_.put_area(area);
        base::log_info("запись области: новое место ({},{}) {}x{} — {}", area.x, area.y, area.width,
                       area.height, paused_ ? "на паузе, начнётся с него" : "новый отрезок");
        screen_.close_segment(now());
        go_on();
    }

    // ---- The disks

    uint64_t recorded_bytes() const { return screen_.bytes() + (camera_ ? camera_->bytes() : 0); }

    double free_bytes(const fs::path& file) {
        if (auto bytes = links_.free_bytes(file.parent_path())) return static_cast<double>(*bytes);
        if (!std::exchange(told_unknown_room_, true))
            base::log_warn("запись экрана: свободное место не узнать — проверка места выключена");
        return std::numeric_limits<double>::infinity();
    }

    // Where the recordings' drive lets others write, the video is made among our own files.
    bool is_made_at_home() {
        if (!made_at_home_) {
            auto work = record_files::WorkFolder::make(plan_.target.parent_path());
            std::error_code unknown;
            made_at_home_ = work && fs::equivalent(work->path() / "..", config::data_dir(), unknown);
        }
        return *made_at_home_;
    }

    // What has been recorded is written once more at the end: where the video is made and where it will lie.
    void watch_disk() {
        const auto recorded = static_cast<double>(recorded_bytes());
        const double recordings = minutes_left(free_bytes(plan_.target) - recorded, plan_.preset);
        const double free_at_home = free_bytes(plan_.base);
        double app = minutes_left(free_at_home - recorded, plan_.preset);
        if (app < kFewMinutes && !is_made_at_home()) app = minutes_left(free_at_home, plan_.preset);
        const double minutes = std::min(recordings, app);
        const Volume volume = app < recordings ? Volume::app : Volume::recordings;
        if (minutes <= 0) {
            base::log_warn("запись экрана: место кончилось ({}) — останавливаю", volume_text(volume));
            links_.warn("disk_full", "Место на диске кончилось — запись остановлена, видео сохранено.");
            ask_for_stop();
        } else if (minutes < kFewMinutes && !std::exchange(told_low_disk_, true)) {
            base::log_warn("запись экрана: места осталось на {:.0f} мин ({})", minutes, volume_text(volume));
            links_.low_disk(volume, minutes);
        }
    }

    // ---- What is handed on

    int64_t lead_ms(Instant sound) const {
        return timeline_ms(*links_.pauses, sound, *screen_.first_picture());
    }
    int64_t length_until(Instant end) const {
        return timeline_ms(*links_.pauses, *screen_.first_picture(), end);
    }

    std::optional<CameraTake> camera_take() const {
        return camera_ ? camera_->take(*links_.pauses, *screen_.first_picture()) : std::nullopt;
    }

    Json muted() const { return muted_parts({tracks_origin_, links_.pauses}, *links_.mutes); }

    bool take_mute_change() {
        const size_t changes = 2 * links_.mutes->all().size() - links_.mutes->paused();
        return std::exchange(mute_changes_, changes) != changes;
    }

    void update_record() {
        if (!screen_.first_picture()) return;
        auto lead = [&](const Sound& sound) {
            return sound.on_disk ? Json(lead_ms(tracks_origin_)) : Json();
        };
        Json members = {{"video_segments", segments_json(screen_.segments())},
                        {"video_lead_ms", {{"mic", lead(mic_)}, {"sys", lead(sys_)}}},
                        {"mic_mutes", muted()},
                        {"video_offset_ms", lead_ms(links_.origin)}};
        if (plan_.camera) members.update(camera_fields(camera_take()));
        if (plan_.one_file) members["video_one_file"] = true;
        if (mic_live_) members["mic_live"] = mic_live_json(*mic_live_);
        auto written = record_files::modify_history_entry(base::path_text(plan_.base), [&](Json& record) {
            record.update(members);
            return true;
        });
        if (!written) base::log_warn("запись экрана: строка Истории не обновилась: {}", written.error().text);
    }

    void close_all(Instant end) {
        // A pause that the last turn didn't see still ends its segment.
        const auto pauses = links_.pauses->all();
        const size_t unseen = next_pause_ + paused_;
        if (unseen < pauses.size()) end = std::min(end, pauses[unseen].start);
        if (camera_) camera_->pause(end);
        screen_.cancel_start();
        if (screen_.starting()) (void)screen_.collect_start();
        screen_.close_segment(end);
        if (sys_.track) sys_.track->finish();
        if (mic_.track) mic_live_ = mic_.track->finish();
        silence(track_paths(plan_.base).mic48, muted());
        screen_.finish();
        if (camera_) camera_->finish(end);
    }

    RecordingAssembly assembly(Instant end) const {
        const TrackPaths paths = track_paths(plan_.base);
        auto track = [&](const Sound& sound, const fs::path& file, int channels) {
            return sound.on_disk ? std::optional(AssemblyTrack{file, -lead_ms(tracks_origin_), channels})
                                 : std::nullopt;
        };
        return {.base = plan_.base,
                .target = plan_.target,
                .segments = screen_.segments(),
                .mic = track(mic_, paths.mic48, 1),
                .sys = track(sys_, paths.sys48, 2),
                .camera = camera_take(),
                .duration_ms = length_until(end),
                .separate_tracks = plan_.separate,
                .one_file = plan_.one_file};
    }

    const VideoPlan plan_;
    const RecorderLinks links_;
    ScreenTrack screen_;
    std::optional<CameraTrack> camera_;
    Sound mic_, sys_;
    Instant tracks_origin_;  // that of the recording's sound may be long before, when a call was noticed late
    std::optional<live_filters::LiveTrackResult> mic_live_;

    size_t next_pause_ = 0;  // the first whose end wasn't seen
    size_t mute_changes_ = 0;
    bool paused_ = false;
    std::optional<int64_t> drag_seen_at_;
    int restarts_ = 0;
    bool given_up_ = false, source_ended_ = false;
    bool display_gone_ = false;
    bool stands_still_ = false;  // the last start failed, and is tried again
    bool told_low_disk_ = false, told_unknown_room_ = false, told_lost_filters_ = false;
    std::optional<bool> made_at_home_;
    int64_t next_slow_check_ = 0;
    std::optional<Instant> stopped_itself_at_;
    std::atomic<bool> wants_stop_ = false;
    base::Thread thread_;  // until it is joined, all of the above is its own
};

}  // namespace

void warm_up(bool camera) {
    if (auto converter = models::resolve_tool("ffmpeg")) (void)ordered_encoders(*converter, std::nullopt);
    if (camera) camera_devices();
}

Result<std::unique_ptr<VideoRecorder>> VideoRecorder::start(VideoPlan plan, RecorderLinks links) {
    auto recorder = std::make_unique<Recorder>(std::move(plan), std::move(links));
    if (auto launched = recorder->launch(); !launched) return base::pass(launched);
    return recorder;
}

}  // namespace screenrec
