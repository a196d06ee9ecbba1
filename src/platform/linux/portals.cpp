#include "platform/linux/portals.h"

#include <gio/gunixfdlist.h>

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/identity.h"
#include "platform/linux/bus.h"
#include "platform/main_loop.h"
#include "platform/shortcuts.h"

namespace platform {

namespace {

std::function<void()>& decision_handler() {
    static auto* handler = new std::function<void()>;
    return *handler;
}

}  // namespace

void set_decision_handler(std::function<void()> handler) {
    decision_handler() = std::move(handler);
}

}  // namespace platform

namespace platform::native {

namespace {

constexpr const char* kService = "org.freedesktop.portal.Desktop";
constexpr const char* kPath = "/org/freedesktop/portal/desktop";
constexpr int kPatience = 5000;  // ms, for answers without a dialog

std::string portal(const std::string& interface) {
    return "org.freedesktop.portal." + interface;
}

GVariant* tuple(const std::vector<GVariant*>& values) {
    return g_variant_new_tuple(values.data(), values.size());
}

GVariant* dictionary(const Options& options) {
    GVariantBuilder builder;
    g_variant_builder_init(&builder, G_VARIANT_TYPE_VARDICT);
    for (const auto& [name, value] : options) g_variant_builder_add(&builder, "{sv}", name.c_str(), value);
    return g_variant_builder_end(&builder);
}

GVariant* introduction() {
    return tuple({g_variant_new_string(kApplicationId), dictionary({})});
}
constexpr const char* kDesktops = "org.freedesktop.impl.portal.desktop";  // where the names of all begin
constexpr const char* kRegistry = "org.freedesktop.host.portal.Registry";

}  // namespace

Portals& Portals::get() {
    static auto* portals = new Portals;
    return *portals;
}

// On a connection of its own: the desktop must learn the program's name before anything else is asked there.
Portals::Portals() {
    char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (address) bus_ = connect_to_bus(address).release();
    g_free(address);
    if (!bus_) return;
    introduce_program();
    g_dbus_connection_signal_subscribe(
        bus_, kService, portal("Request").c_str(), "Response", nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const char*, const char* request, const char*, const char*, GVariant* response,
           gpointer self) { static_cast<Portals*>(self)->on_response(request, response); },
        this, nullptr);
    g_dbus_connection_signal_subscribe(
        bus_, kService, portal("Session").c_str(), "Closed", nullptr, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const char*, const char* session, const char*, const char*, GVariant*,
           gpointer self) {
            if (auto ended = static_cast<Portals*>(self)->sessions_.extract(session))
                ended.mapped()(SessionEnd::closed);
        },
        this, nullptr);
    g_bus_watch_name_on_connection(
        bus_, kService, G_BUS_NAME_WATCHER_FLAGS_NONE, nullptr,
        [](GDBusConnection*, const char*, gpointer self) { static_cast<Portals*>(self)->on_crash(); }, this,
        nullptr);
    // The desktop's own side may crash, too. Nobody tells of that.
    g_dbus_connection_signal_subscribe(
        bus_, "org.freedesktop.DBus", "org.freedesktop.DBus", "NameOwnerChanged", nullptr, kDesktops,
        G_DBUS_SIGNAL_FLAGS_MATCH_ARG0_NAMESPACE,
        [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* change,
           gpointer self) {
            const char* owner = "";
            g_variant_get_child(change, 2, "&s", &owner);
            if (!*owner) static_cast<Portals*>(self)->lose_sessions(SessionEnd::desktop_crashed);
        },
        this, nullptr);
}

void Portals::introduce_program() {
    constexpr int kTries = 6,
                  kPause = 200;  // ms; it finds a menu entry that has just been written a moment later
    for (int tries = 1;; ++tries) {
        GError* error = nullptr;
        Variant registered(g_dbus_connection_call_sync(bus_, kService, kPath, kRegistry, "Register",
                                                       introduction(), nullptr, G_DBUS_CALL_FLAGS_NONE,
                                                       kPatience, nullptr, &error));
        if (!error) return;
        const std::string reason = error->message;
        const bool unknown = reason.contains("App info not found");
        g_error_free(error);
        if (unknown && tries < kTries) {
            base::sleep_ms(kPause);
            continue;
        }
        base::log_warn("порталы рабочего стола не знают программу: {}", reason);
        return;
    }
}

// The call starts the next one, which knows neither the program nor what it had been given.
void Portals::on_crash() {
    g_dbus_connection_call(bus_, kService, kPath, kRegistry, "Register", introduction(), nullptr,
                           G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    for (auto& [name, answer] : std::exchange(requests_, {}))
        answer(base::fail("портал рабочего стола прервался"));
    for (const auto& [name, ended] : sessions_) orphans_.insert(name);
    lose_sessions(SessionEnd::portals_crashed);
}

void Portals::lose_sessions(SessionEnd end) {
    for (auto& [name, ended] : std::exchange(sessions_, {})) ended(end);
}

uint32_t Portals::number(const std::string& interface, const std::string& property) {
    if (!bus_) return 0;
    Variant answer(g_dbus_connection_call_sync(
        bus_, kService, kPath, "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", portal(interface).c_str(), property.c_str()), G_VARIANT_TYPE("(v)"),
        G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, nullptr));
    if (!answer) return 0;
    Variant boxed(g_variant_get_child_value(answer.get(), 0)), value(g_variant_get_variant(boxed.get()));
    return g_variant_is_of_type(value.get(), G_VARIANT_TYPE_UINT32) ? g_variant_get_uint32(value.get()) : 0;
}

std::string Portals::ask(const std::string& interface, const std::string& method,
                         const std::vector<GVariant*>& arguments, Options options, Answer answer) {
    // The answer is a signal of an object whose name follows from ours.
    const std::string token = new_token();
    const std::string sender =
        base::replace_all(std::string(g_dbus_connection_get_unique_name(bus_)).substr(1), ".", "_");
    const std::string request = fmt::format("{}/request/{}/{}", kPath, sender, token);
    requests_[request] = std::move(answer);

    options["handle_token"] = g_variant_new_string(token.c_str());
    std::vector<GVariant*> all = arguments;
    all.push_back(dictionary(options));
    struct Call {
        Portals& portals;
        std::string request;
    };
    g_dbus_connection_call(
        bus_, kService, kPath, portal(interface).c_str(), method.c_str(), tuple(all), nullptr,
        G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
        [](GObject* bus, GAsyncResult* result, gpointer data) {
            const std::unique_ptr<Call> call(static_cast<Call*>(data));
            GError* error = nullptr;
            Variant accepted(g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, &error));
            if (error) call->portals.end(call->request, base::fail_text(error->message));
            g_clear_error(&error);
        },
        new Call{*this, request});
    return request;
}

void Portals::on_response(const char* request, GVariant* response) {
    guint32 code = 0;
    GVariant* details = nullptr;
    g_variant_get(response, "(u@a{sv})", &code, &details);
    Variant kept(details);
    // GNOME answers some that it grants with a refusal's number, and the details all the same.
    if (code == 0 || g_variant_n_children(details) > 0)
        end(request, std::move(kept));
    else
        end(request, code == 1 ? base::fail_cancelled("рабочий стол не разрешил")
                               : base::fail("рабочий стол не разрешил"));
}

void Portals::end(const std::string& request, base::Result<Variant> details) {
    if (auto waiting = requests_.extract(request)) waiting.mapped()(std::move(details));
}

void Portals::withdraw(const std::string& request) {
    if (!requests_.contains(request)) return;
    g_dbus_connection_call(bus_, kService, request.c_str(), portal("Request").c_str(), "Close", nullptr,
                           nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    end(request, base::fail_cancelled("вопрос рабочего стола закрыт"));
}

void Portals::open_session(const std::string& interface, Options options,
                           std::function<void(base::Result<std::string>)> answer,
                           std::function<void(SessionEnd)> ended) {
    options["session_handle_token"] = g_variant_new_string(new_token().c_str());
    ask(interface, "CreateSession", {}, std::move(options),
        [this, answer = std::move(answer), ended = std::move(ended)](base::Result<Variant> details) {
            if (!details) return answer(base::pass(details));
            const char* session = "";
            g_variant_lookup(details->get(), "session_handle", "&s", &session);
            if (ended) sessions_[session] = ended;
            answer(std::string(session));
        });
}

void Portals::close_session(const std::string& session) {
    if (!is_main_thread()) return post([this, session] { close_session(session); });
    sessions_.erase(session);
    auto close = [&](const char* service, const char* interface) {
        g_dbus_connection_call(bus_, service, session.c_str(), interface, "Close", nullptr, nullptr,
                               G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    };
    if (!orphans_.erase(session)) return close(kService, portal("Session").c_str());
    const Variant names(ask_bus("ListNames", nullptr));
    const Variant list(names ? g_variant_get_child_value(names.get(), 0) : nullptr);
    for (size_t i = 0; list && i < g_variant_n_children(list.get()); ++i) {
        const char* name = "";
        g_variant_get_child(list.get(), i, "&s", &name);
        if (std::string_view(name).starts_with(kDesktops)) close(name, "org.freedesktop.impl.portal.Session");
    }
}

base::Result<> Portals::press(const std::string& session, int key, bool down) {
    GError* error = nullptr;
    Variant pressed(g_dbus_connection_call_sync(
        bus_, kService, kPath, portal("RemoteDesktop").c_str(), "NotifyKeyboardKeycode",
        tuple({g_variant_new_object_path(session.c_str()), dictionary({}), g_variant_new_int32(key),
               g_variant_new_uint32(down)}),
        nullptr, G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, &error));
    if (!error) return {};
    auto failure = base::fail_text(error->message);
    g_error_free(error);
    return failure;
}

base::Result<base::Fd> Portals::open_pipewire(const std::string& session) {
    GError* error = nullptr;
    GUnixFDList* files = nullptr;
    Variant answer(g_dbus_connection_call_with_unix_fd_list_sync(
        bus_, kService, kPath, portal("ScreenCast").c_str(), "OpenPipeWireRemote",
        tuple({g_variant_new_object_path(session.c_str()), dictionary({})}), G_VARIANT_TYPE("(h)"),
        G_DBUS_CALL_FLAGS_NONE, kPatience, nullptr, &files, nullptr, &error));
    if (error) {
        auto failure = base::fail_text(error->message);
        g_error_free(error);
        return failure;
    }
    const Object<GUnixFDList> list(files);
    gint32 index = 0;
    g_variant_get(answer.get(), "(h)", &index);
    base::Fd file(files ? g_unix_fd_list_get(files, index, nullptr) : -1);
    if (!file) return base::fail("рабочий стол не дал входа в PipeWire");
    return file;
}

void Portals::listen(const std::string& interface, const std::string& signal,
                     std::function<void(GVariant*)> heard) {
    using Heard = std::function<void(GVariant*)>;
    g_dbus_connection_signal_subscribe(
        bus_, kService, portal(interface).c_str(), signal.c_str(), kPath, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* arguments,
           gpointer data) { (*static_cast<Heard*>(data))(arguments); },
        new Heard(std::move(heard)), [](gpointer data) { delete static_cast<Heard*>(data); });
}

void tell_decision() {
    if (auto handler = decision_handler()) handler();
}

}  // namespace platform::native
