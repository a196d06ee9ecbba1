#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "audio_in/pauses.h"
#include "base/files.h"
#include "live_filters/live_filters.h"
#include "screenrec/frames.h"
#include "screenrec/screenrec.h"

// The sound of a video while it is recorded: files of bare 16-bit samples, 48,000 frames a second.
namespace screenrec {

inline constexpr uint32_t kTrackRate = 48'000;

// Frame n of what a track hears belongs to origin + n / rate; those of the pauses aren't written.
struct TrackTimeline {
    Instant origin;
    std::shared_ptr<const audio_in::PauseList> pauses;
};

// Where the call's program didn't hear the user: [from, to] in milliseconds of a track; null is its end.
Json muted_parts(const TrackTimeline& timeline, const audio_in::PauseList& mutes);
// Silence for what was said there. Mutes are only known afterwards, so the files must be finished.
void silence(const fs::path& microphone, const Json& muted_parts);  // and its clean copy

class TrackWriter {
public:
    // Sets failed when the file takes no more; it drops the rest then.
    static Result<TrackWriter> create(const fs::path& path, std::string label, int channels,
                                      TrackTimeline timeline, base::CancelFlag failed);
    TrackWriter(TrackWriter&&) = default;
    ~TrackWriter() { flush(); }

    void operator()(std::span<const float> samples);

private:
    TrackWriter() = default;
    void flush();

    base::Fd file_;
    std::string label_;
    size_t channels_ = 1;
    TrackTimeline timeline_;
    base::CancelFlag failed_;
    uint64_t frames_ = 0;
    std::vector<int16_t> waiting_;
};

struct TrackRequest {
    audio_in::CaptureSource source;
    fs::path path;
    TrackTimeline timeline;
    std::optional<live_filters::LiveChain> chain;
};

class Track {
public:
    // The microphone has one channel, the others two. A chain that doesn't start is left out.
    static std::unique_ptr<Track> open(const TrackRequest& request);  // null: the log tells why

    bool failed() const { return failed_.is_set(); }
    bool filtered() const { return filters_ != nullptr; }
    bool lost_filters() const { return wants_filters_ && (!filters_ || filters_->gave_up()); }
    // Waits until the file is whole. The answer: why its live filters were given up, if they were.
    std::optional<live_filters::LiveTrackResult> finish();

private:
    Result<audio_in::CaptureSink> filter_sink(const TrackRequest& request);

    std::string label_;
    int channels_ = 1;
    bool wants_filters_ = false;
    base::CancelFlag failed_;
    std::unique_ptr<live_filters::LiveFilterRun> filters_;
    audio_in::CaptureHandle capture_;
};

}  // namespace screenrec
