#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/process.h"
#include "base/threads.h"
#include "platform/pictures.h"
#include "screenrec/screenrec.h"

// The way of the screen's and the camera's frames into the converter.
namespace screenrec {

using Instant = std::chrono::steady_clock::time_point;

inline constexpr int64_t kNoGrowth = 15'000;  // ms without a change of its file: a converter hangs

inline Instant now() {
    return std::chrono::steady_clock::now();
}
inline int64_t millis(Instant::duration time) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
}

struct FrameSize {
    int width = 0, height = 0;  // even
    bool operator==(const FrameSize&) const = default;
};

struct Frame {
    std::vector<uint8_t> bytes;  // NV12
    Instant time;
};

// The newest frames, between one source and one reader. Their buffers go round, so that neither waits for the
// other and nothing is allocated after the first frames.
class FrameSlot {
public:
    static constexpr size_t kWaiting = 5;  // a converter may stall for so many frames without losing one

    explicit FrameSlot(FrameSize size) : size_(size) {}
    FrameSize size() const { return size_; }

    void publish(const platform::Picture& picture);
    void lose(base::Error reason);  // no more will come

    bool wait_first(std::chrono::milliseconds time);  // false: none came, or the source was lost
    // Waits for the oldest frame that wasn't taken yet; when the time is up, the last one again. Valid until
    // the next is taken.
    const Frame& take(std::chrono::milliseconds time);
    const Frame& take_newest();   // passes over those before it
    uint64_t generation() const;  // frames so far
    std::optional<base::Error> error() const;

private:
    const Frame& take_of_last(size_t count);  // under the mutex

    const FrameSize size_;
    Frame spare_, taken_;  // the source's, the reader's
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::array<Frame, kWaiting> waiting_;
    uint64_t generation_ = 0, generation_taken_ = 0;
    std::optional<base::Error> error_;
};

// A converter with the thread that feeds it. Each frame goes with the time when it was captured: a converter
// that starts slowly or falls behind costs frames, but never moves the picture against the sound.
class FrameConverter {
public:
    // The arguments are those of its outputs, of which output is the first. The slot must have had a frame.
    static Result<std::unique_ptr<FrameConverter>> start(const fs::path& converter,
                                                         const std::vector<std::string>& outputs,
                                                         fs::path output, std::shared_ptr<FrameSlot> slot);
    ~FrameConverter();  // finishes, and removes the log

    Instant started() const;               // the time at which the output begins
    std::optional<std::string> failure();  // why it has ended by itself
    void kill() { process_.kill(); }

private:
    FrameConverter(base::Process process, fs::path output, std::shared_ptr<FrameSlot> slot);
    void write_frames(const base::CancelFlag& stop);
    bool write_frame(const Frame& frame, int64_t tick);
    int64_t tick_at(Instant instant) const;
    bool wait_while_it_writes(const std::function<bool()>& done) const;

    base::Process process_;
    const fs::path output_;
    const std::shared_ptr<FrameSlot> slot_;
    const Frame& first_;  // the slot's, until the writer takes the next
    const Instant started_;
    base::CancelFlag writer_ended_;
    base::Thread writer_;
};

std::vector<std::pair<std::string, std::string>> converter_variables();  // its environment

std::optional<std::string> ffmpeg_log_last_line(const fs::path& log);  // the last one that says something

}  // namespace screenrec
