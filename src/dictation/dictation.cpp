#include "dictation/dictation.h"

#include <unistd.h>

#include "base/log.h"
#include "config/config.h"
#include "dictation/orb.h"
#include "dictation/session.h"
#include "live_asr/live_asr.h"
#include "models/models.h"
#include "shell/shell.h"

namespace dictation {

namespace {

constexpr int64_t kShortestHold = 350;  // ms; in the hybrid mode a shorter press is a tap

std::string mode_of(const base::Json& settings) {
    const base::Json* mode = config::find(settings, "dictation.mode");
    return mode && (*mode == "hold" || *mode == "toggle") ? mode->get<std::string>() : "hybrid";
}

bool is_enabled() {
    return config::is_on(config::load(), "dictation.enabled");
}

}  // namespace

Recogniser recogniser_of(live_asr::LiveAsr& engine) {
    return {
        .recognise =
            [&, user = std::make_shared<asr::Speaker>()](std::vector<float> samples,
                                                         std::chrono::seconds limit) {
                return engine.transcribe(std::move(samples), user, limit);
            },
        .installed = [] { return models::is_model_installed(asr::current_model_choice().repo); },
        .busy = [&] { return engine.busy(); },
        .real_time_factor = [&] { return engine.real_time_factor(); },
        .loaded = [&] { return engine.engine_key(); },
        .unload = [&] { engine.unload(); },
    };
}

Dictation::~Dictation() {
    stop();
}

void Dictation::on_hotkey(bool pressed, int ago) {
    keys_.post(
        [this, pressed, time = services_.clock->millis() - ago] { pressed ? press() : release(time); });
}

void Dictation::press() {
    if (listening() && in_app_ && !is_ours_in_front()) end_current();
    if (listening()) {
        if (latched_) end_current();
    } else if (auto started = start(false); !started) {
        base::log_error("диктовка не стартовала: {}", started.error().text);
        services_.on_main(show_orb);
        report({.phase = kFailed, .note = started.error().text}, false);
    }
}

// Who goes on in another program with the page's microphone still on means that program by the key.
bool Dictation::is_ours_in_front() const {
    auto front = services_.front_target();
    return !front || front->pid == getpid();
}

// Counted from the opening of the microphone: who lets go before that hasn't been heard yet.
void Dictation::release(int64_t time) {
    if (!current_) return;
    std::string mode = mode_of(config::load());
    if (mode == "hold" || (mode == "hybrid" && time - started_ >= kShortestHold))
        end_current();
    else
        latched_ = true;
}

base::Result<> Dictation::start_in_app() {
    auto answer = std::make_shared<base::Channel<base::Result<>>>();
    keys_.post([this, answer] {
        base::ScopeGuard end([&] { answer->close(); });
        if (listening())
            current_->watch();
        else
            answer->send(is_enabled() ? start(true)
                                      : base::fail("Диктовка выключена — включите её в настройках"));
    });
    return answer->receive().value_or(base::Result<>());
}

base::Result<> Dictation::start(bool from_app) {
    current_.reset();
    // Else he would hear of it only once he has said it all.
    if (!services_.recogniser.installed())
        return base::fail("модель распознавания не скачана — скачайте её в настройках");
    auto session = std::make_shared<Session>(
        services_, read_options(from_app), [this, from_app](const State& state) { report(state, from_app); });
    if (auto opened = session->open(); !opened) return opened;
    started_ = services_.clock->millis();
    latched_ = false;
    in_app_ = from_app;
    current_ = session;
    bool waits = unfinished_++ > 0;
    shell::play_ui_sound_if_on(shell::UiSound::start);
    session->announce();
    if (!from_app) services_.on_main(show_orb);
    worker_.post([this, session, waits] { work_off(*session, waits); });
    return {};
}

void Dictation::work_off(Session& session, bool waited) {
    base::ScopeGuard end([&] {
        session.stop();
        if (--unfinished_ == 0) shell::play_ui_sound_if_on(shell::UiSound::stop);
    });
    if (waited) session.announce();  // the one before has had the last word
    session.run();
}

bool Dictation::listening() const {
    return current_ && !current_->stopped();
}

void Dictation::end_current() {
    if (auto session = std::exchange(current_, nullptr)) session->stop();
}

void Dictation::stop() {
    keys_.post([this] { end_current(); });
}

void Dictation::page_closed() {
    keys_.post([this] {
        if (in_app_) end_current();
    });
}

void Dictation::report(const State& state, bool from_app) {
    if (!from_app) orb_phase_ = state.phase;
    services_.emit("dictation:state", {{"phase", state.phase},
                                       {"text", state.text},
                                       {"interim", state.interim},
                                       {"note", state.note},
                                       {"app", state.app},
                                       {"for_page", state.for_page}});
    // The orb has no words.
    if (!from_app && state.phase == kFailed) services_.notify("Диктовка", state.note);
}

void Dictation::hide_orb() {
    services_.on_main([this] {
        const char* phase = orb_phase_;
        if (phase != kListening && phase != kThinking && orb_phase_.compare_exchange_strong(phase, nullptr))
            dictation::hide_orb();
    });
}

void Dictation::follow_settings() {
    if (is_enabled()) platform::prepare_typing(false);
    if (is_enabled()) return services_.on_main(prepare_orb);
    keys_.post([this] {
        end_current();
        worker_.post([this] {  // behind the last dictation, which would load the model again
            if (is_enabled()) return;
            services_.recogniser.unload();
            services_.on_main(destroy_orb);
            orb_phase_ = nullptr;
        });
    });
}

base::Json Dictation::status() const {
    const base::Json settings = config::load();
    const Options options = read_options(false);
    const asr::ModelChoice model = asr::current_model_choice();
    const Recogniser& recogniser = services_.recogniser;
    const auto loaded = recogniser.loaded();
    const char* phase = orb_phase_;
    return {
        {"enabled", config::is_on(settings, "dictation.enabled")},
        {"live_insert", options.live_insert},
        {"clipboard", options.clipboard},
        {"mode", mode_of(settings)},
        {"commands", options.commands},
        {"keep_history", options.keep_history},
        {"active", running()},
        {"orb", phase ? base::Json(phase) : nullptr},
        {"model", model.repo},
        {"device", model.accelerate ? "GPU · DirectML" : "CPU"},
        {"model_ready", recogniser.installed()},
        {"loaded", loaded ? base::Json(*loaded) : nullptr},
        {"live_text_ok", recogniser.fast_enough_to_guess()},
        {"rtf", recogniser.real_time_factor()},
    };
}

}  // namespace dictation
