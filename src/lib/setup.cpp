#include "base/log.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "feedback/feedback.h"
#include "lib/app.h"
#include "lib/first_start.h"
#include "platform/desktop.h"
#include "platform/main_loop.h"
#include "platform/tray.h"
#include "platform/windows.h"
#include "record_files/record_files.h"
#include "record_files/work_folder.h"
#include "screenrec/screenrec.h"
#include "shell/shell.h"
#include "shell/tray.h"
#include "shell/window_state.h"

namespace lib {

namespace {

bool stays_in_tray(const App& app, const base::Json& settings) {
    bool to_tray = relaunched_to_tray() || has_autostart(app.arguments);
    return to_tray && config::is_on(settings, "ui.start_minimized", true) && !config::is_first_run(settings);
}

// Its place may come later than we do. Without one, nobody would see that the program runs.
void wait_for_tray() {
    constexpr int kTrayComes = 15'000;  // ms
    platform::post_after(kTrayComes, [] {
        if (platform::tray_shows() || shell::main_window_exists()) return;
        base::log_info("автозапуск: трея на этом рабочем столе нет, окно свёрнуто");
        if (auto built = shell::build_first_main_window(true); !built)
            base::log_error("окно не открылось: {}", built.error().text);
    });
}

// An entry of an older version names this program but lacks the argument that keeps the window closed; that
// of a copy which is gone starts nothing.
void refresh_login_entry() {
    auto entry = base::read_file(platform::login_entry_file());
    if (!entry || !platform::login_entry_exists()) return;
    const bool ours = entry->find(base::own_program().native()) != std::string::npos;
    if (platform::login_entry_works() && (!ours || entry->find("--autostart") != std::string::npos)) return;
    if (auto written = platform::write_login_entry({"--autostart"}))
        base::log_info("автозапуск: запись переписана с флагом --autostart");
    else
        base::log_warn("автозапуск: запись не переписалась: {}", written.error().text);
}

// Nobody waits for these, and none for another; the window comes first.
void start_background_work(App& app, bool first_run) {
    const std::function<void()> steps[] = {
        [&app, first_run] {
            if (!first_run) pipeline::watch_from_last_time(app.jobs);
        },
        [&app] { app.hotkeys.register_all(); },
        [&app] {
            base::sleep_ms(1000);  // the orb's page would slow the main one
            app.dictation.follow_settings();
        },
        [&app] { app.detector.start(); },
        refresh_login_entry,
        remove_unfinished_writes,
        [&app] { app.jobs.links.remove_old_downloads(); },
        [&app] { app.calls.recover_recordings(); },
        [&app, first_run] {
            if (first_run) return;
            pipeline::resume_jobs_at_start(app.jobs);
            pipeline::resume_compressions_at_start(app.jobs);
        },
        [&app] { app.summaries.resume(); },
        record_files::remove_abandoned_work,
        live_filters::remove_old_previews,
        screenrec::migrate_companions,
        video_stream::prune_preview_copies,
        [&app] { updater::auto_update_loop(app.update); },
        feedback::report_usage,
    };
    for (const auto& step : steps) base::run_on_pool(step);
}

}  // namespace

void note_context_launch() {
    if (config::is_on(config::load(), "onboarding.completed")) return;
    config::note_ctx_launch();
    base::log_info("мастер: запуск из контекстного меню — в этот раз не показываем");
}

void mend_history(std::function<void()> done) {
    if (!record_files::data_folder_moved()) return done();
    constexpr int kShort = 1000;  // ms
    constexpr const char* kText =
        "Данные приложения лежат на новом месте.\nОбновляю историю — это займёт минуту-другую.";
    auto part = std::make_shared<std::optional<double>>(0);  // nothing: it is done
    platform::post_after(kShort, [part] {
        if (*part) platform::show_work(kText, **part);
    });
    base::run_on_pool([part, done = std::move(done)] {
        const int64_t begun = base::steady_millis();
        record_files::follow_data_folder([&](double now) {
            platform::post([part, now, shown = base::steady_millis() - begun >= kShort] {
                *part = now;
                if (shown) platform::show_work(kText, now);
            });
        });
        platform::post([part, done] {
            part->reset();
            platform::end_work();
            done();
        });
    });
}

bool set_up(App& app) {
    if (auto entry = platform::write_menu_entry(); !entry)
        base::log_warn("запись в меню программ не сделана: {}", entry.error().text);
    if (stays_in_tray(app, config::load())) {
        base::log_info("автозапуск: окно не открываю, жду в трее");
        wait_for_tray();
    } else if (auto built = shell::build_first_main_window(false); !built) {
        base::log_error("окно не открылось: {}", built.error().text);
        return false;
    }
    shell::build_tray(updater::has_update_host(),
                      [&app](const std::string& id) { tray_item_chosen(app, id); });

    if (auto action = context_action(app.arguments, app.launch_folder)) {
        note_context_launch();
        process_file(app, *action);
    } else if (auto files = files_to_open(app.arguments, app.launch_folder); !files.empty()) {
        open_files(app, files);
    }
    bool first_run = config::is_first_run(config::load());
    if (first_run) base::log_info("первая настройка: слежка и детектор созвонов подождут");
    start_background_work(app, first_run);
    return true;
}

}  // namespace lib
