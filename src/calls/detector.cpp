#include "calls/detector.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "calls/ear.h"
#include "calls/finishing.h"
#include "calls/rules.h"
#include "config/config.h"
#include "platform/sound_in.h"

namespace calls {

using namespace std::chrono_literals;

namespace {

// Calls may follow each other within two seconds, so whoever has a microphone is looked at in every turn.
constexpr std::chrono::milliseconds kPeriod = 2s, kCallPeriod = 250ms;
constexpr auto kStartWindow = 20s;
constexpr auto kLongestBreak = 10min;
constexpr auto kLongestHold = 60s;
constexpr auto kLastSound = 2s;  // as late as a program is known to be silent

}  // namespace

Detector::Detector(Calls& calls, std::function<SoundUse()> sound) : calls_(calls), sound_(std::move(sound)) {}

void Detector::start() {
    auto thread = base::spawn("kv-call-detect", [this](const base::CancelFlag& stop) {
        while (!stop.wait_for(kCallPeriod)) base::run_guarded("kv-call-detect", [this] { turn(); });
    });
    if (thread)
        thread_ = std::move(*thread);
    else
        base::log_error("детектор: {}", thread.error().text);
}

// People begin to speak as soon as their program has the microphone.
void Detector::turn() {
    const Instant now = calls_.services.now();
    if (now >= next_check_ || platform::sound_in().users_changed()) next_check_ = now + check();
}

std::chrono::milliseconds Detector::check() {
    base::Json settings = config::load();
    if (!config::is_on(settings, "calls.enabled") || config::is_first_run(settings)) {
        calls_.listen_ahead(false);
        followed_.clear();  // nobody follows them any more
        return kPeriod;
    }
    observe(settings);
    hear_answers(settings);
    follow_recording();
    end_recording();
    forget_ended();
    for (Followed* own : undecided()) decide(*own, settings);
    publish();  // first: the pages ask for it when a recording stops
    const bool listens_on = is_listening_ahead(settings);
    stop_ended(listens_on);
    calls_.listen_ahead(listens_on);
    const bool may_call = std::ranges::any_of(followed_, [](const Followed& own) {
        return own.selected && own.call.microphone().state() != MicrophoneUse::unused;
    });
    return may_call ? kCallPeriod : kPeriod;
}

void Detector::observe(const base::Json& settings) {
    const SoundUse use = sound_();
    last_check_ = std::exchange(now_, calls_.services.now());
    if (!first_check_) first_check_ = last_check_ = now_;
    for (const auto& [id, holder] : use.programs) {
        Followed* last = call_of(id);
        if (!last)
            followed_.push_back({.call = ProgramCall(id, holder, last_check_)});
        else if (last->call.is_followed_by(holder, now_) || has_fallen_silent(*last))
            succeed(*last);
    }
    for (Followed& own : followed_) {
        ProgramCall& call = own.call;
        if (own.replaced) continue;
        // The last try came to nothing.
        if (!call.is_noticed() && !call.may_become_one()) own.decided = own.answered = false;
        const bool was_tentative = call.is_tentative();
        auto holder = use.programs.find(call.app.id);
        own.selected = rule_for_app(settings, call.app.id) != CallRule::off;
        call.see(holder == use.programs.end() ? AudioHolder{} : holder->second, use, own.selected, now_);
        if (was_tentative && !call.is_tentative()) own.decided = false;
        if (call.microphone().state() != MicrophoneUse::held) own.unsure = false;
    }
}

void Detector::succeed(Followed& last) {
    last.replaced = true;
    const bool was_stopped = last.recording > 0 && &last != recorded_;  // by hand
    const bool is_unwanted = last.declined || was_stopped || (last.unsure && last.recording == 0);
    const bool goes_on = last.call.microphone().state() == MicrophoneUse::held;
    followed_.push_back({.call = last.call.next(last_check_), .unsure = goes_on && is_unwanted});
}

// Some programs hold everything all day: what is said there after a long break is another call.
bool Detector::has_fallen_silent(const Followed& own) const {
    const Instant since = now_ - kLongestBreak;
    if (!own.call.is_noticed() || own.call.microphone().state() != MicrophoneUse::held) return false;
    auto running = &own == recorded_ ? calls_.recording() : nullptr;
    if (running && (running->has_video() || running->user_spoke.load() >= since)) return false;
    return own.call.is_quiet_since(since);
}

void Detector::hear_answers(const base::Json& settings) {
    const auto declined = calls_.take_declined();
    for (Followed& own : followed_) {
        own.declined = own.declined || own.call.app.id == declined;
        own.answered = own.answered || own.declined || snoozed_until(settings, own.call.app.id);
    }
}

Detector::Followed* Detector::call_of(const std::string& id) {
    auto own = std::ranges::find_if(
        followed_, [&](const Followed& other) { return other.call.app.id == id && !other.replaced; });
    return own == followed_.end() ? nullptr : &*own;
}

// The recording stays with its call; what was started by hand belongs to the call that its program is in.
void Detector::follow_recording() {
    recorded_ = nullptr;
    auto running = calls_.recording();
    if (!running || !running->is_call) return;
    auto own = std::ranges::find(followed_, running->number, &Followed::recording);
    recorded_ = own == followed_.end() ? call_of(base::lower_ascii(running->app.id)) : &*own;
    if (!recorded_) return;
    const ProgramCall& call = recorded_->call;
    if (const auto& mute = call.microphone().mute()) running->mutes.add(*mute);
    recorded_->recording = running->number;
    recorded_->decided = recorded_->answered = true;
    if (call.is_noticed())
        running->doubt(may_be_over_since(call), call.has_hung_up());
    else
        recorded_ = nullptr;  // it may come to nothing
}

// Also when the next call begins: whoever presses the key then means that one.
void Detector::end_recording() {
    if (!recorded_) return;
    const ProgramCall& call = recorded_->call;
    const bool next_waits = std::ranges::any_of(undecided(), [&](const Followed* other) {
        return call.has_hung_up() || (!other->call.is_tentative() && gives_way(call, other->call));
    });
    const bool next_begins = call.has_hung_up() && std::ranges::any_of(followed_, &Followed::may_come);
    if (!recorded_->replaced && !call.is_over(now_) && !next_waits && !next_begins) return;
    base::log_info("созвон {} кончился — останавливаю запись", call.app.id);
    if (call.microphone().state() == MicrophoneUse::held && !recorded_->replaced) succeed(*recorded_);
    last_recorded_ = {call.app.id, call.microphone().let_go().value_or(now_)};
    ended_ = recorded_->recording;
    recorded_ = nullptr;
}

// A program that keeps its microphone is in its call no more when nobody is heard there while another begins.
std::optional<Instant> Detector::may_be_over_since(const ProgramCall& call) const {
    if (auto since = call.may_be_over_since()) return since;
    for (const Followed& other : followed_) {
        const bool begins = other.call.may_become_one() || (other.call.is_noticed() && other.selected);
        if (begins && !other.decided && gives_way(call, other.call)) return other.call.begun();
    }
    return std::nullopt;
}

// Nobody is heard in it since the other's program took the microphone. What is remembered no more would be
// lost to both.
bool Detector::gives_way(const ProgramCall& call, const ProgramCall& next) const {
    return !next.is_left_open() && now_ - next.begun() < Ear::kMemory &&
           call.is_quiet_since(next.begun() + kLastSound);
}

// It may have begun; or the user was muted before anything was decided, which shows within seconds.
bool Detector::Followed::may_come() const {
    return call.may_become_one() ||
           (call.is_noticed() && selected && !decided && call.microphone().let_go() && !call.has_hung_up());
}

void Detector::stop_ended(bool listens_on) {
    if (ended_) calls_.stop(*ended_, listens_on);
    ended_.reset();
}

void Detector::forget_ended() {
    for (auto own = followed_.begin(); own != followed_.end();) {
        const ProgramCall& call = own->call;
        const bool goes = call.is_noticed() ? own->replaced || call.is_over(now_) : !call.uses_sound();
        if (!goes || &*own == recorded_) {
            ++own;
            continue;
        }
        const Followed ended = *own;
        own = followed_.erase(own);
        if (!ended.call.is_noticed() || ended_ == ended.recording) continue;
        tell_end(ended.call.app);
    }
}

void Detector::tell_end(const CallApp& app) {
    if (calls_.is_recording())
        return base::log_info("созвон {} кончился — идущую запись не трогаю, она не про него", app.id);
    if (std::ranges::any_of(followed_, &Followed::is_offered)) return;  // the badge is about that one
    // The call's recording may have been stopped by hand a moment ago: its cards stay.
    if (!calls_.is_saving() && calls_.last_saved().is_null()) calls_.badge.hide();
    calls_.services.emit("call:gone", base::Json::object());
}

// Call programs come before all others.
std::vector<Detector::Followed*> Detector::undecided() {
    std::vector<Followed*> found;
    for (Followed& own : followed_)
        if (own.call.is_noticed() && own.selected && !own.decided && !own.call.microphone().let_go())
            found.push_back(&own);
    std::ranges::sort(found, {}, [](const Followed* own) {
        return std::pair(!is_call_app(own->call.app.id), own->call.app.id);
    });
    return found;
}

void Detector::decide(Followed& own, const base::Json& settings) {
    if (recorded_) return;  // its turn comes when that call has ended
    if (!ended_ && calls_.is_recording()) {
        own.decided = calls_.recording() != nullptr;  // by hand, and not as a call of this program
        return;
    }
    const CallApp& app = own.call.app;
    const CallRule rule = rule_for_app(settings, app.id);
    const std::string doubt = rule == CallRule::ask ? "" : doubt_about(own);
    const bool asks = rule == CallRule::ask || !doubt.empty();
    if (asks && is_newer_offered(own.call)) return;

    own.decided = true;
    base::log_info("созвон обнаружен: {} ({}), правило «{}»", app.name, app.id, rule_name(rule));
    if (auto until = snoozed_until(settings, app.id))
        return base::log_info("созвон {}: пауза до {} — не спрашиваю и не пишу", app.name,
                              base::format_time(base::local_time(*until), "%H:%M"));
    if (!doubt.empty()) base::log_info("созвон {}", doubt);
    if (own.declined || (asks && own.asked))
        return base::log_info("созвон {}: уже спросили или ответили «Не писать» — не пишу", app.name);
    if (asks) return ask(own, rule);
    record(own, rule);
}

// It may have begun before the program did.
bool Detector::was_at_start(const ProgramCall& call) const {
    return call.begun() - *first_check_ < kStartWindow;
}

// Why it is asked about, although it should be recorded unasked.
std::string Detector::doubt_about(const Followed& own) const {
    const ProgramCall& call = own.call;
    const std::string& name = call.app.name;
    if (was_at_start(call)) return name + " шёл уже при запуске программы — спрашиваю, а не пишу молча";
    if (call.is_tentative()) return name + " пока молчит — спрашиваю; зазвучит — начну по правилу";
    if (own.unsure) return name + ": возможно, это тот, что писать не надо, — спрашиваю";
    return "";
}

bool Detector::is_newer_offered(const ProgramCall& call) const {
    return std::ranges::any_of(followed_, [&](const Followed& other) {
        return &other.call != &call && other.is_offered() && other.call.begun() > call.begun();
    });
}

// An offer that nobody has answered comes again when its place is free.
void Detector::withdraw_other_offers(const Followed& shown) {
    for (Followed& own : followed_)
        if (&own != &shown && own.is_offered()) own.asked = own.decided = false;
}

// Who was recording a call hears the question again when he takes it up after a while: from outside that
// looks like the next call in the same program.
bool Detector::may_go_on(const ProgramCall& call) const {
    const auto& [id, ended] = last_recorded_;
    return id == call.app.id && call.begun() - ended < kLongestHold;
}

// Where a program is open all day, what was said before may belong to a call in another one.
NoticedCall Detector::heard_of(const ProgramCall& call) const {
    const Instant first = call.first_word();
    return {
        call.is_left_open() ? std::max(first, last_recorded_.second) : first, {}, call.microphone().mutes()};
}

// It takes seconds to know that it is a call, and people begin with who they are.
bool Detector::is_listening_ahead(const base::Json& settings) const {
    return std::ranges::any_of(followed_, [&](const Followed& own) {
        if (own.answered || !(own.may_come() || own.call.is_tentative() || own.is_offered())) return false;
        const CallRule rule = rule_for_app(settings, own.call.app.id);
        const bool records = rule == CallRule::audio || rule == CallRule::video;
        return may_go_on(own.call) || (records && !was_at_start(own.call) && !own.unsure);
    });
}

void Detector::ask(Followed& own, CallRule rule) {
    const ProgramCall& call = own.call;
    std::optional<NoticedCall> heard;
    if (rule != CallRule::ask || may_go_on(call)) heard = heard_of(call);
    stop_ended(heard.has_value());
    withdraw_other_offers(own);
    own.asked = true;
    calls_.set_detected(call.app, call.app);
    calls_.offer(call.app, heard);
}

void Detector::record(Followed& own, CallRule rule) {
    withdraw_other_offers(own);
    const ProgramCall& call = own.call;
    NoticedCall noticed = heard_of(call);
    noticed.last = std::exchange(ended_, {});
    if (rule == CallRule::video)
        calls_.start_with_video(call.app, noticed);
    else if (auto started = calls_.start(call.app, true, {}, noticed); !started)
        report_failed_start(calls_, "автозапись", started.error());
    follow_recording();
}

// An offer comes before all others, and the newer one before the older.
const Detector::Followed* Detector::shown() const {
    const Followed* best = nullptr;
    auto rank = [this](const Followed& own) { return own.is_offered() ? 2 : &own != recorded_; };
    for (const Followed& own : followed_)
        if (own.call.is_noticed() && own.selected && (!best || rank(own) >= rank(*best))) best = &own;
    return best;
}

void Detector::publish() {
    const Followed* seen = shown();
    const ProgramCall* current = seen && !seen->call.has_hung_up() ? &seen->call : nullptr;
    if (!seen || seen->call.microphone().let_go())
        for (const Followed& own : followed_)
            if (own.call.may_become_one() && !own.call.has_hung_up()) current = &own.call;
    calls_.set_detected(seen ? std::optional(seen->call.app) : std::nullopt,
                        current ? current->app : CallApp{});
}

}  // namespace calls
