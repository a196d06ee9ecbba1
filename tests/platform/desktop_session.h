#pragma once

#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <xcb/xcb.h>

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "base/process.h"
#include "base/text.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"
#include "platform/web_view.h"
#include "platform/windows.h"
#include "support/eventually.h"

// A display with a window manager for this test program alone, so that focus, keys and pointer are its own.
class DesktopSession {
public:
    static DesktopSession& get() {
        static auto* session = [] {
            auto* made = new DesktopSession;
            std::atexit([] { get().display_.clear(); });
            return made;
        }();
        return *session;
    }

    // Runs the main loop until the condition holds.
    static bool wait(const std::function<bool()>& condition, int milliseconds = 60'000) {
        auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
        guint wake = g_timeout_add(
            10, [](gpointer) -> gboolean { return G_SOURCE_CONTINUE; }, nullptr);
        bool holds;
        while (!(holds = condition()) && std::chrono::steady_clock::now() < end)
            g_main_context_iteration(nullptr, TRUE);
        g_source_remove(wake);
        return holds;
    }
    // Only to give a chance to what must not happen.
    static void pause(int milliseconds) {
        wait([] { return false; }, milliseconds);
    }

    // Until the server and the window manager have done all that was asked of them so far, and we have heard
    // of it.
    static void settle() {
        gdk_display_sync(gdk_display_get_default());
        ask_manager();
        gdk_display_sync(gdk_display_get_default());
        while (gdk_events_pending()) g_main_context_iteration(nullptr, FALSE);
    }

    // xdotool with the main loop running: "mousemove 10 10 click 1".
    static void act(const std::string& actions) {
        settle();
        run("xdotool", actions);
        settle();
    }

    static std::string run(const std::string& program, const std::string& arguments) {
        base::ProcessOptions options{.program = program};
        for (auto word : base::split(arguments, " ")) options.arguments.emplace_back(word);
        auto worker = base::Worker<std::string>::start("run", [options] {
            auto result = base::run_process(options);
            return result ? result->output : "(" + result.error().text + ")";
        });
        EXPECT_TRUE(wait([&] { return worker->ended(); })) << program << " " << arguments;
        return worker->take().value_or("");
    }

    // The value of a script of a window's page as JSON text, or its error.
    static std::string eval(const std::string& label, const std::string& script) {
        std::optional<std::string> answer;
        platform::evaluate(label, script,
                           [&](auto result) { answer = result ? *result : result.error().text; });
        EXPECT_TRUE(wait([&] { return answer.has_value(); })) << script;
        return answer.value_or("(no answer)");
    }
    static bool eval_until(const std::string& label, const std::string& script, const std::string& wanted) {
        return wait([&] { return eval(label, script) == wanted; });
    }
    // A window whose page has run its scripts and which the window manager has placed.
    static void open(const platform::WindowOptions& options) {
        ASSERT_TRUE(platform::create_window(options));
        ASSERT_TRUE(eval_until(options.label, "document.readyState + !!window.korvel", "\"completetrue\""));
        if (!options.visible) return;
        settle();
        GtkWindow* window = platform::native::find_window(options.label)->window;
        ASSERT_TRUE(wait([&] { return knows_its_place(gtk_widget_get_window(GTK_WIDGET(window))); }));
    }
    static void focus(const std::string& label) {
        platform::focus_window(label);
        settle();
        ASSERT_TRUE(eval_until(label, "document.hasFocus()", "true"));
    }

private:
    static bool knows_its_place(GdkWindow* window) {
        int known_x, known_y, x, y;
        gdk_window_get_position(window, &known_x, &known_y);
        gdk_window_get_origin(window, &x, &y);
        return x == known_x && y == known_y;
    }

    // The manager works its events off in order, so its answer to a question tells that it is through.
    static void ask_manager() {
        platform::native::XServer server;
        xcb_connection_t* x = server.get();
        const xcb_window_t asker = xcb_generate_id(x);
        const uint32_t changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_create_window(x, 0, asker, server.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, 0,
                          XCB_CW_EVENT_MASK, &changes);
        xcb_client_message_event_t question{};
        question.response_type = XCB_CLIENT_MESSAGE;
        question.format = 32;
        question.window = asker;
        question.type = server.atom("_NET_REQUEST_FRAME_EXTENTS");
        xcb_send_event(x, false, server.root(), XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&question));
        xcb_flush(x);
        EXPECT_TRUE(wait([&] {
            platform::native::Answer<xcb_generic_event_t> event(xcb_poll_for_event(x));
            return event && event->response_type == XCB_PROPERTY_NOTIFY;
        })) << "the window manager is silent";
    }

    DesktopSession() {
        // The web view then takes all memory from the system, and what is used after its end can be noticed.
        ::setenv("Malloc", "1", 1);
        base::ProcessOptions server{.program = "Xvfb", .output = base::Stream::pipe};
        server.arguments = {"-displayfd",   "1",         "-screen", "0",
                            "1600x1000x24", "-nolisten", "tcp",     "-noreset"};
        auto started = base::Process::start(server);
        if (!started) throw std::runtime_error(started.error().text);
        display_.push_back(std::move(*started));
        std::string number;
        for (char c; ::read(display_[0].output_fd(), &c, 1) == 1 && c != '\n';) number += c;
        ::setenv("DISPLAY", (":" + number).c_str(), 1);
        if (auto manager = base::Process::start({.program = "openbox"}))
            display_.push_back(std::move(*manager));
        auto managed = [] {
            auto answer =
                base::run_process({.program = "xprop", .arguments = {"-root", "_NET_SUPPORTING_WM_CHECK"}});
            return answer && answer->output.find("window id") != std::string::npos;
        };
        if (!eventually(managed)) throw std::runtime_error("no window manager");
        if (!platform::prepare_main_loop()) throw std::runtime_error("no display");
    }

    std::vector<base::Process> display_;  // both end with the test program
};
