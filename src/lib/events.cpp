#include <atomic>
#include <map>

#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "base/threads.h"
#include "lib/app.h"
#include "lib/wind_down.h"
#include "platform/desktop.h"
#include "platform/instance.h"
#include "platform/main_loop.h"
#include "platform/windows.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace lib {

namespace {

std::atomic<bool> winding_down = false;  // one wind-down is enough for all who ask for the end

// Not before an update, after whose failure the program goes on.
bool begin_end(App& app) {
    if (winding_down.exchange(true)) return false;
    platform::refuse_launches();
    app.calls.services.program_ends.set();
    return true;
}

void in_background(std::function<void()> work) {
    if (auto started = base::spawn_detached("kv-action", std::move(work)); !started)
        base::log_error("{}", started.error().text);
}

// A path or a file: address; nothing for other addresses.
std::optional<std::filesystem::path> file_of(const std::string& url) {
    constexpr std::string_view kFile = "file://";
    if (url.starts_with('/')) return url;
    if (!url.starts_with(kFile)) return std::nullopt;
    size_t path = std::min(url.find('/', kFile.size()), url.size());  // behind the machine's name
    return base::percent_decode(url.substr(path));
}

void update_from_tray(App& app) {
    updater::install_from_tray(app.update, app.close, [&app] { return commands::running_work(app.state); });
}

void open_transcripts_folder() {
    auto folder = record_files::transcript_copies_dir();
    auto opened = base::make_private_folder(folder);
    if (opened) opened = platform::open_path(folder);
    if (!opened) platform::notify("Папка расшифровок не открылась", opened.error().text);
}

}  // namespace

void wind_down(App& app) {
    wind_down([&](auto limit) { app.exports.wind_down(limit); },
              {.running = [&] { return app.dictation.running(); }, .stop = [&] { app.dictation.stop(); }},
              {.stop = [&] { return app.calls.stop(); }, .saved = [&] { return !app.calls.is_active(); }},
              [&] { return !app.jobs.delivers; });
    live_filters::remove_test_recording();
}

void stop_or_capture(App& app) {
    if (app.capture.counting_down())
        app.calls.stop();  // calls the countdown off, too
    else if (!app.calls.is_recording() || !app.calls.stop())
        app.controls.open_panel();
}

void wind_down_and_quit(App& app) {
    if (!begin_end(app)) return;
    if (app.jobs.delivers)  // a service may take its time
        platform::run_on_main_sync([] { platform::destroy_window(shell::kMainWindow); });
    wind_down(app);
    platform::exit_now(0);
}

void wind_down_and_restart(App& app) {
    if (!begin_end(app)) return;
    wind_down(app);
    platform::restart(app.next_program, restart_arguments(app.arguments));
}

void open_files(App& app, const std::vector<std::string>& urls) {
    for (const std::string& url : urls) {
        auto file = file_of(url);
        if (!file)
            base::log_warn("открыть из Finder: не файл — {}", url);
        else if (!shell::is_supported_media(*file))
            base::log_warn("открыть из Finder: не медиафайл — {}", base::path_text(*file));
        else
            note_context_launch();
    }
    in_background([&app, urls] {
        for (const std::string& url : urls)  // tells the user, too, what can't be opened
            pipeline::enqueue_job(app.jobs, file_of(url).value_or(url), "transcribe", "open");
    });
}

void process_file(App& app, const ContextAction& wanted) {
    in_background([&app, wanted] { pipeline::enqueue_job(app.jobs, wanted.file, wanted.action, "ctx"); });
}

void tray_item_chosen(App& app, const std::string& id) {
    if (id == "open") {
        app.close.want_window();
        return shell::show_main_window("пункт «Открыть» в трее");
    }
    if (id == "quit") return app.close.request_close(ui_close::CloseReason::Exit);
    const std::map<std::string_view, std::function<void()>> actions{
        {"folder", open_transcripts_folder},
        {"update", [&app] { update_from_tray(app); }},
        {"capture", [&app] { stop_or_capture(app); }},
        {"record_call", [&app] { app.calls.start_from_tray(); }},
        {"rec_pause", [&app] { app.calls.toggle_pause(); }},
        {"rec_stop", [&app] { app.calls.stop(); }},
    };
    if (auto action = actions.find(id); action != actions.end()) in_background(action->second);
}

}  // namespace lib
