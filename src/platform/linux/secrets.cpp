#include "platform/secrets.h"

#include <libsecret/secret.h>

#include <algorithm>
#include <array>
#include <memory>

#include "platform/identity.h"
#include "platform/linux/object.h"

namespace platform {

namespace {

const SecretSchema* schema() {
    static const SecretSchema* made =
        secret_schema_new(kApplicationId, SECRET_SCHEMA_NONE, "service", SECRET_SCHEMA_ATTRIBUTE_STRING,
                          "account", SECRET_SCHEMA_ATTRIBUTE_STRING, nullptr);
    return made;
}

bool is_missing(const GError* service) {
    if (!service) return false;
    if (service->domain == G_IO_ERROR) return !g_error_matches(service, G_IO_ERROR, G_IO_ERROR_CANCELLED);
    return service->domain == G_DBUS_ERROR &&
           std::ranges::count(std::array{G_DBUS_ERROR_SERVICE_UNKNOWN, G_DBUS_ERROR_NAME_HAS_NO_OWNER,
                                         G_DBUS_ERROR_NO_SERVER, G_DBUS_ERROR_SPAWN_SERVICE_NOT_FOUND,
                                         G_DBUS_ERROR_SPAWN_EXEC_FAILED, G_DBUS_ERROR_SPAWN_CHILD_EXITED},
                              service->code) > 0;
}

// KDE's wallet offers itself as the service for passwords only once it runs.
bool start_wallet() {
    native::Object<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    return bus &&
           std::ranges::any_of(std::array{"org.kde.kwalletd6", "org.kde.kwalletd5"}, [&](const char* name) {
               GVariant* started = g_dbus_connection_call_sync(
                   bus.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
                   "StartServiceByName", g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
                   nullptr, nullptr);
               if (started) g_variant_unref(started);
               return started != nullptr;
           });
}

template <class Question>
auto ask_service(Question ask, GError** error) {
    auto answer = ask(error);
    if (!is_missing(*error) || !start_wallet()) return answer;
    g_clear_error(error);
    return ask(error);
}

std::unexpected<base::Error> failure(GError* error) {
    std::string text = "хранилище паролей не открыто";  // without an error: the user closed the question
    if (is_missing(error))
        text = fmt::format("нет службы паролей, например gnome-keyring или KWallet ({})", error->message);
    else if (error && error->domain != SECRET_ERROR)
        text += fmt::format(" ({})", error->message);
    g_clear_error(&error);
    return base::fail_text(std::move(text));
}

}  // namespace

base::Result<> set_secret(std::string_view service, std::string_view account, std::string_view secret) {
    GError* error = nullptr;
    std::string label = fmt::format("{}: {}", kApplicationName, account);
    bool stored = ask_service(
        [&](GError** failed) {
            return secret_password_store_sync(schema(), SECRET_COLLECTION_DEFAULT, label.c_str(),
                                              std::string(secret).c_str(), nullptr, failed, "service",
                                              std::string(service).c_str(), "account",
                                              std::string(account).c_str(), nullptr);
        },
        &error);
    if (!stored) return failure(error);
    return {};
}

base::Result<std::optional<std::string>> read_secret(std::string_view service, std::string_view account) {
    GError* error = nullptr;
    std::unique_ptr<char, decltype(&secret_password_free)> found(
        ask_service(
            [&](GError** failed) {
                return secret_password_lookup_sync(schema(), nullptr, failed, "service",
                                                   std::string(service).c_str(), "account",
                                                   std::string(account).c_str(), nullptr);
            },
            &error),
        secret_password_free);
    if (error) return failure(error);
    if (!found) return std::nullopt;
    return std::string(found.get());
}

base::Result<> delete_secret(std::string_view service, std::string_view account) {
    GError* error = nullptr;
    ask_service(
        [&](GError** failed) {
            return secret_password_clear_sync(schema(), nullptr, failed, "service",
                                              std::string(service).c_str(), "account",
                                              std::string(account).c_str(), nullptr);
        },
        &error);
    if (error) return failure(error);
    return {};
}

}  // namespace platform
