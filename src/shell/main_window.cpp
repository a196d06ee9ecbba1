#include <atomic>
#include <chrono>

#include "base/log.h"
#include "platform/identity.h"
#include "platform/main_loop.h"
#include "platform/tray.h"
#include "platform/typing.h"
#include "platform/web_view.h"
#include "shell/shell.h"
#include "shell/window_state.h"

namespace shell {

std::atomic<bool> EXITING = false;

namespace {

std::atomic<bool> exists = false;
std::atomic<uint64_t> number = 0;

const auto kBegun = std::chrono::steady_clock::now();

base::Result<> create_main_window(const std::optional<Json>& navigation, bool minimised, bool aside = false) {
    platform::WindowOptions options{
        .label = kMainWindow,
        .page = "index.html",
        .title = platform::kApplicationName,
        .size = {1360, 900},
        .minimum = {680, 700},
        .minimised = minimised,
        .aside = aside,
        .accepts_files = true,
    };
    if (navigation) options.start_script = "window.__KV_NAV = " + base::json_text(*navigation) + ";";
    if (auto built = platform::create_window(options); !built) return built;
    exists = !minimised;
    number = platform::window_number(kMainWindow);
    return {};
}

}  // namespace

// A start takes a while: who has gone on in another program keeps the keyboard.
base::Result<> build_first_main_window(bool minimised) {
    const bool aside =
        !minimised && !platform::is_wayland_session() && platform::works_elsewhere_since(kBegun);
    auto created = create_main_window({}, minimised, aside);
    if (created && !minimised && !aside) platform::focus_window(kMainWindow);
    return created;
}

void show_main_window(std::string_view reason, std::optional<Json> navigation) {
    base::log_info("окно поднято: {}", reason);
    platform::post([navigation = std::move(navigation)] {
        if (exists) {
            platform::show_window(kMainWindow);
            platform::focus_window(kMainWindow);
            if (navigation) platform::emit("navigate", *navigation);
        } else if (auto built = create_main_window(navigation, false); !built) {
            base::log_error("окно не открылось: {}", built.error().text);
        } else {
            platform::focus_window(kMainWindow);
        }
    });
}

void close_main_window() {
    platform::run_on_main_sync([] {
        if (platform::tray_shows()) return platform::destroy_window(kMainWindow);
        platform::release_page(kMainWindow);
        exists = platform::has_page(kMainWindow);
    });
}

void note_window_restored(const std::string&) {
    base::log_info("окно развёрнуто, страница загружается");
    if (auto created = create_main_window({}, false); !created)
        base::log_error("окно не открылось: {}", created.error().text);
}

void note_window_destroyed(const std::string& label) {
    if (label == kMainWindow) exists = false;
}

bool main_window_exists() {
    return exists;
}
uint64_t main_window_number() {
    return number;
}

}  // namespace shell
