#include "commands/areas.h"
#include "pipeline/pipeline.h"

namespace commands {

void bind_speakers(Binder& bind, State& state) {
    pipeline::AppState& jobs = state.jobs;
    bind("list_speakers", [&] { return pipeline::list_speakers(jobs); });
    bind("rename_saved_speaker",
         [&](const std::string& old_name, const std::string& new_name, std::optional<bool> same_person) {
             return pipeline::rename_saved_speaker(jobs, old_name, new_name, same_person.value_or(false));
         });
    bind("delete_saved_speaker",
         [&](const std::string& name) { return pipeline::delete_saved_speaker(jobs, name); });
    bind("rename_speaker", [&](const std::string& file, uint32_t speaker, const std::string& name) {
        return pipeline::rename_speaker(jobs, file, speaker, name);
    });
    bind("rediarize", [&](const std::string& file, std::optional<int64_t> count) {
        return pipeline::rediarize(jobs, file, count);
    });
}

}  // namespace commands
