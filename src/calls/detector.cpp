#include "calls/detector.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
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
        seen_.clear();  // nobody follows them any more
        return kPeriod;
    }
    observe(settings);
    hear_answers(settings);
    follow_recording();
    end_recording(settings);
    forget_ended();
    for (ProgramCall* call : undecided()) decide(*call, settings);
    publish();  // first: the pages ask for it when a recording stops
    stop_ended();
    calls_.listen_ahead(is_listening_ahead(settings));
    const bool may_call = std::ranges::any_of(
        seen_, [](const ProgramCall& call) { return call.selected && call.uses_microphone(); });
    return may_call ? kCallPeriod : kPeriod;
}

void Detector::observe(const base::Json& settings) {
    const SoundUse use = sound_();
    const Instant last_check = std::exchange(now_, calls_.services.now());
    if (!first_check_) first_check_ = now_;
    for (const auto& [id, holder] : use.programs) {
        ProgramCall* last = call_of(id);
        if (last && !last->is_followed_by(holder, now_)) continue;
        if (last) last->replaced = true;
        seen_.emplace_back(id, holder, std::max(last_check, *first_check_));
    }
    std::erase_if(refused_, [&](const std::string& id) {
        auto holder = use.programs.find(id);
        return holder == use.programs.end() || !holder->second.output;
    });
    for (ProgramCall& call : seen_) {
        if (call.replaced) continue;
        auto holder = use.programs.find(call.app.id);
        call.selected = rule_for_app(settings, call.app.id) != CallRule::off;
        call.heard_silence = call.browser && calls_.hears_silence(call.begun());
        call.see(holder == use.programs.end() ? AudioHolder{} : holder->second, use, now_);
    }
}

void Detector::hear_answers(const base::Json& settings) {
    const auto declined = calls_.take_declined();
    for (ProgramCall& call : seen_) {
        if (call.replaced) continue;
        call.declined = call.declined || call.app.id == declined;
        call.answered = call.answered || call.declined || snoozed_until(settings, call.app.id);
    }
}

ProgramCall* Detector::call_of(const std::string& id) {
    auto call = std::ranges::find_if(
        seen_, [&](const ProgramCall& other) { return other.app.id == id && !other.replaced; });
    return call == seen_.end() ? nullptr : &*call;
}

// The recording stays with its call; what was started by hand belongs to the call that its program is in.
void Detector::follow_recording() {
    recorded_ = nullptr;
    auto running = calls_.recording();
    if (!running || !running->is_call) return;
    auto call = std::ranges::find(seen_, running->number, &ProgramCall::recording);
    recorded_ = call == seen_.end() ? call_of(base::lower_ascii(running->app.id)) : &*call;
    if (!recorded_) return;
    if (std::exchange(recorded_->recording, running->number) != running->number)
        for (const audio_in::Pause& mute : recorded_->mutes()->all()) running->mutes.add(mute);
    else if (const auto& mute = recorded_->mute())
        running->mutes.add(*mute);
    recorded_->decided = recorded_->answered = true;
    if (recorded_->is_noticed())
        running->doubt(recorded_->may_be_over_since(), recorded_->is_silent_after_hanging_up());
    else
        recorded_ = nullptr;  // it may come to nothing
}

// Also when the next call begins: whoever presses the key then means that one. What is heard since the
// program let go waits when that may be the beginning of a call that is recorded unasked.
void Detector::end_recording(const base::Json& settings) {
    if (!recorded_) return;
    const ProgramCall& call = *recorded_;
    const bool next_waits = call.has_hung_up() && !undecided().empty();
    const bool next_begins =
        call.is_silent_after_hanging_up() && std::ranges::any_of(seen_, &ProgramCall::may_come);
    if (!call.replaced && !call.is_over(now_) && !next_waits && !next_begins) return;
    if (call.let_go() && !next_waits && is_listening_ahead(settings)) return;
    base::log_info("созвон {} кончился — останавливаю запись", call.app.id);
    ended_ = call.recording;
    recorded_ = nullptr;
}

void Detector::stop_ended() {
    if (ended_) calls_.stop(*ended_);
    ended_.reset();
}

void Detector::forget_ended() {
    for (auto call = seen_.begin(); call != seen_.end();) {
        const bool goes = call->is_noticed() ? call->replaced || call->is_over(now_) : !call->uses_sound();
        if (!goes || &*call == recorded_) {
            ++call;
            continue;
        }
        const ProgramCall ended = *call;
        call = seen_.erase(call);
        if (!ended.is_noticed() || ended_ == ended.recording) continue;
        if (ended.browser && !ended.fell_silent() && (ended.declined || ended.recording > 0))
            refused_.insert(ended.app.id);
        tell_end(ended);
    }
}

void Detector::tell_end(const ProgramCall& call) {
    if (calls_.is_recording())
        return base::log_info("созвон {} кончился — идущую запись не трогаю, она не про него", call.app.id);
    if (std::ranges::any_of(seen_, &ProgramCall::is_offered)) return;  // the badge is about that one
    // The call's recording may have been stopped by hand a moment ago: its cards stay.
    if (!calls_.is_saving() && calls_.last_saved().is_null()) calls_.badge.hide();
    calls_.services.emit("call:gone", base::Json::object());
}

// Call programs come before all others.
std::vector<ProgramCall*> Detector::undecided() {
    std::vector<ProgramCall*> found;
    for (ProgramCall& call : seen_)
        if (call.is_noticed() && call.selected && !call.decided && !call.replaced && !call.let_go())
            found.push_back(&call);
    std::ranges::sort(found, {}, [](const ProgramCall* call) {
        return std::pair(!is_call_app(call->app.id), call->app.id);
    });
    return found;
}

void Detector::decide(ProgramCall& call, const base::Json& settings) {
    if (recorded_) return;  // its turn comes when that call has ended
    if (!ended_ && calls_.is_recording()) {
        call.decided = calls_.recording() != nullptr;  // by hand, and not as a call of this program
        return;
    }
    const CallApp& app = call.app;
    const CallRule rule = rule_for_app(settings, app.id);
    const bool at_start = was_at_start(call);
    const bool unsure = refused_.contains(app.id);
    const bool asks = rule == CallRule::ask || at_start || call.is_tentative() || unsure;
    if (asks && is_newer_offered(call)) return;

    call.decided = true;
    refused_.erase(app.id);
    base::log_info("созвон обнаружен: {} ({}), правило «{}»", app.name, app.id, rule_name(rule));
    if (auto until = snoozed_until(settings, app.id))
        return base::log_info("созвон {}: пауза до {} — не спрашиваю и не пишу", app.name,
                              base::format_time(base::local_time(*until), "%H:%M"));
    if (rule != CallRule::ask && at_start)
        base::log_info("созвон {} шёл уже при запуске программы — спрашиваю, а не пишу молча", app.name);
    else if (rule != CallRule::ask && call.is_tentative())
        base::log_info("созвон {} пока молчит — спрашиваю; зазвучит — начну по правилу", app.name);
    else if (rule != CallRule::ask && unsure)
        base::log_info("созвон {}: возможно, это тот, что писать не надо, — спрашиваю", app.name);

    if (call.declined || (asks && call.asked))
        return base::log_info("созвон {}: уже спросили или ответили «Не писать» — не пишу", app.name);
    if (asks) return ask(call, rule);
    record(call, rule);
}

// It may have begun before the program did.
bool Detector::was_at_start(const ProgramCall& call) const {
    return call.begun() - *first_check_ < kStartWindow;
}

bool Detector::is_newer_offered(const ProgramCall& call) const {
    return std::ranges::any_of(seen_, [&](const ProgramCall& other) {
        return &other != &call && other.is_offered() && other.begun() > call.begun();
    });
}

// An offer that nobody has answered comes again when its place is free.
void Detector::withdraw_other_offers(const ProgramCall& shown) {
    for (ProgramCall& call : seen_)
        if (&call != &shown && call.is_offered()) call.asked = call.decided = false;
}

// It takes seconds to know that it is a call, and people begin with who they are.
bool Detector::is_listening_ahead(const base::Json& settings) const {
    return std::ranges::any_of(seen_, [&](const ProgramCall& call) {
        const CallRule rule = rule_for_app(settings, call.app.id);
        return (call.may_come() || call.is_tentative()) &&
               (rule == CallRule::audio || rule == CallRule::video) && !call.answered &&
               !was_at_start(call) && !refused_.contains(call.app.id);
    });
}

void Detector::ask(ProgramCall& call, CallRule rule) {
    stop_ended();
    withdraw_other_offers(call);
    call.asked = true;
    calls_.set_detected(call.app, call.app);
    std::optional<NoticedCall> heard;
    if (rule != CallRule::ask) heard = {call.first_word(), {}, call.mutes()};
    calls_.offer(call.app, heard);
}

void Detector::record(ProgramCall& call, CallRule rule) {
    withdraw_other_offers(call);
    const NoticedCall noticed{call.first_word(), std::exchange(ended_, {}), call.mutes()};
    if (rule == CallRule::video)
        calls_.start_with_video(call.app, noticed);
    else if (auto started = calls_.start(call.app, true, {}, noticed); !started)
        report_failed_start(calls_, "автозапись", started.error());
    follow_recording();
}

void Detector::publish() {
    const ProgramCall* shown = nullptr;
    for (const ProgramCall& call : seen_) {
        if (!call.is_noticed() || !call.selected || call.replaced) continue;
        if (!shown || call.is_offered() || (!shown->is_offered() && &call != recorded_)) shown = &call;
    }
    const ProgramCall* current = shown && !shown->is_silent_after_hanging_up() ? shown : nullptr;
    if (!shown || shown->let_go())
        for (const ProgramCall& call : seen_)
            if (call.may_become_one() && !call.has_hung_up()) current = &call;
    calls_.set_detected(shown ? std::optional(shown->app) : std::nullopt, current ? current->app : CallApp{});
}

}  // namespace calls
