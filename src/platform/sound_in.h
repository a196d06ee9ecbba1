#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Live sound: microphones, what the computer plays, what one program plays.
namespace platform {

struct Microphone {
    std::string id;  // stays the same over restarts
    std::string name;
    bool is_default = false;
};

enum class SoundSource {
    microphone,
    computer,  // what all programs play on whatever device, but for this program and what it started
    program,   // what one process and its children play
};

struct SoundRequest {
    SoundSource source = SoundSource::microphone;
    std::string microphone;  // id; empty: the default one, also when that changes
    int process = 0;         // of the program
    uint32_t rate = 48'000;  // Hz; the sound is converted to it
    uint8_t channels = 1;    // or 2
    // The time of the first frame, not in the future; streams with the same start are in step. Without it:
    // when the source is open.
    std::optional<std::chrono::steady_clock::time_point> start{};
};

struct SoundBlock {
    std::span<const float> samples;              // −1 to 1, channels interleaved
    std::chrono::steady_clock::time_point time;  // of the first frame: start + frames so far / rate
    // The id of the device that is heard, empty while there is none. A chosen one that is unplugged is
    // replaced by the default one until it comes back.
    std::string_view microphone{};
};
// On the stream's own thread, in order, about 50 times a second; should return within some 100 ms.
using SoundHandler = std::function<void(const SoundBlock&)>;

// Keeps the timeline, so that nobody else has to: its blocks have no gaps and stay in step with the steady
// clock, whatever the clock of the device does. Where nothing plays, a device is gone or the sound server
// restarts, they hold zeros. A program is as loud as its own slider makes it, as the user hears it.
// Runs until it is destroyed, which first delivers what was captured up to that moment.
class SoundStream {
public:
    virtual ~SoundStream() = default;
};

// Who uses sound at this moment, without this program.
struct SoundUser {
    int process = 0;  // 0: unknown
    std::string name;
    bool listens = false;  // to a microphone
    bool plays = false;
    std::string microphone{};         // the id of the one that it holds, listening or not
    bool muted = false;               // it holds one and takes no sound from it
    std::vector<uint32_t> playing{};  // its streams, each with a number of its own for as long as it lasts
    std::vector<uint32_t> heard{};    // those that aren't silent, while anybody holds a microphone
};

// From any thread; calls wait for the sound server, up to 5 seconds.
class SoundIn {
public:
    virtual ~SoundIn() = default;
    virtual base::Result<std::vector<Microphone>> microphones() = 0;  // the default one first
    // Comes back when the source is open, or with the reason why it isn't.
    virtual base::Result<std::unique_ptr<SoundStream>> open(const SoundRequest& request,
                                                            SoundHandler handler) = 0;
    virtual std::vector<SoundUser> users() = 0;  // empty when the server doesn't answer
    // Since they were last asked for, somebody has taken a microphone or let go of one. Costs next to
    // nothing.
    virtual bool users_changed() { return false; }
    // How often the sound server has been lost. All streams end with it; programs open theirs again.
    virtual int restarts() { return 0; }
};

SoundIn& sound_in();
void replace_sound_in(SoundIn* other);  // for tests; nullptr: the system's again

}  // namespace platform
