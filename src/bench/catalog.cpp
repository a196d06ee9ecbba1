#include <algorithm>

#include "bench/bench.h"
#include "config/config.h"
#include "models/models.h"
#include "platform/machine.h"

namespace bench {

namespace {

// Of the results that this machine has kept.
models::PhraseTimes phrase_times() {
    models::PhraseTimes times;
    const base::Json saved = bench_status()["saved"];
    if (const base::Json& rows = base::json_member(saved, "rows"); rows.is_array())
        for (const base::Json& row : rows)
            if (double seconds = base::json_double(row, "phrase"); seconds > 0)
                times[base::json_string(row, "repo")] = seconds;
    return times;
}

bool is_gigaam(const ModelRow& row) {
    return row.repo == models::kGigaamV4Id || row.repo == models::kGigaamV3Id;
}

// Without GigaAM the list says which model hears Russian best, and that the recommended one hears it, too.
void praise_for_russian(std::vector<ModelRow>& rows) {
    for (ModelRow& row : rows) {
        const auto model = std::ranges::find(models::speech_models(), row.repo, &models::SpeechModel::id);
        if (model != models::speech_models().end() && model->label_for_russian) {
            row.label = model->label_for_russian;
            row.praise = model->praise_for_russian;
        } else if (row.recommended && row.vendor == "openai") {
            row.praise = "Русский и ещё 98 языков";
        }
    }
}

}  // namespace

std::vector<ModelRow> model_catalog() {
    std::vector<ModelRow> rows;
    for (const models::SpeechModel& model : models::speech_models())
        rows.push_back({model.id, model.label, model.name, model.praise, model.speed});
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

    const std::string recommended =
        models::recommended_model(platform::logical_cores(), platform::total_memory(), phrase_times());
    for (ModelRow& row : rows) {
        const models::ModelOrigin origin = models::model_origin(row.repo);
        row.vendor = origin.vendor;
        row.size_mb = origin.size_mb;
        row.downloaded = models::is_model_installed(row.repo);
        row.active = row.repo == active;
        row.recommended = row.repo == recommended;
    }
    // The former model, and those that can't be fetched, are offered only to those who have them.
    std::erase_if(rows, [](const ModelRow& row) {
        return (row.repo == models::kGigaamV3Id || models::model_place(row.repo).empty()) && !row.active &&
               !row.downloaded;
    });
    if (std::ranges::none_of(rows, is_gigaam)) praise_for_russian(rows);
    return rows;
}

base::Json row_json(const ModelRow& row) {
    return {{"repo", row.repo},     {"label", row.label},
            {"name", row.name},     {"praise", row.praise},
            {"speed", row.speed},   {"downloaded", row.downloaded},
            {"active", row.active}, {"size_mb", row.size_mb},
            {"vendor", row.vendor}, {"recommended", row.recommended}};
}

}  // namespace bench
