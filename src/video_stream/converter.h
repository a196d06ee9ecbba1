#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "base/result.h"
#include "ffmpeg/encoders.h"
#include "video_stream/session.h"

namespace video_stream {

// The one converter of all streams. It writes segments from where it was started to the video's end, and is
// started anew when the viewer goes elsewhere. From any thread.
class StreamConverter {
public:
    using Encoders = std::function<std::vector<ffmpeg::Encoder>()>;  // the video card's first
    static std::vector<ffmpeg::Encoder> usual_encoders();
    explicit StreamConverter(Encoders encoders = usual_encoders);
    ~StreamConverter();

    // Sees to it that this missing segment comes. False: the video has ended before it.
    base::Result<bool> supervise(const StreamSession& session, uint32_t segment);

    bool uses_video_card() const;
    std::optional<fs::path> folder() const;  // of the stream that it served last
    void leave(const fs::path& folder);      // stops if it writes there

private:
    class Run;
    base::Result<bool> restart(const StreamSession& session, uint32_t segment, std::string_view why = {});
    base::Result<bool> after_failure(const StreamSession& session, uint32_t segment,
                                     const std::string& errors);
    bool has_spare_encoder() const { return failed_encoders_ + 1 < encoders_().size(); }

    const Encoders encoders_;
    mutable std::mutex mutex_;
    size_t failed_encoders_ = 0;
    std::unique_ptr<Run> run_;
};

}  // namespace video_stream
