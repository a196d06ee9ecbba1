// Scripts and pictures of a page, for tests.
#include <memory>

#include "platform/linux/gtk_window.h"
#include "platform/linux/object.h"
#include "platform/linux/webkit.h"
#include "platform/main_loop.h"
#include "platform/web_view.h"

namespace platform {

using native::Object;
using native::Window;

namespace {

base::Result<std::string> script_result(JSCValue* value, GError* error, char* (*text_of)(JSCValue*)) {
    if (value) {
        Object<JSCValue> owned(value);
        char* text = jsc_value_is_undefined(value) ? nullptr : text_of(value);
        std::string json = text ? text : "null";
        g_free(text);
        return json;
    }
    std::string text = error ? error->message : "no value";
    g_clear_error(&error);
    return base::fail_text(std::move(text));
}

using ScriptDone = std::function<void(base::Result<std::string>)>;

struct Evaluation {
    std::string script;
    ScriptDone done;
};

void evaluate_statements(WebKitWebView* view, std::unique_ptr<Evaluation> evaluation) {
    auto finished = [](GObject* source, GAsyncResult* result, gpointer data) {
        std::unique_ptr<Evaluation> evaluation(static_cast<Evaluation*>(data));
        GError* error = nullptr;
        JSCValue* value = webkit_web_view_evaluate_javascript_finish(WEBKIT_WEB_VIEW(source), result, &error);
        evaluation->done(
            script_result(value, error, [](JSCValue* value) { return jsc_value_to_json(value, 0); }));
    };
    const std::string& script = evaluation->script;
    webkit_web_view_evaluate_javascript(view, script.c_str(), static_cast<gssize>(script.size()), nullptr,
                                        nullptr, nullptr, finished, evaluation.release());
}

void evaluate_expression(WebKitWebView* view, std::unique_ptr<Evaluation> evaluation) {
    auto finished = [](GObject* source, GAsyncResult* result, gpointer data) {
        std::unique_ptr<Evaluation> evaluation(static_cast<Evaluation*>(data));
        GError* error = nullptr;
        auto* view = WEBKIT_WEB_VIEW(source);
        JSCValue* value = webkit_web_view_call_async_javascript_function_finish(view, result, &error);
        if (error && std::string_view(error->message).find("SyntaxError") != std::string_view::npos) {
            g_clear_error(&error);
            return evaluate_statements(view, std::move(evaluation));
        }
        evaluation->done(script_result(value, error, jsc_value_to_string));
    };
    std::string body = "return JSON.stringify(await (" + evaluation->script + "\n))";
    webkit_web_view_call_async_javascript_function(view, body.c_str(), static_cast<gssize>(body.size()),
                                                   nullptr, nullptr, nullptr, nullptr, finished,
                                                   evaluation.release());
}

}  // namespace

void evaluate(const std::string& label, const std::string& script, ScriptDone done) {
    Window* window = native::find_window(label);
    if (!window) return done(base::fail("no window {}", label));
    if (window->options.foreign_address.empty() && !window->page_started)  // its scripts haven't begun
        return post_after(20, [=] { evaluate(label, script, done); });
    evaluate_expression(window->view, std::make_unique<Evaluation>(script, std::move(done)));
}

void snapshot(const std::string& label, const std::string& png_file,
              std::function<void(base::Result<>)> done) {
    Window* window = native::find_window(label);
    if (!window) return done(base::fail("no window {}", label));
    struct Order {
        std::string file;
        std::function<void(base::Result<>)> done;
    };
    auto finished = [](GObject* source, GAsyncResult* result, gpointer data) {
        std::unique_ptr<Order> order(static_cast<Order*>(data));
        GError* error = nullptr;
        cairo_surface_t* picture =
            webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(source), result, &error);
        if (!picture) {
            std::string text = error->message;
            g_clear_error(&error);
            return order->done(base::fail_text(std::move(text)));
        }
        cairo_status_t status = cairo_surface_write_to_png(picture, order->file.c_str());
        cairo_surface_destroy(picture);
        if (status != CAIRO_STATUS_SUCCESS)
            return order->done(base::fail_text(cairo_status_to_string(status)));
        order->done({});
    };
    webkit_web_view_get_snapshot(window->view, WEBKIT_SNAPSHOT_REGION_VISIBLE,
                                 WEBKIT_SNAPSHOT_OPTIONS_TRANSPARENT_BACKGROUND, nullptr, finished,
                                 new Order{png_file, std::move(done)});
}

}  // namespace platform
