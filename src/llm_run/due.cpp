#include "base/log.h"
#include "config/config.h"
#include "llm_run/run.h"
#include "llm_run/transcript.h"

namespace llm_run {

namespace {

// The pages number their runs one by one from the number that they have seen last.
constexpr uint64_t kRoomForPages = uint64_t{1} << 32;

SummaryOpts usual_options(const Json& settings) {
    auto on = [&](const char* name, bool otherwise = false) {
        return config::is_on(settings, fmt::format("ai.summary.{}", name), otherwise);
    };
    return {.speakers = on("speakers", true),
            .timestamps = on("timestamps", true),
            .sections = on("sections"),
            .bullets = on("bullets"),
            .actions = on("actions"),
            .lang = config::get_str(settings, "ai.summary.lang")};
}

}  // namespace

void DueSummaries::add(const std::string& key) {
    const std::string record = record_files::record_id(key);
    // From here on, so that the switch also empties the queue when it is on again a moment later.
    if (auto permit = consent::ask(consent::Way::summaries, config::load(), record))
        queue_.post([this, record, permit = std::move(*permit)] { summarize(record, permit); });
}

void DueSummaries::summarize(const std::string& record, const consent::Permit& permit) {
    const uint64_t gen = ++count_ * kRoomForPages;
    base::Result<> started;
    do {
        wait_for_turn(permit);
        if (!permit.holds() || has_summary(record)) return;
        started = start_summary(
            emit_, {.key = record, .gen = gen, .options = usual_options(config::load()), .automatic = true},
            "");
    } while (!started && started.error().busy());
    if (started) return;
    // Nobody has pressed anything, so it is told where the summary would stand.
    const Json run{{"key", record}, {"gen", gen}, {"kind", "summary"}};
    Json done{{"ok", false}, {"error", started.error().text}, {"code", "other"}};
    done.update(run);
    emit_("ai:started", run);
    emit_("ai:done", std::move(done));
}

}  // namespace llm_run
