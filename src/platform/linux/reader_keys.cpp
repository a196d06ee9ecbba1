#include "platform/linux/reader_keys.h"

#include <gtk/gtk.h>

#include <deque>
#include <memory>
#include <string>

#include "platform/linux/accessibility.h"

namespace platform::native {

namespace {

constexpr guint kOurListener = G_MAXUINT;  // GTK counts its own up from 1

struct Key {
    explicit Key(const GdkEvent* pressed) : event(gdk_event_copy(pressed)) {}
    ~Key() { gdk_event_free(event); }
    Key(const Key&) = delete;

    GdkEvent* event;
    bool answered = false, kept = false;
};

struct Readers {
    Object<GDBusConnection> bus;
    bool listen = false;
    int patience = 0;              // ms
    bool command_follows = false;  // the key is held that makes others a reader's commands
    std::deque<std::unique_ptr<Key>> waiting;
    AtkUtilClass gtk;  // its own way to tell them the keys
};

Readers& readers() {
    static auto* all = new Readers;
    return *all;
}

// The keys keep their order, however the answers come.
void hand_on_answered() {
    auto& waiting = readers().waiting;
    while (!waiting.empty() && waiting.front()->answered) {
        std::unique_ptr<Key> key = std::move(waiting.front());
        waiting.pop_front();
        if (!key->kept) gtk_main_do_event(key->event);
    }
}

void on_answer(GObject* bus, GAsyncResult* result, gpointer data) {
    auto* key = static_cast<Key*>(data);
    if (GVariant* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr)) {
        gboolean kept = FALSE;
        g_variant_get(answer, "(b)", &kept);
        g_variant_unref(answer);
        key->kept = kept;
    }
    key->answered = true;
    hand_on_answered();
}

// The character, else the key's name.
std::string text_of(const GdkEventKey& key) {
    const gunichar letter = gdk_keyval_to_unicode(key.keyval);
    if (!g_unichar_isgraph(letter)) {
        const char* name = gdk_keyval_name(key.keyval);
        return name ? name : "";
    }
    char text[6];
    return {text, static_cast<size_t>(g_unichar_to_utf8(letter, text))};
}

// Letters also lead a reader through web pages. In ours they find nothing, but until it has heard that a text
// field has the focus it takes what is typed there for such commands.
bool is_only_typed(const GdkEventKey& key) {
    const guint name = key.keyval;
    if (name == GDK_KEY_Insert || name == GDK_KEY_KP_Insert || name == GDK_KEY_Caps_Lock)
        readers().command_follows = key.type == GDK_KEY_PRESS;
    const bool is_character =
        gdk_keyval_to_unicode(name) && name >> 8 != 0xff;  // the keypad's are commands, too
    return is_character && !readers().command_follows &&
           !(key.state & (GDK_CONTROL_MASK | GDK_MOD1_MASK | GDK_MOD4_MASK));
}

void ask(std::unique_ptr<Key> waiting) {
    const GdkEventKey& key = waiting->event->key;
    const guint32 time = is_only_typed(key) ? 0 : key.time;  // without a time, a reader only tells the key
    GVariant* told =
        g_variant_new("((uinnisb))", key.type == GDK_KEY_PRESS ? 0u : 1u, static_cast<gint32>(key.keyval),
                      static_cast<gint16>(key.hardware_keycode), static_cast<gint16>(key.state),
                      static_cast<gint32>(time), text_of(key).c_str(), TRUE);
    g_dbus_connection_call(
        readers().bus.get(), "org.a11y.atspi.Registry", "/org/a11y/atspi/registry/deviceeventcontroller",
        "org.a11y.atspi.DeviceEventController", "NotifyListenersSync", told, G_VARIANT_TYPE("(b)"),
        G_DBUS_CALL_FLAGS_NONE, readers().patience, nullptr, on_answer, waiting.get());
    readers().waiting.push_back(std::move(waiting));
}

// What was typed before a click belongs where one wrote until then.
void let_wait(const GdkEvent* click) {
    auto waiting = std::make_unique<Key>(click);
    waiting->answered = true;
    readers().waiting.push_back(std::move(waiting));
}

void on_event(GdkEvent* event, gpointer) {
    const GdkEventType type = event->type;
    const bool is_key = type == GDK_KEY_PRESS || type == GDK_KEY_RELEASE;
    const bool is_click = type >= GDK_BUTTON_PRESS && type <= GDK_BUTTON_RELEASE;
    const bool keys_wait = !readers().waiting.empty();
    if (is_key && (readers().listen || keys_wait))
        ask(std::make_unique<Key>(event));
    else if (is_click && keys_wait)
        let_wait(event);
    else
        gtk_main_do_event(event);
}

guint add_listener(AtkKeySnoopFunc listener, gpointer data) {
    if (!readers().bus) readers().bus = accessibility_bus();
    readers().listen = readers().bus != nullptr;
    return readers().listen ? kOurListener : readers().gtk.add_key_event_listener(listener, data);
}

void remove_listener(guint id) {
    if (id == kOurListener)
        readers().listen = false;
    else
        readers().gtk.remove_key_event_listener(id);
}

}  // namespace

void let_only_keys_wait_for_readers(int milliseconds) {
    readers().patience = milliseconds;
    auto* atk = static_cast<AtkUtilClass*>(g_type_class_ref(ATK_TYPE_UTIL));
    if (atk->add_key_event_listener == add_listener) return;
    readers().gtk = *atk;
    atk->add_key_event_listener = add_listener;
    atk->remove_key_event_listener = remove_listener;
    gdk_event_handler_set(on_event, nullptr, nullptr);
}

}  // namespace platform::native
