#include "platform/secrets.h"

#include <libsecret/secret.h>

#include <memory>

#include "platform/identity.h"

namespace platform {

namespace {

const SecretSchema* schema() {
    static const SecretSchema* made =
        secret_schema_new(kApplicationId, SECRET_SCHEMA_NONE, "service", SECRET_SCHEMA_ATTRIBUTE_STRING,
                          "account", SECRET_SCHEMA_ATTRIBUTE_STRING, nullptr);
    return made;
}

std::unexpected<base::Error> failure(GError* error) {
    std::string text = "хранилище паролей не открыто";  // without an error: the user closed the question
    if (error && error->domain != SECRET_ERROR)
        text = fmt::format("нет службы паролей, например gnome-keyring или KWallet ({})", error->message);
    g_clear_error(&error);
    return base::fail_text(std::move(text));
}

}  // namespace

base::Result<> set_secret(std::string_view service, std::string_view account, std::string_view secret) {
    GError* error = nullptr;
    std::string label = fmt::format("{}: {}", kApplicationName, account);
    bool stored = secret_password_store_sync(
        schema(), SECRET_COLLECTION_DEFAULT, label.c_str(), std::string(secret).c_str(), nullptr, &error,
        "service", std::string(service).c_str(), "account", std::string(account).c_str(), nullptr);
    if (!stored) return failure(error);
    return {};
}

base::Result<std::optional<std::string>> read_secret(std::string_view service, std::string_view account) {
    GError* error = nullptr;
    std::unique_ptr<char, decltype(&secret_password_free)> found(
        secret_password_lookup_sync(schema(), nullptr, &error, "service", std::string(service).c_str(),
                                    "account", std::string(account).c_str(), nullptr),
        secret_password_free);
    if (error) return failure(error);
    if (!found) return std::nullopt;
    return std::string(found.get());
}

base::Result<> delete_secret(std::string_view service, std::string_view account) {
    GError* error = nullptr;
    secret_password_clear_sync(schema(), nullptr, &error, "service", std::string(service).c_str(), "account",
                               std::string(account).c_str(), nullptr);
    if (error) return failure(error);
    return {};
}

}  // namespace platform
