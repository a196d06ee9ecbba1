#include "platform/main_loop.h"

#include <X11/Xlib.h>
#include <glib-unix.h>
#include <gtk/gtk.h>
#include <linux/close_range.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <clocale>
#include <condition_variable>
#include <fstream>
#include <memory>
#include <mutex>
#include <utility>

#include "base/files.h"
#include "base/log.h"
#include "base/threads.h"
#include "platform/identity.h"
#include "platform/instance.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/media_links.h"
#include "platform/linux/reader_keys.h"
#include "platform/linux/session.h"

namespace platform {

namespace {

constexpr auto kSyncLimit = std::chrono::seconds(2);

struct Loop {
    GMainLoop* loop = nullptr;
    RunEvents events;
    bool ended = false;
    int code = 0;
    std::string next_program;  // that begins in our place; "" when none does
    std::vector<std::string> next_arguments;
};

Loop& state() {
    static auto* loop = new Loop;
    return *loop;
}

using Work = std::function<void()>;

// GLib's own lock hands the work over, but ThreadSanitizer doesn't see that one.
struct Posted {
    Work work;
    std::atomic<bool> handed_over = false;
};

void attach(GSource* source, Work work) {
    auto* posted = new Posted{std::move(work)};
    posted->handed_over = true;
    g_source_set_priority(source, G_PRIORITY_DEFAULT);
    g_source_set_callback(
        source,
        [](gpointer data) -> gboolean {
            auto& posted = *static_cast<Posted*>(data);
            if (posted.handed_over) base::run_guarded("main", std::exchange(posted.work, nullptr));
            return G_SOURCE_REMOVE;
        },
        posted, [](gpointer data) { delete static_cast<Posted*>(data); });
    g_source_attach(source, nullptr);
    g_source_unref(source);
}

void leave_loop(int code) {
    Loop& loop = state();
    if (loop.ended) return;
    loop.ended = true;
    loop.code = code;
    if (loop.loop) g_main_loop_quit(loop.loop);
}

void on_session_end() {
    if (state().events.session_ending)
        base::run_guarded("main", state().events.session_ending);
    else
        leave_loop(0);
}

gboolean on_signal(gpointer) {
    on_session_end();
    return G_SOURCE_CONTINUE;
}

// Where nobody manages the session, this is how it ends. No window and no loop are left to wind down with,
// and Xlib would end the program under its threads, like a crash.
int on_display_gone(Display*) {
    static std::once_flag once;
    std::call_once(once, [] {
        base::log_info("выход: экран закрылся");
        if (state().events.exit) base::run_guarded("main", state().events.exit);
    });
    ::_exit(1);
}

// Helpers of the web view would stay behind as zombies of the new program, which doesn't know them. What has
// a process group of its own was started to live on.
void end_children() {
    std::ifstream list("/proc/self/task/" + std::to_string(::getpid()) + "/children");
    for (pid_t child; list >> child;) {
        if (::getpgid(child) != ::getpgrp()) continue;
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
    }
}

void begin_next(std::string program, const std::vector<std::string>& arguments) {
    release_instance();
    end_children();
    std::vector<char*> list{program.data()};
    for (const std::string& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);
    ::close_range(3, ~0u, CLOSE_RANGE_CLOEXEC);
    ::execv(program.c_str(), list.data());
    base::log_error("не удалось перезапустить программу: {}", base::system_error_text(errno));
}

}  // namespace

bool prepare_main_loop() {
    static const bool ready = [] {
        g_set_prgname(kApplicationId);  // the desktop finds our icon and name by it
        g_set_application_name(kApplicationName);
        gdk_set_allowed_backends("x11,*");  // keys, panels and places need X11
        bool opened = gtk_init_check(nullptr, nullptr);
        if (opened) native::follow_scale();
        if (opened) native::let_only_keys_wait_for_readers();
        std::setlocale(LC_NUMERIC, "C");  // libraries that print numbers for other programs rely on the point
        return opened;
    }();
    return ready;
}

int run_main_loop(RunEvents events) {
    Loop& loop = state();
    loop.events = std::move(events);
    loop.loop = g_main_loop_new(nullptr, FALSE);
    for (int signal : {SIGTERM, SIGINT, SIGHUP}) g_unix_signal_add(signal, on_signal, nullptr);
    ::XSetIOErrorHandler(on_display_gone);
    native::watch_session(on_session_end, loop.events.screen_locked);
    if (loop.events.ready) base::run_guarded("main", loop.events.ready);
    if (!loop.ended) g_main_loop_run(loop.loop);
    // What was copied here, or given back after a dictation, would go with the program: the desktop keeps it.
    gtk_clipboard_store(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD));
    if (loop.events.exit) base::run_guarded("main", loop.events.exit);
    native::remove_media_links();
    native::let_session_end();
    if (!loop.next_program.empty()) begin_next(loop.next_program, loop.next_arguments);
    return loop.code;
}

bool is_main_thread() {
    return ::gettid() == ::getpid();
}

void post(Work work) {
    attach(g_idle_source_new(), std::move(work));
}

void post_after(int milliseconds, Work work) {
    attach(g_timeout_source_new(static_cast<guint>(std::max(0, milliseconds))), std::move(work));
}

bool run_on_main_sync(Work work) {
    if (is_main_thread()) {
        work();
        return true;
    }
    struct Wait {
        std::mutex mutex;
        std::condition_variable changed;
        bool done = false;
    };
    auto wait = std::make_shared<Wait>();
    post([wait, work = std::move(work)] {
        base::ScopeGuard end([&] {
            std::lock_guard lock(wait->mutex);
            wait->done = true;
            wait->changed.notify_all();
        });
        work();
    });
    std::unique_lock lock(wait->mutex);
    return wait->changed.wait_for(lock, kSyncLimit, [&] { return wait->done; });
}

void exit_now(int code) {
    post([code] { leave_loop(code); });
}

void restart(std::filesystem::path program, std::vector<std::string> arguments) {
    post([program = std::move(program), arguments = std::move(arguments)]() mutable {
        state().next_program = program.native();
        state().next_arguments = std::move(arguments);
        leave_loop(0);
    });
}

void report_opened(std::vector<std::string> urls) {
    post([urls = std::move(urls)]() mutable {
        if (state().events.opened) state().events.opened(std::move(urls));
    });
}

}  // namespace platform
