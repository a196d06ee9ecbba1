#include "screenrec/standby.h"

#include "base/files.h"
#include "base/log.h"
#include "screenrec/filming.h"

namespace screenrec {

using namespace std::chrono_literals;

namespace {

// Comes back with what went wrong, or with nothing when it was stopped.
std::optional<base::Error> feed_preview(const ChosenCamera& camera, const base::CancelFlag& stop,
                                        const std::function<void()>& on_picture) {
    const auto before = base::file_stamp(preview_image_path());
    auto filming = start_camera_preview(camera, stop);
    if (stop.is_set()) return std::nullopt;
    if (!filming) return filming.error();
    for (bool ready = false; !stop.wait_for(100ms);) {
        if (auto failure = (*filming)->converter->failure()) return base::Error{*failure};
        if (auto lost = (*filming)->slot->error()) return lost;
        const auto still = base::file_stamp(preview_image_path());
        if (still && still != before && !std::exchange(ready, true)) on_picture();
    }
    return std::nullopt;
}

}  // namespace

void run_camera_standby(const std::string& name, const base::CancelFlag& stop,
                        const std::function<void(StandbyReport)>& report) {
    auto camera = resolve_camera(name);
    if (stop.is_set()) return;
    if (!camera) {
        base::log_info("камера до старта записи: {}", camera.error().text);
        return report(StandbyReport::failed);
    }
    report(StandbyReport::opened);
    std::string last_problem;
    do {
        auto problem = feed_preview(*camera, stop, [&] {
            last_problem.clear();
            report(StandbyReport::picture_ready);
        });
        if (problem && problem->no_tool()) return report(StandbyReport::failed);
        if (!problem || tidy_error_text(problem->text) == last_problem) continue;
        last_problem = tidy_error_text(problem->text);
        base::log_warn("камера до старта записи: {}", last_problem);
        report(problem->not_allowed() ? StandbyReport::refused : StandbyReport::problem);
    } while (!stop.wait_for(3s));
}

}  // namespace screenrec
