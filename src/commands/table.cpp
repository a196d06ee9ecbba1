#include "commands/table.h"

#include <algorithm>

namespace commands {

namespace {

using enum Lane;

constexpr Row kTable[] = {
    // shell
    {"app_icons", pool, {"exes"}},
    {"app_version", settings},
    {"call_overlay_hide", settings},
    {"list_permissions", settings},
    {"onboarding_finish", settings},
    {"onboarding_restart", settings},
    {"onboarding_skip", settings},
    {"onboarding_status", settings},
    {"open_data_dir", settings},
    {"overlay_save_pos", settings, {"label", "x", "y"}},
    {"platform_info", settings},
    {"play_sound", settings, {"name"}},
    {"quit_app", settings},
    {"request_permission", settings, {"id"}},
    {"restart_app", settings},
    {"say", instant, {"text"}},
    {"set_autostart", settings, {"enabled"}},
    {"set_context_menu", settings, {"enabled"}},
    {"ui_close_busy", instant, {"requestId"}},
    {"ui_close_cancel", instant, {"requestId"}},
    {"ui_close_keys", instant},
    {"ui_close_pending", instant},
    {"ui_close_ready", pool, {"requestId"}},
    {"window_close", instant},
    {"window_minimize", instant},
    {"window_toggle_maximize", instant},

    // settings
    {"get_config", settings},
    {"get_settings", settings},
    {"reset_config", pool},
    {"set_config_value", settings, {"key", "value"}},
    {"set_notion_key", pool, {"key"}},
    {"set_setting", settings, {"key", "value"}},
    {"storage_clear", storage, {"id"}},
    {"storage_open", storage, {"id"}},
    {"storage_quick", storage},
    {"storage_scan", storage},

    // history
    {"delete_history", records, {"key", "createdAt", "withVideo", "forGood"}},
    {"forget_drafts", records},
    {"history_files", pool, {"key"}},
    {"history_list", records},
    {"history_open", pool, {"key", "what"}},
    {"history_page", records, {"before"}},
    {"history_reveal", pool, {"key", "what"}},
    {"history_search", records, {"query", "before", "kind"}},
    {"history_total", records},
    {"rename_history", records, {"key", "createdAt", "title"}},
    {"update_history", records, {"key", "createdAt", "utterances", "names", "numSpeakers"}},

    // speakers
    {"delete_saved_speaker", voices, {"name"}},
    {"list_speakers", records},
    {"rediarize", pool, {"file", "numSpeakers"}},
    {"rename_saved_speaker", voices, {"oldName", "newName", "samePerson"}},
    {"rename_speaker", pool, {"file", "speaker", "name"}},

    // jobs
    {"allow_asset", pool, {"path", "copyOf"}},
    {"cancel_job", jobs, {"file"}},
    {"choose_speakers", jobs, {"file", "count"}},
    {"enqueue_paths", jobs, {"paths", "again"}},
    {"fetch_sound", jobs, {"file"}},
    {"get_integrations", jobs},
    {"is_endless", pool, {"file"}},
    {"make_preview", pool, {"file"}},
    {"needs_stream", pool, {"file", "second"}},
    {"queue_snapshot", jobs},
    {"regenerate", jobs, {"file", "replace", "action"}},
    {"set_compression", jobs, {"value", "height"}},
    {"set_watch_enabled", jobs, {"enabled"}},
    {"set_watch_folder", jobs, {"folder"}},
    {"transcribe_url", jobs, {"url"}},
    {"watch_problem", pool},
    {"youtube_login", pool},
    {"youtube_logout", pool},

    // deliveries
    {"export_transcript", pool, {"fmt", "path", "utterances", "names", "options"}},
    {"notion_test", pool, {"parentPage"}},
    {"webhook_test", pool, {"url"}},

    // models
    {"bench_cancel", models},
    {"bench_run", models, {"repos"}},
    {"bench_status", models},
    {"delete_model", models, {"repo"}},
    {"download_model", models, {"repo"}},
    {"download_models", models},
    {"list_models", models},
    {"models_status", models},

    // sound
    {"mic_devices", sound},
    {"mic_monitor_start", sound},
    {"mic_monitor_stop", sound},
    {"sys_monitor_start", sound},
    {"sys_monitor_stop", sound},

    // calls
    {"call_app_id_for_path", calls, {"path"}},
    {"call_set_expanded", calls, {"expanded"}},
    {"calls_dismiss", calls, {"summary"}},
    {"calls_mic_processes", calls},
    {"calls_set_paused", calls, {"paused"}},
    {"calls_snooze", calls, {"period"}},
    {"calls_start", pool, {"appName"}},
    {"calls_start_video", pool},
    {"calls_status", calls},
    {"calls_stop", pool},
    {"open_history", pool},
    {"remove_call_app", calls, {"exes"}},
    {"set_call_rule", calls, {"exes", "rule"}},
    {"set_calls_enabled", calls, {"enabled"}},
    {"video_take_open_request", calls},

    // dictation
    {"dictation_overlay_hide", dictation},
    {"dictation_start_in_app", dictation},
    {"dictation_status", dictation},
    {"dictation_stop", pool},
    {"hold_hotkeys", dictation, {"held"}},
    {"set_dictation_enabled", dictation, {"enabled"}},
    {"set_hotkey", dictation, {"which", "combo"}},

    // assistant
    {"ai_cancel", instant},
    {"ai_chat", pool, {"key", "gen", "question", "promptId", "options", "model"}},
    {"ai_chat_clear", assistant, {"key"}},
    {"ai_edit_transcript", pool, {"key", "gen", "instruction", "model"}},
    {"ai_status", instant},
    {"ai_summarize", pool, {"key", "gen", "promptId", "options", "model", "body"}},
    {"ai_summary_clear", assistant, {"key"}},
    {"ai_summary_set", assistant, {"key", "summary"}},

    // assistant settings
    {"ai_balance", pool, {"provider"}},
    {"ai_config", pool},
    {"ai_list_models", pool, {"provider", "baseUrl"}},
    {"ai_local_fit", pool},
    {"ai_prompts_save", assistant, {"prompts"}},
    {"ai_test", pool, {"provider", "baseUrl", "model"}},
    {"hw_probe", pool},
    {"ollama_catalog", pool},
    {"ollama_pull", assistant, {"model"}},
    {"ollama_remove", pool, {"model"}},
    {"ollama_wake", pool},
    {"set_llm_key", pool, {"provider", "key"}},

    // recording
    {"camera_devices", pool, {"refresh"}},
    {"campreview_close", pool},
    {"campreview_frame", pool},
    {"capture_close", recording},
    {"capture_countdown_cancel", instant},
    {"capture_list", recording, {"list"}},
    {"capture_open", pool},
    {"capture_pick", pool, {"kind"}},
    {"capture_pick_cancel", pool},
    {"capture_pick_click", pool},
    {"capture_pick_step", recording, {"by"}},
    {"capture_pick_view", recording},
    {"capture_set", recording, {"key", "on"}},
    {"capture_state", recording},
    {"rec_close", recording},
    {"rec_fit", recording, {"height"}},
    {"rec_monitors", pool},
    {"rec_open_privacy", recording, {"id"}},
    {"rec_open_settings", pool},
    {"rec_region_began", recording},
    {"rec_region_cancel", pool},
    {"rec_region_view", recording},
    {"rec_set_camera", pool, {"name"}},
    {"rec_set_mic", recording, {"id"}},
    {"rec_show_pick", pool},
    {"rec_show_region", pool},
    {"rec_start_region", pool, {"x", "y", "w", "h"}},
    {"rec_start_screen", pool, {"monitor"}},
    {"rec_start_window", pool, {"hwnd", "pid"}},
    {"rec_stop", pool, {"recording"}},
    {"rec_view", recording},
    {"rec_windows", pool},
    {"recording_info", folders},
    {"recording_open_dir", folders},

    // export
    {"audio_filters_preview", pool, {"key", "track", "filters", "atMs"}},
    {"video_export_cancel", exports, {"id"}},
    {"video_export_start", pool, {"job"}},
    {"video_export_status", exports},
    {"video_export_suggest", exports, {"key", "format"}},
    {"video_source_meta", pool, {"key"}},
    {"video_thumbs", pool, {"key", "count"}},

    // editor
    {"filters_test_record", pool, {"secs"}},
    {"video_audio_tracks", pool, {"key"}},
    {"video_bg_import", editor, {"key", "from"}},
    {"video_camera_info", editor, {"key"}},
    {"video_cursor_read", editor, {"key"}},
    {"video_defaults_get", editor},
    {"video_defaults_save", editor, {"key", "defaults"}},
    {"video_frame_steps", pool, {"key"}},
    {"video_music_import", editor, {"key", "from"}},
    {"video_project_get", editor, {"key"}},
    {"video_project_save", editor, {"key", "project"}},
    {"video_stream_leave", pool, {"sid"}},
    {"video_stream_open", pool, {"file"}},

    // plugins
    {"vst_edit", pool, {"key", "track", "id", "path", "cid", "name"}},
    {"vst_edit_close_all", plugins},
    {"vst_list", pool, {"force"}},
    {"vst_open_folder", plugins},
    {"vst_state_copy", plugins, {"fromKey", "fromId", "toKey", "toId"}},

    // updates
    {"apply_update", updates},
    {"bug_screen_preview", updates, {"path"}},
    {"check_update_now", updates},
    {"fetch_my_plan_votes", pool},
    {"fetch_plan_votes", pool},
    {"get_update_status", updates},
    {"send_bug_report", pool, {"text", "includeLogs", "screenshots"}},
    {"set_plan_vote", pool, {"planKey", "voted"}},
    {"update_busy_reason", updates},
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
