#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "consent/consent.h"
#include "llm_run/llm_run.h"
#include "ollama/ollama.h"

namespace llm_run {

namespace {

// Of a service on this computer or at the user's own address.
std::string chosen_address(const Json& settings, const llm::AiProvider& row, std::string_view address) {
    std::string chosen = llm::normalize_base_url(address);
    if (chosen.empty())
        chosen = llm::normalize_base_url(config::get_str(settings, consent::address_setting(row.id)));
    return chosen.empty() ? std::string(row.default_base) : chosen;
}

std::string key_member(const llm::AiProvider& row, const char* what) {
    return fmt::format("ai.keys.{}_{}", row.id, what);
}

std::string server_named_now(const Json& settings, const llm::AiProvider& row) {
    return llm::server_of(chosen_address(settings, row, {}));
}

// "" when no key is stored for the address' server.
std::string key_marker(const Json& settings, const llm::AiProvider& row, std::string_view address) {
    const std::string owner =
        config::get_str(settings, key_member(row, "server"), server_named_now(settings, row));
    if (!row.needs_key && owner != llm::server_of(chosen_address(settings, row, address))) return {};
    return config::get_str(settings, key_member(row, "enc"));
}

}  // namespace

bool may_think(const Json& settings) {
    const Json* value = config::find(settings, "ai.think");
    return value && *value == true;
}

bool is_known_provider(std::string_view id) {
    return std::ranges::any_of(llm::providers(), [&](const auto& row) { return row.id == id; });
}

bool tie_keys(Json& settings) {
    bool changed = false;
    for (const llm::AiProvider& row : llm::providers()) {
        const std::string owner = key_member(row, "server"), server = server_named_now(settings, row);
        if (row.needs_key || server.empty() || !config::get_str(settings, owner).empty() ||
            config::get_str(settings, key_member(row, "enc")).empty())
            continue;
        config::set(settings, owner, server);
        changed = true;
    }
    return changed;
}

bool has_key(const Json& settings, std::string_view provider) {
    return !key_marker(settings, llm::provider(provider), {}).empty();
}

std::optional<std::string> provider_key(const Json& settings, std::string_view provider,
                                        std::string_view address) {
    const std::string marker = key_marker(settings, llm::provider(provider), address);
    if (marker.empty()) return std::nullopt;
    auto key = config::read_protected_secret(provider, marker);
    if (key) return std::move(*key);
    base::log_warn("ключ {} не расшифровался: {}", provider, key.error().text);
    return std::nullopt;
}

Result<llm::AiEndpoint> resolve_endpoint(const Json& settings, std::string_view provider,
                                         std::string_view address) {
    const llm::AiProvider& row = llm::provider(provider);
    llm::AiEndpoint endpoint{.provider = std::string(row.id), .local_server = row.id == "ollama"};
    const bool gateway = row.needs_key;
    if (gateway && row.fixed_base.empty())
        return base::fail("В этой сборке не задан адрес сервиса {}", row.label);
    endpoint.base_url = gateway ? row.fixed_base : chosen_address(settings, row, address);
    if (endpoint.base_url.empty()) return base::fail("Не задан адрес сервера");
    if (endpoint.local_server) endpoint.base_url = llm::server_root(endpoint.base_url) + "/v1";
    if (auto usable = llm::check_address(endpoint.base_url); !usable) return base::pass(usable);

    if (!endpoint.local_server) endpoint.key = provider_key(settings, row.id, address);
    const bool is_stored = !key_marker(settings, row, address).empty();
    if (is_stored && !endpoint.key && !row.local)
        return base::fail(
            "Ключ сохранён, но не читается: разблокируйте хранилище паролей или введите ключ заново");
    if (row.needs_key && endpoint.key.value_or("").empty()) return base::fail("Не задан API-ключ");
    return endpoint;
}

std::string chosen_model(const Json& settings, std::string_view provider) {
    const bool answers = llm::provider(config::get_str(settings, "ai.provider")).id == provider;
    return config::get_str(
        settings, answers && provider != "ollama" ? "ai.model" : fmt::format("ai.{}.model", provider));
}

Result<std::string> resolve_model(const Json& settings, std::string_view provider, std::string_view model) {
    std::string chosen(base::trim(model));
    if (chosen.empty()) chosen = chosen_model(settings, provider);
    if (chosen.empty()) return base::fail("Не выбрана модель — задайте её в настройках AI");
    if (provider == "ollama") return std::string(ollama::plain_name(chosen));
    return chosen;
}

}  // namespace llm_run
