#include "commands/table.h"

#include <algorithm>

namespace commands {

namespace {

using enum Kind;

constexpr Row kTable[] = {
    // shell
    {"app_icons", pool, {"exes"}},
    {"app_version", serial},
    {"call_overlay_hide", serial},
    {"list_permissions", serial},
    {"onboarding_finish", serial},
    {"onboarding_restart", serial},
    {"onboarding_skip", serial},
    {"onboarding_status", serial},
    {"open_data_dir", serial},
    {"overlay_save_pos", serial, {"label", "x", "y"}},
    {"platform_info", serial},
    {"play_sound", serial, {"name"}},
    {"request_permission", serial, {"id"}},
    {"restart_app", serial},
    {"set_autostart", serial, {"enabled"}},
    {"set_context_menu", serial, {"enabled"}},
    {"ui_close_busy", instant, {"requestId"}},
    {"ui_close_cancel", instant, {"requestId"}},
    {"ui_close_pending", instant},
    {"ui_close_ready", pool, {"requestId"}},
    {"window_close", instant},
    {"window_minimize", instant},
    {"window_toggle_maximize", instant},

    // settings
    {"get_config", serial},
    {"get_settings", serial},
    {"reset_config", pool},
    {"set_config_value", serial, {"key", "value"}},
    {"set_notion_key", pool, {"key"}},
    {"set_setting", serial, {"key", "value"}},
    {"storage_clear", serial, {"id"}},
    {"storage_open", serial, {"id"}},
    {"storage_quick", serial},
    {"storage_scan", serial},

    // history
    {"delete_history", serial, {"key", "createdAt", "withVideo"}},
    {"history_files", serial, {"key"}},
    {"history_list", serial},
    {"history_open", serial, {"key", "what"}},
    {"history_page", serial, {"before"}},
    {"history_reveal", pool, {"key", "what"}},
    {"history_search", serial, {"query"}},
    {"history_total", serial},
    {"rename_history", serial, {"key", "createdAt", "title"}},
    {"update_history", serial, {"key", "createdAt", "utterances", "names", "numSpeakers"}},

    // speakers
    {"delete_saved_speaker", serial, {"name"}},
    {"list_speakers", serial},
    {"rediarize", serial, {"file", "numSpeakers"}},
    {"rename_saved_speaker", serial, {"oldName", "newName"}},
    {"rename_speaker", serial, {"file", "speaker", "name"}},

    // jobs
    {"allow_asset", serial, {"path"}},
    {"cancel_job", serial, {"file"}},
    {"enqueue_paths", serial, {"paths"}},
    {"get_integrations", serial},
    {"make_preview", serial, {"file"}},
    {"queue_snapshot", serial},
    {"regenerate", serial, {"file"}},
    {"set_compression", serial, {"value", "height"}},
    {"set_watch_enabled", serial, {"enabled"}},
    {"set_watch_folder", serial, {"folder"}},
    {"transcribe_url", serial, {"url"}},
    {"youtube_login", pool},

    // deliveries
    {"export_transcript", serial, {"fmt", "path", "utterances", "names", "options"}},
    {"notion_test", pool, {"parentPage"}},
    {"webhook_test", pool, {"url"}},

    // models
    {"bench_cancel", serial},
    {"bench_run", serial, {"repos"}},
    {"bench_status", serial},
    {"delete_model", serial, {"repo"}},
    {"download_model", serial, {"repo"}},
    {"download_models", serial},
    {"list_models", serial},
    {"models_status", serial},

    // sound
    {"mic_devices", serial},
    {"mic_monitor_start", serial},
    {"mic_monitor_stop", serial},
    {"sys_monitor_start", serial},
    {"sys_monitor_stop", serial},

    // calls
    {"call_app_id_for_path", serial, {"path"}},
    {"call_set_expanded", serial, {"expanded"}},
    {"calls_dismiss", serial},
    {"calls_mic_processes", serial},
    {"calls_set_paused", serial, {"paused"}},
    {"calls_snooze", serial, {"period"}},
    {"calls_start", pool, {"appName"}},
    {"calls_start_video", pool},
    {"calls_status", serial},
    {"calls_stop", serial},
    {"open_history", pool},
    {"remove_call_app", serial, {"exes"}},
    {"set_call_rule", serial, {"exes", "rule"}},
    {"set_calls_enabled", serial, {"enabled"}},
    {"video_take_open_request", serial},

    // dictation
    {"dictation_overlay_hide", serial},
    {"dictation_start_in_app", serial},
    {"dictation_status", serial},
    {"dictation_stop", serial},
    {"hold_hotkeys", serial, {"held"}},
    {"set_dictation_enabled", serial, {"enabled"}},
    {"set_hotkey", serial, {"which", "combo"}},

    // assistant
    {"ai_cancel", instant},
    {"ai_chat", pool, {"key", "gen", "question", "promptId", "options", "model"}},
    {"ai_chat_clear", serial, {"key"}},
    {"ai_edit_transcript", pool, {"key", "gen", "instruction", "model"}},
    {"ai_status", instant},
    {"ai_summarize", pool, {"key", "gen", "promptId", "options", "model", "body"}},
    {"ai_summary_clear", serial, {"key"}},

    // assistant settings
    {"ai_balance", pool, {"provider"}},
    {"ai_config", pool},
    {"ai_list_models", pool, {"provider", "baseUrl"}},
    {"ai_local_fit", pool},
    {"ai_prompts_save", serial, {"prompts"}},
    {"ai_test", pool, {"provider", "baseUrl"}},
    {"hw_probe", pool},
    {"ollama_catalog", pool},
    {"ollama_pull", serial, {"model"}},
    {"ollama_remove", pool, {"model"}},
    {"ollama_wake", pool},
    {"set_llm_key", pool, {"provider", "key"}},

    // recording
    {"camera_devices", pool, {"refresh"}},
    {"campreview_close", pool},
    {"campreview_frame", pool},
    {"capture_close", serial},
    {"capture_countdown_cancel", instant},
    {"capture_list", serial, {"list"}},
    {"capture_open", pool},
    {"capture_pick", pool, {"kind"}},
    {"capture_pick_cancel", pool},
    {"capture_pick_click", pool},
    {"capture_pick_view", serial},
    {"capture_set", serial, {"key", "on"}},
    {"capture_state", serial},
    {"rec_close", serial},
    {"rec_fit", serial, {"height"}},
    {"rec_monitors", pool},
    {"rec_open_privacy", serial, {"id"}},
    {"rec_open_settings", pool},
    {"rec_region_began", serial},
    {"rec_region_cancel", pool},
    {"rec_region_view", serial},
    {"rec_set_camera", pool, {"name"}},
    {"rec_set_mic", serial, {"id"}},
    {"rec_show_pick", pool},
    {"rec_show_region", pool},
    {"rec_start_region", pool, {"x", "y", "w", "h"}},
    {"rec_start_screen", pool, {"monitor"}},
    {"rec_start_window", pool, {"hwnd", "pid"}},
    {"rec_stop", serial},
    {"rec_view", serial},
    {"rec_windows", pool},
    {"recording_info", serial},
    {"recording_open_dir", serial},

    // export
    {"audio_filters_preview", pool, {"key", "track", "filters", "atMs"}},
    {"video_export_cancel", serial, {"id"}},
    {"video_export_start", pool, {"job"}},
    {"video_export_status", serial},
    {"video_export_suggest", serial, {"key", "format"}},
    {"video_source_meta", pool, {"key"}},
    {"video_thumbs", pool, {"key", "count"}},

    // editor
    {"filters_test_record", pool, {"secs"}},
    {"video_audio_tracks", pool, {"key"}},
    {"video_bg_import", serial, {"key", "from"}},
    {"video_camera_info", serial, {"key"}},
    {"video_cursor_read", serial, {"key"}},
    {"video_defaults_get", serial},
    {"video_defaults_save", serial, {"key", "defaults"}},
    {"video_music_import", serial, {"key", "from"}},
    {"video_project_get", serial, {"key"}},
    {"video_project_save", serial, {"key", "project"}},
    {"video_stream_open", pool, {"file"}},

    // plugins
    {"vst_edit", pool, {"key", "track", "id", "path", "cid", "name"}},
    {"vst_edit_close_all", serial},
    {"vst_list", pool, {"force"}},
    {"vst_open_folder", serial},
    {"vst_state_copy", serial, {"fromKey", "fromId", "toKey", "toId"}},

    // updates
    {"apply_update", serial},
    {"bug_screen_preview", serial, {"path"}},
    {"check_update_now", serial},
    {"fetch_my_plan_votes", pool},
    {"fetch_plan_votes", pool},
    {"get_update_status", serial},
    {"send_bug_report", pool, {"text", "includeLogs", "screenshots"}},
    {"set_plan_vote", pool, {"planKey", "voted"}},
    {"update_busy_reason", serial},
};

}  // namespace

std::span<const Row> table() {
    return kTable;
}

const Row* find(std::string_view name) {
    auto row = std::ranges::find(kTable, name, &Row::name);
    return row == std::end(kTable) ? nullptr : row;
}

}  // namespace commands
