#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "audio_in/pauses.h"
#include "platform/screen.h"
#include "screenrec/frames.h"

// The video has no pointer in it: the editor draws one from this trail. After a header, one line for each
// change: [ms, x, y, buttons (1 left, 2 right, 4 middle), inside the frame, shape], in pixels of the video.
namespace screenrec {

// Turns samples of the pointer into lines.
class TrailLines {
public:
    explicit TrailLines(FrameSize video) : video_(video) {}
    std::string header() const;
    // filmed: the desktop's pixels that the video shows. "" when nothing has changed.
    std::string line(int64_t ms, const std::optional<platform::Pointer>& pointer,
                     const std::optional<platform::Rect>& filmed);

private:
    struct Sample {
        long x = 0, y = 0;
        int buttons = 0;
        bool in_frame = false;
        bool operator==(const Sample&) const = default;
    };
    const FrameSize video_;
    std::optional<Sample> last_;
};

// Samples until it is destroyed.
class CursorTrail {
public:
    static Result<std::unique_ptr<CursorTrail>> start(const fs::path& file, FrameSize video,
                                                      Instant first_picture, const ScreenSource& source,
                                                      std::shared_ptr<const audio_in::PauseList> pauses);
    void follow(const std::optional<ScreenSource>& source);  // nothing: the area is on its way

private:
    std::optional<platform::Rect> filmed();
    void sample(TrailLines lines, const base::CancelFlag& stop);

    base::Fd file_;
    Instant first_picture_;
    std::shared_ptr<const audio_in::PauseList> pauses_;
    std::mutex mutex_;
    std::optional<ScreenSource> source_;
    std::optional<platform::Rect> place_;
    std::optional<Instant> place_read_;
    base::Thread thread_;
};

}  // namespace screenrec
