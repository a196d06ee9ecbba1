#include "commands/areas.h"
#include "video_export/video_export.h"

namespace commands {

void bind_export(Binder& bind, State& state) {
    video_export::ExportQueue& exports = state.exports;
    bind("video_export_suggest", video_export::video_export_suggest);
    bind("video_export_start", [&](base::Json job) { return exports.start(std::move(job)); });
    bind("video_export_cancel", [&](uint64_t id) { exports.cancel(id); });
    bind("video_export_status", [&] { return exports.status(); });
}

}  // namespace commands
