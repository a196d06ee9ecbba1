// The page API's own calls: dialogs, opener, questions to the window.
#include <cmath>
#include <unordered_map>

#include "base/files.h"
#include "base/threads.h"
#include "platform/desktop.h"
#include "platform/linux/gtk_window.h"
#include "platform/web_view.h"

namespace platform {

namespace {

using Handler = void (*)(PageCall& call);

std::vector<FileFilter> filters_of(const base::Json& options) {
    std::vector<FileFilter> filters;
    for (const auto& entry : base::json_member(options, "filters")) {
        FileFilter filter{.name = base::json_string(entry, "name"), .extensions = {}};
        for (const auto& extension : base::json_member(entry, "extensions"))
            if (extension.is_string()) filter.extensions.push_back(extension.get<std::string>());
        filters.push_back(std::move(filter));
    }
    return filters;
}

FileDialog dialog_of(const PageCall& call) {
    const base::Json& options = call.arguments;
    return {.title = base::json_string(options, "title"),
            .window = call.label,
            .proposed = base::json_string(options, "defaultPath"),
            .filters = filters_of(options),
            .several = base::json_bool(options, "multiple"),
            .folders = base::json_bool(options, "directory")};
}

void open_dialog(PageCall& call) {
    FileDialog dialog = dialog_of(call);
    choose_files(dialog, [reply = call.reply, several = dialog.several](const auto& files) mutable {
        base::Json names = base::Json::array();
        for (const auto& file : files) names.push_back(base::path_text(file));
        if (files.empty()) return reply.value(base::Json());
        reply.value(several ? names : names[0]);
    });
}

void save_dialog(PageCall& call) {
    FileDialog dialog = dialog_of(call);
    dialog.save = true;
    choose_files(dialog, [reply = call.reply](const auto& files) mutable {
        reply.value(files.empty() ? base::Json() : base::Json(base::path_text(files[0])));
    });
}

void answer(Reply reply, const base::Result<>& result) {
    if (result)
        reply.value(base::Json());
    else
        reply.error(result.error().text);
}

void open_url(PageCall& call) {
    answer(call.reply, open_address(base::json_string(call.arguments, "url")));
}

void reveal(PageCall& call) {
    // Asks the file manager over the message bus, which may take a while.
    base::run_on_pool([reply = call.reply, paths = base::json_member(call.arguments, "paths")] {
        base::Result<> result;
        for (const auto& path : paths)
            if (path.is_string() && result) result = show_in_folder(path.get<std::string>());
        answer(reply, result);
    });
}

void start_dragging(PageCall& call) {
    if (auto* window = native::find_window(call.label)) native::begin_drag(*window, "");
    call.reply.value(base::Json());
}

void start_resize_dragging(PageCall& call) {
    if (auto* window = native::find_window(call.label))
        native::begin_drag(*window, base::json_string(call.arguments, "direction"));
    call.reply.value(base::Json());
}

// In physical pixels, as places are kept in the settings.
void outer_position(PageCall& call) {
    Rect place = window_place(call.label).value_or(Rect{});
    auto* window = native::find_window(call.label);
    double scale = window ? gtk_widget_get_scale_factor(GTK_WIDGET(window->window)) : 1;
    call.reply.value(base::Json{{"x", std::lround(place.x * scale)}, {"y", std::lround(place.y * scale)}});
}

void is_fullscreen(PageCall& call) {
    call.reply.value(base::Json(window_fullscreen(call.label)));
}

// The page keeps its listeners itself; the call exists for the permission list.
void listen(PageCall& call) {
    call.reply.value(base::Json());
}

const std::unordered_map<std::string, Handler>& handlers() {
    static const std::unordered_map<std::string, Handler> table{
        {"plugin:dialog|open", open_dialog},
        {"plugin:dialog|save", save_dialog},
        {"plugin:event|listen", listen},
        {"plugin:event|unlisten", listen},
        {"plugin:opener|open_url", open_url},
        {"plugin:opener|reveal_item_in_dir", reveal},
        {"plugin:window|is_fullscreen", is_fullscreen},
        {"plugin:window|outer_position", outer_position},
        {"plugin:window|start_dragging", start_dragging},
        {"plugin:window|start_resize_dragging", start_resize_dragging},
    };
    return table;
}

}  // namespace

bool run_page_api(PageCall& call) {
    auto found = handlers().find(call.name);
    if (found == handlers().end()) return false;
    found->second(call);
    return true;
}

}  // namespace platform
