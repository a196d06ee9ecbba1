#include "calls/calls.h"
#include "commands/areas.h"
#include "dictation/dictation.h"
#include "feedback/feedback.h"
#include "platform/media.h"
#include "video_export/video_export.h"

namespace commands {

namespace {

base::Result<> bug_screen_preview(const std::string& path) {
    auto picture = feedback::check_screenshots({path});
    if (picture) platform::allow_file(path);
    return picture;
}

}  // namespace

updater::Work running_work(const State& state) {
    const auto recording = state.calls.recording();
    return {.in_call = recording && recording->is_call,
            .recording = state.calls.is_recording(),
            .dictating = state.dictation.running(),
            .recognising = state.jobs.queue.is_busy(),
            .exporting = state.exports.busy()};
}

void bind_updates(Binder& bind, State& state) {
    bind("check_update_now", [&] { base::run_on_pool([&] { state.update.check(true); }); });
    bind("apply_update", [&] { return updater::install_pending(state.update, state.close); });
    bind("update_busy_reason", [&] { return updater::busy_reason(running_work(state)); });
    bind("get_update_status", [&] {
        const updater::UpdateStatus status = state.update.status();
        return base::Json{{"stage", status.stage}, {"version", status.version}, {"notes", status.notes}};
    });
    bind("bug_screen_preview", bug_screen_preview);
    bind("send_bug_report", feedback::send_bug_report);
    bind("set_plan_vote", feedback::set_plan_vote);
    bind("fetch_my_plan_votes", feedback::fetch_my_plan_votes);
    bind("fetch_plan_votes", feedback::fetch_plan_votes);
}

}  // namespace commands
