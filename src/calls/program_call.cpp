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

void MicrophoneUse::see(const AudioHolder& holder, const SoundUse& use, bool in_call, Instant now) {
    if (mute_ && mute_->end) mute_.reset();
    if (!holder.microphone.empty())
        see_held(holder, use, now);
    else if (state_ != unused)
        see_none(holder, use, in_call, now);
    if (mute_) mutes_->add(*mute_);
    last_check_ = now;
}

void MicrophoneUse::see_held(const AudioHolder& holder, const SoundUse& use, Instant now) {
    const bool let_go = state_ == away || state_ == hung_up;
    if (let_go && lasts(away_since_, now, kReopening))
        mute_ = {away_since_, last_check_};
    else if (holder.muted)
        mute_ = mute_.value_or(audio_in::Pause{now, {}});
    else if (mute_)
        mute_->end = last_check_;
    state_ = held;
    let_go_.reset();
    microphone_ = holder.microphone;
    playing_ = holder.playing;
    restarts_ = use.restarts;
}

void MicrophoneUse::see_none(const AudioHolder& holder, const SoundUse& use, bool in_call, Instant now) {
    if (state_ == held) {
        state_ = away;
        away_since_ = now;
    }
    const bool is_settled = lasts(away_since_, now, kReopening);
    const bool is_gone = use.restarts != restarts_ || std::ranges::count(use.microphones, microphone_) == 0;
    if (!is_settled && is_gone) state_ = lost;
    if (is_settled && state_ != lost) state_ = plays_on(holder) ? away : hung_up;

    const bool is_muted = state_ == away && lasts(away_since_, now, kLateOutput);
    keep_since(let_go_, !in_call || !(is_muted || (state_ == lost && holder.output)), now);
    if (!let_go_ && is_muted) mute_ = {away_since_, {}};
}

bool MicrophoneUse::begins_anew(const AudioHolder& holder, Instant now) const {
    const bool let_go = state_ == away || state_ == hung_up;
    if (!holder.mic || !let_go_ || !let_go || !lasts(away_since_, now, kReopening)) return false;
    if (holder.microphone != microphone_) return false;  // a headset takes seconds to connect
    const bool has_new_output = std::ranges::any_of(
        holder.playing, [this](uint32_t stream) { return std::ranges::count(playing_, stream) == 0; });
    return !plays_on(holder) || has_new_output;
}

// In a browser that may be any page.
bool MicrophoneUse::plays_on(const AudioHolder& holder) const {
    return !holder.browser && std::ranges::any_of(holder.playing, [this](uint32_t stream) {
        return std::ranges::count(playing_, stream) > 0;
    });
}

ProgramCall::ProgramCall(const std::string& id, const AudioHolder& holder, Instant last_check)
    : app{holder.name, id}, browser(holder.browser), last_check_(last_check) {}

void ProgramCall::see(const AudioHolder& holder, const SoundUse& use, bool selected, Instant now) {
    microphone_.see(holder, use, is_noticed(), now);
    if (takes_part(holder)) mic_seen_ = now;
    if (holder.output) output_seen_ = now;

    const bool used_mic = within(mic_seen_, now, kMicRecency);
    const bool played = within(output_seen_, now, kOutputRecency);
    uses_sound_ = used_mic || played;
    keep_since(both_since_, holder.mic && holder.output, now);
    keep_since(missing_since_, !(used_mic && played), now);
    keep_since(silent_since_, !holder.output, now);
    fell_silent_ = microphone_.let_go() && (fell_silent_ || silent_since_);
    if (stage_ != certain) weigh(holder, selected && used_mic && played, now);
    last_check_ = now;
}

// Also a user who is muted.
bool ProgramCall::takes_part(const AudioHolder& holder) const {
    if (holder.muted && (is_noticed() || (active_since_ && holder.output))) return true;
    return holder.mic || microphone_.does_without();
}

// Who answers a voice message with one is in no call: there the others are heard, too. Some programs play
// only while somebody speaks; browsers play on, if only silence, as long as they listen.
void ProgramCall::weigh(const AudioHolder& holder, bool uses_both, Instant now) {
    const bool plays = !lasts(silent_since_, now, kReopening);
    keep_since(heard_since_, uses_both && holder.output, now);
    is_heard_ = active_since_ && (is_heard_ || (lasts(heard_since_, now, kSignal) && !heard_silence));
    if (!active_since_) first_word_ = last_check_;
    keep_since(active_since_, uses_both && (plays || (is_heard_ && !browser)), now);
    notice(uses_both, now);
}

void ProgramCall::notice(bool uses_both, Instant now) {
    const int patience = browser ? 2 : 1;
    if (lasts(active_since_, now, kHold * patience) && is_heard_ && !has_hung_up()) {
        if (stage_ == unknown) begun_ = *active_since_;
        stage_ = certain;
    } else if (stage_ == unknown && uses_both && lasts(both_since_, now, kJointHold * patience)) {
        begun_ = *both_since_;
        stage_ = tentative;
    }
}

bool ProgramCall::is_over(Instant now) const {
    return is_noticed() && lasts(missing_since_, now, kGoneGrace);
}

}  // namespace calls
