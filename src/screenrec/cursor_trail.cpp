#include "screenrec/cursor_trail.h"

#include <fcntl.h>

#include <cmath>

#include "screenrec/filming.h"
#include "screenrec/sources.h"

namespace screenrec {

using namespace std::chrono_literals;

namespace {

constexpr auto kPeriod = 16ms;
constexpr auto kFlush = 1s;
constexpr auto kPlaceStays = 250ms;  // how long the place of a window or display is believed

}  // namespace

std::string TrailLines::header() const {
    return fmt::format("{{\"v\":1,\"w\":{},\"h\":{},\"cursor\":\"hidden\"}}\n", video_.width, video_.height);
}

std::string TrailLines::line(int64_t ms, const std::optional<platform::Pointer>& pointer,
                             const std::optional<platform::Rect>& filmed) {
    Sample sample{last_.value_or(Sample()).x, last_.value_or(Sample()).y};
    if (pointer && filmed) {
        const double x = std::floor(pointer->place.x) - filmed->x,
                     y = std::floor(pointer->place.y) - filmed->y;
        if (x >= 0 && x < filmed->width && y >= 0 && y < filmed->height) {
            // As the frames are: scaled to fit, in the middle.
            const double scale = std::min(video_.width / filmed->width, video_.height / filmed->height);
            sample = {std::lround((video_.width - scale * filmed->width) / 2 + scale * x),
                      std::lround((video_.height - scale * filmed->height) / 2 + scale * y),
                      pointer->left + 2 * pointer->right + 4 * pointer->middle, true};
        }
    }
    if (std::exchange(last_, sample) == sample) return "";
    return fmt::format("[{},{},{},{},{:d},0]\n", ms, sample.x, sample.y, sample.buttons, sample.in_frame);
}

Result<std::unique_ptr<CursorTrail>> CursorTrail::start(const fs::path& file, FrameSize video,
                                                        Instant first_picture, const ScreenSource& source,
                                                        std::shared_ptr<const audio_in::PauseList> pauses) {
    auto trail = std::make_unique<CursorTrail>();
    trail->file_.reset(::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!trail->file_) return base::system_failure();
    const TrailLines lines(video);
    if (auto written = base::write_all(trail->file_.get(), lines.header()); !written)
        return base::pass(written);
    trail->first_picture_ = first_picture;
    trail->pauses_ = std::move(pauses);
    trail->source_ = source;
    auto thread = base::spawn(
        "kv-cursor", [raw = trail.get(), lines](const base::CancelFlag& stop) { raw->sample(lines, stop); });
    if (!thread) return base::pass(thread);
    trail->thread_ = std::move(*thread);
    return trail;
}

void CursorTrail::follow(const std::optional<ScreenSource>& source) {
    std::lock_guard lock(mutex_);
    source_ = source;
    place_read_.reset();
}

std::optional<platform::Rect> CursorTrail::filmed() {
    std::lock_guard lock(mutex_);
    if (!source_) return std::nullopt;
    if (!place_read_ || (!std::holds_alternative<Area>(*source_) && now() - *place_read_ >= kPlaceStays)) {
        auto request = screen_request(*source_);
        place_ = request ? std::optional(request->area) : std::nullopt;
        place_read_ = now();
    }
    return place_;
}

// A trail that can't be written is no reason to disturb the recording.
void CursorTrail::sample(TrailLines lines, const base::CancelFlag& stop) {
    std::string waiting;
    for (Instant flushed = now(); !stop.wait_for(kPeriod);) {
        const Instant instant = now();
        if (!pauses_->is_paused_at(instant))
            waiting += lines.line(millis(pauses_->active_between(first_picture_, instant)),
                                  platform::screen().pointer(), filmed());
        if (instant - flushed < kFlush) continue;
        (void)base::write_all(file_.get(), waiting);
        waiting.clear();
        flushed = instant;
    }
    (void)base::write_all(file_.get(), waiting);
}

}  // namespace screenrec
