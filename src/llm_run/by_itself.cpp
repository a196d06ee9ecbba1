#include <algorithm>
#include <deque>
#include <mutex>

#include "base/log.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "llm_run/run.h"
#include "llm_run/transcript.h"

namespace llm_run {

namespace {

std::mutex due_lock;
std::deque<std::string> due;  // records; the one that is worked on is the first

SummaryOpts summary_options(const Json& settings) {
    auto is_on = [&](const char* name, bool otherwise) {
        return config::is_on(settings, fmt::format("ai.summary.{}", name), otherwise);
    };
    return {.speakers = is_on("speakers", true),
            .timestamps = is_on("timestamps", true),
            .sections = is_on("sections", false),
            .bullets = is_on("bullets", false),
            .actions = is_on("actions", false),
            .lang = config::get_str(settings, "ai.summary.lang", "ru")};
}

// Returns when the summary has begun, or can't begin.
void begin_summary(const Emit& emit, const std::string& key) {
    for (;;) {
        wait_until_free();
        if (has_summary(key)) return;
        const Json settings = config::load();
        if (!config::is_on(settings, "ai.summary.autostart")) return;
        const Ask ask{.key = key,
                      .gen = static_cast<uint64_t>(base::unix_millis()),  // no page counts that far
                      .model = {},
                      .prompt_id = {},
                      .options = summary_options(settings),
                      .by_itself = true};
        auto begun = start_summary(emit, ask, {});
        if (begun || !base::json_bool(ai_status(), "running")) {
            if (!begun) base::log_info("конспект по готовности не начат: {}", begun.error().text);
            return;
        }
        // The user was quicker.
    }
}

}  // namespace

void summarize_soon(const Emit& emit, const std::string& key) {
    if (!config::is_on(config::load(), "ai.summary.autostart")) return;
    {
        std::lock_guard lock(due_lock);
        due.push_back(key);
        if (due.size() > 1) return;  // the thread is there
    }
    auto work = [&emit] {
        for (;;) {
            std::string next;
            {
                std::lock_guard lock(due_lock);
                next = due.front();
            }
            base::run_guarded("kv-ai-soon", [&] { begin_summary(emit, next); });
            std::lock_guard lock(due_lock);
            due.pop_front();
            if (due.empty()) return;
        }
    };
    if (auto started = base::spawn_detached("kv-ai-soon", work); started) return;
    std::lock_guard lock(due_lock);
    due.clear();
}

}  // namespace llm_run
