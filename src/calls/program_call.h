#pragma once

#include <optional>

#include "calls/programs.h"
#include "calls/recording.h"

namespace calls {

// What a program does with its microphone, as the checks see it.
class MicrophoneUse {
public:
    enum State {
        unused,
        held,     // listening or muted
        away,     // let go; the program may be changing the device, or it plays on
        lost,     // unplugged, or gone with the sound server
        hung_up,  // let go, and what it had played ended, too
    };

    // A call may go on without a microphone; whatever else the program did doesn't.
    void see(const AudioHolder& holder, const SoundUse& use, bool in_call, Instant now);
    // It was away for so long that it takes the microphone for another call.
    bool begins_anew(const AudioHolder& holder, Instant now) const;

    State state() const { return state_; }
    std::optional<Instant> let_go() const { return let_go_; }  // since then its call may be over
    bool does_without() const { return state_ != unused && state_ != held && !let_go_; }
    const std::optional<audio_in::Pause>& mute() const { return mute_; }  // the program doesn't hear the user
    std::shared_ptr<const audio_in::PauseList> mutes() const { return mutes_; }  // all, also those to come

private:
    void see_held(const AudioHolder& holder, const SoundUse& use, Instant now);
    void see_none(const AudioHolder& holder, const SoundUse& use, bool in_call, Instant now);
    bool plays_on(const AudioHolder& holder) const;

    State state_ = unused;
    std::string microphone_;         // that it held last
    std::vector<uint32_t> playing_;  // what it played then
    int restarts_ = 0;               // of the sound server until then
    Instant last_check_, away_since_;
    std::optional<Instant> let_go_;
    std::optional<audio_in::Pause> mute_;
    std::shared_ptr<audio_in::PauseList> mutes_ = std::make_shared<audio_in::PauseList>();
};

// The call of one program, from when it takes the microphone until it lets go: plain rules on what the
// program holds at the instants of the checks.
class ProgramCall {
public:
    ProgramCall(const std::string& id, const AudioHolder& holder, Instant last_check);

    // Selected: the program's rule isn't "off".
    void see(const AudioHolder& holder, const SoundUse& use, bool selected, Instant now);
    // The program let go of its microphone for so long that what it holds now is another call.
    bool is_followed_by(const AudioHolder& holder, Instant now) const {
        return is_noticed() && microphone_.begins_anew(holder, now);
    }

    bool may_become_one() const { return active_since_ && !is_noticed(); }
    bool is_noticed() const { return stage_ != unknown; }
    // It was selected in the middle of what must be a call: to be asked about, until the usual time has
    // passed.
    bool is_tentative() const { return stage_ == tentative; }
    bool is_over(Instant now) const;
    bool uses_sound() const { return uses_sound_; }
    const MicrophoneUse& microphone() const { return microphone_; }

    Instant begun() const { return may_become_one() ? *active_since_ : begun_; }
    Instant first_word() const { return first_word_; }  // the check before: nothing was said earlier
    // Also that of a program which keeps its microphone: since when it plays nothing.
    std::optional<Instant> may_be_over_since() const {
        return microphone_.let_go() ? microphone_.let_go() : silent_since_;
    }
    bool has_hung_up() const { return microphone_.state() == MicrophoneUse::hung_up; }  // that is certain
    bool is_silent_after_hanging_up() const { return has_hung_up() && silent_since_; }  // in a browser, too
    bool fell_silent() const { return fell_silent_; }  // since it let go: a page that plays later is another

    const CallApp app;
    const bool browser;

    bool heard_silence = false;  // nothing else was heard from the computer since it began

private:
    bool takes_part(const AudioHolder& holder) const;
    void weigh(const AudioHolder& holder, bool uses_both, Instant now);
    void notice(bool uses_both, Instant now);

    enum { unknown, tentative, certain } stage_ = unknown;
    MicrophoneUse microphone_;
    bool uses_sound_ = true, fell_silent_ = false;
    Instant last_check_, begun_, first_word_;
    std::optional<Instant> mic_seen_, output_seen_;
    std::optional<Instant> active_since_;   // it is selected and has used both lately
    std::optional<Instant> heard_since_;    // it plays meanwhile
    bool is_heard_ = false;                 // for longer than a signal, and not only silence
    std::optional<Instant> both_since_;     // it uses both at once
    std::optional<Instant> missing_since_;  // it hasn't used one of them lately
    std::optional<Instant> silent_since_;   // it plays nothing
};

}  // namespace calls
