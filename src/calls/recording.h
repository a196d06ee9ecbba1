#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "audio_in/pauses.h"
#include "base/json.h"
#include "base/threads.h"

// One recording, of a call or of the screen, and the place where its picture joins it.
namespace calls {

namespace fs = std::filesystem;
using audio_in::Instant;

struct CallApp {
    std::string name = "Созвон";  // for the user; it names the files
    std::string id{};             // may be empty
    bool operator==(const CallApp&) const = default;
};

// As much as the recorder has to know of what is filmed.
struct CaptureTarget {
    enum Kind { audio, screen, window, region } kind = audio;
    int pid = 0;  // of a window: only its program is heard

    const char* name() const;  // "audio", "screen", "window", "region"
};

struct Warning {
    std::string kind, text;
};

class Ear;

// The live sound of a recording. The next call's recording may take it over.
struct Ears {
    std::shared_ptr<Ear> mine, theirs;
};

// What the threads of a recording share. It lives until the recording is on the disk. From any thread.
class Recording {
public:
    uint64_t number = 0;  // no two of one run have the same
    CallApp app;
    CaptureTarget target;
    bool is_call = true;
    bool mic = true;  // false: silence is written in its place
    bool only_my_side = false;
    bool separate = true;
    fs::path audio_path;  // the final WAV; its text is the record's key, the working files lie beside it
    fs::path video_path;  // where the finished video shall go; empty without one
    Instant origin;       // when the first sample of both sides was heard
    int64_t begun = 0;    // the same in Unix seconds

    audio_in::PauseList pauses;
    audio_in::PauseList mutes;  // the call's program didn't listen to the user: silence is written for him
    std::atomic<Instant> user_spoke = Instant();  // the last time, or began or paused it
    std::atomic<uint64_t> video_bytes = 0;
    std::atomic<bool> audio_fallback =
        false;  // all the computer's sound instead of the program's: the user is told
    std::atomic<bool> replaced = false;  // the next recording has begun: the pages' news are about that one

    bool has_video() const { return target.kind != CaptureTarget::audio; }
    std::string key() const;

    // Shows on the badge. The last one is kept for a page that loads later.
    void warn(const std::string& kind, const std::string& text);
    void clear_warning(std::string_view kind);  // if it is the last one
    std::optional<Warning> warning() const;
    std::function<void(const Warning&)> on_warning = [](const Warning&) {};

    // Its call may have ended then. What is heard since waits for the answer: nothing when it goes on.
    void doubt(std::optional<Instant> since, bool has_hung_up = true);
    std::optional<Instant> doubted_since() const;
    std::optional<Instant> hung_up_at() const;  // the same, when the program has let go of all sound

    void set_ears(Ears ears);
    Ears ears() const;

    void stop_at(Instant instant);  // Calls::stop does this
    std::optional<Instant> stopped_at() const;
    bool wait_for_stop(std::chrono::milliseconds time) const { return stop_.wait_for(time); }

private:
    mutable std::mutex mutex_;
    std::optional<Warning> warning_;
    std::optional<Instant> doubted_since_, stopped_at_;
    bool has_hung_up_ = false;
    Ears ears_;
    base::CancelFlag stop_;
};

// The picture of a recording with all that belongs to it: screen, camera, the 48 kHz tracks. It watches
// itself and follows the recording's pauses; none of its failures touches the sound and the text. Called on
// the recording's thread, in this order; end, discard and assemble may take their time.
class VideoSide {
public:
    virtual ~VideoSide() = default;

    virtual bool wants_stop() = 0;  // asked ten times a second: the disk is full, the window has gone
    // Ends at the instant of the stop, or where the pause began that lasted then. Answers the video's length;
    // nothing when there never was a picture, and then it leaves no files and isn't called again.
    virtual std::optional<std::chrono::milliseconds> end(Instant instant) = 0;
    virtual void discard() = 0;  // the recording was too short: all working files go
    struct Assembled {
        base::Json members;                        // for the record, as finish_video_in_history takes them
        std::optional<base::ErrorKind> problem{};  // for which there is no video
        std::string missing_folder{};              // where it should have gone
    };
    virtual Assembled assemble() = 0;
};

struct VideoOptions {
    CaptureTarget target;
    fs::path folder;  // of the finished video
    bool mic = true, system_sound = true;
    bool separate = true;  // the video keeps the two sides as tracks of their own, too
    // Called on the recording's thread once its record is written and its badge shows. The recording outlives
    // the answer; null: it goes on without a picture.
    std::function<std::unique_ptr<VideoSide>(Recording&)> start;
};

}  // namespace calls
