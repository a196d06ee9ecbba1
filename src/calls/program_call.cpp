#include "calls/program_call.h"

#include <algorithm>

namespace calls {

using namespace std::chrono_literals;

namespace {

constexpr auto kMicRecency = 5s, kOutputRecency = 20s;
constexpr auto kHold = 6s, kJointHold = 20s;  // twice that in a browser, whose pages try the microphone out
constexpr auto kSignal = 3s;                  // longer than what tells of a message
constexpr auto kGoneGrace = 12s;
constexpr auto kReopening = 1500ms;  // as long as programs take to change the device
// Programs made of a browser close a call's output so late. What plays longer was never hung up.
constexpr auto kLateOutput = 7s;

bool within(const std::optional<Instant>& seen, Instant now, Instant::duration time) {
    return seen && now - *seen <= time;
}

bool lasts(const std::optional<Instant>& since, Instant now, Instant::duration time) {
    return since && now - *since >= time;
}

void keep_since(std::optional<Instant>& since, bool holds, Instant now) {
    since = holds ? std::optional(since.value_or(now)) : std::nullopt;
}

}  // namespace

ProgramCall::ProgramCall(const std::string& id, const AudioHolder& holder, Instant last_check)
    : app{holder.name, id}, browser(holder.browser), last_check_(last_check) {}

void ProgramCall::see(const AudioHolder& holder, const SoundUse& use, Instant now) {
    if (mute_ && mute_->end) mute_.reset();
    if (!holder.microphone.empty())
        see_microphone(holder, use, now);
    else if (uses_microphone())
        see_none(holder, use, now);
    if (mute_) mutes_->add(*mute_);
    if (holder.mic) mic_seen_ = now;
    if (holder.output) output_seen_ = now;

    const bool uses_both = within(mic_seen_, now, kMicRecency) && within(output_seen_, now, kOutputRecency);
    uses_sound_ = within(mic_seen_, now, kMicRecency) || within(output_seen_, now, kOutputRecency);
    keep_since(both_since_, holder.mic && holder.output, now);
    keep_since(missing_since_, !uses_both, now);
    keep_since(silent_since_, !holder.output, now);
    fell_silent_ = let_go_ && (fell_silent_ || silent_since_);
    if (!noticed_ || tentative_) {
        // Who answers a voice message with one is in no call: there the others are heard, too. Some programs
        // play only while somebody speaks; browsers play on, if only silence, as long as they listen.
        const bool plays = !lasts(silent_since_, now, kReopening);
        keep_since(heard_since_, uses_both && holder.output, now);
        const bool is_heard = lasts(heard_since_, now, kSignal) && !heard_silence;
        is_heard_ = active_since_ && (is_heard_ || is_heard);
        if (!active_since_) first_word_ = last_check_;
        if (!active_since_ && !noticed_) decided = answered = false;  // that one came to nothing
        keep_since(active_since_, selected && uses_both && (plays || (is_heard_ && !browser)), now);
        notice(now);
    }
    last_check_ = now;
}

void ProgramCall::notice(Instant now) {
    const int patience = browser ? 2 : 1;
    if (lasts(active_since_, now, kHold * patience) && is_heard_ && !hung_up_) {
        if (!noticed_) begun_ = *active_since_;
        if (std::exchange(tentative_, false)) decided = false;
        noticed_ = true;
    } else if (!noticed_ && selected && lasts(both_since_, now, kJointHold * patience)) {
        begun_ = *both_since_;
        noticed_ = tentative_ = true;
    }
}

void ProgramCall::see_microphone(const AudioHolder& holder, const SoundUse& use, Instant now) {
    if (lasts(away_since_, now, kReopening) && !lost_)
        mute_ = {*away_since_, last_check_};
    else if (holder.muted)
        mute_ = mute_.value_or(audio_in::Pause{now, {}});
    else if (mute_)
        mute_->end = last_check_;
    if (holder.muted && (noticed_ || (active_since_ && holder.output))) mic_seen_ = now;
    away_since_.reset();
    let_go_.reset();
    lost_ = hung_up_ = false;
    microphone_ = holder.microphone;
    playing_ = holder.playing;
    restarts_ = use.restarts;
}

void ProgramCall::see_none(const AudioHolder& holder, const SoundUse& use, Instant now) {
    if (!away_since_) away_since_ = now;
    if (!lasts(away_since_, now, kReopening))
        lost_ = lost_ || use.restarts != restarts_ || std::ranges::count(use.microphones, microphone_) == 0;
    const bool goes_on = lost_ ? holder.output : plays_on(holder) && lasts(away_since_, now, kLateOutput);
    if (!noticed_ || !goes_on) {
        let_go_ = let_go_.value_or(now);
        hung_up_ = !lost_ && !plays_on(holder) && lasts(away_since_, now, kReopening);
        return;
    }
    let_go_.reset();
    mic_seen_ = now;
    if (!lost_) mute_ = {*away_since_, {}};
}

// In a browser that may be any page.
bool ProgramCall::plays_on(const AudioHolder& holder) const {
    return !browser && std::ranges::any_of(holder.playing, [this](uint32_t stream) {
        return std::ranges::count(playing_, stream) > 0;
    });
}

bool ProgramCall::is_followed_by(const AudioHolder& holder, Instant now) const {
    if (!noticed_ || !holder.mic || !let_go_ || lost_ || !lasts(away_since_, now, kReopening)) return false;
    if (holder.microphone != microphone_) return false;  // a headset takes seconds to connect
    const bool has_new_output = std::ranges::any_of(
        holder.playing, [this](uint32_t stream) { return std::ranges::count(playing_, stream) == 0; });
    return !plays_on(holder) || has_new_output;
}

bool ProgramCall::is_over(Instant now) const {
    return noticed_ && lasts(missing_since_, now, kGoneGrace);
}

}  // namespace calls
