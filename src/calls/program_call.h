#pragma once

#include <optional>

#include "calls/programs.h"
#include "calls/recording.h"

namespace calls {

// The call of one program, from when it takes the microphone until it lets go: plain rules on what the
// program holds at the instants of the checks.
class ProgramCall {
public:
    ProgramCall(const std::string& id, const AudioHolder& holder, Instant last_check);

    void see(const AudioHolder& holder, const SoundUse& use, Instant now);

    // The program let go of its microphone for so long that what it holds now is another call.
    bool is_followed_by(const AudioHolder& holder, Instant now) const;

    bool may_become_one() const { return active_since_ && !noticed_; }
    // Or it was muted before anything was decided, if it isn't over: that shows within seconds.
    bool may_come() const {
        return may_become_one() || (noticed_ && selected && !decided && let_go_ && !hung_up_);
    }
    bool is_noticed() const { return noticed_; }
    // It was selected in the middle of what must be a call: to be asked about, until the usual time has
    // passed.
    bool is_tentative() const { return tentative_; }
    bool is_over(Instant now) const;
    bool uses_sound() const { return uses_sound_; }
    bool uses_microphone() const { return !microphone_.empty(); }  // or has done so

    Instant begun() const { return may_become_one() ? *active_since_ : begun_; }
    Instant first_word() const { return first_word_; }         // the check before: nothing was said earlier
    std::optional<Instant> let_go() const { return let_go_; }  // since then it may be over
    bool is_offered() const { return asked && !answered; }
    // The same, and that of a program which keeps its microphone: since when it plays nothing.
    std::optional<Instant> may_be_over_since() const { return let_go_ ? let_go_ : silent_since_; }
    bool has_hung_up() const { return hung_up_; }                                  // that is certain
    bool is_silent_after_hanging_up() const { return hung_up_ && silent_since_; }  // in a browser, too
    bool fell_silent() const { return fell_silent_; }  // since it let go: a page that plays later is another
    const std::optional<audio_in::Pause>& mute() const { return mute_; }  // the program doesn't hear the user
    std::shared_ptr<const audio_in::PauseList> mutes() const { return mutes_; }  // all, also those to come

    const CallApp app;
    const bool browser;

    bool heard_silence = false;  // nothing else was heard from the computer since it began

    // What the user has said about it, and what was done.
    bool selected = false;  // the program's rule isn't "off"
    bool replaced = false;  // the program is in its next call
    bool decided = false;
    bool asked = false, answered = false, declined = false;
    uint64_t recording = 0;  // its number

private:
    void see_microphone(const AudioHolder& holder, const SoundUse& use, Instant now);
    void see_none(const AudioHolder& holder, const SoundUse& use, Instant now);
    void notice(Instant now);
    bool plays_on(const AudioHolder& holder) const;

    bool noticed_ = false, tentative_ = false, uses_sound_ = true;
    Instant last_check_, begun_, first_word_;
    std::optional<Instant> mic_seen_, output_seen_;
    std::optional<Instant> active_since_;   // it is selected and has used both lately
    std::optional<Instant> heard_since_;    // it plays meanwhile
    bool is_heard_ = false;                 // for longer than a signal, and not only silence
    std::optional<Instant> both_since_;     // it uses both at once
    std::optional<Instant> missing_since_;  // it hasn't used one of them lately
    std::optional<Instant> silent_since_;   // it plays nothing

    std::string microphone_;             // that it held last
    std::vector<uint32_t> playing_;      // what it played then
    int restarts_ = 0;                   // of the sound server until then
    std::optional<Instant> away_since_;  // it holds none
    bool lost_ = false;                  // which was unplugged, or went with the sound server
    bool hung_up_ = false, fell_silent_ = false;
    std::optional<Instant> let_go_;
    std::optional<audio_in::Pause> mute_;
    std::shared_ptr<audio_in::PauseList> mutes_ = std::make_shared<audio_in::PauseList>();
};

}  // namespace calls
