#include <fcntl.h>
#include <fmt/format.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <exception>

#include "asr/session.h"
#include "base/http.h"
#include "base/log.h"
#include "base/memory.h"
#include "base/process.h"
#include "config/config.h"
#include "lib/app.h"
#include "lib/assets.h"
#include "lib/first_start.h"
#include "lib/lib.h"
#include "lib/test_socket.h"
#include "logs/logs.h"
#include "models/models.h"
#include "models/tools.h"
#include "ollama/ollama.h"
#include "platform/desktop.h"
#include "platform/identity.h"
#include "platform/instance.h"
#include "platform/machine.h"
#include "platform/main_loop.h"
#include "platform/tray.h"
#include "platform/windows.h"
#include "shell/shell.h"
#include "shell/window_state.h"
#include "updater/release.h"
#include "vst_host/vst_host.h"

namespace lib {

namespace {

void choose_inference_threads() {
    ::setenv("OMP_NUM_THREADS", std::to_string(asr::cpu_threads()).c_str(),
             0);  // a value of the user's stays
}

// Started from a menu, nobody sees the error output.
int complain(const std::string& text) {
    fmt::print(stderr, "{}: {}\n", platform::kApplicationName, text);
    if (platform::prepare_main_loop()) platform::show_failure(text);
    return 1;
}

// Services and schedulers may start programs without it; settings belong into the user's home all the same.
void find_home() {
    const char* home = std::getenv("HOME");
    if ((home && *home) || std::getenv("LOCALAPPDATA")) return;
    if (const passwd* user = ::getpwuid(::getuid())) ::setenv("HOME", user->pw_dir, 1);
}

base::Result<> prepare_folder(const base::fs::path& folder) {
    auto ready = base::make_private_folder(folder);
    if (ready && ::access(folder.c_str(), W_OK) != 0) ready = base::system_failure();
    if (ready) {
        ::chmod(folder.c_str(), 0700);  // a restored backup may be open to all
        return {};
    }
    return base::fail("Папка данных {} недоступна для записи ({}). Проверьте права на неё.",
                      base::path_text(folder), ready.error().text);
}

// The last words of a process that dies of an exception nobody caught.
void log_uncaught_exceptions() {
    std::set_terminate([] {
        base::run_guarded("terminate", [] {
            if (auto error = std::current_exception()) std::rethrow_exception(error);
        });
        std::abort();
    });
}

// Whoever has built or installed a newer version and opens the program means that one, wherever it lies; so
// does who starts another copy once our own file is gone. What is half typed in an open window may be saved
// nowhere yet.
bool begins_newer_version(App& app, const platform::Launch& launch) {
    // Earlier versions don't say where they lie.
    const base::fs::path program = launch.program.empty() ? base::own_program() : launch.program;
    const bool gives_way = updater::is_newer(launch.version, platform::kVersion) || platform::is_replaced();
    if (!gives_way || !models::is_program(program) || !app.is_set_up || launch.arguments.size() > 1 ||
        shell::main_window_exists() || app.calls.hooks.about_to_film() || app.calls.is_active() ||
        !app.calls.current().id.empty() || llm_run::ai_status()["running"] == true ||
        models::installation_runs() || ollama::is_pulling() || !app.jobs.links.fetched().empty() ||
        !updater::busy_reason(commands::running_work(app.state)).empty())
        return false;
    base::log_info("запущена другая версия — перехожу на неё");
    app.next_program = program;
    app.close.request_close(ui_close::CloseReason::Restart);
    return true;
}

void launched_again(App& app, const platform::Launch& launch) {
    if (!app.is_set_up) return platform::post_after(500, [&app, launch] { launched_again(app, launch); });
    app.close.want_window();
    if (auto action = context_action(launch.arguments, launch.folder)) return process_file(app, *action);
    auto files = files_to_open(launch.arguments, launch.folder);
    if (files.empty())
        shell::show_main_window("второй запуск приложения");
    else
        platform::report_opened(files);
}

ui_close::Services close_services(App& app) {
    return {
        .page_exists = shell::main_window_exists,
        .ask_page =
            [](base::Json payload) {
                // From the tray: the window may be minimised, and nobody would see the question.
                if (!payload["ask"].is_null()) shell::show_main_window("вопрос перед выходом");
                platform::emit("ui:close-requested", std::move(payload));
            },
        .export_running = [&app] { return app.exports.busy(); },
        .recording = [&app] { return app.calls.is_recording() || app.calls.hooks.about_to_film(); },
        .stop_listening =
            [&app] {
                base::run_on_pool([&app] {
                    app.monitors.stop();
                    live_filters::remove_test_recording();
                });
                app.dictation.page_closed();
            },
        .close_window =
            [&app] {
                shell::close_main_window();
                app.playback.page_closed();
            },
        .open_window = [] { shell::show_main_window("его открыли, пока оно закрывалось"); },
        .wind_down = [&app] { wind_down(app); },
        .quit = [&app] { wind_down_and_quit(app); },
        .restart = [&app] { wind_down_and_restart(app); },
        .take_update = [&app] { return take_update(app); },
    };
}

std::optional<std::string> what_goes_before_exports(App& app) {
    if (app.calls.is_recording()) return "идёт запись";
    if (app.jobs.queue.is_working() || base::background_paused()) return "идёт распознавание";
    return std::nullopt;
}

void press_hotkey(App& app, hotkeys::Action action, bool pressed, int ago) {
    switch (action) {
        case hotkeys::Action::dictate:
            return app.dictation.on_hotkey(pressed, ago);
        case hotkeys::Action::capture:
            return base::run_on_pool([&app] { stop_or_capture(app); });
        case hotkeys::Action::record_sound:
            return base::run_on_pool([&app] { app.calls.start_from_tray(); });
        case hotkeys::Action::rec_pause:
            return base::run_on_pool([&app] {
                if (app.calls.is_recording()) app.calls.toggle_pause();
            });
        case hotkeys::Action::rec_stop:
            return base::run_on_pool([&app] { app.calls.stop(); });
    }
}

// From here on errors are told in the window and the log. In the terminal that started the program stand only
// the complaints of libraries, which nobody can use there; through a pipe they still come.
bool open_display() {
    const base::Fd terminal(::isatty(STDERR_FILENO) ? ::dup(STDERR_FILENO) : -1);
    if (terminal) ::dup2(base::Fd(::open("/dev/null", O_WRONLY)).get(), STDERR_FILENO);
    const bool opened = platform::prepare_main_loop();
    if (terminal && !opened) ::dup2(terminal.get(), STDERR_FILENO);
    return opened;
}

void connect_windows(App& app) {
    platform::set_window_events({
        .close_requested =
            [&app](const std::string& label) {
                if (app.controls.put_away(label)) return false;
                if (label != shell::kMainWindow || ui_close::UPDATE_INSTALLING) return true;
                auto close = [&app] { app.close.request_close(ui_close::CloseReason::Window); };
                if (!app.close.outlives_window() || platform::tray_shows())
                    close();
                else
                    platform::minimise_window(label, close);
                return false;
            },
        .moved =
            [&app](const std::string& label, platform::Point position) {
                if (label == calls::kBadgeWindow) app.capture.frame.follow_badge(position);
            },
        .destroyed = shell::note_window_destroyed,
        .wants_page = shell::note_window_restored,
    });
    platform::set_web_data_folder(config::data_dir() / "web");  // drafts of edits outlive a crash there
    platform::serve_prefix(
        platform::stream_prefix(shell::kMainWindow),
        [&app](const platform::MediaRequest& request) { return app.playback.serve(request.path); });
    platform::set_page_service({
        .file = page_file,
        .call = [&app](platform::PageCall call) { app.dispatcher.dispatch(std::move(call)); },
    });
}

void stop_work(App& app) {
    app.jobs.unfinished.save_before_quit(app.jobs.queue);
    shell::EXITING = true;
    app.summaries.end();
    if (size_t running = base::running_children())
        base::log_info("выход: сжатие остановлено, продолжится при следующем запуске ({} FFmpeg)", running);
    base::kill_all_children();
}

int run_application(App& app) {
    return platform::run_main_loop({
        .ready =
            [&app] {
                mend_history([&app] {
                    app.is_set_up = set_up(app);
                    if (!app.is_set_up) platform::exit_now(1);
                });
            },
        .opened = [&app](const std::vector<std::string>& urls) { open_files(app, urls); },
        .session_ending = [&app] { app.close.request_close(ui_close::CloseReason::SessionEnd); },
        // What is said from now on is meant for nobody's keyboard.
        .screen_locked = [&app] { app.dictation.stop(); },
        .exit = [&app] { stop_work(app); },
    });
}

void emit_to_all(std::string event, base::Json payload) {
    platform::emit(std::move(event), std::move(payload));
}

}  // namespace

App::App(Arguments command_line)
    : arguments(std::move(command_line)),
      jobs(emit_to_all),
      summaries(emit_to_all),
      plugin_editors(emit_to_all),
      monitors(emit_to_all),
      calls(jobs, {.emit = emit_to_all,
                   .recognise =
                       [this](std::vector<float> phrase, const std::shared_ptr<asr::Speaker>& speaker) {
                           return live_asr.transcribe(std::move(phrase), speaker);
                       },
                   .writes_elsewhere =
                       [this](audio_in::Instant then) {
                           return dictation.running() || platform::works_elsewhere_since(then);
                       }}),
      detector(calls),
      exports({.emit = emit_to_all,
               .busy_reason = [this] { return what_goes_before_exports(*this); },
               .note_output = pipeline::note_own_output}),
      playback(emit_to_all),
      capture(calls),
      controls(capture),
      dictation({.emit = emit_to_all, .recogniser = dictation::recogniser_of(live_asr)}),
      update(emit_to_all, [] { return updater::check_replaceable(base::own_program().parent_path()); }),
      close(close_services(*this)),
      state{
          .close = close,
          .update = update,
          .hotkeys = hotkeys,
          .jobs = jobs,
          .plugin_editors = plugin_editors,
          .filter_previews = filter_previews,
          .monitors = monitors,
          .calls = calls,
          .exports = exports,
          .playback = playback,
          .capture = capture,
          .controls = controls,
          .dictation = dictation,
      },
      dispatcher(commands::bind_all(state)) {
    join_features(*this);
    hotkeys.set_handler(
        [this](hotkeys::Action action, bool pressed, int ago) { press_hotkey(*this, action, pressed, ago); });
}

int run(Arguments arguments) {
    if (arguments.size() > 1 && arguments[1] == "--vst-host")
        return vst_host::host_main({arguments.begin() + 2, arguments.end()});
    if (auto answer = answer_at_once(arguments)) {
        fmt::print(answer->exit_code ? stderr : stdout, "{}", answer->text);
        return answer->exit_code;
    }
    base::reuse_freed_memory();
    find_home();
    choose_inference_threads();
    log_uncaught_exceptions();
    base::set_user_agent(fmt::format("{}/{}", platform::kApplicationName, platform::kVersion));
    base::set_proxy_finder(platform::proxy_for);

    App& app = *new App(std::move(arguments));  // threads may use it to the very end
    std::error_code error;
    auto folder = config::data_dir();
    if (auto ready = prepare_folder(folder); !ready) return complain(ready.error().text);
    app.launch_folder = std::filesystem::current_path(error);
    // A stick that a file was opened from can be taken out, and dialogs for saving begin at home.
    if (const char* home = std::getenv("HOME")) std::filesystem::current_path(home, error);
    platform::Launch launch{app.arguments, app.launch_folder};
    // On the main thread, whose loop begins when log and settings are ready: launches may come at once.
    auto on_launch = [&app](const platform::Launch& next) {
        const bool stays = !begins_newer_version(app, next);
        if (stays) platform::post([&app, next] { launched_again(app, next); });
        return stays;
    };
    if (!platform::claim_instance(folder, launch, on_launch)) return 0;

    Traces traces = find_traces();  // before the log leaves one
    logs::start(folder / "logs");
    prepare_settings(traces);
    base::log_info("старт {} v{} ({})", platform::kApplicationName, platform::kVersion,
                   platform::architecture());

    if (!open_display())
        return complain("Нет графического сеанса: программе нужен экран (переменная DISPLAY).");
    connect_windows(app);
    platform::set_shortcut_handler([&app](const platform::Shortcut& shortcut, bool pressed, int ago) {
        app.hotkeys.on_shortcut(shortcut, pressed, ago);
    });
    platform::set_decision_handler([] { platform::emit("access:changed", {}); });
#ifdef KORVEL_TEST_BUILD
    serve_test_socket(app.dispatcher);
#endif
    return run_application(app);
}

}  // namespace lib
