#include "updater/updater.h"

#include "base/log.h"
#include "config/config.h"
#include "platform/desktop.h"
#include "platform/identity.h"
#include "shell/shell.h"
#include "updater/release.h"

namespace updater {

using namespace std::chrono_literals;

UpdateStatus PendingUpdate::status() const {
    std::lock_guard lock(mutex_);
    return status_;
}

bool PendingUpdate::is_downloaded() const {
    std::lock_guard lock(mutex_);
    return downloaded_ != nullptr;
}

void PendingUpdate::restore_status() {
    status_ = downloaded_ ? UpdateStatus{"ready", downloaded_->version, downloaded_->notes} : UpdateStatus{};
}

void PendingUpdate::announce_status() {
    const UpdateStatus now = status();
    if (now.stage == "checking")
        emit_("update:checking", base::Json::object());
    else if (now.stage != "idle")
        emit_("update:" + now.stage, {{"version", now.version}, {"notes", now.notes}});
}

std::shared_ptr<const Update> PendingUpdate::take() {
    std::lock_guard lock(mutex_);
    return std::exchange(downloaded_, nullptr);
}

void PendingUpdate::put_back(std::shared_ptr<const Update> update) {
    std::lock_guard lock(mutex_);
    if (!downloaded_ || is_newer(update->version, downloaded_->version)) downloaded_ = std::move(update);
    if (!check_running_) restore_status();  // one that runs does so at its end
}

// False while another one runs, whose outcome is then told.
bool PendingUpdate::begin_check(bool announce) {
    std::lock_guard lock(mutex_);
    if (announce && status_.stage != "downloading") status_ = {"checking"};
    asked_ |= announce;
    return !std::exchange(check_running_, true);
}

// Whether somebody has asked meanwhile.
bool PendingUpdate::end_check() {
    std::lock_guard lock(mutex_);
    restore_status();
    check_running_ = false;
    return std::exchange(asked_, false);
}

// True when a newer version is here now. is_news: this is told also when nobody has asked.
base::Result<bool> PendingUpdate::fetch_newer(bool& is_news) {
    auto release = latest_release();
    std::unique_lock lock(mutex_);
    if (!release) {
        base::log_error("updater check: {}", release.error().text);
        return base::pass(release);
    }
    if (!is_newer(release->version, platform::kVersion)) {
        if (asked_ || !std::exchange(latest_logged_, true))
            base::log_info("updater: установлена последняя версия");
        return false;
    }

    if (downloaded_ && downloaded_->version == release->version) return true;
    is_news = failed_ != release->signature;
    if (!is_news && !asked_ && !failure_.no_answer())
        return std::unexpected(failure_);  // it would fail again
    base::log_info("updater: найдена версия {}", release->version);
    if (auto possible = installable_(); !possible) {
        failed_ = release->signature;
        failure_ = {fmt::format("вышла версия {}, но {}", release->version, possible.error().text)};
        return std::unexpected(failure_);
    }
    const bool shows = is_news || asked_;
    if (shows) status_ = {"downloading", release->version, release->notes};
    lock.unlock();
    if (shows) announce_status();
    auto package = download(*release, begun_);
    lock.lock();
    if (!package) {
        base::log_error("updater download: {}", package.error().text);
        failed_ = release->signature;
        failure_ = package.error();
        return base::pass(package);
    }
    base::log_info("updater: версия {} скачана", release->version);
    downloaded_ = std::make_shared<Update>(Update{release->version, release->notes, std::move(*package)});
    is_news = true;
    return true;
}

void PendingUpdate::check(bool announce) {
    if (!has_update_host()) {
        if (announce) emit_("update:error", {{"message", "в этой сборке не указано, откуда их брать"}});
        return;
    }
    const bool begun = begin_check(announce);
    if (announce) announce_status();
    if (!begun) return;
    if (announce) base::log_info("updater: проверка обновлений");
    bool is_news = false, asked = false;
    // The outcome is told when the check has ended: whoever hears it may ask again at once.
    auto fetched = [&] {
        base::ScopeGuard end([&] { asked = end_check(); });
        return fetch_newer(is_news);
    }();
    if (!asked && !is_news) return;
    if (asked && !shell::main_window_exists() && !fetched.value_or(false))  // from the tray
        platform::notify("Обновления", fetched ? "У вас последняя версия" : fetched.error().text);
    if (!fetched)
        emit_("update:error", {{"message", fetched.error().text}});
    else if (*fetched)
        announce_status();
    else
        emit_("update:none", base::Json::object());
}

void auto_update_loop(PendingUpdate& pending) {
    if (!has_update_host()) return;
    for (auto pause = 2s;; pause = 300s) {
        std::this_thread::sleep_for(pause);
        if (config::is_on(config::load(), "update.auto", true)) pending.check(false);
    }
}

std::string busy_reason(const Work& work) {
    if (work.in_call)
        return "Идёт запись созвона. Мы остановим её и сохраним расшифровку, но дальше созвон писаться не "
               "будет.";
    if (work.recording) return "Идёт запись. Мы остановим её и сохраним, но дальше она не пойдёт.";
    if (work.dictating) return "Идёт диктовка. Мы её завершим, текст будет в Истории.";
    if (work.recognising) return "Файл ещё обрабатывается — после перезапуска продолжим.";
    if (work.exporting) return "Идёт выгрузка ролика — она прервётся, выгрузить можно будет заново.";
    return "";
}

base::Result<> install_pending(const PendingUpdate& pending, ui_close::Coordinator& close) {
    if (!pending.is_downloaded()) return base::fail("обновление ещё не скачано");
    close.request_close(ui_close::CloseReason::Update);
    return {};
}

void install_from_tray(PendingUpdate& pending, ui_close::Coordinator& close,
                       const std::function<Work()>& work) {
    if (!pending.is_downloaded()) {
        base::log_info("updater: трей — обновления нет под рукой, проверяю");
        pending.check(true);
    }
    if (std::string reason = busy_reason(work()); !reason.empty()) {
        base::log_info("updater: из трея не ставлю посреди работы — {}", reason);
        return shell::show_main_window("обновление из трея ждёт конца работы");
    }
    if (auto begun = install_pending(pending, close))
        base::log_info("updater: установка запущена из трея");
    else
        base::log_info("updater: из трея не поставилось — {}", begun.error().text);
}

}  // namespace updater
