#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "config/endpoints.h"
#include "platform/main_loop.h"
#include "youtube/cookies.h"
#include "youtube/youtube.h"

namespace youtube {

namespace {

constexpr const char* kLabel = "youtube-login";
constexpr const char* kSignInPage =
    "https://accounts.google.com/"
    "ServiceLogin?service=youtube&continue=https%3A%2F%2Fwww.youtube.com%2Fsignin%3F"
    "action_handle_signin%3Dtrue%26next%3D%252F";
constexpr std::string_view kLoginCookie = "LOGIN_INFO";  // there once the user is signed in
constexpr int kLookEveryMs = 1000;

using platform::Emit;

std::string_view domain_of(const platform::Cookie& cookie) {
    std::string_view domain = cookie.domain;
    return domain.substr(domain.starts_with('.') ? 1 : 0);
}

// Main thread, once a second until the user is signed in or closes the window.
void look_for_login(const Emit& emit) {
    if (!platform::window_exists(kLabel)) return emit("youtube:login", {{"ok", false}});
    platform::read_cookies(kLabel, [emit](const std::vector<platform::Cookie>& all) {
        const auto cookies = site_cookies(all);
        if (cookies.empty()) return platform::post_after(kLookEveryMs, [emit] { look_for_login(emit); });
        auto kept = base::write_atomic(cookies_path(), cookie_file(cookies));
        platform::destroy_window(kLabel);
        if (kept)
            emit("youtube:login", {{"ok", true}});
        else
            emit("youtube:login", {{"ok", false}, {"error", kept.error().text}});
    });
}

void open_login_window(const Emit& emit) {
    platform::WindowOptions options;
    options.label = kLabel;
    options.title = "Вход в YouTube";
    options.size = {520, 720};
    options.framed = true;
    options.foreign_address = config::service_address("sign_in", kSignInPage);
    if (auto opened = platform::create_window(options); !opened)
        return emit("youtube:login", {{"ok", false}, {"error", opened.error().text}});
    look_for_login(emit);
}

}  // namespace

std::vector<platform::Cookie> site_cookies(const std::vector<platform::Cookie>& cookies) {
    auto login = std::ranges::find(cookies, kLoginCookie, &platform::Cookie::name);
    if (login == cookies.end()) return {};
    const std::string site(domain_of(*login));
    std::vector<platform::Cookie> kept;
    std::ranges::copy_if(cookies, std::back_inserter(kept), [&](const platform::Cookie& cookie) {
        return domain_of(cookie) == site || domain_of(cookie).ends_with("." + site);
    });
    return kept;
}

bool is_signed_in() {
    return base::read_file(cookies_path()).value_or("").contains(fmt::format("\t{}\t", kLoginCookie));
}

std::string cookie_file(const std::vector<platform::Cookie>& cookies) {
    std::string text = "# Netscape HTTP Cookie File\n";
    for (const auto& cookie : cookies) {
        auto yes_no = [](bool value) { return value ? "TRUE" : "FALSE"; };
        text += fmt::format("{}{}\t{}\t{}\t{}\t{}\t{}\t{}\n", cookie.http_only ? "#HttpOnly_" : "",
                            cookie.domain, yes_no(cookie.domain.starts_with('.')), cookie.path,
                            yes_no(cookie.secure), cookie.expires, cookie.name, cookie.value);
    }
    return text;
}

void login(Emit emit) {
    platform::post([emit = std::move(emit)] {
        if (!platform::window_exists(kLabel)) return open_login_window(emit);
        platform::show_window(kLabel);
        platform::focus_window(kLabel);
    });
}

base::Result<> log_out() {
    std::error_code failure;
    std::filesystem::remove(cookies_path(), failure);
    if (failure) return base::system_failure(failure.value());
    return {};
}

}  // namespace youtube
