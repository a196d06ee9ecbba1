#include "calls/program_call.h"

#include <algorithm>

namespace calls {

using namespace std::chrono_literals;

namespace {

constexpr auto kMicRecency = 5s, kOutputRecency = 20s;
constexpr auto kHold = 6s, kJointHold = 20s;  // twice that in a browser, whose pages try the microphone out
constexpr auto kSignal = 3s;                  // longer than what tells of a message
constexpr auto kGoneGrace = 12s;
constexpr auto kSameMoment = 500ms;
constexpr auto kGap = 1s;  // a page that opens its output anew is silent for less, on a busy computer too
constexpr auto kReopening = 1500ms;  // as long as programs take to change the device
// Programs made of a browser close a call's output so late. What plays longer was never hung up.
constexpr auto kLateOutput = 7s;
constexpr auto kForeword = 3min;

bool within(const std::optional<Instant>& seen, Instant now, Instant::duration time) {
    return seen && now - *seen <= time;
}

bool lasts(const std::optional<Instant>& since, Instant now, Instant::duration time) {
    return since && now - *since >= time;
}

bool has(const auto& all, const auto& one) {
    return std::ranges::count(all, one) > 0;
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
    if (holder.browser && (state_ == unused || state_ == hung_up)) before_ = holder.playing;
    if (mute_) mutes_->add(*mute_);
    last_check_ = now;
}

void MicrophoneUse::see_held(const AudioHolder& holder, const SoundUse& use, Instant now) {
    if (has_let_go() && lasts(since_, now, kReopening))
        mute_ = {since_, last_check_};
    else if (holder.muted)
        mute_ = mute_.value_or(audio_in::Pause{now, {}});
    else if (mute_)
        mute_->end = last_check_;
    if (std::exchange(state_, held) != held) since_ = now;
    // A page may have opened its output for the call, and not used it yet.
    if (!lasts(since_, last_check_, kReopening) && lasts(since_, now, kReopening))
        std::erase_if(before_, [&](uint32_t stream) { return !has(holder.heard, stream); });
    let_go_.reset();
    microphone_ = holder.microphone;
    playing_ = holder.playing;
    restarts_ = use.restarts;
}

void MicrophoneUse::see_none(const AudioHolder& holder, const SoundUse& use, bool in_call, Instant now) {
    if (state_ == held) {
        state_ = away;
        since_ = now;
    }
    const bool is_gone = use.restarts != restarts_ || !has(use.microphones, microphone_);
    keep_since(silent_since_, !plays_on(holder), now);
    if (lasts(since_, now, kReopening)) {
        if (state_ == away && lasts(silent_since_, now, kGap)) state_ = hung_up;
    } else if (is_gone) {
        state_ = lost;
    } else if (!lasts(since_, now, kSameMoment)) {
        // Also what begins then: the tone of a call on hold, or the same output opened anew. Music that was
        // mixed with a browser's call comes later.
        playing_.insert(playing_.end(), holder.playing.begin(), holder.playing.end());
    }
    const bool is_muted = state_ == away && lasts(since_, now, kLateOutput);
    keep_since(let_go_, !in_call || !(is_muted || (state_ == lost && holder.output)), now);
    if (!let_go_ && is_muted) mute_ = {since_, {}};
}

bool MicrophoneUse::begins_anew(const AudioHolder& holder, Instant now) const {
    if (holder.microphone.empty() || !let_go_ || !has_let_go() || !lasts(since_, now, kReopening))
        return false;
    if (holder.microphone != microphone_) return false;  // a headset takes seconds to connect
    if (state_ == hung_up) return true;  // whatever plays by now: Chromium uses the same output again
    // Who was on hold played until now; only another call plays something new beside the old.
    if (!plays_on(holder)) return !lasts(since_, last_check_, kReopening);
    return std::ranges::any_of(
        holder.playing, [this](uint32_t stream) { return !has(playing_, stream) && !has(before_, stream); });
}

MicrophoneUse MicrophoneUse::next() const {
    MicrophoneUse next;
    next.before_ = before_;
    return next;
}

bool MicrophoneUse::plays_on(const AudioHolder& holder) const {
    return std::ranges::any_of(
        holder.playing, [this](uint32_t stream) { return has(playing_, stream) && !has(before_, stream); });
}

bool MicrophoneUse::hears_others(const AudioHolder& holder) const {
    return std::ranges::any_of(holder.heard, [this](uint32_t stream) { return !has(before_, stream); });
}

ProgramCall::ProgramCall(const std::string& id, const AudioHolder& holder, Instant last_check)
    : app{holder.name, id}, browser(holder.browser), last_check_(last_check) {}

ProgramCall ProgramCall::next(Instant last_check) const {
    ProgramCall next(app.id, {.name = app.name, .browser = browser}, last_check);
    next.microphone_ = microphone_.next();
    next.is_left_open_ = microphone_.state() == MicrophoneUse::held;
    return next;
}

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
    keep_since(quiet_since_, holder.heard.empty(), now);
    if (stage_ != certain) weigh(holder, selected && used_mic && played, now);
    last_check_ = now;
}

// Also a user who is muted.
bool ProgramCall::takes_part(const AudioHolder& holder) const {
    if (holder.muted && (is_noticed() || (active_since_ && holder.output))) return true;
    return holder.mic || microphone_.does_without();
}

// Who answers a voice message with one is in no call: there the others are heard, too. Some programs play
// only while somebody speaks; others play on, if only silence, as long as they listen.
void ProgramCall::weigh(const AudioHolder& holder, bool uses_both, Instant now) {
    const bool plays = !lasts(silent_since_, now, kReopening);
    const bool hears = microphone_.hears_others(holder);
    keep_since(plays_since_, uses_both && (is_left_open_ ? hears : holder.output), now);
    is_heard_ = active_since_ && (is_heard_ || hears);
    is_answer_ = active_since_ && (is_answer_ || (is_heard_ && lasts(plays_since_, now, kSignal)));
    if (!active_since_) first_word_ = last_check_;
    keep_since(active_since_, uses_both && (plays || (is_answer_ && !browser)), now);
    // What was said that long before anybody else is heard belongs to no call.
    if (active_since_ && !is_answer_) active_since_ = std::max(*active_since_, now - kForeword);
    notice(uses_both, now);
}

void ProgramCall::notice(bool uses_both, Instant now) {
    const int patience = browser ? 2 : 1;
    is_left_open_ = is_left_open_ && both_since_;
    if (lasts(active_since_, now, kHold * patience) && is_answer_ && !has_hung_up()) {
        if (stage_ == unknown) begun_ = *active_since_;
        stage_ = certain;
    } else if (stage_ == unknown && uses_both && !is_left_open_ &&
               lasts(both_since_, now, kJointHold * patience)) {
        begun_ = *both_since_;
        stage_ = tentative;
    }
}

bool ProgramCall::is_over(Instant now) const {
    return is_noticed() && lasts(missing_since_, now, kGoneGrace);
}

}  // namespace calls
