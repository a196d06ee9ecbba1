#include "screenrec/tracks.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "audio_in/wav.h"
#include "base/disk.h"
#include "base/log.h"

namespace screenrec {

Json muted_parts(const TrackTimeline& timeline, const audio_in::PauseList& mutes) {
    auto ms_at = [&](audio_in::Instant instant) {
        return timeline.pauses->active_between(timeline.origin, instant) / std::chrono::milliseconds(1);
    };
    Json parts = Json::array();
    for (const audio_in::Pause& mute : mutes.all())
        parts.push_back(Json::array({ms_at(mute.start), mute.end ? Json(ms_at(*mute.end)) : Json()}));
    return parts;
}

namespace {

void silence_file(const fs::path& track, const Json& parts) {
    constexpr int64_t kBytesPerMs = kTrackRate / 1000 * sizeof(int16_t);
    const auto size = static_cast<int64_t>(base::size_of(track));
    auto byte_at = [&](const Json& ms) {
        return ms.is_number_integer() ? std::min(std::clamp<int64_t>(ms, 0, size) * kBytesPerMs, size) : size;
    };
    const std::string second(1000 * kBytesPerMs, '\0');
    for (const Json& part : parts) {
        if (!part.is_array() || part.size() != 2) continue;
        int64_t next = byte_at(part[0]);
        const int64_t end = byte_at(part[1]);
        if (next >= end) continue;
        base::Fd file(::open(track.c_str(), O_WRONLY | O_CLOEXEC));
        Result<> written;
        for (::lseek(file.get(), next, SEEK_SET); written && next < end; next += 1000 * kBytesPerMs)
            written = base::write_all(file.get(),
                                      std::string_view(second).substr(0, static_cast<size_t>(end - next)));
        if (!written) base::log_warn("запись экрана: микрофон не заглушён: {}", written.error().text);
    }
}

}  // namespace

void silence(const fs::path& microphone, const Json& muted_parts) {
    for (const fs::path& file : {microphone, live_filters::clean_copy_path(microphone)})
        silence_file(file, muted_parts);
}

Result<TrackWriter> TrackWriter::create(const fs::path& path, std::string label, int channels,
                                        TrackTimeline timeline, base::CancelFlag failed) {
    TrackWriter writer;
    writer.file_.reset(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!writer.file_) return base::fail("не создать дорожку видео: {}", base::system_error_text(errno));
    writer.label_ = std::move(label);
    writer.channels_ = static_cast<size_t>(channels);
    writer.timeline_ = std::move(timeline);
    writer.failed_ = std::move(failed);
    return writer;
}

void TrackWriter::operator()(std::span<const float> samples) {
    const size_t frames = samples.size() / channels_;
    const auto kept = timeline_.pauses->kept_frames(timeline_.origin, kTrackRate, frames_, frames);
    frames_ += frames;
    for (const audio_in::FrameRange& range : kept)
        for (size_t i = range.first * channels_; i < range.last * channels_; ++i)
            waiting_.push_back(audio_in::to_pcm16(samples[i]));
    // A crash costs half a second at most.
    if (kept.empty() || waiting_.size() >= channels_ * kTrackRate / 2) flush();
}

void TrackWriter::flush() {
    const std::string_view bytes(reinterpret_cast<const char*>(waiting_.data()),
                                 waiting_.size() * sizeof(int16_t));
    if (file_)
        if (auto written = base::write_all(file_.get(), bytes); !written) {
            base::log_warn("запись экрана: дорожка {} не пишется: {}", label_, written.error().text);
            file_.reset();
            failed_.set();
        }
    waiting_.clear();
}

Result<audio_in::CaptureSink> Track::filter_sink(const TrackRequest& request) {
    auto filtered = TrackWriter::create(request.path, label_, channels_, request.timeline, failed_);
    if (!filtered) return base::pass(filtered);
    auto clean = TrackWriter::create(live_filters::clean_copy_path(request.path), label_ + " (чистый)",
                                     channels_, request.timeline, failed_);
    if (!clean) return base::pass(clean);
    auto run = live_filters::LiveFilterRun::start(
        *request.chain,
        {request.path, static_cast<unsigned>(channels_), std::move(*filtered), std::move(*clean)});
    if (!run) return base::pass(run);
    filters_ = std::move(*run);
    base::log_info("запись экрана: живые фильтры {} — {} шт.", label_, request.chain->filters.size());
    return [run = filters_.get()](std::span<const float> block) { run->feed(block); };
}

std::unique_ptr<Track> Track::open(const TrackRequest& request) {
    const bool microphone = request.source.kind == audio_in::CaptureSource::microphone;
    const fs::path clean = live_filters::clean_copy_path(request.path);
    auto track = std::make_unique<Track>();
    track->label_ = microphone ? "микрофона" : "звука компьютера";
    track->channels_ = microphone ? 1 : 2;
    track->wants_filters_ = request.chain.has_value();

    audio_in::CaptureSink sink;
    if (request.chain) {
        auto filtered = track->filter_sink(request);
        if (filtered)
            sink = std::move(*filtered);
        else if (microphone)
            base::log_warn("живые фильтры не запустились ({}) — микрофон без них", filtered.error().text);
        else
            base::log_warn("живые фильтры звука компьютера не запустились ({}) — без них",
                           filtered.error().text);
    }
    if (!sink) {
        base::remove_quietly(clean);
        auto writer = TrackWriter::create(request.path, track->label_, track->channels_, request.timeline,
                                          track->failed_);
        if (!writer) {
            base::log_warn("запись экрана: {}", writer.error().text);
            return nullptr;
        }
        sink = std::move(*writer);
    }

    auto capture = audio_in::start_capture({.source = request.source,
                                            .sample_rate = kTrackRate,
                                            .channels = static_cast<uint16_t>(track->channels_),
                                            .origin = request.timeline.origin},
                                           std::move(sink));
    if (capture) {
        track->capture_ = std::move(*capture);
        return track;
    }
    base::log_warn("запись экрана: {} 48 кГц не открылся: {}", track->label_, capture.error().text);
    track.reset();
    base::remove_quietly(request.path);
    base::remove_quietly(clean);
    return nullptr;
}

std::optional<live_filters::LiveTrackResult> Track::finish() {
    capture_.reset();
    if (!filters_) return std::nullopt;
    auto result = filters_->finish();
    filters_.reset();
    return result;
}

}  // namespace screenrec
