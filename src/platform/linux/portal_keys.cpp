#include "platform/linux/portal_keys.h"

#include <linux/input-event-codes.h>

#include <atomic>
#include <mutex>
#include <ranges>

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/identity.h"
#include "platform/linux/bus.h"
#include "platform/linux/portals.h"
#include "platform/main_loop.h"
#include "platform/secrets.h"

namespace platform::native {

namespace {

constexpr const char* kPortal = "RemoteDesktop";
constexpr const char* kTokenName = "remote-desktop";
constexpr int kModifiersUp = 250;  // ms; nobody tells when the fingers have left the shortcut

std::mutex mutex;
std::string ready_session;  // of the portal; once the user has agreed
std::atomic<bool> asked = false;

void keep_token(GVariant* details) {
    const char* token = nullptr;
    if (!g_variant_lookup(details, "restore_token", "&s", &token)) return;
    base::run_on_pool([token = std::string(token)] {
        if (auto kept = set_secret(kApplicationId, kTokenName, token); !kept)
            base::log_warn("разрешение на ввод текста придётся дать и в следующий раз: {}",
                           kept.error().text);
    });
}

void give_up(const base::Error& error) {
    asked = false;
    base::log_warn("рабочий стол не дал вводить текст: {}", error.text);
}

// Main thread.
void start(const std::string& session) {
    Portals::get().ask(kPortal, "Start",
                       {g_variant_new_object_path(session.c_str()), g_variant_new_string("")}, {},
                       [session](base::Result<Variant> details) {
                           if (!details) return give_up(details.error());
                           keep_token(details->get());
                           std::lock_guard lock(mutex);
                           ready_session = session;
                       });
    // The desktop shows the user that somebody may press keys, with a button that ends it.
    Portals::get().listen(
        "Session", "Closed",
        [session](GVariant*) {
            std::lock_guard lock(mutex);
            if (ready_session == session) ready_session.clear();
            asked = false;
        },
        session);
}

void open(const std::string& token) {
    if (!Portals::get().offer(kPortal)) return give_up({"портала RemoteDesktop здесь нет"});
    Portals::get().open_session(kPortal, {}, [token](base::Result<std::string> session) {
        if (!session) return give_up(session.error());
        constexpr guint32 kKeyboard = 1, kUntilRevoked = 2;
        Options options{{"types", g_variant_new_uint32(kKeyboard)},
                        {"persist_mode", g_variant_new_uint32(kUntilRevoked)}};
        if (!token.empty()) options["restore_token"] = g_variant_new_string(token.c_str());
        Portals::get().ask(kPortal, "SelectDevices", {g_variant_new_object_path(session->c_str())},
                           std::move(options), [session = *session](base::Result<Variant> chosen) {
                               if (!chosen) return give_up(chosen.error());
                               start(session);
                           });
    });
}

// ---- The program in front

class AccessibilityBus {
public:
    AccessibilityBus() {
        auto session = session_bus();
        if (!session) return;
        Variant address(g_dbus_connection_call_sync(
            session.get(), "org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress", nullptr,
            G_VARIANT_TYPE("(s)"), G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, nullptr));
        if (!address) return;
        const char* text = "";
        g_variant_get(address.get(), "(&s)", &text);
        bus_ = connect_to_bus(text);
    }

    std::optional<FrontWindow> active_window() {
        for (const Node& program : children({"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root"}))
            for (const Node& window : children(program))
                if (is_active(window)) return describe(program, window);
        return std::nullopt;
    }

private:
    static constexpr int kPatience = 300;  // ms; a program may hang
    struct Node {
        std::string owner, path;
    };

    Variant call(const Node& node, const char* interface, const char* method, GVariant* arguments,
                 const char* answer) {
        if (!bus_) return nullptr;
        return Variant(g_dbus_connection_call_sync(bus_.get(), node.owner.c_str(), node.path.c_str(),
                                                   interface, method, arguments, G_VARIANT_TYPE(answer),
                                                   G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, nullptr));
    }
    std::vector<Node> children(const Node& node) {
        std::vector<Node> list;
        Variant answer = call(node, "org.a11y.atspi.Accessible", "GetChildren", nullptr, "(a(so))");
        if (!answer) return list;
        GVariantIter* items = nullptr;
        const char *owner = "", *path = "";
        g_variant_get(answer.get(), "(a(so))", &items);
        while (g_variant_iter_next(items, "(&s&o)", &owner, &path)) list.push_back({owner, path});
        g_variant_iter_free(items);
        return list;
    }
    bool is_active(const Node& window) {
        constexpr guint32 kActive = 1 << 1;
        Variant answer = call(window, "org.a11y.atspi.Accessible", "GetState", nullptr, "(au)");
        if (!answer) return false;
        Variant states(g_variant_get_child_value(answer.get(), 0));
        guint32 first = 0;
        if (g_variant_n_children(states.get()) > 0) g_variant_get_child(states.get(), 0, "u", &first);
        return first & kActive;
    }
    FrontWindow describe(const Node& program, const Node& window) {
        FrontWindow front{.id = std::hash<std::string>()(window.owner + window.path)};
        guint32 process = 0;
        if (Variant answer =
                call({"org.freedesktop.DBus", "/"}, "org.freedesktop.DBus", "GetConnectionUnixProcessID",
                     g_variant_new("(s)", program.owner.c_str()), "(u)"))
            g_variant_get(answer.get(), "(u)", &process);
        front.pid = static_cast<int>(process);
        if (Variant answer = call(program, "org.freedesktop.DBus.Properties", "Get",
                                  g_variant_new("(ss)", "org.a11y.atspi.Accessible", "Name"), "(v)")) {
            Variant boxed(g_variant_get_child_value(answer.get(), 0)),
                name(g_variant_get_variant(boxed.get()));
            if (g_variant_is_of_type(name.get(), G_VARIANT_TYPE_STRING))
                front.kind = g_variant_get_string(name.get(), nullptr);
        }
        return front;
    }

    Object<GDBusConnection> bus_;
};

}  // namespace

void prepare_portal_keys() {
    if (asked.exchange(true)) return;
    base::run_on_pool([] {
        auto token = read_secret(kApplicationId, kTokenName);
        post([token = token ? token->value_or("") : ""] { open(token); });
    });
}

// Real keys and not characters: a layout may lack them, and "V" is the same key in all.
base::Result<> paste_by_portal(bool into_terminal) {
    std::string session;
    {
        std::lock_guard lock(mutex);
        session = ready_session;
    }
    if (session.empty())
        return base::fail(
            "рабочий стол не разрешил вводить текст; выключите диктовку и включите снова, он спросит");
    base::sleep_ms(kModifiersUp);
    std::vector<int> keys{KEY_LEFTCTRL, KEY_V};
    if (into_terminal) keys = {KEY_LEFTCTRL, KEY_LEFTSHIFT, KEY_INSERT};
    for (int key : keys)
        if (auto pressed = Portals::get().press(session, key, true); !pressed) return pressed;
    for (int key : std::views::reverse(keys)) (void)Portals::get().press(session, key, false);
    return {};
}

FrontWindow front_wayland_window() {
    static std::mutex one_at_a_time;
    static auto* bus = new AccessibilityBus;
    std::lock_guard lock(one_at_a_time);
    FrontWindow front = bus->active_window().value_or(FrontWindow{});
    front.takes_keys = false;
    return front;
}

}  // namespace platform::native
