#include <mutex>

#include "base/text.h"
#include "base/time.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/webkit.h"
#include "platform/main_loop.h"
#include "platform/web_view.h"

namespace platform {

using native::Window;

namespace {

struct Event {
    std::string text;  // ["name",payload]
    std::optional<std::string> label;
};

// Events in quick succession share one way into the pages: each costs more than what it carries.
constexpr int64_t kEventPause = 25;

struct EventQueue {
    std::mutex mutex;
    std::vector<Event> waiting;
    int64_t delivered_at = 0;
    EventTap tap;
};

EventQueue& event_queue() {
    static auto* queue = new EventQueue;
    return *queue;
}

}  // namespace

namespace native {

// One call for all events of a turn; they travel as an argument, never as script text.
void send_waiting_events(Window& window) {
    if (!window.page_started || window.waiting_events.empty()) return;
    std::string batch = "[" + base::join(window.waiting_events, ",") + "]";
    window.waiting_events.clear();
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    g_variant_dict_insert(&arguments, "batch", "s", batch.c_str());
    webkit_web_view_call_async_javascript_function(window.view, "__korvelReceive(JSON.parse(batch))", -1,
                                                   g_variant_dict_end(&arguments), nullptr, nullptr, nullptr,
                                                   nullptr, nullptr);
}

void deliver_events() {
    std::vector<Event> events;
    {
        EventQueue& queue = event_queue();
        std::lock_guard lock(queue.mutex);
        if (queue.waiting.empty()) return;
        events.swap(queue.waiting);
        queue.delivered_at = base::steady_millis();
    }
    for (Window* window : all_windows()) {
        if (!window->view || !window->options.foreign_address.empty()) continue;
        for (const Event& event : events)
            if (!event.label || *event.label == window->options.label)
                window->waiting_events.push_back(event.text);
        send_waiting_events(*window);
    }
}

}  // namespace native

void emit(std::string event, base::Json payload, std::optional<std::string> label) {
    EventQueue& queue = event_queue();
    std::string text = fmt::format("[{},{}]", base::json_text(base::Json(event)), base::json_text(payload));
    std::lock_guard lock(queue.mutex);
    if (queue.tap) queue.tap(event, payload, label);
    if (queue.waiting.empty()) {
        const int64_t pause = queue.delivered_at + kEventPause - base::steady_millis();
        if (pause > 0)
            post_after(static_cast<int>(pause), native::deliver_events);
        else
            post(native::deliver_events);
    }
    queue.waiting.push_back({std::move(text), std::move(label)});
}

void set_event_tap(EventTap tap) {
    std::lock_guard lock(event_queue().mutex);
    event_queue().tap = std::move(tap);
}

}  // namespace platform
