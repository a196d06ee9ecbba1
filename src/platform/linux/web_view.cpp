#include "platform/web_view.h"

#include <signal.h>

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/media_links.h"
#include "platform/linux/object.h"
#include "platform/linux/webkit.h"
#include "platform/main_loop.h"
#include "platform/media.h"
#include "platform/video_card.h"

namespace platform {

using native::Object;
using native::Window;

namespace {

constexpr const char* kScheme = "korvel";
constexpr const char* kOrigin = "korvel://localhost/";
// Of the pages, so that nothing flashes white.
constexpr GdkRGBA kPageColour{2 / 255., 10 / 255., 13 / 255., 1};
constexpr int kCrashes = 3, kCrashMinutes = 5;  // a page that dies more often stays dead
constexpr int kLongestSilenceMs = 20'000;

constexpr char kPageApi[] =
#include "page_api.inc"
    ;

std::filesystem::path& data_folder() {
    static auto* folder = new std::filesystem::path;
    return *folder;
}

void refuse_download(WebKitWebContext*, WebKitDownload* download, gpointer) {
    webkit_download_cancel(download);
}

WebKitWebContext* new_context(const std::filesystem::path& folder) {
    Object<WebKitWebsiteDataManager> data(
        folder.empty()
            ? webkit_website_data_manager_new_ephemeral()
            : webkit_website_data_manager_new("base-data-directory", folder.c_str(), "base-cache-directory",
                                              (folder / "cache").c_str(), nullptr));
    WebKitWebContext* context = webkit_web_context_new_with_website_data_manager(data.get());
    webkit_web_context_set_cache_model(context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
    // Without being asked the web view would save whatever a page sends.
    g_signal_connect(context, "download-started", G_CALLBACK(refuse_download), nullptr);
    return context;
}

WebKitWebContext* own_context() {
    static WebKitWebContext* context = [] {
        WebKitWebContext* made = new_context(data_folder());
        webkit_web_context_register_uri_scheme(made, kScheme, native::answer_request, nullptr, nullptr);
        WebKitSecurityManager* security = webkit_web_context_get_security_manager(made);
        webkit_security_manager_register_uri_scheme_as_secure(security, kScheme);
        webkit_security_manager_register_uri_scheme_as_cors_enabled(security, kScheme);
        return made;
    }();
    return context;
}

// Our pages may name files only once the filter stands that keeps them to the allowed ones, so the first
// pages wait for it. Should it fail, their players are left with the server.
struct FileFilter {
    bool asked = false, answered = false;
    WebKitUserContentFilter* filter = nullptr;
};
FileFilter file_filter;

void use_file_filter(WebKitUserContentFilter* filter) {
    file_filter = {true, true, filter};
    if (filter)
        webkit_security_manager_register_uri_scheme_as_local(
            webkit_web_context_get_security_manager(own_context()), kScheme);
    else
        base::log_warn("видео открываются через локальный сервер — перемотка будет медленной");
    for (Window* window : native::all_windows())
        if (window->options.foreign_address.empty()) native::load_page(*window);
}

void make_file_filter() {
    if (std::exchange(file_filter.asked, true)) return;
    const std::filesystem::path& folder = native::media_links_folder();
    if (folder.empty()) return post([] { use_file_filter(nullptr); });
    Object<WebKitUserContentFilterStore> store(
        webkit_user_content_filter_store_new((folder / "rules").c_str()));
    std::string rules = native::media_links_rules();
    GBytes* bytes = g_bytes_new(rules.data(), rules.size());
    auto saved = [](GObject* store, GAsyncResult* result, gpointer) {
        use_file_filter(webkit_user_content_filter_store_save_finish(WEBKIT_USER_CONTENT_FILTER_STORE(store),
                                                                     result, nullptr));
    };
    webkit_user_content_filter_store_save(store.get(), "files", bytes, nullptr, saved, nullptr);
    g_bytes_unref(bytes);
}

void add_script(WebKitUserContentManager* manager, const std::string& text) {
    const char* ours[] = {"korvel://localhost/*", nullptr};
    WebKitUserScript* script =
        webkit_user_script_new(text.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, ours, nullptr);
    webkit_user_content_manager_add_script(manager, script);
    webkit_user_script_unref(script);
}

void add_page_api(Window& window) {
    WebKitUserContentManager* manager = webkit_web_view_get_user_content_manager(window.view);
    if (file_filter.filter) {
        webkit_user_content_manager_add_filter(manager, file_filter.filter);
        // Without it each file of a local scheme is an origin of its own: no modules, no fetch.
        webkit_settings_set_allow_file_access_from_file_urls(webkit_web_view_get_settings(window.view), TRUE);
    }
    native::hear_calls(window);
    base::Json options{{"label", window.options.label},
                       {"mediaRoot", media_root()},
                       {"linksRoot", file_filter.filter ? native::media_links_root() : ""},
                       {"streams", stream_prefix(window.options.label)}};
    add_script(manager, fmt::format("{}({});", base::trim(kPageApi), base::json_text(options)));
    if (!window.options.start_script.empty()) add_script(manager, window.options.start_script);
}

// Calls carry no sender but their window, so a window of ours never shows another page.
gboolean on_navigation(WebKitWebView* view, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                       gpointer data) {
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
    bool foreign = !static_cast<Window*>(data)->options.foreign_address.empty();
    auto* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    std::string address = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    bool allowed = foreign ? address.starts_with("https://") || address.starts_with("http://") ||
                                 address == "about:blank"
                           : address.starts_with(kOrigin);
    bool new_window = type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION;
    if (allowed && !new_window) return FALSE;
    webkit_policy_decision_ignore(decision);
    if (allowed && foreign)
        webkit_web_view_load_uri(view, address.c_str());  // it has no other window to open
    return TRUE;
}

// Of the web view's own menu only what helps with text.
gboolean on_context_menu(WebKitWebView*, WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult* hit,
                         gpointer) {
    if (!webkit_hit_test_result_context_is_editable(hit) && !webkit_hit_test_result_context_is_selection(hit))
        return TRUE;
    GList* items = g_list_copy(webkit_context_menu_get_items(menu));
    for (GList* item = items; item; item = item->next) {
        auto* entry = WEBKIT_CONTEXT_MENU_ITEM(item->data);
        switch (webkit_context_menu_item_get_stock_action(entry)) {
            case WEBKIT_CONTEXT_MENU_ACTION_CUT:
            case WEBKIT_CONTEXT_MENU_ACTION_COPY:
            case WEBKIT_CONTEXT_MENU_ACTION_PASTE:
            case WEBKIT_CONTEXT_MENU_ACTION_DELETE:
            case WEBKIT_CONTEXT_MENU_ACTION_SELECT_ALL:
                break;
            default:
                webkit_context_menu_remove(menu, entry);
        }
    }
    g_list_free(items);
    return webkit_context_menu_get_n_items(menu) == 0;
}

// After a click, the tool tip of what was clicked would lie over the list or dialog that it has opened.
gboolean on_tool_tip(GtkWidget* view, int x, int y, gboolean, GtkTooltip*, gpointer data) {
    constexpr double kReach = 24;
    auto& window = *static_cast<Window*>(data);
    if (std::hypot(window.press.x - x, window.press.y - y) < kReach)
        g_signal_stop_emission_by_name(view, "query-tooltip");
    else if (!window.pressed)
        window.press = {};
    return FALSE;
}

void on_load(WebKitWebView*, WebKitLoadEvent event, gpointer data) {
    if (event == WEBKIT_LOAD_STARTED) static_cast<Window*>(data)->page_started = false;
}

void on_crash(WebKitWebView*, WebKitWebProcessTerminationReason reason, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    int64_t now = base::steady_millis();
    std::erase_if(window.page_crashes, [&](int64_t time) { return now - time > kCrashMinutes * 60'000; });
    window.page_crashes.push_back(now);
    base::log_error("страница окна «{}» остановилась (причина {})", window.options.label,
                    static_cast<int>(reason));
    if (window.page_crashes.size() > kCrashes) return;
    post([label = window.options.label] {
        if (Window* window = native::find_window(label)) native::load_page(*window);
    });
}

// Without a graphics card the web view's video library can lock itself up when a video is paused while its
// frames are late. Such a page never answers again: it is ended, and comes back like one that died. Only who
// clicks into it needs that.
gboolean on_click(WebKitWebView* view, GdkEvent*, gpointer data) {
    auto& window = *static_cast<Window*>(data);
    using Answered = std::shared_ptr<bool>;
    if (window.page_answered && !*window.page_answered) return FALSE;
    window.page_answered = std::make_shared<bool>(false);
    auto on_answer = [](GObject*, GAsyncResult*, gpointer answered) {
        **std::unique_ptr<Answered>(static_cast<Answered*>(answered)) = true;
    };
    webkit_web_view_evaluate_javascript(view, "0", -1, nullptr, nullptr, nullptr, on_answer,
                                        new Answered(window.page_answered));
    post_after(kLongestSilenceMs, [label = window.options.label, answered = window.page_answered] {
        Window* window = *answered ? nullptr : native::find_window(label);
        if (!window) return;
        base::log_error("страница окна «{}» не отвечает", label);
        webkit_web_view_terminate_web_process(window->view);
    });
    return FALSE;
}

WebKitSettings* page_settings(const WindowOptions& options) {
    WebKitSettings* settings = webkit_settings_new();
    webkit_settings_set_enable_back_forward_navigation_gestures(settings, FALSE);
    webkit_settings_set_enable_page_cache(settings, FALSE);
    // Not an outside page's scripts: what the user copied last may be a password.
    webkit_settings_set_javascript_can_access_clipboard(settings, options.foreign_address.empty());
    webkit_settings_set_media_playback_requires_user_gesture(settings, FALSE);
    webkit_settings_set_enable_smooth_scrolling(settings, TRUE);
    // A processor paints what has changed far faster than it composes whole pictures in a card's place. Newer
    // web views then lose all the rest of a page that one can see through.
    const bool loses_rest = options.transparent && webkit_get_minor_version() > 50;
    if (!has_graphics_card() && !options.translucent && !loses_rest) {
        webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
        webkit_settings_set_enable_webgl(settings, options.needs_webgl);
    }
#ifdef KORVEL_TEST_BUILD
    webkit_settings_set_enable_write_console_messages_to_stdout(settings,
                                                                g_getenv("KORVEL_CONSOLE") != nullptr);
#endif
    return settings;
}

// As large as the web view shows a page.
double text_scale_now() {
    int dpi = 0;  // 1024ths
    g_object_get(gtk_settings_get_default(), "gtk-xft-dpi", &dpi, nullptr);
    return dpi > 0 ? dpi / (96.0 * 1024) : 1;
}

// The web view enlarges a page with the desktop's text. A panel has the size that it was given, and half of
// its buttons would lie outside; the covers name places of the screen.
void keep_size(WebKitWebView* view) {
    webkit_web_view_set_zoom_level(view, 1 / text_scale_now());
}
void keep_text_size(WebKitWebView* view) {
    webkit_web_view_set_zoom_level(view, text_scale() / text_scale_now());
}

}  // namespace

namespace native {

WebKitWebView* make_web_view(Window& window) {
    bool foreign = !window.options.foreign_address.empty();
    Object<WebKitUserContentManager> manager(webkit_user_content_manager_new());
    if (!foreign) make_file_filter();
    Object<WebKitSettings> settings(page_settings(window.options));
    Object<WebKitWebsitePolicies> policies(
        webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr));
    Object<WebKitWebContext> context(foreign ? new_context({})
                                             : WEBKIT_WEB_CONTEXT(g_object_ref(own_context())));
    auto* view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context.get(), "settings",
                                              settings.get(), "user-content-manager", manager.get(),
                                              "website-policies", policies.get(), nullptr));
    GdkRGBA colour = window.options.transparent ? GdkRGBA{0, 0, 0, 0} : kPageColour;
    if (!foreign) webkit_web_view_set_background_color(view, &colour);
    if (!foreign) g_signal_connect(view, "button-press-event", G_CALLBACK(on_click), &window);
    g_signal_connect(view, "decide-policy", G_CALLBACK(on_navigation), &window);
    g_signal_connect(view, "load-changed", G_CALLBACK(on_load), &window);
    g_signal_connect(view, "web-process-terminated", G_CALLBACK(on_crash), &window);
    g_signal_connect(view, "query-tooltip", G_CALLBACK(on_tool_tip), &window);
    if (!foreign) g_signal_connect(view, "context-menu", G_CALLBACK(on_context_menu), nullptr);
    if (window.options.is_panel()) {
        auto* keep = window.options.follows_text ? keep_text_size : keep_size;
        keep(view);
        g_signal_connect_object(gtk_settings_get_default(), "notify::gtk-xft-dpi", G_CALLBACK(keep), view,
                                G_CONNECT_SWAPPED);
    }
    return view;
}

void load_page(Window& window) {
    if (!window.view) return;
    const std::string& foreign = window.options.foreign_address;
    if (foreign.empty() && !file_filter.answered) return;  // use_file_filter comes back to it
    if (foreign.empty() && !std::exchange(window.has_page_api, true)) add_page_api(window);
    // Who ends the session may signal everybody in it, and the page still has to save what is being typed. It
    // ends with the program.
    sigset_t signals, before;
    sigemptyset(&signals);
    for (int number : {SIGTERM, SIGHUP}) sigaddset(&signals, number);
    ::pthread_sigmask(SIG_BLOCK, &signals, &before);
    base::ScopeGuard restore([&] { ::pthread_sigmask(SIG_SETMASK, &before, nullptr); });
    webkit_web_view_load_uri(window.view,
                             (foreign.empty() ? kOrigin + window.options.page : foreign).c_str());
}

}  // namespace native

double text_scale() {
    static const double scale = std::clamp(text_scale_now(), 1.0, 2.0);
    return scale;
}

void set_web_data_folder(std::filesystem::path folder) {
    data_folder() = std::move(folder);
}

void clear_local_storage() {
    post([] {
        webkit_website_data_manager_clear(webkit_web_context_get_website_data_manager(own_context()),
                                          WEBKIT_WEBSITE_DATA_LOCAL_STORAGE, 0, nullptr, nullptr, nullptr);
    });
}

void read_cookies(const std::string& label, std::function<void(std::vector<Cookie>)> done) {
    Window* window = native::find_window(label);
    if (!window) return done({});
    // The window may be closed meanwhile, also by whoever gets the answer, but not what it comes from.
    struct Request {
        std::function<void(std::vector<Cookie>)> done;
        Object<WebKitWebContext> context;
    };
    auto finished = [](GObject* source, GAsyncResult* result, gpointer data) {
        std::shared_ptr<Request> request(static_cast<Request*>(data));
        GList* native =
            webkit_cookie_manager_get_all_cookies_finish(WEBKIT_COOKIE_MANAGER(source), result, nullptr);
        std::vector<Cookie> cookies;
        for (GList* item = native; item; item = item->next) {
            auto* cookie = static_cast<SoupCookie*>(item->data);
            GDateTime* expires = soup_cookie_get_expires(cookie);
            cookies.push_back({.name = soup_cookie_get_name(cookie),
                               .value = soup_cookie_get_value(cookie),
                               .domain = soup_cookie_get_domain(cookie),
                               .path = soup_cookie_get_path(cookie),
                               .expires = expires ? g_date_time_to_unix(expires) : 0,
                               .secure = static_cast<bool>(soup_cookie_get_secure(cookie)),
                               .http_only = static_cast<bool>(soup_cookie_get_http_only(cookie))});
        }
        g_list_free_full(native, reinterpret_cast<GDestroyNotify>(soup_cookie_free));
        post([request, cookies = std::move(cookies)] { request->done(cookies); });
    };
    WebKitWebContext* context = webkit_web_view_get_context(window->view);
    webkit_cookie_manager_get_all_cookies(
        webkit_web_context_get_cookie_manager(context), nullptr, finished,
        new Request{std::move(done), Object<WebKitWebContext>(WEBKIT_WEB_CONTEXT(g_object_ref(context)))});
}

}  // namespace platform
