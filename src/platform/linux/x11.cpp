#include "platform/linux/x11.h"

#include <xcb/res.h>

#include <algorithm>

#include "base/text.h"

// Last: its macros have common names.
#include <X11/Xutil.h>

namespace platform::native {

namespace {

// Only Xlib knows all the character sets of compound text.
std::string from_old_encoding(std::string bytes, xcb_atom_t encoding) {
    const std::unique_ptr<Display, decltype(&XCloseDisplay)> display(XOpenDisplay(nullptr), XCloseDisplay);
    const XTextProperty property{reinterpret_cast<unsigned char*>(bytes.data()), encoding, 8, bytes.size()};
    char** texts = nullptr;
    int count = 0;
    if (!display || Xutf8TextPropertyToTextList(display.get(), &property, &texts, &count) < 0) return bytes;
    std::string text = count > 0 ? texts[0] : "";
    XFreeStringList(texts);
    return text;
}

}  // namespace

Box common(const Box& a, const Box& b) {
    int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::min(a.x + a.width, b.x + b.width) - x, std::min(a.y + a.height, b.y + b.height) - y};
}

// Unless the variable names the file with the display's key, each connection writes that name into one buffer
// of the X libraries: of two that open at once, one may find no key and be refused. Set before threads run.
[[gnu::constructor]] static void name_the_key_file() {
    if (const char* home = std::getenv("HOME"))
        ::setenv("XAUTHORITY", (std::string(home) + "/.Xauthority").c_str(), 0);
}

XServer::XServer() {
    int number = 0;
    connection_ = xcb_connect(nullptr, &number);
    if (xcb_connection_has_error(connection_)) return;
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection_));
    for (; number > 0 && screens.rem > 1; --number) xcb_screen_next(&screens);
    screen_ = screens.data;
}

xcb_atom_t XServer::atom(const std::string& name) {
    auto [found, is_new] = atoms_.try_emplace(name, XCB_ATOM_NONE);
    if (is_new) {
        auto cookie = xcb_intern_atom(connection_, 0, static_cast<uint16_t>(name.size()), name.c_str());
        if (Answer<xcb_intern_atom_reply_t> answer{xcb_intern_atom_reply(connection_, cookie, nullptr)})
            found->second = answer->atom;
    }
    return found->second;
}

Answer<xcb_get_property_reply_t> XServer::property(xcb_window_t window, const char* name) {
    auto cookie = xcb_get_property(connection_, 0, window, atom(name), XCB_GET_PROPERTY_TYPE_ANY, 0, 1 << 16);
    return Answer<xcb_get_property_reply_t>(xcb_get_property_reply(connection_, cookie, nullptr));
}

std::vector<uint32_t> XServer::numbers(xcb_window_t window, const char* name) {
    auto answer = property(window, name);
    if (!answer || answer->format != 32) return {};
    auto* first = static_cast<const uint32_t*>(xcb_get_property_value(answer.get()));
    return {first, first + answer->value_len};
}

std::string XServer::text(xcb_window_t window, const char* name) {
    auto answer = property(window, name);
    if (!answer || answer->format != 8) return {};
    std::string bytes(static_cast<const char*>(xcb_get_property_value(answer.get())), answer->value_len);
    // Many programs say Latin-1 and mean UTF-8.
    const bool is_old =
        answer->type == XCB_ATOM_STRING ? !base::is_utf8(bytes) : answer->type == atom("COMPOUND_TEXT");
    return base::repair_utf8(is_old ? from_old_encoding(bytes, answer->type) : bytes);
}

int XServer::process_of(xcb_window_t window) {
    xcb_res_client_id_spec_t who{window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    auto cookie = xcb_res_query_client_ids(connection_, 1, &who);
    Answer<xcb_res_query_client_ids_reply_t> answer(
        xcb_res_query_client_ids_reply(connection_, cookie, nullptr));
    if (!answer) return 0;
    for (auto ids = xcb_res_query_client_ids_ids_iterator(answer.get()); ids.rem;
         xcb_res_client_id_value_next(&ids))
        if ((ids.data->spec.mask & XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID) && ids.data->length >= 4)
            return static_cast<int>(*xcb_res_client_id_value_value(ids.data));
    return 0;
}

std::optional<Box> XServer::box_of(xcb_drawable_t drawable) {
    Answer<xcb_get_geometry_reply_t> box(
        xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, drawable), nullptr));
    if (!box) return std::nullopt;
    return Box{box->x, box->y, box->width + 2 * box->border_width, box->height + 2 * box->border_width};
}

xcb_visualid_t XServer::shown_visual(xcb_window_t window) {
    Answer<xcb_get_window_attributes_reply_t> about(xcb_get_window_attributes_reply(
        connection_, xcb_get_window_attributes(connection_, window), nullptr));
    bool shown =
        about && about->map_state == XCB_MAP_STATE_VIEWABLE && about->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT;
    return shown ? about->visual : 0;
}

std::vector<xcb_window_t> XServer::top_windows() {
    Answer<xcb_query_tree_reply_t> tree(
        xcb_query_tree_reply(connection_, xcb_query_tree(connection_, root()), nullptr));
    if (!tree) return {};
    xcb_window_t* first = xcb_query_tree_children(tree.get());
    return {first, first + xcb_query_tree_children_length(tree.get())};
}

xcb_window_t XServer::top_of(xcb_window_t window) {
    for (;;) {
        Answer<xcb_query_tree_reply_t> tree(
            xcb_query_tree_reply(connection_, xcb_query_tree(connection_, window), nullptr));
        if (!tree || tree->parent == root() || tree->parent == XCB_NONE) return tree ? window : 0;
        window = tree->parent;
    }
}

}  // namespace platform::native
