#include "platform/linux/portal_keys.h"

#include <linux/input-event-codes.h>

#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <ranges>
#include <span>

#include "base/log.h"
#include "base/threads.h"
#include "platform/identity.h"
#include "platform/linux/portal_shortcuts.h"
#include "platform/linux/portals.h"
#include "platform/linux/users_keyboard.h"
#include "platform/main_loop.h"
#include "platform/secrets.h"

namespace platform::native {

namespace {

constexpr const char* kPortal = "RemoteDesktop";
constexpr const char* kTokenName = "remote-desktop";
constexpr int kModifiersUp = 250;                  // ms; nobody tells when the fingers have left the shortcut
constexpr auto kAnswer = std::chrono::seconds(5);  // of a desktop that needn't ask

struct {
    std::mutex mutex;
    TypingRight right = TypingRight::unasked;
    std::string token;    // spares the question, also after a restart
    std::string session;  // open, where the desktop gives no tokens
    bool preparing = false, may_ask = false;
} state;

// Main thread.
void decide(TypingRight right) {
    {
        std::lock_guard lock(state.mutex);
        state.preparing = state.may_ask = false;
        if (std::exchange(state.right, right) == right) return;
    }
    tell_decision();
}

void keep_token(const std::string& token) {
    {
        std::lock_guard lock(state.mutex);
        if (std::exchange(state.token, token) == token) return;
    }
    base::run_on_pool([token] {
        if (auto kept = set_secret(kApplicationId, kTokenName, token); !kept)
            base::log_warn("разрешение на ввод текста придётся дать и в следующий раз: {}",
                           kept.error().text);
    });
}

// The answer comes on the main thread; a cancelled one means that the user has refused.
using Opened = std::function<void(base::Result<std::string> session)>;

void start(const std::string& session, const Opened& answer) {
    Portals::get().ask(kPortal, "Start",
                       {g_variant_new_object_path(session.c_str()), g_variant_new_string("")}, {},
                       [session, answer](base::Result<Variant> details) {
                           if (!details) {
                               Portals::get().close_session(session);
                               return answer(base::fail_cancelled(details.error().text));
                           }
                           const char* token = "";
                           g_variant_lookup(details->get(), "restore_token", "&s", &token);
                           keep_token(token);
                           answer(session);
                       });
}

// While a session is open, the desktop shows its user that somebody may press keys.
void open(const std::string& token, const Opened& answer) {
    Portals::get().open_session(kPortal, {}, [token, answer](base::Result<std::string> session) {
        if (!session) return answer(base::pass(session));
        constexpr guint32 kKeyboard = 1, kUntilRevoked = 2;
        Options options{{"types", g_variant_new_uint32(kKeyboard)},
                        {"persist_mode", g_variant_new_uint32(kUntilRevoked)}};
        if (!token.empty()) options["restore_token"] = g_variant_new_string(token.c_str());
        Portals::get().ask(kPortal, "SelectDevices", {g_variant_new_object_path(session->c_str())},
                           std::move(options), [session = *session, answer](base::Result<Variant> chosen) {
                               if (!chosen) return answer(base::fail_text(chosen.error().text));
                               start(session, answer);
                           });
    });
}

void close(const std::string& session) {
    std::lock_guard lock(state.mutex);
    if (state.token.empty())
        state.session = session;
    else
        Portals::get().close_session(session);
}

void ask_user() {
    open("", [](const base::Result<std::string>& session) {
        if (session) {
            close(*session);
            return decide(TypingRight::given);
        }
        base::log_warn("рабочий стол не дал вводить текст: {}", session.error().text);
        decide(session.error().cancelled() ? TypingRight::refused : TypingRight::impossible);
    });
}

// Who has taken back his word is asked again; nobody waits for that here.
base::Result<std::string> open_again() {
    std::string token;
    {
        std::lock_guard lock(state.mutex);
        if (!state.session.empty()) return state.session;
        if (state.right == TypingRight::impossible)
            return base::fail("этот рабочий стол не даёт вставлять текст в окна Wayland");
        token = state.token;
    }
    if (token.empty()) return base::fail("разрешите вставку текста в настройках диктовки");
    struct Waiting {
        std::promise<base::Result<std::string>> session;
        std::atomic<bool> over = false;
    };
    auto waiting = std::make_shared<Waiting>();
    auto answer = waiting->session.get_future();
    post([waiting, token] {
        open(token, [waiting](base::Result<std::string> session) {
            if (!waiting->over.exchange(true)) return waiting->session.set_value(std::move(session));
            if (session) close(*session);
        });
    });
    if (answer.wait_for(kAnswer) != std::future_status::ready && !waiting->over.exchange(true))
        return base::fail("рабочий стол спрашивает снова");
    return answer.get();
}

// All of them at once.
base::Result<> press(std::span<const int> keys) {
    base::sleep_ms(kModifiersUp);
    auto session = open_again();
    if (!session) return base::pass(session);
    base::Result<> pressed;
    for (int key : keys)
        if (pressed) pressed = Portals::get().press(*session, key, true);
    for (int key : std::views::reverse(keys)) (void)Portals::get().press(*session, key, false);
    close(*session);
    return pressed;
}

}  // namespace

TypingRight right_to_portal_keys() {
    std::lock_guard lock(state.mutex);
    return state.right;
}

void prepare_portal_keys(bool may_ask) {
    {
        std::lock_guard lock(state.mutex);
        if (state.right == TypingRight::given) return;
        state.may_ask |= may_ask;
        if (std::exchange(state.preparing, true)) return;
    }
    base::run_on_pool([] {
        if (!Portals::get().offer(kPortal)) return post([] { decide(TypingRight::impossible); });
        auto kept = read_secret(kApplicationId, kTokenName);
        if (kept && kept->has_value()) {
            std::lock_guard lock(state.mutex);
            state.token = **kept;
        }
        post([has_token = kept && kept->has_value()] {
            if (has_token) return decide(TypingRight::given);
            {
                std::lock_guard lock(state.mutex);
                if (!state.may_ask) state.preparing = false;
                if (!state.may_ask) return;
            }
            after_portal_shortcuts(ask_user);
        });
    });
}

// Real keys and not characters: a layout may lack them, and "V" is the same key in all. Programs know it by
// the Latin layout, though, and where there is none only Shift+Insert pastes.
base::Result<> paste_by_portal(bool of_selection) {
    return press(of_selection || !has_paste_key() ? std::array{KEY_LEFTSHIFT, KEY_INSERT}
                                                  : std::array{KEY_LEFTCTRL, KEY_V});
}

}  // namespace platform::native
