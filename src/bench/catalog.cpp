#include <algorithm>

#include "base/text.h"
#include "bench/bench.h"
#include "config/config.h"
#include "models/models.h"

namespace bench {

namespace {

constexpr std::pair<std::string_view, const char*> kBuiltIn[] = {
    {models::kParakeetId,
     "Parakeet TDT 0.6b v3 — самая быстрая на видеокарте. Русский и ещё 24 языка, "
     "текст без знаков препинания"},
    {models::kGigaamV4Id,
     "GigaAM v4 — лучшее качество для русского и английского: ошибок на четверть меньше, чем у v3. "
     "Со знаками препинания и заглавными"},
    {models::kGigaamV3Id,
     "GigaAM v3 — прежняя модель Сбера для русского и английского. Со знаками препинания и заглавными"},
    {"whisper-large-v3-turbo",
     "Whisper large-v3-turbo — 99 языков, со знаками препинания. Медленнее остальных"},
    {"whisper-base", "Whisper base — лёгкая и быстрая, качество ниже. Для слабых компьютеров"},
};

// The first family whose parts are all in the id decides.
struct Family {
    std::vector<std::string_view> parts;
    bool any_case;
    const char* vendor;
    uint32_t size_mb;
};
const std::vector<Family> kFamilies = {
    {{"gigaam", "rnnt"}, true, "sber", 276},  {{"gigaam"}, false, "sber", 225},
    {{"parakeet"}, false, "nvidia", 600},     {{"large-v3-turbo"}, false, "openai", 1400},
    {{"whisper-base"}, false, "openai", 145}, {{"whisper"}, true, "openai", 0},
};

void describe(ModelRow& row, const std::string& active) {
    row.downloaded = models::is_model_installed(row.repo);
    row.active = row.repo == active;
    const std::string lower = base::lower(row.repo);
    for (const Family& family : kFamilies) {
        const std::string& id = family.any_case ? lower : row.repo;
        if (!std::ranges::all_of(family.parts, [&](auto part) { return id.find(part) != id.npos; })) continue;
        row.vendor = family.vendor;
        row.size_mb = family.size_mb;
        return;
    }
}

}  // namespace

std::vector<ModelRow> model_catalog() {
    std::vector<ModelRow> rows;
    for (const auto& [repo, label] : kBuiltIn) rows.push_back({std::string(repo), label});
    auto add_own = [&](const std::string& repo) {
        if (std::ranges::find(rows, repo, &ModelRow::repo) == rows.end())
            rows.push_back({repo, fmt::format("{} (своя)", repo)});
    };
    const base::Json settings = config::load();
    const base::Json* own = config::find(settings, "model.custom_models");
    if (own && own->is_array())
        for (const base::Json& repo : *own)
            if (repo.is_string()) add_own(repo.get<std::string>());
    const std::string active = models::active_asr_repo();
    add_own(active);

    for (ModelRow& row : rows) describe(row, active);
    // The former model, and those that can't be fetched, are offered only to those who have them.
    std::erase_if(rows, [](const ModelRow& row) {
        return (row.repo == models::kGigaamV3Id || models::model_place(row.repo).empty()) && !row.active &&
               !row.downloaded;
    });
    return rows;
}

base::Json row_json(const ModelRow& row) {
    return {{"repo", row.repo},     {"label", row.label},     {"downloaded", row.downloaded},
            {"active", row.active}, {"size_mb", row.size_mb}, {"vendor", row.vendor}};
}

}  // namespace bench
