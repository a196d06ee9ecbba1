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

// Marks a record that waits for its summary.
constexpr const char* kDue = "summary_due";
constexpr const char* kTries = "summary_tries";
constexpr int64_t kMostTries = 3;

void mark(const std::string& record, bool due) {
    auto marked = record_files::modify_history_entry(record, [&](Json& stored) {
        if (base::json_bool(stored, kDue) == due) return false;
        if (due)
            stored[kDue] = true;
        else
            for (const char* member : {kDue, kTries}) stored.erase(member);
        return true;
    });
    if (!marked) base::log_warn("конспект не отмечен в записи: {}", marked.error().text);
}

// A model may be too much for the computer, which must not freeze at every start then.
bool may_begin(const std::string& record) {
    int64_t tries = 0;
    (void)record_files::modify_history_entry(record, [&](Json& stored) {
        tries = base::json_int(stored, kTries) + 1;
        stored[kTries] = tries;
        return true;
    });
    return tries <= kMostTries;
}

}  // namespace

void DueSummaries::add(const std::string& key) {
    const std::string record = record_files::record_id(key);
    // From here on, so that the switch also empties the queue when it is on again a moment later.
    auto permit = consent::ask(consent::Way::summaries, config::load(), record);
    mark(record, permit.has_value());
    if (permit) queue_.post([this, record, permit = std::move(*permit)] { summarize(record, permit); });
}

void DueSummaries::resume() {
    const record_files::Entries known = record_files::known_records(record_files::HistoryLock());
    for (const record_files::Entry& entry : *known)
        if (entry.unfinished &&
            base::json_bool(record_files::load_transcript(entry.file).value_or(Json()), kDue))
            add(entry.file);
}

void DueSummaries::summarize(const std::string& record, const consent::Permit& permit) {
    const base::ScopeGuard settled([&] {
        if (!ended_) mark(record, false);
    });
    wait_for_turn(permit);
    if (!may_begin(record)) return;
    const uint64_t gen = ++count_ * kRoomForPages;
    base::Result<> started;
    do {
        wait_for_turn(permit);
        if (!permit.holds() || has_summary(record)) return;
        started = start_summary(
            emit_, {.key = record, .gen = gen, .options = usual_options(config::load()), .automatic = true},
            "");
    } while (!started && started.error().busy());
    if (started) return wait_for_turn(permit);
    // Nobody has pressed anything, so it is told where the summary would stand.
    const Json run{{"key", record}, {"gen", gen}, {"kind", "summary"}};
    Json done{{"ok", false}, {"error", started.error().text}, {"code", "other"}};
    done.update(run);
    emit_("ai:started", run);
    emit_("ai:done", std::move(done));
}

}  // namespace llm_run
