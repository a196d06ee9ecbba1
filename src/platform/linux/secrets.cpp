#include "platform/secrets.h"

#include <libsecret/secret.h>

#include <algorithm>
#include <array>
#include <functional>
#include <memory>

#include "base/threads.h"
#include "base/time.h"
#include "platform/identity.h"
#include "platform/linux/bus.h"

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

// KDE's wallet offers itself as the service for passwords only once it runs, and a moment after its own name.
bool start_wallet() {
    constexpr int64_t kOfferTime = 5000;  // ms
    for (const char* wallet : {"org.kde.kwalletd6", "org.kde.kwalletd5"}) {
        GVariant* started = native::ask_bus("StartServiceByName", g_variant_new("(su)", wallet, 0));
        if (!started) continue;
        g_variant_unref(started);
        for (int64_t end = base::steady_millis() + kOfferTime; base::steady_millis() < end;
             base::sleep_ms(20))
            if (native::is_on_bus("org.freedesktop.secrets")) return true;
    }
    return false;
}

// One question to the service, which may have to ask the user first.
class Question {
public:
    Question() { g_main_context_push_thread_default(context_); }
    ~Question() {
        g_main_context_pop_thread_default(context_);
        g_main_loop_unref(loop_);
        g_main_context_unref(context_);
    }
    Question(const Question&) = delete;

    // Nothing when the library stays silent: it doesn't understand how KDE's wallet ends the question for a
    // new wallet. `closed` tells then that the user has refused.
    GAsyncResult* ask(const std::function<void(GAsyncReadyCallback, gpointer)>& start, bool& closed) {
        auto bus = native::session_bus();
        guint listening = bus ? g_dbus_connection_signal_subscribe(
                                    bus.get(), nullptr, "org.freedesktop.Secret.Prompt", "Completed", nullptr,
                                    nullptr, G_DBUS_SIGNAL_FLAGS_NONE, on_completed, this, nullptr)
                              : 0;
        start(on_answer, this);
        g_main_loop_run(loop_);
        if (listening) g_dbus_connection_signal_unsubscribe(bus.get(), listening);
        closed = closed_;
        return answer_.get();
    }

private:
    static void on_answer(GObject*, GAsyncResult* answer, gpointer self) {
        auto& question = *static_cast<Question*>(self);
        question.answer_.reset(G_ASYNC_RESULT(g_object_ref(answer)));
        g_main_loop_quit(question.loop_);
    }
    static void on_completed(GDBusConnection*, const char*, const char*, const char*, const char*,
                             GVariant* details, gpointer self) {
        constexpr guint kAnswerTime = 1000;  // ms
        auto& question = *static_cast<Question*>(self);
        gboolean closed = TRUE;
        if (g_variant_is_of_type(details, G_VARIANT_TYPE("(bv)")))
            g_variant_get(details, "(bv)", &closed, nullptr);
        question.closed_ = closed;
        GSource* timer = g_timeout_source_new(kAnswerTime);
        g_source_set_callback(
            timer,
            [](gpointer loop) -> gboolean {
                g_main_loop_quit(static_cast<GMainLoop*>(loop));
                return G_SOURCE_REMOVE;
            },
            question.loop_, nullptr);
        g_source_attach(timer, question.context_);
        g_source_unref(timer);
    }

    GMainContext* context_ = g_main_context_new();
    GMainLoop* loop_ = g_main_loop_new(context_, FALSE);
    native::Object<GAsyncResult> answer_;
    bool closed_ = false;
};
std::unexpected<base::Error> failure(GError* error) {
    std::string text = "хранилище паролей не открыто";  // without an error: the user closed the question
    if (is_missing(error))
        text = fmt::format("нет службы паролей, например gnome-keyring или KWallet ({})", error->message);
    else if (error && error->domain != SECRET_ERROR)
        text += fmt::format(" ({})", error->message);
    g_clear_error(&error);
    return base::fail_text(std::move(text));
}

// Asks once more when the wallet had to be started, or was made for the first question.
template <class Start, class Finish>
auto ask_service(Start start, Finish finish) -> base::Result<decltype(finish(nullptr, nullptr))> {
    for (bool may_repeat = true;; may_repeat = false) {
        // Else the library would speak in the session that it had with a service which has been started anew
        // since.
        secret_service_disconnect();
        Question question;
        bool closed = false;
        GAsyncResult* answer = question.ask(start, closed);
        if (!answer && may_repeat && !closed) continue;
        if (!answer) return failure(nullptr);
        GError* error = nullptr;
        auto value = finish(answer, &error);
        if (!error) return value;
        if (!may_repeat || !is_missing(error) || !start_wallet()) return failure(error);
        g_error_free(error);
    }
}

using Attributes = std::unique_ptr<GHashTable, decltype(&g_hash_table_unref)>;
Attributes attributes_of(std::string_view service, std::string_view account) {
    return Attributes(secret_attributes_build(schema(), "service", std::string(service).c_str(), "account",
                                              std::string(account).c_str(), nullptr),
                      g_hash_table_unref);
}

}  // namespace

base::Result<> set_secret(std::string_view service, std::string_view account, std::string_view secret) {
    auto attributes = attributes_of(service, account);
    std::string label = fmt::format("{}: {}", kApplicationName, account), value(secret);
    auto stored = ask_service(
        [&](GAsyncReadyCallback answered, gpointer data) {
            secret_password_storev(schema(), attributes.get(), SECRET_COLLECTION_DEFAULT, label.c_str(),
                                   value.c_str(), nullptr, answered, data);
        },
        secret_password_store_finish);
    if (!stored) return base::pass(stored);
    if (!*stored) return failure(nullptr);
    return {};
}

base::Result<std::optional<std::string>> read_secret(std::string_view service, std::string_view account) {
    auto attributes = attributes_of(service, account);
    auto found = ask_service(
        [&](GAsyncReadyCallback answered, gpointer data) {
            secret_password_lookupv(schema(), attributes.get(), nullptr, answered, data);
        },
        secret_password_lookup_finish);
    if (!found) return base::pass(found);
    std::unique_ptr<char, decltype(&secret_password_free)> secret(*found, secret_password_free);
    if (!secret) return std::nullopt;
    return std::string(secret.get());
}

base::Result<> delete_secret(std::string_view service, std::string_view account) {
    auto attributes = attributes_of(service, account);
    auto deleted = ask_service(
        [&](GAsyncReadyCallback answered, gpointer data) {
            secret_password_clearv(schema(), attributes.get(), nullptr, answered, data);
        },
        secret_password_clear_finish);
    if (!deleted) return base::pass(deleted);
    if (*deleted) return {};
    // Either there is nothing, or the user didn't open the keyring that holds it.
    auto left = ask_service(
        [&](GAsyncReadyCallback answered, gpointer data) {
            secret_password_searchv(schema(), attributes.get(), SECRET_SEARCH_ALL, nullptr, answered, data);
        },
        secret_password_search_finish);
    if (!left) return base::pass(left);
    if (!*left) return {};
    g_list_free_full(*left, g_object_unref);
    return failure(nullptr);
}

bool secrets_are_open() {
    secret_service_disconnect();  // as before each question
    const native::Object<SecretService> service(
        secret_service_get_sync(SECRET_SERVICE_NONE, nullptr, nullptr));
    if (!service) return false;
    const native::Object<SecretCollection> store(secret_collection_for_alias_sync(
        service.get(), SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, nullptr));
    return store && !secret_collection_get_locked(store.get());
}

}  // namespace platform
