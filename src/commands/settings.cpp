#include "base/threads.h"
#include "calls/calls.h"
#include "commands/areas.h"
#include "config/config.h"
#include "dictation/dictation.h"
#include "llm_run/llm_run.h"
#include "screenrec/screenrec.h"
#include "storage/storage.h"
#include "video_stream/video_stream.h"

namespace commands {

namespace {

void follow_indicator(State& state) {
    if (auto running = state.calls.recording()) state.calls.badge.follow_setting(running->has_video());
}

base::Result<> reset_config(State& state) {
    auto signed_out = youtube::log_out();
    auto reset = config::reset_config();
    llm_run::ai_cancel();          // it would go on with the key that it began with
    state.hotkeys.register_all();  // the factory keys are back
    state.dictation.follow_settings();
    follow_indicator(state);
    return reset ? signed_out : reset;
}

base::Result<> set_config_value(State& state, const std::string& key, const base::Json& value) {
    // No video would ever come into a folder that recordings and exports refuse.
    if ((key == "recording.dir" || key == "video.export_dir") && value.is_string() && value != "")
        if (auto plain =
                screenrec::check_plain_local_path(value.get<std::string>(), "Нужен полный путь к папке");
            !plain)
            return plain;
    auto stored = config::set_config_value(key, value);
    if (stored && key == "recording.dir") base::run_on_pool([&] { state.calls.assemble_waiting_videos(); });
    if (stored && key == "calls.indicator") follow_indicator(state);
    return stored;
}

}  // namespace

void bind_settings(Binder& bind, State& state) {
    bind("get_config", config::get_config);
    bind("set_config_value", [&](const std::string& key, const base::Json& value) {
        return set_config_value(state, key, value);
    });
    bind("reset_config", [&] { return reset_config(state); });
    bind("get_settings", config::get_settings);
    bind("set_setting", config::set_setting);
    bind("set_notion_key", config::set_notion_key);

    bind("storage_quick", storage::storage_quick);
    bind("storage_scan", [&] { return storage::storage_scan(state.jobs.emit); });
    bind("storage_clear",
         [&](const std::string& id) { return storage::storage_clear(id, state.playback.in_use()); });
    bind("storage_open", storage::storage_open);
}

}  // namespace commands
