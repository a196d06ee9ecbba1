#include "screenrec/screen_track.h"

#include "base/disk.h"
#include "base/log.h"
#include "screenrec/encoders.h"

namespace screenrec {

ScreenTrack::ScreenTrack(fs::path base, ScreenJob job, std::shared_ptr<const audio_in::PauseList> pauses,
                         const base::Clock& clock)
    : base_(std::move(base)), job_(std::move(job)), pauses_(std::move(pauses)), clock_(clock) {}

ScreenTrack::~ScreenTrack() {
    cancel_start();
    if (starter_ && *starter_) (*starter_)->take();
}

void ScreenTrack::start_segment() {
    job_.output = video_segment_path(base_, ++n_);
    starter_ = base::Worker<FilmingStart>::start("kv-screen-video",
                                                 [job = job_] { return start_screen_video(job); });
}

Result<> ScreenTrack::collect_start() {
    auto starter = *std::exchange(starter_, std::nullopt);
    if (!starter) return base::fail("поток видео не запустился: {}", starter.error().text);
    auto started = starter->take().value_or(base::fail("поток видео упал"));
    if (!started) {
        base::remove_quietly(job_.output);
        return base::pass(started);
    }
    running_ = std::move(*started);
    const Instant start = running_->converter->started();
    if (!first_picture_) {
        first_picture_ = start;
        job_.format = {running_->encoder, running_->slot->size()};
        if (!job_.pointer) start_trail();  // the editor would draw a second one from it
    }
    segments_.push_back({n_, job_.output, millis(pauses_->active_between(*first_picture_, start))});
    changed_ = true;
    file_ = Progress(clock_.millis());
    return {};
}

void ScreenTrack::start_trail() {
    auto trail = CursorTrail::start(cursor_trail_path(base_), job_.format->size, *first_picture_, job_.source,
                                    pauses_);
    if (!trail) return base::log_warn("запись экрана: след мыши не пишется: {}", trail.error().text);
    trail_ = std::move(*trail);
    base::log_info("запись экрана: след мыши пишется");
}

std::optional<base::Error> ScreenTrack::trouble() {
    if (!running_) return std::nullopt;
    if (auto failure = running_->converter->failure()) {
        remember_failed_encoder(running_->encoder);
        return base::Error{*failure};
    }
    if (auto lost = running_->slot->error())
        return base::Error{"захват экрана остановился: " + lost->text, lost->kind};
    if (file_.still_for(base::size_of(running_->output), clock_.millis()) < kNoGrowth) return std::nullopt;
    running_->converter->kill();
    return base::Error{fmt::format("видеофайл не растёт {} с", kNoGrowth / 1000)};
}

void ScreenTrack::close_segment(Instant at) {
    if (!running_) return;
    segments_.back().video_ms = std::max<int64_t>(millis(at - running_->converter->started()), 0);
    changed_ = true;
    finished_bytes_ += base::size_of(running_->output);
    stopper_ = finish_in_background("kv-screen-video-stop", std::move(running_));
}

void ScreenTrack::finish() {
    trail_.reset();
    stopper_.join();
}

void ScreenTrack::lift_area() {
    if (trail_) trail_->follow(std::nullopt);
}

void ScreenTrack::put_area(const Area& area) {
    job_.source = area;
    if (trail_) trail_->follow(area);
}

uint64_t ScreenTrack::bytes() const {
    return finished_bytes_ + (running_ ? base::size_of(running_->output) : 0);
}

}  // namespace screenrec
