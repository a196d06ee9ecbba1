#include "platform/linux/reader_keys.h"

#include <fmt/format.h>

#include <cstdlib>

#include "desktop_session.h"
#include "platform/linux/bus.h"

using platform::native::Object;

namespace {

// Stands where a screen reader is asked about keys, on this very main loop: whoever waits for its answer
// waits for ever.
class Reader {
public:
    struct Question {
        GDBusMethodInvocation* call;
        std::string key;
        int time;
        void answer(bool keep) const {
            g_dbus_method_invocation_return_value(call, g_variant_new("(b)", keep));
        }
    };

    Reader() {
        char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        ::setenv("AT_SPI_BUS_ADDRESS", address, 1);
        bus_ = platform::native::connect_to_bus(address);
        g_free(address);
        static const GDBusInterfaceVTable answers{on_call, nullptr, nullptr, {}};
        GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(
            "<node><interface name='org.a11y.atspi.DeviceEventController'><method name='NotifyListenersSync'>"
            "<arg type='(uinnisb)' direction='in'/><arg type='b' "
            "direction='out'/></method></interface></node>",
            nullptr);
        g_dbus_connection_register_object(bus_.get(), "/org/a11y/atspi/registry/deviceeventcontroller",
                                          node->interfaces[0], &answers, this, nullptr, nullptr);
        g_dbus_node_info_unref(node);
        g_variant_unref(g_dbus_connection_call_sync(bus_.get(), "org.freedesktop.DBus", "/",
                                                    "org.freedesktop.DBus", "RequestName",
                                                    g_variant_new("(su)", "org.a11y.atspi.Registry", 0),
                                                    nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        listener_ =
            atk_add_key_event_listener([](AtkKeyEventStruct*, gpointer) -> gint { return 0; }, nullptr);
    }
    ~Reader() {
        ::unsetenv("AT_SPI_BUS_ADDRESS");
        g_dbus_connection_close_sync(bus_.get(), nullptr, nullptr);
    }
    void leave() const { atk_remove_key_event_listener(listener_); }

    std::vector<Question> asked;

private:
    static void on_call(GDBusConnection*, const char*, const char*, const char*, const char*,
                        GVariant* arguments, GDBusMethodInvocation* call, gpointer self) {
        const char* key = "";
        int time = 0;
        GVariant* told = g_variant_get_child_value(arguments, 0);
        g_variant_get_child(told, 4, "i", &time);
        g_variant_get_child(told, 5, "&s", &key);
        static_cast<Reader*>(self)->asked.push_back({call, key, time});
        g_variant_unref(told);
    }

    Object<GDBusConnection> bus_;
    guint listener_;
};

TEST(ReaderKeys, OnlyTheKeysWaitForAScreenReaderWhichMayKeepThem) {
    DesktopSession::get();
    platform::native::let_only_keys_wait_for_readers(60'000);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget *box = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0), *entry = gtk_entry_new(),
              *other = gtk_check_button_new();
    gtk_container_add(GTK_CONTAINER(window), box);
    gtk_container_add(GTK_CONTAINER(box), entry);
    gtk_container_add(GTK_CONTAINER(box), other);
    gtk_widget_show_all(window);
    gtk_window_present(GTK_WINDOW(window));
    ASSERT_TRUE(DesktopSession::wait([&] { return gtk_widget_has_focus(entry); }));
    auto text = [&] { return std::string(gtk_entry_get_text(GTK_ENTRY(entry))); };

    Reader reader;
    DesktopSession::act("key a b c");
    ASSERT_TRUE(DesktopSession::wait([&] { return reader.asked.size() == 6; }));  // pressed and released
    EXPECT_EQ(text(), "");
    int x = 0, y = 0;
    gdk_window_get_origin(gtk_widget_get_window(other), &x, &y);
    GtkAllocation place;
    gtk_widget_get_allocation(other, &place);
    DesktopSession::act(fmt::format("mousemove {} {} click 1", x + place.x + 9, y + place.y + 9));
    for (size_t i = reader.asked.size(); i-- > 0;) reader.asked[i].answer(reader.asked[i].key == "b");
    EXPECT_TRUE(DesktopSession::wait([&] { return text() == "ac"; })) << text();
    EXPECT_TRUE(DesktopSession::wait([&] { return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(other)); }))
        << "the click came after them";
    gtk_widget_grab_focus(entry);
    gtk_editable_set_position(GTK_EDITABLE(entry), -1);

    DesktopSession::act("key d");
    ASSERT_TRUE(DesktopSession::wait([&] { return reader.asked.size() == 8; }));
    reader.leave();
    DesktopSession::act("key e");  // comes after the one that still waits
    ASSERT_TRUE(DesktopSession::wait([&] { return reader.asked.size() == 10; }));
    for (size_t i = 6; i < 10; ++i) reader.asked[i].answer(false);
    EXPECT_TRUE(DesktopSession::wait([&] { return text() == "acde"; })) << text();
    DesktopSession::act("key f");
    EXPECT_TRUE(DesktopSession::wait([&] { return text() == "acdef"; })) << text();
    EXPECT_EQ(reader.asked.size(), 10u);
    gtk_widget_destroy(window);
    platform::native::let_only_keys_wait_for_readers();
}

// A reader takes no key without a time for a command.
TEST(ReaderKeys, WhatIsTypedIsNoCommandOfTheReader) {
    DesktopSession::get();
    platform::native::let_only_keys_wait_for_readers(60'000);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_widget_show_all(window);
    gtk_window_present(GTK_WINDOW(window));
    ASSERT_TRUE(DesktopSession::wait([&] { return gtk_window_is_active(GTK_WINDOW(window)); }));

    Reader reader;
    std::string keys = "key h H Return KP_Add ctrl+h alt+h super+h";
    for (std::string own : {"Insert", "KP_Insert", "Caps_Lock"})
        keys += fmt::format(" keydown {} key h keyup {}", own, own);
    DesktopSession::act(keys + " key Caps_Lock h");
    std::string commands;
    ASSERT_TRUE(DesktopSession::wait([&] { return reader.asked.size() == 38; })) << reader.asked.size();
    for (const auto& [call, key, time] : reader.asked)
        if (time) commands += key + " ";
    EXPECT_EQ(commands,
              "Shift_L Shift_L Return Return + + Control_L h Control_L Alt_L h Alt_L Super_L h Super_L "
              "Insert h h Insert KP_Insert h h KP_Insert Caps_Lock H H Caps_Lock Caps_Lock Caps_Lock ");
    for (const auto& question : reader.asked) question.answer(false);
    reader.leave();
    gtk_widget_destroy(window);
    platform::native::let_only_keys_wait_for_readers();
}

}  // namespace
