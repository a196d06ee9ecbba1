#include "commands/table.h"

#include <algorithm>
#include <vector>

namespace commands {

namespace {

using enum Kind;

constexpr Row kTable[] = {
    {"app_icons", "shell", pool, {"exes"}},
    {"app_version", "shell", serial},
    {"call_overlay_hide", "shell", serial},
    {"hold_hotkeys", "shell", serial, {"held"}},
    {"list_permissions", "shell", serial},
    {"onboarding_finish", "shell", serial},
    {"onboarding_restart", "shell", serial},
    {"onboarding_skip", "shell", serial},
    {"onboarding_status", "shell", serial},
    {"open_data_dir", "shell", serial},
    {"overlay_save_pos", "shell", serial, {"label", "x", "y"}},
    {"platform_info", "shell", serial},
    {"play_sound", "shell", serial, {"name"}},
    {"request_permission", "shell", serial, {"id"}},
    {"restart_app", "shell", serial},
    {"set_autostart", "shell", serial, {"enabled"}},
    {"set_context_menu", "shell", serial, {"enabled"}},
    {"set_hotkey", "shell", serial, {"which", "combo"}},
    {"ui_close_busy", "shell", instant, {"requestId"}},
    {"ui_close_cancel", "shell", instant, {"requestId"}},
    {"ui_close_pending", "shell", instant},
    {"ui_close_ready", "shell", pool, {"requestId"}},
    {"window_close", "shell", instant},
    {"window_minimize", "shell", instant},
    {"window_toggle_maximize", "shell", instant},

    {"get_config", "settings", serial},
    {"get_settings", "settings", serial},
    {"reset_config", "settings", pool},
    {"set_config_value", "settings", serial, {"key", "value"}},
    {"set_notion_key", "settings", pool, {"key"}},
    {"set_setting", "settings", serial, {"key", "value"}},
    {"storage_clear", "settings", serial, {"id"}},
    {"storage_open", "settings", serial, {"id"}},
    {"storage_quick", "settings", serial},
    {"storage_scan", "settings", serial},

    {"delete_history", "history", serial, {"key", "createdAt", "withVideo"}},
    {"history_files", "history", serial, {"key"}},
    {"history_list", "history", serial},
    {"history_open", "history", serial, {"key", "what"}},
    {"history_page", "history", serial, {"before"}},
    {"history_reveal", "history", pool, {"key", "what"}},
    {"history_search", "history", serial, {"query"}},
    {"history_total", "history", serial},
    {"rename_history", "history", serial, {"key", "createdAt", "title"}},
    {"update_history", "history", serial, {"key", "createdAt", "utterances", "names", "numSpeakers"}},

    {"delete_saved_speaker", "speakers", serial, {"name"}},
    {"list_speakers", "speakers", serial},
    {"rediarize", "speakers", serial, {"file", "numSpeakers"}},
    {"rename_saved_speaker", "speakers", serial, {"oldName", "newName"}},
    {"rename_speaker", "speakers", serial, {"file", "speaker", "name"}},

    {"allow_asset", "jobs", serial, {"path"}},
    {"cancel_job", "jobs", serial, {"file"}},
    {"enqueue_paths", "jobs", serial, {"paths"}},
    {"get_integrations", "jobs", serial},
    {"make_preview", "jobs", serial, {"file"}},
    {"queue_snapshot", "jobs", serial},
    {"regenerate", "jobs", serial, {"file"}},
    {"set_compression", "jobs", serial, {"value", "height"}},
    {"set_watch_enabled", "jobs", serial, {"enabled"}},
    {"set_watch_folder", "jobs", serial, {"folder"}},
    {"transcribe_url", "jobs", serial, {"url"}},
    {"youtube_login", "jobs", pool},

    {"export_transcript", "deliveries", serial, {"fmt", "path", "utterances", "names", "options"}},
    {"notion_test", "deliveries", pool, {"parentPage"}},
    {"webhook_test", "deliveries", pool, {"url"}},

    {"bench_cancel", "models", serial},
    {"bench_run", "models", serial, {"repos"}},
    {"bench_status", "models", serial},
    {"delete_model", "models", serial, {"repo"}},
    {"download_model", "models", serial, {"repo"}},
    {"download_models", "models", serial},
    {"list_models", "models", serial},
    {"models_status", "models", serial},

    {"mic_devices", "sound", serial},
    {"mic_monitor_start", "sound", serial},
    {"mic_monitor_stop", "sound", serial},
    {"sys_monitor_start", "sound", serial},
    {"sys_monitor_stop", "sound", serial},

    {"call_app_id_for_path", "calls", serial, {"path"}},
    {"call_set_expanded", "calls", serial, {"expanded"}},
    {"calls_dismiss", "calls", serial},
    {"calls_mic_processes", "calls", serial},
    {"calls_set_paused", "calls", serial, {"paused"}},
    {"calls_snooze", "calls", serial, {"period"}},
    {"calls_start", "calls", pool, {"appName"}},
    {"calls_start_video", "calls", pool},
    {"calls_status", "calls", serial},
    {"calls_stop", "calls", serial},
    {"open_history", "calls", pool},
    {"remove_call_app", "calls", serial, {"exes"}},
    {"set_call_rule", "calls", serial, {"exes", "rule"}},
    {"set_calls_enabled", "calls", serial, {"enabled"}},
    {"video_take_open_request", "calls", serial},

    {"dictation_overlay_hide", "dictation", serial},
    {"dictation_start_in_app", "dictation", serial},
    {"dictation_status", "dictation", serial},
    {"dictation_stop", "dictation", serial},
    {"set_dictation_enabled", "dictation", serial, {"enabled"}},

    {"ai_cancel", "assistant", instant},
    {"ai_chat", "assistant", pool, {"key", "gen", "question", "promptId", "options", "model"}},
    {"ai_chat_clear", "assistant", serial, {"key"}},
    {"ai_edit_transcript", "assistant", pool, {"key", "gen", "instruction", "model"}},
    {"ai_status", "assistant", instant},
    {"ai_summarize", "assistant", pool, {"key", "gen", "promptId", "options", "model", "body"}},
    {"ai_summary_clear", "assistant", serial, {"key"}},

    {"ai_balance", "assistant_settings", pool, {"provider"}},
    {"ai_config", "assistant_settings", pool},
    {"ai_list_models", "assistant_settings", pool, {"provider", "baseUrl"}},
    {"ai_local_fit", "assistant_settings", pool},
    {"ai_prompts_save", "assistant_settings", serial, {"prompts"}},
    {"ai_test", "assistant_settings", pool, {"provider", "baseUrl"}},
    {"hw_probe", "assistant_settings", pool},
    {"ollama_catalog", "assistant_settings", pool},
    {"ollama_pull", "assistant_settings", serial, {"model"}},
    {"ollama_remove", "assistant_settings", pool, {"model"}},
    {"ollama_wake", "assistant_settings", pool},
    {"set_llm_key", "assistant_settings", pool, {"provider", "key"}},

    {"camera_devices", "recording", pool, {"refresh"}},
    {"campreview_close", "recording", pool},
    {"campreview_frame", "recording", pool},
    {"capture_close", "recording", serial},
    {"capture_countdown_cancel", "recording", instant},
    {"capture_list", "recording", serial, {"list"}},
    {"capture_open", "recording", pool},
    {"capture_pick", "recording", pool, {"kind"}},
    {"capture_pick_cancel", "recording", pool},
    {"capture_pick_click", "recording", pool},
    {"capture_pick_view", "recording", serial},
    {"capture_set", "recording", serial, {"key", "on"}},
    {"capture_state", "recording", serial},
    {"rec_close", "recording", serial},
    {"rec_fit", "recording", serial, {"height"}},
    {"rec_monitors", "recording", pool},
    {"rec_open_privacy", "recording", serial, {"id"}},
    {"rec_open_settings", "recording", pool},
    {"rec_region_began", "recording", serial},
    {"rec_region_cancel", "recording", pool},
    {"rec_region_view", "recording", serial},
    {"rec_set_camera", "recording", pool, {"name"}},
    {"rec_set_mic", "recording", serial, {"id"}},
    {"rec_show_pick", "recording", pool},
    {"rec_show_region", "recording", pool},
    {"rec_start_region", "recording", pool, {"x", "y", "w", "h"}},
    {"rec_start_screen", "recording", pool, {"monitor"}},
    {"rec_start_window", "recording", pool, {"hwnd", "pid"}},
    {"rec_stop", "recording", serial},
    {"rec_view", "recording", serial},
    {"rec_windows", "recording", pool},
    {"recording_info", "recording", serial},
    {"recording_open_dir", "recording", serial},

    {"audio_filters_preview", "export", pool, {"key", "track", "filters", "atMs"}},
    {"video_export_cancel", "export", serial, {"id"}},
    {"video_export_start", "export", pool, {"job"}},
    {"video_export_status", "export", serial},
    {"video_export_suggest", "export", serial, {"key", "format"}},
    {"video_source_meta", "export", pool, {"key"}},
    {"video_thumbs", "export", pool, {"key", "count"}},

    {"filters_test_record", "editor", pool, {"secs"}},
    {"video_audio_tracks", "editor", pool, {"key"}},
    {"video_bg_import", "editor", serial, {"key", "from"}},
    {"video_camera_info", "editor", serial, {"key"}},
    {"video_cursor_read", "editor", serial, {"key"}},
    {"video_defaults_get", "editor", serial},
    {"video_defaults_save", "editor", serial, {"key", "defaults"}},
    {"video_music_import", "editor", serial, {"key", "from"}},
    {"video_project_get", "editor", serial, {"key"}},
    {"video_project_save", "editor", serial, {"key", "project"}},
    {"video_stream_open", "editor", pool, {"file"}},

    {"vst_edit", "plugins", pool, {"key", "track", "id", "path", "cid", "name"}},
    {"vst_edit_close_all", "plugins", serial},
    {"vst_list", "plugins", pool, {"force"}},
    {"vst_open_folder", "plugins", serial},
    {"vst_state_copy", "plugins", serial, {"fromKey", "fromId", "toKey", "toId"}},

    {"apply_update", "updates", serial},
    {"bug_screen_preview", "updates", serial, {"path"}},
    {"check_update_now", "updates", serial},
    {"fetch_my_plan_votes", "updates", pool},
    {"fetch_plan_votes", "updates", pool},
    {"get_update_status", "updates", serial},
    {"send_bug_report", "updates", pool, {"text", "includeLogs", "screenshots"}},
    {"set_plan_vote", "updates", pool, {"planKey", "voted"}},
    {"update_busy_reason", "updates", serial},
};

// Every name is 7 to 24 bytes long; anything else needs no comparison.
constexpr size_t kShortest = 7, kLongest = 24;

std::vector<const Row*> by_name() {
    std::vector<const Row*> rows;
    for (const Row& row : kTable) rows.push_back(&row);
    std::ranges::sort(rows, {}, &Row::name);
    return rows;
}

}  // namespace

std::span<const Row> table() { return kTable; }

const Row* find(std::string_view name) {
    static const std::vector<const Row*> rows = by_name();
    if (name.size() < kShortest || name.size() > kLongest) return nullptr;
    auto row = std::ranges::lower_bound(rows, name, {}, &Row::name);
    return row != rows.end() && (*row)->name == name ? *row : nullptr;
}

}  // namespace commands
