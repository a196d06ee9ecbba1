#include "commands/access.h"

#include <fmt/format.h>

#include <set>
#include <string>
#include <vector>

#include "base/text.h"
#include "commands/table.h"

namespace commands {

namespace {

struct Grant {
    std::string_view windows;  // a label; "*" at the end stands for any rest
    std::string_view commands;
    // Of the page API: "window" makes "start_dragging" "plugin:window|start_dragging".
    std::string_view part{};
};

// The main window may call every command of the table besides.
constexpr Grant kGrants[] = {
    {"main",
     "version name framework_version identifier bundle_type register_listener remove_listener "
     "supports_multiple_windows",
     "app"},
    {"main", "listen unlisten emit emit_to", "event"},
    {"main", "new from_bytes from_path rgba size", "image"},
    {"main",
     "new append prepend insert remove remove_at items get popup create_default set_as_app_menu "
     "set_as_window_menu text set_text is_enabled set_enabled set_accelerator "
     "set_as_windows_menu_for_nsapp set_as_help_menu_for_nsapp is_checked set_checked set_icon",
     "menu"},
    {"main", "resolve_directory resolve normalize join dirname extname basename is_absolute", "path"},
    {"main", "close", "resources"},
    {"main",
     "new get_by_id remove_by_id set_icon set_menu set_tooltip set_title set_visible "
     "set_temp_dir_path set_icon_as_template set_icon_with_as_template "
     "set_show_menu_on_left_click",
     "tray"},
    {"main", "get_all_webviews webview_position webview_size internal_toggle_devtools", "webview"},
    {"main",
     "get_all_windows scale_factor inner_position outer_position inner_size outer_size "
     "is_fullscreen is_minimized is_maximized is_focused is_decorated is_resizable is_maximizable "
     "is_minimizable is_closable is_visible is_enabled title current_monitor primary_monitor "
     "monitor_from_point available_monitors cursor_position theme is_always_on_top activity_name "
     "scene_identifier internal_toggle_maximize start_dragging",
     "window"},
    {"main", "message save open", "dialog"},
    {"main", "open_url reveal_item_in_dir", "opener"},
    {"main", "load get_store set get has delete clear reset keys values entries length reload save", "store"},

    {"call",
     "call_set_expanded calls_dismiss calls_set_paused calls_snooze calls_start calls_start_video "
     "calls_status calls_stop capture_countdown_cancel dictation_status open_history overlay_save_pos say"},
    {"call", "listen unlisten", "event"},
    {"call", "outer_position start_dragging", "window"},

    {"rec",
     "mic_devices rec_close rec_fit rec_open_privacy rec_open_settings rec_set_mic rec_show_pick "
     "rec_start_window rec_stop rec_view rec_windows say"},
    {"rec", "listen unlisten", "event"},
    {"rec", "start_dragging", "window"},

    {"capture",
     "camera_devices capture_close capture_list capture_pick capture_set capture_state "
     "mic_devices rec_set_camera rec_set_mic"},
    {"capture", "listen unlisten", "event"},
    {"capture", "start_dragging", "window"},

    {"campreview", "campreview_close campreview_frame"},
    {"campreview", "listen unlisten", "event"},
    {"campreview", "start_dragging start_resize_dragging", "window"},

    {"dictation", "dictation_overlay_hide dictation_status dictation_stop"},
    {"dictation", "listen unlisten", "event"},

    {"region-*", "rec_region_began rec_region_cancel rec_region_view rec_start_region say"},
    {"region-*", "listen unlisten", "event"},

    {"regionframe", "listen unlisten", "event"},

    {"capture-pick-*", "capture_pick_cancel capture_pick_click capture_pick_step capture_pick_view say"},
    {"capture-pick-*", "listen unlisten", "event"},
};

using Names = std::set<std::string, std::less<>>;

struct WindowRights {
    std::string_view pattern;
    Names commands;
};

std::vector<WindowRights> build_rights() {
    std::vector<WindowRights> rights;
    for (const Grant& grant : kGrants) {
        if (rights.empty() || rights.back().pattern != grant.windows) rights.push_back({grant.windows, {}});
        for (std::string_view command : base::split(grant.commands, " "))
            rights.back().commands.insert(
                grant.part.empty() ? std::string(command) : fmt::format("plugin:{}|{}", grant.part, command));
    }
    for (const Row& row : table()) rights.front().commands.insert(std::string(row.name));
    return rights;
}

bool matches(std::string_view pattern, std::string_view label) {
    if (!pattern.ends_with('*')) return pattern == label;
    return label.starts_with(pattern.substr(0, pattern.size() - 1));
}

}  // namespace

bool may_call(std::string_view window, std::string_view command) {
    static const std::vector<WindowRights> rights = build_rights();
    for (const WindowRights& row : rights)
        if (matches(row.pattern, window)) return row.commands.contains(command);
    return false;
}

}  // namespace commands
