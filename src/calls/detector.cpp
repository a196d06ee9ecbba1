#include "calls/detector.h"

#include "base/log.h"
#include "base/text.h"
#include "calls/finishing.h"
#include "calls/rules.h"
#include "config/config.h"

namespace calls {

using namespace std::chrono_literals;

namespace {

constexpr auto kPeriod = 2s;
constexpr auto kMicRecency = 5s, kOutputRecency = 20s;
constexpr auto kHold = 6s, kJointHold = 20s;  // twice that in a browser, whose pages try the microphone out
constexpr auto kGoneGrace = 12s;
constexpr auto kStartWindow = 20s;

bool within(const std::optional<Instant>& seen, Instant now, Instant::duration time) {
    return seen && now - *seen <= time;
}

void keep_since(std::optional<Instant>& since, bool holds, Instant now) {
    since = holds ? std::optional(since.value_or(now)) : std::nullopt;
}

}  // namespace

Detector::Detector(Calls& calls, std::function<AudioHolders()> holders)
    : calls_(calls), holders_(std::move(holders)) {}

void Detector::start() {
    auto thread = base::spawn("kv-call-detect", [this](const base::CancelFlag& stop) {
        while (!stop.wait_for(kPeriod)) base::run_guarded("kv-call-detect", [this] { check(); });
    });
    if (thread)
        thread_ = std::move(*thread);
    else
        base::log_error("детектор: {}", thread.error().text);
}

void Detector::check() {
    base::Json settings = config::load();
    if (!config::is_on(settings, "calls.enabled") || config::is_first_run(settings)) return;
    observe(settings);
    std::optional<Call> before = current_;
    Step step = advance();
    calls_.set_detected(current_ ? std::optional(current_->app) : std::nullopt);
    watch();
    if (step == Step::decide) decide(settings);
    if (step == Step::end) end_call(before->app);
}

void Detector::observe(const base::Json& settings) {
    AudioHolders holders = holders_();
    now_ = calls_.services.now();
    if (!first_check_) first_check_ = now_;
    for (const auto& [id, holder] : holders) {
        Activity& seen = activity_[id];
        seen.name = holder.name;
        seen.browser = holder.browser;
        if (holder.mic) seen.mic_seen = now_;
        if (holder.output) seen.output_seen = now_;
        if (holder.output && (holder.mic || within(seen.plays_on, now_, kMicRecency))) seen.plays_on = now_;
    }
    for (auto& [id, seen] : activity_) {
        seen.candidate = rule_for_app(settings, id) != CallRule::off;
        keep_since(seen.both_since, seen.mic_seen == now_ && seen.output_seen == now_, now_);
        keep_since(seen.active_since, seen.candidate && holds_sound(id), now_);
        if (!seen.both_since) offered_silent_.erase(id);
    }
    std::erase_if(activity_, [this](const auto& entry) {
        return !within(entry.second.mic_seen, now_, kMicRecency) &&
               !within(entry.second.output_seen, now_, kOutputRecency);
    });
}

bool Detector::holds_sound(const std::string& id) const {
    auto seen = activity_.find(id);
    return seen != activity_.end() && within(seen->second.mic_seen, now_, kMicRecency) &&
           within(seen->second.output_seen, now_, kOutputRecency);
}

// A microphone that was unplugged, or let go by a page that mutes itself, doesn't end a call. What is played
// after a silence is no longer the call.
bool Detector::plays_on(const std::string& id) const {
    auto seen = activity_.find(id);
    return seen != activity_.end() && within(seen->second.plays_on, now_, kMicRecency);
}

bool Detector::is_active_call(const std::string& id) const {
    const Activity& seen = activity_.at(id);
    return seen.active_since && now_ - *seen.active_since >= kHold * (seen.browser ? 2 : 1);
}

bool Detector::is_silent_call(const std::string& id) const {
    auto seen = activity_.find(id);
    if (seen == activity_.end() || !seen->second.candidate || offered_silent_.contains(id)) return false;
    const auto& since = seen->second.both_since;
    return since && now_ - *since >= kJointHold * (seen->second.browser ? 2 : 1);
}

// Call programs come before all others.
std::optional<std::string> Detector::first_that(bool (Detector::*fits)(const std::string&) const) const {
    for (bool known : {true, false})
        for (const auto& [id, seen] : activity_)
            if (is_call_app(id) == known && (this->*fits)(id)) return id;
    return std::nullopt;
}

Detector::Step Detector::advance() {
    if (auto chosen = first_that(&Detector::is_active_call)) {
        bool same = current_ && current_->app.id == *chosen;
        if (same) current_->gone_since.reset();
        if (same && !current_->silent) return Step::none;
        if (current_ && !same && recording_of(current_->app.id)) watched_ = current_->app.id;
        bool was_at_start = same && current_->at_start;
        take_up(*chosen, false);
        current_->at_start = current_->at_start || was_at_start;
        return Step::decide;
    }
    if (current_) return miss_current();
    auto silent = first_that(&Detector::is_silent_call);
    if (!silent) return Step::none;
    base::log_info("детектор: {} держит микрофон и вывод {}+ с, собеседник молчит — спрошу", *silent,
                   kJointHold.count());
    take_up(*silent, true);
    return Step::decide;
}

Detector::Step Detector::miss_current() {
    const std::string& id = current_->app.id;
    const bool goes_on = (current_->silent && is_silent_call(id)) || (recording_of(id) && plays_on(id));
    keep_since(current_->gone_since, !goes_on, now_);
    if (!current_->gone_since || now_ - *current_->gone_since < kGoneGrace) return Step::none;
    if (auto seen = activity_.find(id); seen != activity_.end() && seen->second.both_since)
        offered_silent_.insert(id);
    current_.reset();
    return Step::end;
}

void Detector::take_up(const std::string& id, bool silent) {
    const Activity& seen = activity_.at(id);
    Instant since = silent ? *seen.both_since : *seen.active_since;
    current_ = Call{{seen.name, id}, since - *first_check_ < kStartWindow, silent};
}

std::shared_ptr<Recording> Detector::recording_of(const std::string& id) const {
    auto running = calls_.recording();
    return running && running->is_call && base::lower_ascii(running->app.id) == base::lower_ascii(id)
               ? running
               : nullptr;
}

void Detector::watch() {
    if (watched_.empty()) return;
    auto running = recording_of(watched_);
    bool ours = running && !(current_ && current_->app.id == watched_);
    if (ours && (holds_sound(watched_) || plays_on(watched_))) return;
    if (ours) {
        base::log_info("созвон: {} отпустил микрофон и замолчал — останавливаю запись", watched_);
        calls_.stop(running->number);
    }
    watched_.clear();
}

void Detector::decide(const base::Json& settings) {
    if (calls_.is_recording()) return;
    const CallApp& app = current_->app;
    CallRule rule = rule_for_app(settings, app.id);
    base::log_info("созвон обнаружен: {} ({}), правило «{}»", app.name, app.id, rule_name(rule));
    if (auto until = snoozed_until(settings, app.id))
        return base::log_info("созвон {}: пауза до {} — не спрашиваю и не пишу", app.name,
                              base::format_time(base::local_time(*until), "%H:%M"));
    if (rule != CallRule::ask && current_->at_start)
        base::log_info("созвон {} шёл уже при запуске программы — спрашиваю, а не пишу молча", app.name);
    else if (rule != CallRule::ask && current_->silent)
        base::log_info("созвон {} пока молчит — спрашиваю; зазвучит — начну по правилу", app.name);

    bool asks = rule == CallRule::ask || current_->at_start || current_->silent;
    if (calls_.declined() == app.id || (asks && asked_ == app.id))
        return base::log_info("созвон {}: уже спросили или ответили «Не писать» — не пишу", app.name);
    if (asks) return ask();
    if (rule == CallRule::video) return calls_.start_with_video(app);
    if (auto started = calls_.start(app); !started)
        report_failed_start(calls_, "автозапись", started.error());
}

void Detector::ask() {
    asked_ = current_->app.id;
    calls_.offer(current_->app);
}

void Detector::end_call(const CallApp& app) {
    asked_.clear();
    calls_.set_declined(std::nullopt);
    if (!calls_.is_recording()) {
        // The call's recording may have been stopped by hand a moment ago: its cards stay.
        if (!calls_.is_saving() && calls_.last_saved().is_null()) calls_.badge.hide();
        return calls_.services.emit("call:gone", base::Json::object());
    }
    auto running = recording_of(app.id);
    if (!running)
        return base::log_info("созвон {} кончился — идущую запись не трогаю, она не про него", app.id);
    if (holds_sound(app.id)) {
        base::log_info("созвон {}: собеседник молчит 2+ мин, но программа держит звук — пишу дальше", app.id);
        watched_ = app.id;
        return;
    }
    base::log_info("созвон {} кончился — останавливаю запись", app.id);
    calls_.stop(running->number);
}

}  // namespace calls
