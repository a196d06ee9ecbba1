#include "base/files.h"
#include "config/config.h"
#include "lib/app.h"
#include "platform/desktop.h"
#include "platform/instance.h"
#include "platform/main_loop.h"
#include "shell/shell.h"

namespace lib {

namespace {

// An update that was installed without a window leaves this file: the new version stays in the tray, too.
std::filesystem::path tray_marker() {
    return config::data_dir() / "updates/relaunch-to-tray";
}

base::Result<> install_and_restart(App& app, const updater::Update& update) {
    auto installed = updater::install(update.package, base::own_program().parent_path());
    if (!installed) return installed;
    if (!shell::main_window_exists()) (void)base::write_atomic(tray_marker(), "");
    platform::refuse_launches();
    platform::restart(base::own_program(), restart_arguments(app.arguments));
    return {};
}

}  // namespace

std::optional<ui_close::HeldUpdate> take_update(App& app) {
    auto update = app.update.take();
    if (!update) return std::nullopt;
    return ui_close::HeldUpdate{
        .possible = [] { return updater::check_replaceable(base::own_program().parent_path()); },
        .install = [&app, update] { return install_and_restart(app, *update); },
        .put_back =
            [&app, update](const std::string& why) {
                app.update.put_back(update);
                if (!shell::main_window_exists()) platform::notify("Обновления", why);  // from the tray
            },
    };
}

bool relaunched_to_tray() {
    using namespace std::chrono;
    std::error_code error;
    auto written = std::filesystem::last_write_time(tray_marker(), error);
    if (error) return false;
    auto age = std::filesystem::file_time_type::clock::now() - written;
    std::filesystem::remove(tray_marker(), error);
    return age >= 0s && age < 300s;
}

}  // namespace lib
