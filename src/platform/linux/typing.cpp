#include "platform/typing.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <future>
#include <memory>
#include <mutex>
#include <optional>

#include "base/channel.h"
#include "base/text.h"
#include "platform/linux/accessibility.h"
#include "platform/linux/portal_keys.h"
#include "platform/linux/portal_shortcuts.h"
#include "platform/linux/x11.h"
#include "platform/main_loop.h"

namespace platform {

// The window in front

namespace {

// Many terminals run as a server that no entry of the desktop's menu names.
bool names_a_terminal(const std::string& kind) {
    constexpr std::string_view kOthers[] = {"alacritty",
                                            "blackbox",
                                            "cool-retro-term",
                                            "ghostty",
                                            "guake",
                                            "kgx",
                                            "kitty",
                                            "konsole",
                                            "org.gnome.console",
                                            "org.gnome.ptyxis",
                                            "rxvt",
                                            "sakura",
                                            "st",
                                            "st-256color",
                                            "tilda",
                                            "tilix",
                                            "urxvt",
                                            "yakuake"};
    std::string name = base::lower_ascii(kind);
    return name.contains("termina") || name.ends_with("term") || std::ranges::count(kOthers, name) > 0;
}

// To some editors Ctrl+V says to turn a page, or to take the next key as it is.
bool pastes_by_usual_keys(const std::string& kind) {
    constexpr std::string_view kOthers[] = {"emacs", "gvim", "neovide", "nvim-qt"};
    return std::ranges::count(kOthers, base::lower_ascii(kind)) == 0;
}

}  // namespace

std::optional<FrontWindow> front_window() {
    static std::mutex mutex;
    static native::XServer* server = nullptr;
    std::lock_guard lock(mutex);
    if (!server || !server->works()) {
        delete server;
        server = new native::XServer;
    }
    if (!server->works()) return std::nullopt;
    const auto active = server->numbers(server->root(), "_NET_ACTIVE_WINDOW");
    FrontWindow front{.id = active.empty() ? 0 : active[0]};
    // For a window of its own kind a Wayland desktop may name a helper of itself.
    if (is_wayland_session() &&
        std::ranges::count(server->numbers(server->root(), "_NET_CLIENT_LIST"), front.id) == 0) {
        front = native::front_wayland_window();
    } else {
        const auto window = static_cast<xcb_window_t>(front.id);
        front.pid = window ? server->process_of(window) : 0;
        if (front.pid <= 0) return std::nullopt;
        const std::string names = server->text(window, "WM_CLASS");  // of the instance and of the class
        const auto parts = base::split(names, std::string_view("\0", 1));
        front.kind = base::repair_utf8(parts.size() > 1 ? parts[1] : "");
    }
    front.terminal = names_a_terminal(front.kind);
    front.pastes = pastes_by_usual_keys(front.kind);
    return front;
}

// Programs tell their window manager when the user was last active, in a window of its own where that helps
// it.
bool works_elsewhere_since(std::chrono::steady_clock::time_point then) {
    auto front = front_window();
    native::XServer server;
    if (!front || front->pid == ::getpid() || !server.works()) return false;
    const auto window = static_cast<xcb_window_t>(front->id);
    auto tellers = server.numbers(window, "_NET_WM_USER_TIME_WINDOW");
    tellers.push_back(window);
    const auto since = std::chrono::duration_cast<std::chrono::milliseconds>(then.time_since_epoch());
    return std::ranges::any_of(tellers, [&](xcb_window_t teller) {
        auto active = server.numbers(teller, "_NET_WM_USER_TIME");
        // The server counts as the steady clock does, but begins anew every 49 days.
        return !active.empty() && static_cast<int32_t>(active[0] - static_cast<uint32_t>(since.count())) > 0;
    });
}

bool is_wayland_session() {
    return std::getenv("WAYLAND_DISPLAY") != nullptr;
}

bool shortcut_is_held() {
    return native::portal_shortcut_is_down();
}

bool must_wait_for_keys() {
    return shortcut_is_held() || !keyboard_is_free();
}

TypingRight typing_right() {
    return is_wayland_session() ? native::right_to_portal_keys() : TypingRight::unneeded;
}

void prepare_typing(bool may_ask) {
    if (is_wayland_session()) native::prepare_portal_keys(may_ask);
}

// The clipboard

namespace {

constexpr auto kClipboardLimit = std::chrono::seconds(1), kWholeClipboardLimit = std::chrono::seconds(3);
constexpr auto kMainLoopLimit = std::chrono::seconds(10);  // it may be busy; a given-up text would still come

std::string name_of(GdkAtom type) {
    char* name = gdk_atom_name(type);
    std::string text = name ? name : "";
    g_free(name);
    return text;
}

// Files, pictures and documents; formatted text of pages isn't worth typing letter by letter.
bool is_more_than_text(std::string_view type) {
    if (type.starts_with("application/x-gtk-text-buffer")) return false;
    for (std::string_view start :
         {"image/", "audio/", "video/", "application/", "text/uri-list", "text/rtf", "x-special/"})
        if (type.starts_with(start)) return true;
    return false;
}

GtkClipboard* clipboard() {
    return gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
}

std::atomic<const std::string*> our_text = nullptr;  // while the clipboard holds it
std::atomic<uint64_t> questions = 0;
std::mutex readers_mutex;
std::vector<int> readers;  // processes that have fetched our text

GdkFilterReturn on_server_event(GdkXEvent* event, GdkEvent*, gpointer) {
    if (static_cast<XEvent*>(event)->type == SelectionRequest) ++questions;
    return GDK_FILTER_CONTINUE;
}

int asking_process() {
    static auto* server = new native::XServer;
    std::unique_ptr<GdkEvent, decltype(&gdk_event_free)> event(gtk_get_current_event(), gdk_event_free);
    if (!event || event->type != GDK_SELECTION_REQUEST) return ::getpid();  // a page of ours asks directly
    if (!event->selection.requestor) return 0;
    return server->process_of(static_cast<xcb_window_t>(GDK_WINDOW_XID(event->selection.requestor)));
}

// Managers of the clipboard write down what they find there, unless it says that it is a secret.
constexpr const char* kSecrecy = "x-kde-passwordManagerHint";
constexpr std::string_view kSecret = "secret";
enum Question : guint { kForText, kForSecrecy };

void on_asked(GtkClipboard*, GtkSelectionData* answer, guint question, gpointer text) {
    if (question == kForSecrecy)
        return gtk_selection_data_set(answer, gtk_selection_data_get_target(answer), 8,
                                      reinterpret_cast<const guchar*>(kSecret.data()), kSecret.size());
    auto& ours = *static_cast<std::string*>(text);
    gtk_selection_data_set_text(answer, ours.data(), static_cast<int>(ours.size()));
    int reader = asking_process();
    std::lock_guard lock(readers_mutex);
    readers.push_back(reader);
}

void on_replaced(GtkClipboard*, gpointer text) {
    our_text = nullptr;
    delete static_cast<std::string*>(text);
}

// Fails without a call of `replaced`.
bool offer_text(GtkClipboard* place, std::string* text, bool lent, GtkClipboardClearFunc replaced) {
    [[maybe_unused]] static const bool listening =
        (gdk_window_add_filter(nullptr, on_server_event, nullptr), true);
    GtkTargetList* list = gtk_target_list_new(nullptr, 0);
    gtk_target_list_add_text_targets(list, kForText);
    if (lent) gtk_target_list_add(list, gdk_atom_intern_static_string(kSecrecy), 0, kForSecrecy);
    int count = 0;
    GtkTargetEntry* types = gtk_target_table_new_from_list(list, &count);
    bool taken =
        gtk_clipboard_set_with_data(place, types, static_cast<guint>(count), on_asked, replaced, text);
    gtk_target_table_free(types, count);
    gtk_target_list_unref(list);
    if (taken) gtk_clipboard_set_can_store(place, nullptr, 0);
    return taken;
}

bool take_clipboard(std::string text, bool lent) {
    auto* ours = new std::string(std::move(text));
    {
        std::lock_guard lock(readers_mutex);
        readers.clear();
    }
    const bool taken = offer_text(clipboard(), ours, lent, on_replaced);
    if (taken)
        our_text = ours;
    else
        delete ours;
    return taken;
}

GtkClipboard* selection() {
    return gtk_clipboard_get(GDK_SELECTION_PRIMARY);
}

bool selection_is_ours = false;  // main thread

void take_selection(std::string text) {
    auto* ours = new std::string(std::move(text));
    selection_is_ours = offer_text(selection(), ours, true, [](GtkClipboard*, gpointer lent) {
        selection_is_ours = false;
        delete static_cast<std::string*>(lent);
    });
    if (!selection_is_ours) delete ours;
}

}  // namespace

bool clipboard_has_only_text() {
    using Answer = std::shared_ptr<std::promise<bool>>;
    auto only_text = std::make_shared<std::promise<bool>>();
    auto answer = only_text->get_future();
    post([only_text] {
        gtk_clipboard_request_targets(
            clipboard(),
            [](GtkClipboard*, GdkAtom* types, int count, gpointer data) {
                std::unique_ptr<Answer> asked(static_cast<Answer*>(data));
                (*asked)->set_value(std::none_of(types, types + (types ? count : 0), [](GdkAtom type) {
                    return is_more_than_text(name_of(type));
                }));
            },
            new Answer(only_text));
    });
    return answer.wait_for(kClipboardLimit) == std::future_status::ready && answer.get();
}

namespace {

base::Result<> put_on_clipboard(std::string_view text, bool lent) {
    auto taken = std::make_shared<std::promise<bool>>();
    auto answer = taken->get_future();
    post([=, text = std::string(text)] { taken->set_value(take_clipboard(text, lent)); });
    if (answer.wait_for(kMainLoopLimit) != std::future_status::ready || !answer.get())
        return base::fail("буфер обмена не принял текст");
    return {};
}

}  // namespace

base::Result<> write_clipboard(std::string_view text) {
    return put_on_clipboard(text, false);
}

base::Result<> lend_clipboard(std::string_view text) {
    return put_on_clipboard(text, true);
}

namespace {

struct Keeping {
    std::vector<GdkAtom> left;  // the last one is asked for first
    base::Channel<ClipboardContents::value_type> found;
    std::promise<void> whole;
};
using SharedKeeping = std::shared_ptr<Keeping>;

// A program makes a picture anew in each format that it offers: one is enough. Plain text, which
// comes at once, is asked for first.
std::vector<GdkAtom> types_to_keep(GdkAtom* types, int count) {
    constexpr std::string_view kQuestions[] = {"TARGETS", "MULTIPLE", "TIMESTAMP", "SAVE_TARGETS", "DELETE"};
    std::vector<GdkAtom> kept;
    std::optional<GdkAtom> picture;
    for (int i = 0; types && i < count; ++i) {
        const std::string name = name_of(types[i]);
        if (name.starts_with("image/")) {
            if (!picture || name == "image/png") picture = types[i];
        } else if (std::ranges::count(kQuestions, name) == 0) {
            kept.push_back(types[i]);
        }
    }
    if (picture) kept.push_back(*picture);
    std::ranges::partition(kept, [](GdkAtom type) { return !gtk_targets_include_text(&type, 1); });
    return kept;
}

void keep_next(const SharedKeeping& keeping) {
    if (keeping->left.empty()) return keeping->whole.set_value();
    gtk_clipboard_request_contents(
        clipboard(), keeping->left.back(),
        [](GtkClipboard*, GtkSelectionData* answer, gpointer data) {
            std::unique_ptr<SharedKeeping> own(static_cast<SharedKeeping*>(data));
            Keeping& keeping = **own;
            int length = 0;
            const guchar* bytes = gtk_selection_data_get_data_with_length(answer, &length);
            if (bytes && length > 0)
                keeping.found.send({name_of(keeping.left.back()),
                                    {reinterpret_cast<const char*>(bytes), static_cast<size_t>(length)}});
            keeping.left.pop_back();
            keep_next(*own);
        },
        new SharedKeeping(keeping));
}

void put_back(ClipboardContents contents) {
    if (contents.empty()) return;
    auto* kept = new ClipboardContents(std::move(contents));
    kept->try_emplace(kSecrecy, kSecret);  // it may be a password
    std::vector<GtkTargetEntry> types;
    for (const auto& [type, bytes] : *kept) types.push_back({const_cast<char*>(type.c_str()), 0, 0});
    const bool taken = gtk_clipboard_set_with_data(
        clipboard(), types.data(), static_cast<guint>(types.size()),
        [](GtkClipboard*, GtkSelectionData* answer, guint, gpointer data) {
            const auto& held = *static_cast<ClipboardContents*>(data);
            GdkAtom type = gtk_selection_data_get_target(answer);
            if (auto found = held.find(name_of(type)); found != held.end())
                gtk_selection_data_set(answer, type, 8, reinterpret_cast<const guchar*>(found->second.data()),
                                       static_cast<int>(found->second.size()));
        },
        [](GtkClipboard*, gpointer data) { delete static_cast<ClipboardContents*>(data); }, kept);
    if (taken)
        gtk_clipboard_set_can_store(clipboard(), nullptr, 0);
    else
        delete kept;
}

}  // namespace

std::optional<ClipboardContents> read_clipboard(bool part_will_do) {
    auto keeping = std::make_shared<Keeping>();
    post([keeping] {
        gtk_clipboard_request_targets(
            clipboard(),
            [](GtkClipboard*, GdkAtom* types, int count, gpointer data) {
                std::unique_ptr<SharedKeeping> own(static_cast<SharedKeeping*>(data));
                (*own)->left = types_to_keep(types, count);
                keep_next(*own);
            },
            new SharedKeeping(keeping));
    });
    const bool whole =
        keeping->whole.get_future().wait_for(kWholeClipboardLimit) == std::future_status::ready;
    if (!whole && !part_will_do) return std::nullopt;
    auto found = keeping->found.drain();
    return ClipboardContents(std::make_move_iterator(found.begin()), std::make_move_iterator(found.end()));
}

void restore_clipboard(ClipboardContents contents) {
    run_on_main_sync([contents = std::move(contents)] {
        if (clipboard_is_ours()) put_back(contents);
    });
}

std::optional<std::string> lend_selection(std::string_view text) {
    using Selected = std::promise<std::optional<std::string>>;
    auto selected = std::make_shared<Selected>();
    auto answer = selected->get_future();
    post([=] {
        gtk_clipboard_request_text(
            selection(),
            [](GtkClipboard*, const char* text, gpointer data) {
                std::unique_ptr<std::shared_ptr<Selected>> asked(
                    static_cast<std::shared_ptr<Selected>*>(data));
                (*asked)->set_value(text ? std::optional<std::string>(text) : std::nullopt);
            },
            new std::shared_ptr(selected));
    });
    auto before = answer.wait_for(kClipboardLimit) == std::future_status::ready ? answer.get() : std::nullopt;
    run_on_main_sync([text = std::string(text)] { take_selection(text); });
    return before;
}

void restore_selection(std::optional<std::string> text) {
    run_on_main_sync([text = std::move(text)] {
        if (!selection_is_ours) return;
        if (text)
            take_selection(*text);
        else
            gtk_clipboard_clear(selection());
    });
}

bool clipboard_is_ours() {
    return our_text != nullptr;
}

std::vector<int> clipboard_readers() {
    std::lock_guard lock(readers_mutex);
    return readers;
}

uint64_t clipboard_questions() {
    return questions;
}

}  // namespace platform
