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
        away,     // let go; the program may be changing the device, or it plays on: muted or on hold
        lost,     // unplugged, or gone with the sound server
        hung_up,  // let go, and silent since then or later
    };

    // A call may go on without a microphone; whatever else the program did doesn't.
    void see(const AudioHolder& holder, const SoundUse& use, bool in_call, Instant now);
    // It was away for so long that it takes the microphone for another call.
    bool begins_anew(const AudioHolder& holder, Instant now) const;
    MicrophoneUse next() const;                          // for that call
    bool hears_others(const AudioHolder& holder) const;  // not only music from before

    State state() const { return state_; }
    std::optional<Instant> let_go() const { return let_go_; }  // since then its call may be over
    bool does_without() const { return state_ != unused && state_ != held && !let_go_; }
    const std::optional<audio_in::Pause>& mute() const { return mute_; }  // the program doesn't hear the user
    std::shared_ptr<const audio_in::PauseList> mutes() const { return mutes_; }  // all, also those to come

private:
    void see_held(const AudioHolder& holder, const SoundUse& use, Instant now);
    void see_none(const AudioHolder& holder, const SoundUse& use, bool in_call, Instant now);
    bool has_let_go() const { return state_ == away || state_ == hung_up; }
    bool plays_on(const AudioHolder& holder) const;

    State state_ = unused;
    Instant last_check_, since_;              // the microphone was taken or let go
    std::string microphone_;                  // that it held last
    std::vector<uint32_t> playing_, before_;  // what it played then, and what a browser played before that
    int restarts_ = 0;                        // of the sound server until then
    std::optional<Instant> silent_since_, let_go_;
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
    // Some programs hold their microphone all day. Nobody else was heard there since.
    bool is_quiet_since(Instant instant) const { return quiet_since_ && *quiet_since_ <= instant; }
    // The program's next call, in which somebody must be heard when it only goes on holding all.
    ProgramCall next(Instant last_check) const;

    bool may_become_one() const { return active_since_ && !is_noticed(); }
    bool is_noticed() const { return stage_ != unknown; }
    // It was selected in the middle of what must be a call, or nobody else is heard: to be asked about.
    bool is_tentative() const { return stage_ == tentative; }
    bool is_over(Instant now) const;
    bool uses_sound() const { return uses_sound_; }
    const MicrophoneUse& microphone() const { return microphone_; }

    Instant begun() const { return may_become_one() ? *active_since_ : begun_; }
    Instant first_word() const { return first_word_; }  // the check before: nothing was said earlier
    // It follows one whose program has gone on holding all.
    bool is_left_open() const { return is_left_open_; }
    // Also that of a program which keeps its microphone: since when it plays nothing.
    std::optional<Instant> may_be_over_since() const {
        return microphone_.let_go() ? microphone_.let_go() : silent_since_;
    }
    bool has_hung_up() const { return microphone_.state() == MicrophoneUse::hung_up; }  // that is certain

    const CallApp app;
    const bool browser;

private:
    bool takes_part(const AudioHolder& holder) const;
    void weigh(const AudioHolder& holder, bool uses_both, Instant now);
    void notice(bool uses_both, Instant now);

    enum { unknown, tentative, certain } stage_ = unknown;
    MicrophoneUse microphone_;
    bool uses_sound_ = true;
    Instant last_check_, begun_, first_word_;
    std::optional<Instant> mic_seen_, output_seen_;
    std::optional<Instant> active_since_;        // it is selected and has used both lately
    std::optional<Instant> plays_since_;         // it plays meanwhile
    bool is_heard_ = false, is_answer_ = false;  // it isn't silent, and plays for longer than a signal
    bool is_left_open_ = false;
    std::optional<Instant> both_since_;     // it uses both at once
    std::optional<Instant> missing_since_;  // it hasn't used one of them lately
    std::optional<Instant> silent_since_;   // it plays nothing
    std::optional<Instant> quiet_since_;    // or only silence
};

}  // namespace calls
