#include "platform/secrets.h"

#include <unistd.h>

#include <atomic>
#include <chrono>

#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "config/notion_key.h"
#include "platform/identity.h"

namespace config {

namespace {

constexpr const char* kUnreadable = "сохранённый ключ не читается на этом компьютере — введите его заново";
constexpr size_t kLongestKey = 8192;

// Every stored token gets a new account: the settings never name one that is missing or half replaced.
std::string new_notion_scope() {
    static std::atomic<uint64_t> counter{0};
    auto now = std::chrono::system_clock::now().time_since_epoch();
    return fmt::format("notion:{}:{}:{}", std::chrono::duration_cast<std::chrono::nanoseconds>(now).count(),
                       ::getpid(), counter++);
}

std::mutex NOTION_KEY_LOCK;

}  // namespace

NotionKeyLock::NotionKeyLock() : held_(NOTION_KEY_LOCK) {}

Result<> keychain_set(std::string_view account, std::string_view secret) {
    return platform::set_secret(platform::kApplicationId, account, secret);
}

Result<> keychain_delete(std::string_view account) {
    auto gone = platform::delete_secret(platform::kApplicationId, account);
    if (gone) return {};
    base::log_warn("связка ключей: ключ {} не удалился — {}", account, gone.error().text);
    return base::fail("Ключ не удалён: {}", gone.error().text);
}

Result<std::string> read_protected_secret(std::string_view scope, std::string_view marker) {
    if (base::trim(marker) != KEYCHAIN_MARKER) return base::fail_text(kUnreadable);
    auto secret = platform::read_secret(platform::kApplicationId, scope);
    if (!secret || !*secret) return base::fail_text(kUnreadable);
    if (!base::is_utf8(**secret)) return base::fail("сохранённый ключ повреждён");
    return std::move(**secret);
}

const Json* notion_settings(const Json& document) {
    const Json* settings = find(document, "integrations.notion");
    return settings && settings->is_object() ? settings : nullptr;
}

Result<std::string> notion_token(const Json& document) {
    std::string marker = get_str(document, "integrations.notion.token_protected");
    if (marker.empty()) return get_str(document, "integrations.notion.token");
    return read_protected_secret(get_str(document, "integrations.notion.token_scope", "notion"), marker);
}

Result<> store_notion_token(const NotionKeyLock&, std::string_view token) {
    const Json old = load();
    const bool has_old = !get_str(old, "integrations.notion.token_protected").empty();
    const std::string old_scope = has_old ? get_str(old, "integrations.notion.token_scope", "notion") : "";
    std::string scope = token.empty() ? "" : new_notion_scope();
    if (token.empty() && !old_scope.empty()) {
        if (auto gone = keychain_delete(old_scope); !gone) return gone;
    } else if (!token.empty()) {
        if (auto stored = keychain_set(scope, token); !stored)
            return base::fail("связка ключей не приняла ключ: {}", stored.error().text);
    }
    auto saved = change([&](Json& document) {
        set(document, "integrations.notion.token_protected", token.empty() ? "" : KEYCHAIN_MARKER);
        set(document, "integrations.notion.token_scope", scope);
        document["integrations"]["notion"].erase("token");
    });
    const std::string& unused = saved ? old_scope : scope;
    if (!token.empty() && !unused.empty()) (void)keychain_delete(unused);
    return saved;
}

Result<bool> set_notion_key(const std::string& key) {
    std::string_view token = base::trim(key);
    if (token.size() > kLongestKey || token.find_first_of("\r\n") != std::string_view::npos)
        return base::fail("некорректный ключ Notion");
    NotionKeyLock lock;
    if (auto stored = store_notion_token(lock, token); !stored) return base::pass(stored);
    return !token.empty();
}

}  // namespace config
