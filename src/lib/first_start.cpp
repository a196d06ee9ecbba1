#include "lib/first_start.h"

#include <algorithm>

#include "base/disk.h"
#include "base/log.h"
#include "base/new_file.h"
#include "config/config.h"
#include "models/models.h"
#include "screenrec/screenrec.h"

namespace lib {

using base::Json;

namespace {

constexpr int kPromptsVersion = 2;

bool wizard_decided(const Json& settings) {
    return config::find(settings, "onboarding.completed") != nullptr;
}

bool prompts_migrated(const Json& settings) {
    const Json* version = config::find(settings, "ai.prompts_migrated");
    return version && version->is_number_integer() && version->get<int64_t>() >= kPromptsVersion;
}

std::string free_id(const Json& prompts) {
    auto taken = [&](const std::string& id) {
        return std::ranges::any_of(prompts,
                                   [&](const Json& prompt) { return base::json_string(prompt, "id") == id; });
    };
    std::string id = "custom";
    for (int n = 2; taken(id); ++n) id = fmt::format("custom{}", n);
    return id;
}

}  // namespace

void remove_unfinished_writes() {
    base::remove_unfinished_files(config::data_dir(), 2);
    models::remove_unfinished_downloads();  // they lie deeper
    // Who quits before the camera is off leaves its picture, and an earlier version did so on the disk.
    for (const auto& still :
         {screenrec::preview_image_path(), config::data_dir() / "work/camera-preview.jpg"})
        base::remove_quietly(still);
    const Json settings = config::load();
    for (const char* key : {"output.kb_folder", "integrations.obsidian.folder", "watch_folder"})
        base::remove_unfinished_copies(config::get_str(settings, key));
    base::remove_unfinished_copies(screenrec::companion_dir(screenrec::recordings_dir(settings) / "any.mp4"));
}

Traces find_traces() {
    std::error_code error;
    Traces traces{.damaged_settings = config::is_damaged()};
    for (const char* name : {"config.json", "config.json.broken", "logs/app.log"})
        traces.earlier_use |= std::filesystem::exists(config::data_dir() / name, error);
    traces.earlier_use |= config::has_history_files();
    return traces;
}

bool migrate_prompts(Json& settings) {
    std::string own = config::get_str(settings, "ai.summary.custom");
    const Json* stored = config::find(settings, "ai.prompts");
    Json prompts = stored && stored->is_array() ? *stored : Json::array();
    if (!own.empty()) {
        std::string id = free_id(prompts);
        prompts.push_back({{"id", id},
                           {"title", "Свой промпт"},
                           {"body", own},
                           {"icon", "i-pencil"},
                           {"color", "#63c9f5"},
                           {"kind", "summary"}});
        config::set(settings, "ai.default_prompt", id);
        config::set(settings, "ai.summary.custom_backup", own);
    }
    for (Json& prompt : prompts)
        if (prompt.is_object() && !prompt.contains("kind")) prompt["kind"] = "both";
    config::set(settings, "ai.prompts", std::move(prompts));
    if (Json& ai = settings["ai"]; ai.contains("summary") && ai["summary"].is_object())
        ai["summary"].erase("custom");
    config::set(settings, "ai.prompts_migrated", kPromptsVersion);
    return !own.empty();
}

void prepare_settings(const Traces& traces) {
    if (traces.damaged_settings) {
        base::log_warn("первый запуск: config.json не разобран — мастер не показываем и файл не трогаем");
        return;
    }
    Json settings = config::load();
    if (wizard_decided(settings) && prompts_migrated(settings)) return;

    bool used_before = traces.earlier_use || config::has_models();
    bool decided = false, moved = false;
    auto saved = config::change([&](Json& document) {
        if (decided = !wizard_decided(document); decided)
            config::set(document, "onboarding.completed", used_before);
        if (!prompts_migrated(document)) moved = migrate_prompts(document);
    });
    if (!saved) return base::log_warn("{}", saved.error().text);
    if (decided)
        base::log_info("первый запуск: {}", used_before ? "следы прошлой работы найдены, мастер не показываем"
                                                        : "чистая установка, показываем мастер");
    if (moved) base::log_info("промпты: свой промпт конспекта переехал в список");
}

}  // namespace lib
