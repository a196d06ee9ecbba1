#include "ui_close/ui_close.h"

#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"

namespace ui_close {

std::atomic<bool> UPDATE_INSTALLING = false;

namespace {

constexpr int64_t kPatience = 5000, kNewPageComes = 30'000, kStep = 50;  // ms

const char* name_of(CloseReason reason) {
    static constexpr const char* kNames[] = {"Window", "Restart", "Exit", "Update", "SessionEnd"};
    return kNames[static_cast<size_t>(reason)];
}

}  // namespace

bool keep_in_tray() {
    base::Json settings = config::load();
    auto watch = config::watch_settings(settings);
    return config::is_on(settings, "dictation.enabled") || config::is_on(settings, "calls.enabled") ||
           (watch.enabled && !watch.folder.empty());
}

void Coordinator::request_close(CloseReason reason) {
    wanted_ = false;
    const bool has_page = services_.page_exists(), ask = interrupts_export(reason);
    if (!has_page && !ask) return finish_in_background(reason);
    uint64_t id = 0;
    {
        std::lock_guard lock(mutex_);
        if (pending_) {  // the page is already answering; it needn't know that more will follow
            pending_->reason = std::max(pending_->reason, reason);
            return;
        }
        id = ++last_id_;
        // A page that only comes for the question asks it when it is ready.
        pending_ =
            Request{id, reason, clock_.millis() + (has_page ? kPatience : kNewPageComes), has_page && ask};
    }
    base::log_info("закрытие: запрос {} ({}) отправлен интерфейсу", id, name_of(reason));
    services_.ask_page({{"requestId", id}, {"ask", ask ? base::Json("export") : base::Json()}});
    if (base::spawn_detached("kv-close-watch", [this, id] { watch(id); })) return;
    // Nobody would ever overrule a silent page.
    if (auto given_up = take(id)) finish_in_background(*given_up);
}

bool Coordinator::interrupts_export(CloseReason reason) const {
    const bool ends_program = reason == CloseReason::Exit || reason == CloseReason::Restart ||
                              (reason == CloseReason::Window && !outlives_window());
    return ends_program && services_.export_running();
}

// Whether an export would be lost of which the user hasn't been asked.
bool Coordinator::must_ask(uint64_t id) {
    std::lock_guard lock(mutex_);
    if (!pending_ || pending_->id != id || pending_->asked) return false;
    return pending_->asked = interrupts_export(pending_->reason);
}

// Ends the request and hands its reason over, unless it was answered meanwhile.
std::optional<CloseReason> Coordinator::take(uint64_t id, bool only_if_late) {
    std::lock_guard lock(mutex_);
    if (!pending_ || pending_->id != id) return std::nullopt;
    if (only_if_late && clock_.millis() < pending_->deadline) return std::nullopt;
    CloseReason reason = pending_->reason;
    if (pending_->asked && !only_if_late) wanted_ = false;  // the user has answered since
    pending_.reset();
    return reason;
}

void Coordinator::watch(uint64_t id) {
    while (pending() == id) {
        base::sleep_ms(kStep);
        auto reason = take(id, true);
        if (!reason) continue;
        base::log_warn("закрытие: интерфейс не ответил за {} с — закрываю без него ({})", kPatience / 1000,
                       name_of(*reason));
        if (auto done = finish(*reason); !done) base::log_error("{}", done.error().text);
        return;
    }
}

base::Result<bool> Coordinator::ready(uint64_t id) {
    if (must_ask(id)) return false;
    auto reason = take(id);
    if (!reason) return base::fail("запрос закрытия уже не актуален");
    base::log_info("закрытие: интерфейс подтвердил запрос {} ({})", id, name_of(*reason));
    auto done = finish(*reason);
    if (!done) return base::pass(done);
    return true;
}

bool Coordinator::busy(uint64_t id) {
    std::lock_guard lock(mutex_);
    if (!pending_ || pending_->id != id) return false;
    if (pending_->reason != CloseReason::SessionEnd) pending_->deadline = clock_.millis() + kPatience;
    return true;
}

void Coordinator::cancel(uint64_t id) {
    auto reason = take(id);
    if (reason == CloseReason::SessionEnd) return finish_in_background(*reason);
    if (reason) base::log_info("закрытие: интерфейс отменил запрос {}", id);
}

std::optional<uint64_t> Coordinator::pending() const {
    std::lock_guard lock(mutex_);
    return pending_ ? std::optional(pending_->id) : std::nullopt;
}

// Who records puts the window away to have it out of the picture.
bool Coordinator::outlives_window() const {
    return keep_in_tray() || services_.recording();
}

void Coordinator::finish_in_background(CloseReason reason) {
    auto started = base::spawn_detached("kv-close", [this, reason] {
        if (auto done = finish(reason); !done) base::log_error("{}", done.error().text);
    });
    if (!started) base::log_error("{}", started.error().text);
}

base::Result<> Coordinator::finish(CloseReason reason) {
    if (reason == CloseReason::Update) return install_update();
    if (reason == CloseReason::Window && (wanted_ || outlives_window())) {
        services_.stop_listening();
        base::log_info("окно закрыто — программа продолжает работать в трее");
        services_.close_window();
        if (wanted_) services_.open_window();
        return {};
    }
    const bool comes_back = reason == CloseReason::Restart || (wanted_ && reason != CloseReason::SessionEnd);
    auto started = base::spawn_detached("kv-quit", comes_back ? services_.restart : services_.quit);
    if (!started) return base::pass(started);
    return {};
}

base::Result<> Coordinator::install_update() {
    auto update = services_.take_update();
    if (!update) return base::fail("обновление ещё не скачано");
    auto installed = update->possible();
    if (installed) {
        services_.wind_down();
        UPDATE_INSTALLING = true;
        installed = update->install();
    }
    if (installed) return {};
    UPDATE_INSTALLING = false;
    update->put_back(installed.error().text);
    base::log_error("updater install: {}", installed.error().text);
    return installed;
}

}  // namespace ui_close
