#include "llm_run/services.h"

#include <algorithm>
#include <set>

#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
#include "consent/consent.h"
#include "llm_run/server.h"
#include "ollama/ollama.h"
#include "platform/secrets.h"

namespace llm_run {

namespace {

using std::chrono::seconds;

constexpr size_t kLongestKey = 8192;
constexpr size_t kShownOfKey = 4;  // characters
constexpr size_t kLongKey = 16;    // of a shorter one they are too much to lie in the settings
constexpr seconds kAskLimit{20};

Json value_at(const Json& settings, std::string_view key, Json otherwise) {
    const Json* value = config::find(settings, key);
    return value && !value->is_null() ? *value : std::move(otherwise);
}

Json prompt_settings(const Json& settings) {
    return {{"prompts", prompt_catalogue(settings)},
            {"prompt_overrides", value_at(settings, "ai.prompts", Json::array())},
            {"hidden_prompts", hidden_builtin_prompts(settings)},
            {"default_prompt", default_prompt_id(settings)}};
}

Json preset(const llm::AiProvider& row) {
    return {{"id", row.id},
            {"label", row.label},
            {"base_url", row.fixed_base},
            {"needs_key", row.needs_key},
            {"custom", row.id == "custom" || row.id == "lmstudio"},
            {"local", row.local},
            {"default_base", row.default_base}};
}

std::string tail_member(std::string_view provider) {
    return fmt::format("ai.keys.{}_tail", provider);
}

// While the store is locked, reading would ask the user for his password: the settings tell what they know.
Json key_state(const Json& settings, std::string_view provider) {
    bool present = has_key(settings, provider);
    std::string tail = present ? config::get_str(settings, tail_member(provider)) : "";
    if (present && platform::secrets_are_open()) {
        const std::string key = provider_key(settings, provider).value_or("");
        present = !key.empty();
        tail = base::last_chars(key, kShownOfKey);
    }
    return {{"provider", provider}, {"present", present}, {"tail", tail}};
}

Json local_server(const Json& settings) {
    const std::string address = ollama::base_url(settings), chosen = chosen_model(settings, "ollama");
    std::string_view model = ollama::plain_name(chosen);
    const auto models = ollama::installed_names(address);
    if (models && std::ranges::find(*models, model) == models->end())
        model = {};  // deleted, or still to come
    return {{"base_url", config::get_str(settings, "ai.ollama.base_url", address)},
            {"reachable", models.has_value()},
            {"installed", models || ollama::is_installed()},
            {"model", model},
            {"models", models.value_or(std::vector<std::string>())},
            {"placement", models && !model.empty() ? ollama::placement(address, model) : Json()}};
}

// Gateways list whatever they sell: pictures, speech, embeddings.
bool can_chat(const Json& model) {
    const Json& kinds = base::json_member(base::json_member(model, "architecture"), "output_modalities");
    if (kinds.is_array() && std::ranges::find(kinds, Json("text")) == kinds.end()) return false;
    const Json& paths = base::json_member(model, "endpoints");
    auto is_chat = [](const Json& path) {
        return path.is_string() && path.get_ref<const std::string&>().ends_with("/chat/completions");
    };
    return !paths.is_array() || paths.empty() || std::ranges::any_of(paths, is_chat);
}

Json amount_of(const Json& answer, const char* key) {
    const Json& value = base::json_member(answer, key);
    if (value.is_string()) return value;
    return value.is_number() ? Json(base::number_text(value.get<double>())) : Json();
}

}  // namespace

Json ai_config() {
    Json settings = config::load();
    if (tie_keys(settings)) (void)config::change([](Json& stored) { tie_keys(stored); });
    std::string provider = config::get_str(settings, "ai.provider");
    if (!is_known_provider(provider)) provider = llm::provider("").id;
    Json presets = Json::array();
    for (const llm::AiProvider& row : llm::providers()) presets.push_back(preset(row));
    Json all{{"enabled", consent::is_open(consent::Way::assistant, settings)},
             {"provider", provider},
             {"base_url", config::get_str(settings, "ai.base_url")},
             {"model", config::get_str(settings, "ai.model")},
             {"picked_by", value_at(settings, "ai.picked", Json::object())},
             {"ollama", local_server(settings)},
             {"presets", std::move(presets)},
             {"think", may_think(settings)}};
    for (const llm::AiProvider& row : llm::providers()) {
        if (row.id == "ollama") continue;
        all["keys"].push_back(key_state(settings, row.id));
        all[row.id] = {{"base_url", config::get_str(settings, consent::address_setting(row.id))},
                       {"model", chosen_model(settings, row.id)}};
    }
    all.update(prompt_settings(settings));
    return all;
}

Result<> set_llm_key(const std::string& provider, const std::string& text) {
    if (!is_known_provider(provider)) return base::fail("Неизвестный провайдер");
    const std::string_view key = base::trim(text);
    // The key becomes a part of a request's header.
    if (key.size() > kLongestKey || std::ranges::any_of(base::to_utf32(key), base::is_control))
        return base::fail("Это не похоже на ключ: в нём лишние символы");
    const std::string member = fmt::format("ai.keys.{}_enc", provider);
    if (key.empty()) {
        if (!config::get_str(config::load(), member).empty())
            if (auto gone = config::keychain_delete(provider); !gone) return gone;
    } else if (auto stored = config::keychain_set(provider, key); !stored) {
        return base::fail("связка ключей не приняла ключ: {}", stored.error().text);
    }
    auto saved = config::change([&](Json& settings) {
        config::set(settings, member, key.empty() ? "" : config::KEYCHAIN_MARKER);
        config::set(settings, fmt::format("ai.keys.{}_server", provider), "");
        config::set(settings, tail_member(provider),
                    key.size() < kLongKey ? "" : base::last_chars(key, kShownOfKey));
        tie_keys(settings);
    });
    // Runs hold the key that they began with.
    if (llm::provider(config::get_str(config::load(), "ai.provider")).id == provider)
        for (consent::Way way : {consent::Way::assistant, consent::Way::summaries}) consent::withdraw(way);
    return saved;
}

Result<Json> ai_prompts_save(const Json& prompts) {
    if (!prompts.is_array()) return base::fail("Ожидался список промптов");
    Json saved;
    auto changed = config::change([&](Json& settings) {
        config::set(settings, "ai.prompts", prompts);
        saved = settings;
    });
    if (!changed) return base::pass(changed);
    return prompt_settings(saved);
}

llm::LlmResult<std::vector<std::string>> list_models(const llm::AiEndpoint& endpoint) {
    const bool local = endpoint.local_server;
    auto answer = base::http_send(llm::prepare(endpoint, local ? "/api/tags" : "/models", kAskLimit));
    if (!answer) return std::unexpected(llm::connect_error(endpoint, answer.error()));
    if (answer->status / 100 != 2) return std::unexpected(llm::refusal(endpoint, *answer));
    auto body = base::parse_json(answer->body);
    if (!body) return std::unexpected(llm::unreadable_reply());

    std::set<std::string> names;
    for (const Json& model : base::json_member(*body, local ? "models" : "data")) {
        const Json& name = base::json_member(model, local ? "name" : "id");
        if (!name.is_string() || (!local && !can_chat(model))) continue;
        if (endpoint.provider == "ollama" && ollama::is_in_cloud(model)) continue;
        const std::string& full = name.get_ref<const std::string&>();
        names.emplace(local ? ollama::plain_name(full) : full);
    }
    return std::vector(names.begin(), names.end());
}

Result<std::vector<std::string>> ai_list_models(const std::string& provider,
                                                const std::optional<std::string>& address) {
    auto endpoint = resolve_endpoint(config::load(), provider, address.value_or(""));
    if (!endpoint) return base::pass(endpoint);
    find_manners(*endpoint, {}, true);
    auto models = list_models(*endpoint);
    if (!models) return base::fail_text(models.error().shown());
    return std::move(*models);
}

Result<std::string> test_provider(const std::string& provider, const std::optional<std::string>& address,
                                  const std::optional<std::string>& wanted_model) {
    const Json settings = config::load();
    auto endpoint = resolve_endpoint(settings, provider, address.value_or(""));
    if (!endpoint) return base::pass(endpoint);
    find_manners(*endpoint, {}, true);
    const std::string& base_url = endpoint->base_url;
    if (endpoint->local_server && llm::is_local_url(base_url) && !ollama::is_up(base_url))
        if (auto running = ollama::ensure_running(base_url); !running) return base::pass(running);

    auto models = list_models(*endpoint);
    if (!models) return base::fail_text(models.error().shown());
    if (models->empty()) return base::fail("Сервер ответил, но не назвал ни одной модели");
    auto model = resolve_model(settings, endpoint->provider, wanted_model.value_or(""));
    if (!model)
        return fmt::format("Адрес отвечает, моделей: {}. Выберите модель — тогда проверим и ключ",
                           models->size());
    if (endpoint->local_server) model = std::string(ollama::plain_name(*model));
    if (!std::ranges::binary_search(*models, *model))
        return base::fail("Модели «{}» на этом сервере нет — выберите другую", *model);

    auto reply = llm::chat_request({.endpoint = *endpoint,
                                    .model = *model,
                                    .messages = {{"user", "1"}},
                                    .leave = base::Leave::given(),
                                    .answer_limit = 1,
                                    .think = may_think(settings)});
    // A model that says nothing within one word still answers.
    if (!reply && reply.error().kind != llm::LlmErrorKind::no_answer &&
        reply.error().kind != llm::LlmErrorKind::only_thoughts)
        return base::fail_text(reply.error().shown());
    return fmt::format("{} «{}» отвечает", endpoint->key ? "Ключ работает, модель" : "Модель", *model);
}

Result<Json> ai_balance(const std::string& provider) {
    auto endpoint = resolve_endpoint(config::load(), provider);
    if (!endpoint) return base::pass(endpoint);
    auto answer = base::http_send(llm::prepare(*endpoint, "/balance", kAskLimit));
    if (!answer) return base::fail_text(llm::connect_error(*endpoint, answer.error()).text);

    const Json unknown{{"ok", true}, {"amount", nullptr}};
    if (answer->status == 404 || answer->status == 405) return unknown;  // the service doesn't tell
    if (answer->status / 100 != 2) {
        const llm::LlmError refused = llm::refusal(*endpoint, *answer);
        if (refused.kind != llm::LlmErrorKind::auth) return base::fail_text(refused.shown());
        return Json{{"ok", false}, {"error", refused.shown()}};
    }
    auto body = base::parse_json(answer->body);
    if (!body) return base::fail_text(llm::unreadable_reply().text);
    Json amount = amount_of(*body, "amount");
    if (amount.is_null()) amount = amount_of(*body, "balance");
    if (amount.is_null()) return unknown;
    return Json{{"ok", true},
                {"amount", std::move(amount)},
                {"spent", amount_of(*body, "spentAmount")},
                {"reserved", amount_of(*body, "reservedAmount")}};
}

}  // namespace llm_run
