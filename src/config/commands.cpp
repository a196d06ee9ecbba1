#include <algorithm>
#include <cmath>

#include "base/disk.h"
#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
#include "config/notion_key.h"

namespace config {

namespace {

constexpr std::string_view kFolders[] = {"output.kb_folder", "integrations.obsidian.folder", "recording.dir",
                                         "video.export_dir"};

bool is_key(std::string_view key) {
    constexpr std::string_view kAllowed = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-";
    return key.size() <= 128 && std::ranges::all_of(base::split(key, "."), [&](std::string_view name) {
               return !name.empty() && name.find_first_not_of(kAllowed) == std::string_view::npos;
           });
}

// Secrets, and the objects around them, which would replace them.
bool is_protected(std::string_view key) {
    return key == "ai" || key == "ai.keys" || key == "integrations" || key == "integrations.notion" ||
           key.starts_with("ai.keys.") || key.starts_with("integrations.notion.token");
}

bool changes_model(std::string_view key) {
    return key == "model.device" || key == "model.asr_model" || key == "model.asr_quantization";
}

Result<> store(std::string_view key, const Json& value) {
    return change([&](Json& document) { set(document, key, value); });
}

Result<> set_clarity(double percent) {
    double threshold = std::clamp(1 - percent / 100, 0.05, 0.5);
    return store("diarization.fast_threshold", std::round(threshold * 100) / 100);
}

// The secrets that the old settings name. Without their names nobody could find them any more, so the new
// settings take over those of secrets that are still there.
Result<> delete_secrets(const Json& old, Json& document) {
    Result<> all_gone;
    auto remove = [&](const std::string& account, std::initializer_list<std::string> names) {
        auto gone = keychain_delete(account);
        if (gone) return;
        all_gone = std::move(gone);
        for (const std::string& name : names)
            if (const Json* value = find(old, name)) set(document, name, *value);
    };
    const std::string notion = "integrations.notion.token_";
    if (!get_str(old, notion + "protected").empty())
        remove(get_str(old, notion + "scope", "notion"), {notion + "protected", notion + "scope"});
    constexpr std::string_view kSuffix = "_enc";
    const Json* keys = find(old, "ai.keys");
    if (!keys || !keys->is_object()) return all_gone;
    for (const auto& [name, marker] : keys->items())
        if (name.ends_with(kSuffix)) {
            const std::string provider = name.substr(0, name.size() - kSuffix.size()),
                              member = "ai.keys." + provider;
            remove(provider, {member + "_enc", member + "_server", member + "_tail"});
        }
    return all_gone;
}

}  // namespace

Result<> check_folder(const std::string& folder) {
    if (folder.empty()) return {};
    if (!folder.starts_with('/')) return base::fail("Нужен полный путь к папке");
    if (!base::disk_answers(base::fs::path(folder) / "", base::kToWakeUp))
        return base::fail(
            "Диск с этой папкой не отвечает. Проверьте, подключён ли он, и попробуйте ещё раз.");
    if (!base::is_folder(folder)) return base::fail("Такой папки нет");
    return {};
}

Json get_config() {
    Json document = load();
    bool unprotected = false;
    if (!get_str(document, "integrations.notion.token").empty()) {
        NotionKeyLock lock;
        auto token = notion_token(load());
        unprotected = !token || !store_notion_token(lock, *token);
        document = load();
    }
    bool present = !get_str(document, "integrations.notion.token_protected").empty() ||
                   !get_str(document, "integrations.notion.token").empty();
    if (notion_settings(document)) {
        Json& notion = document["integrations"]["notion"];
        for (const char* name : {"token", "token_protected", "token_scope"}) notion.erase(name);
        notion["token_present"] = present;
    }
    if (unprotected)
        set(document, "integrations.notion.token_error",
            "Не удалось защитить ключ Notion. Сохраните его заново.");
    return document;
}

Result<> set_config_value(const std::string& key, const Json& value) {
    if (!is_key(key)) return base::fail("некорректный ключ настройки");
    if (is_protected(key)) return base::fail("ключ сохраняется отдельной командой");
    if (std::ranges::count(kFolders, key) > 0 && value.is_string())
        if (auto usable = check_folder(value.get<std::string>()); !usable) return usable;
    // With the automatic choice the device is measured anew.
    std::string measured = key == "model.device" && value == "auto" ? hooks().active_asr_repo() : "";

    auto saved = change([&](Json& document) {
        set(document, key, value);
        const Json* benchmarks = find(document, "model.auto_benchmarks");
        if (!measured.empty() && benchmarks && benchmarks->is_object())
            document["model"]["auto_benchmarks"].erase(measured);
    });
    if (!saved) return saved;
    if (changes_model(key)) hooks().drop_pipeline();
    return {};
}

Result<> reset_config() {
    NotionKeyLock lock;
    const Json old = load();
    Json document;
    set(document, "onboarding.completed", is_on(old, "onboarding.completed"));
    if (!is_on(old, "telemetry.enabled", true)) set(document, "telemetry.enabled", false);
    // The user's texts, and the mark that they aren't an older version's.
    if (const Json* prompts = find(old, "ai.prompts"); prompts && !prompts->empty())
        for (const char* name : {"ai.prompts", "ai.prompts_migrated"})
            if (const Json* kept = find(old, name)) set(document, name, *kept);
    auto secrets = delete_secrets(old, document);
    if (auto saved = save(document); !saved) return saved;
    hooks().drop_pipeline();
    hooks().restart_watcher();
    if (!secrets) return base::fail("Настройки сброшены, но не все ключи. {}", secrets.error().text);
    return {};
}

Json get_settings() {
    Json document = load();
    double clarity = std::round((1 - get_num(document, "diarization.fast_threshold", kSpeakerCut)) * 100);
    double match = std::round(get_num(document, "speakers.match_threshold", kMatchThreshold) * 100);
    Json settings = {{"clarity", static_cast<int>(std::clamp(clarity, 60.0, 90.0))},
                     {"match_threshold", base::saturate<int>(match)},
                     {"num_speakers", base::saturate<int>(get_num(document, "diarization.num_speakers"))}};
    if (is_damaged() && base::is_regular_file(data_dir() / "config.json.broken")) settings["damaged"] = true;
    return settings;
}

Result<> set_setting(const std::string& key, double value) {
    if (!std::isfinite(value)) return base::fail("значение настройки должно быть конечным числом");
    if (key == "clarity") return set_clarity(value);
    if (key == "num_speakers")
        return store("diarization.num_speakers", std::clamp(base::saturate<int>(value), 0, 32));
    if (key == "match_threshold") return store("speakers.match_threshold", value / 100);
    return base::fail("неизвестная настройка {}", key);
}

}  // namespace config
