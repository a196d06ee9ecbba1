#include "screenrec/camera_track.h"

#include "base/disk.h"
#include "base/log.h"

namespace screenrec {

namespace {

constexpr int64_t kNoFrames = 5000;  // ms

}  // namespace

CameraTrack::CameraTrack(fs::path base, std::string name, int quality, const base::Clock& clock)
    : base_(std::move(base)), clock_(clock), job_{.camera = std::move(name), .quality = quality} {
    start_segment();
}

CameraTrack::~CameraTrack() {
    job_.cancel.set();
    if (starter_) starter_->take();
}

void CameraTrack::start_segment() {
    job_.output = camera_segment_path(base_, segments_.empty() ? 1 : segments_.back().n + 1);
    auto starter =
        base::Worker<FilmingStart>::start("kv-camera", [job = job_] { return start_camera_recorder(job); });
    if (!starter) return fail("поток камеры не запустился: " + starter.error().text);
    starter_ = std::move(*starter);
}

void CameraTrack::collect_start() {
    auto started = std::exchange(starter_, std::nullopt)->take().value_or(base::fail("поток камеры упал"));
    if (!started && job_.cancel.is_set()) return;
    if (!started) return fail(started.error().text);
    running_ = std::move(*started);
    if (segments_.empty()) {
        size_ = running_->slot->size();
        job_.camera = running_->camera;
        job_.encoder = running_->encoder;
        base::log_info("запись экрана: камера {}×{} через {}", size_.width, size_.height, running_->encoder);
    }
    segments_.push_back({segments_.empty() ? 1 : segments_.back().n + 1, running_->converter->started()});
    changed_ = true;
    frames_ = file_ = Progress(clock_.millis());
    if (pending_stop_) close_segment(*std::exchange(pending_stop_, std::nullopt));
    if (std::exchange(restart_, false)) start_segment();
}

std::optional<std::string> CameraTrack::trouble() {
    if (auto failure = running_->converter->failure()) return failure;
    if (auto lost = running_->slot->error()) return lost->text;
    if (frames_.still_for(running_->slot->generation(), clock_.millis()) >= kNoFrames)
        return fmt::format("камера не шлёт кадры {} с", kNoFrames / 1000);
    if (file_.still_for(base::size_of(running_->output), clock_.millis()) < kNoGrowth) return std::nullopt;
    running_->converter->kill();
    return fmt::format("файл камеры не растёт {} с", kNoGrowth / 1000);
}

std::optional<CameraTrack::Failure> CameraTrack::watch() {
    if (starter_ && starter_->ended()) collect_start();
    if (running_)
        if (auto reason = trouble()) fail(*reason);
    return std::exchange(failure_, std::nullopt);
}

void CameraTrack::close_segment(Instant at) {
    if (!running_) return;
    segments_.back().video_ms = std::max<int64_t>(millis(at - segments_.back().start), 0);
    changed_ = true;
    finished_bytes_ += base::size_of(running_->output);
    stopper_ = finish_in_background("kv-camera-stop", std::move(running_));
}

void CameraTrack::fail(const std::string& reason) {
    failed_ = true;
    failure_ = Failure{tidy_error_text(reason), !segments_.empty()};
    base::log_warn("запись экрана: камера не пишется ({}) — экран пишется дальше{}", failure_->reason,
                   failure_->kept ? ", снятое камерой сохранено" : "");
    close_segment(now());
}

void CameraTrack::pause(Instant at) {
    restart_ = false;
    if (starter_ && !pending_stop_) pending_stop_ = at;
    close_segment(at);
}

void CameraTrack::resume() {
    if (failed_ || running_) return;
    if (starter_)
        restart_ = pending_stop_.has_value();
    else
        start_segment();
}

void CameraTrack::finish(Instant end) {
    pause(end);
    job_.cancel.set();
    if (starter_) collect_start();
    stopper_.join();
    std::erase_if(segments_, [&](const Segment& segment) {
        if (segment.video_ms == 0) base::remove_quietly(camera_segment_path(base_, segment.n));
        return segment.video_ms == 0;
    });
}

std::optional<CameraTake> CameraTrack::take(const audio_in::PauseList& pauses, Instant first_picture) const {
    if (segments_.empty()) return std::nullopt;
    const Instant first = segments_.front().start;
    CameraTake take{.segments = {},
                    .device = std::get<ChosenCamera>(job_.camera).name,
                    .meta = {timeline_ms(pauses, first_picture, first), static_cast<uint32_t>(size_.width),
                             static_cast<uint32_t>(size_.height)}};
    for (const Segment& segment : segments_)
        take.segments.push_back({segment.n, camera_segment_path(base_, segment.n),
                                 timeline_ms(pauses, first, segment.start), segment.video_ms});
    return take;
}

uint64_t CameraTrack::bytes() const {
    return finished_bytes_ + (running_ ? base::size_of(running_->output) : 0);
}

}  // namespace screenrec
