#pragma once

#include <atomic>
#include <deque>
#include <mutex>

#include "base/time.h"
#include "platform/media.h"
#include "video_stream/converter.h"

namespace video_stream {

// The opened streams and the answers to a player's requests. From any thread.
class Streams {
public:
    explicit Streams(StreamConverter& converter, const base::Clock& clock = base::steady_clock())
        : converter_(converter), clock_(clock) {}

    base::Result<StreamSession> open(const fs::path& file, const std::string& name);
    platform::MediaAnswer serve(std::string_view path);
    void leave(const std::string& sid);
    void page_closed();  // as if it had left all of them, and those that are being opened

private:
    std::optional<StreamSession> find_session(std::string_view sid) const;
    platform::MediaAnswer serve_segment(const StreamSession& session, uint32_t segment);
    void stop_unwatched(const fs::path& folder);

    StreamConverter& converter_;
    const base::Clock& clock_;
    mutable std::mutex mutex_;
    std::deque<StreamSession> sessions_;  // the oldest first
    std::atomic<int> closed_pages_ = 0;
    std::atomic<uint64_t> segment_requests_ = 0;
};

}  // namespace video_stream
