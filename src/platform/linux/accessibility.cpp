#include "platform/linux/accessibility.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <vector>

#include "platform/linux/bus.h"
#include "platform/linux/portals.h"

namespace platform::native {

namespace {

constexpr const char* kRegistry = "org.a11y.atspi.Registry";
constexpr const char* kAccessible = "org.a11y.atspi.Accessible";
constexpr const char* kText = "org.a11y.atspi.Text";
constexpr const char* kProperties = "org.freedesktop.DBus.Properties";
constexpr int kPatience = 300;  // ms; a program may hang
constexpr int kActive = 1, kFocused = 12;

struct Node {
    std::string owner, path;
};
struct Window {
    Node program, window;
};

// The states are bits in an array of numbers.
bool has_state(GVariant* states, int bit) {
    guint32 first = 0;
    if (g_variant_n_children(states) > 0) g_variant_get_child(states, 0, "u", &first);
    return first & (1u << bit);
}

class AccessibilityBus {
public:
    AccessibilityBus() : bus_(accessibility_bus()) {
        // GTK 3 programs list what they show only once somebody listens. This event is a rare one.
        call({kRegistry, "/org/a11y/atspi/registry"}, kRegistry, "RegisterEvent",
             g_variant_new("(s)", "window:activate"), nullptr);
    }

    std::optional<Window> active_window() {
        for (const Node& program : children({kRegistry, "/org/a11y/atspi/accessible/root"}))
            for (const Node& window : children(program))
                if (is(window, kActive)) return Window{program, window};
        return std::nullopt;
    }

    FrontWindow describe(const Window& found) {
        FrontWindow front{.id = std::hash<std::string>()(found.window.owner + found.window.path)};
        guint32 process = 0;
        if (Variant answer =
                call({"org.freedesktop.DBus", "/"}, "org.freedesktop.DBus", "GetConnectionUnixProcessID",
                     g_variant_new("(s)", found.program.owner.c_str()), "(u)"))
            g_variant_get(answer.get(), "(u)", &process);
        front.pid = static_cast<int>(process);
        if (Variant name = property(found.program, kAccessible, "Name", "s"))
            front.kind = g_variant_get_string(name.get(), nullptr);
        return front;
    }

    // One answer lists all that a program shows, with the states.
    std::optional<Node> focus(const Node& program) {
        Variant answer = call({program.owner, "/org/a11y/atspi/cache"}, "org.a11y.atspi.Cache", "GetItems",
                              nullptr, nullptr);
        if (!answer || g_variant_n_children(answer.get()) == 0) return std::nullopt;
        Variant items(g_variant_get_child_value(answer.get(), 0));
        if (!g_variant_is_of_type(items.get(), G_VARIANT_TYPE("ar"))) return std::nullopt;
        for (size_t i = 0; i < g_variant_n_children(items.get()); ++i) {
            Variant item(g_variant_get_child_value(items.get(), i));
            const size_t parts = g_variant_n_children(item.get());
            if (parts < 2) continue;
            Variant name(g_variant_get_child_value(item.get(), 0)),
                states(g_variant_get_child_value(item.get(), parts - 1));
            if (!g_variant_is_of_type(name.get(), G_VARIANT_TYPE("(so)")) ||
                !g_variant_is_of_type(states.get(), G_VARIANT_TYPE("au")) ||
                !has_state(states.get(), kFocused))
                continue;
            const char *owner = "", *path = "";
            g_variant_get(name.get(), "(&s&o)", &owner, &path);
            return Node{owner, path};
        }
        return std::nullopt;
    }

    // Word processors give the focus to a view and, within it, to a paragraph that isn't in that list.
    std::optional<std::string> text_within(const Node& view, int characters, int levels) {
        constexpr int kMost = 200;  // a table's cells are too many even to be counted up
        Variant count = property(view, kAccessible, "ChildCount", "i");
        if (levels == 0 || !count || g_variant_get_int32(count.get()) > kMost) return std::nullopt;
        for (const Node& part : children(view)) {
            if (is(part, kFocused))
                if (auto before = text_before_cursor(part, characters)) return before;
            if (auto before = text_within(part, characters, levels - 1)) return before;
        }
        return std::nullopt;
    }

    std::optional<Node> parent(const Node& node) {
        Variant answer = property(node, kAccessible, "Parent", "(so)");
        if (!answer) return std::nullopt;
        const char *owner = "", *path = "";
        g_variant_get(answer.get(), "(&s&o)", &owner, &path);
        return Node{owner, path};
    }

    std::optional<std::string> text_before_cursor(const Node& field, int characters) {
        Variant cursor = property(field, kText, "CaretOffset", "i");
        if (!cursor) return std::nullopt;
        int end = g_variant_get_int32(cursor.get());
        if (end < 0) return std::nullopt;  // it is elsewhere
        // The next text takes the place of what is selected.
        gint32 selected = 0, selected_end = 0;
        if (Variant count = call(field, kText, "GetNSelections", nullptr, "(i)"))
            g_variant_get(count.get(), "(i)", &selected);
        if (selected > 0)
            if (Variant range = call(field, kText, "GetSelection", g_variant_new("(i)", 0), "(ii)"))
                g_variant_get(range.get(), "(ii)", &end, &selected_end);
        const int start = std::max(0, end - characters);
        Variant answer = call(field, kText, "GetText", g_variant_new("(ii)", start, end), "(s)");
        if (!answer) return std::nullopt;
        const char* text = "";
        g_variant_get(answer.get(), "(&s)", &text);
        return text;
    }

private:
    bool is(const Node& node, int state) {
        Variant answer = call(node, kAccessible, "GetState", nullptr, "(au)");
        if (!answer) return false;
        Variant states(g_variant_get_child_value(answer.get(), 0));
        return has_state(states.get(), state);
    }
    Variant call(const Node& node, const char* interface, const char* method, GVariant* arguments,
                 const char* answer) {
        if (!bus_) return nullptr;
        return Variant(g_dbus_connection_call_sync(
            bus_.get(), node.owner.c_str(), node.path.c_str(), interface, method, arguments,
            answer ? G_VARIANT_TYPE(answer) : nullptr, G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, nullptr));
    }
    // Programs may answer with anything.
    Variant property(const Node& node, const char* interface, const char* name, const char* type) {
        Variant answer = call(node, kProperties, "Get", g_variant_new("(ss)", interface, name), "(v)");
        if (!answer) return nullptr;
        Variant boxed(g_variant_get_child_value(answer.get(), 0));
        Variant value(g_variant_get_variant(boxed.get()));
        if (!g_variant_is_of_type(value.get(), G_VARIANT_TYPE(type))) return nullptr;
        return value;
    }
    std::vector<Node> children(const Node& node) {
        std::vector<Node> list;
        Variant answer = call(node, kAccessible, "GetChildren", nullptr, "(a(so))");
        if (!answer) return list;
        GVariantIter* items = nullptr;
        const char *owner = "", *path = "";
        g_variant_get(answer.get(), "(a(so))", &items);
        while (g_variant_iter_next(items, "(&s&o)", &owner, &path)) list.push_back({owner, path});
        g_variant_iter_free(items);
        return list;
    }

    Object<GDBusConnection> bus_;
};

template <class F>
auto ask(F question) {
    static std::mutex one_at_a_time;
    static auto* bus = new AccessibilityBus;
    std::lock_guard lock(one_at_a_time);
    return question(*bus);
}

}  // namespace

Object<GDBusConnection> accessibility_bus() {
    if (const char* address = std::getenv("AT_SPI_BUS_ADDRESS")) return connect_to_bus(address);
    auto session = session_bus();
    if (!session) return nullptr;
    Variant address(g_dbus_connection_call_sync(session.get(), "org.a11y.Bus", "/org/a11y/bus",
                                                "org.a11y.Bus", "GetAddress", nullptr, G_VARIANT_TYPE("(s)"),
                                                G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, nullptr));
    if (!address) return nullptr;
    const char* text = "";
    g_variant_get(address.get(), "(&s)", &text);
    return connect_to_bus(text);
}

FrontWindow front_wayland_window() {
    FrontWindow front = ask([](AccessibilityBus& bus) {
        auto window = bus.active_window();
        return window ? bus.describe(*window) : FrontWindow{};
    });
    front.takes_keys = false;
    return front;
}

std::optional<std::string> text_before_cursor(int characters) {
    return ask([&](AccessibilityBus& bus) -> std::optional<std::string> {
        auto window = bus.active_window();
        auto field = window ? bus.focus(window->program) : std::nullopt;
        if (!field) return std::nullopt;
        if (auto before = bus.text_before_cursor(*field, characters)) return before;
        if (auto before = bus.text_within(*field, characters, 3)) return before;
        // A paragraph that the cursor has left may go on as the one with the focus.
        const auto view = bus.parent(*field);
        return view ? bus.text_within(*view, characters, 1) : std::nullopt;
    });
}

}  // namespace platform::native
