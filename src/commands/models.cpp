#include "models/models.h"

#include "bench/bench.h"
#include "commands/areas.h"

namespace commands {

void bind_models(Binder& bind, State& state) {
    const models::Emit& emit = state.jobs.emit;
    bind("models_status", models::models_status);
    bind("download_models", [&] { return models::download_models(emit); });
    bind("download_model", [&](const std::string& repo) { return models::download_model(emit, repo); });
    bind("delete_model", models::delete_model);
    bind("list_models", [] {
        auto rows = base::Json::array();
        for (const auto& row : bench::model_catalog()) rows.push_back(bench::row_json(row));
        return rows;
    });

    bind("bench_run",
         [&](std::vector<std::string> repos) { return bench::bench_run(std::move(repos), emit); });
    bind("bench_cancel", bench::bench_cancel);
    bind("bench_status", bench::bench_status);
}

}  // namespace commands
