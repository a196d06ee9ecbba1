#include "lib/first_start.h"

#include <unistd.h>

#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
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

// ".<pid>-<n>.tmp" of another run; only one program works at a time.
bool is_unfinished_write(std::string_view name) {
    if (!name.starts_with('.') || !name.ends_with(".tmp")) return false;
    auto numbers = base::split(name.substr(1, name.size() - 5), "-");
    auto pid = base::parse_int<int>(numbers[0]);
    return numbers.size() == 2 && base::parse_int<uint32_t>(numbers[1]) && pid && *pid != ::getpid();
}

void remove_unfinished_writes_in(const std::filesystem::path& folder, int depth) {
    std::error_code problem, ignored;
    for (std::filesystem::directory_iterator entry(folder, problem), end; !problem && entry != end;
         entry.increment(problem)) {
        if (is_unfinished_write(entry->path().filename().native()))
            ::unlink(entry->path().c_str());
        else if (depth > 0 && entry->is_directory(ignored))
            remove_unfinished_writes_in(entry->path(), depth - 1);
    }
}

}  // namespace

void remove_unfinished_writes() {
    remove_unfinished_writes_in(config::data_dir(), 2);
    const Json settings = config::load();
    for (const char* key : {"output.kb_folder", "integrations.obsidian.folder", "watch_folder"})
        remove_unfinished_writes_in(config::get_str(settings, key), 0);
    remove_unfinished_writes_in(screenrec::companion_dir(screenrec::recordings_dir(settings) / "any.mp4"), 0);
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
