#include "platform/linux/cast.h"

#include <chrono>
#include <future>

#include "platform/linux/portals.h"
#include "platform/main_loop.h"

namespace platform::native {

namespace {

constexpr const char* kPortal = "ScreenCast";
constexpr const char* kClosed = "рабочий стол закончил показ";
constexpr guint32 kScreen = 1, kWindow = 2;
constexpr guint32 kDrawn = 2, kApart = 4;  // what becomes of the pointer
constexpr guint32 kUntilRevoked = 2;
constexpr int kComesBack = 3000;  // ms, after a crash; it is asked again then
constexpr std::chrono::seconds kUserDecides{300}, kNobodyIsAsked{10};

}  // namespace

// From the question to the answer, on the main thread. Whoever waited may have left meanwhile: what was made
// for him then ends with this.
struct Asking : std::enable_shared_from_this<Asking> {
    Cast::Wish wish;
    std::shared_ptr<Cast> cast{new Cast};
    std::promise<base::Result<std::shared_ptr<Cast>>> answer;
    std::string request;  // the one that the desktop has yet to answer
    bool withdrawn = false;

    void give_up(const base::Error& error) { answer.set_value(std::unexpected(error)); }

    // The next step takes the answer of this one, unless that is an error.
    void ask(const char* method, std::vector<GVariant*> arguments, Options options,
             void (Asking::*next)(GVariant*)) {
        if (withdrawn) return give_up({"вопрос закрыт", base::ErrorKind::cancelled});
        arguments.insert(arguments.begin(), g_variant_new_object_path(cast->session_.c_str()));
        request = Portals::get().ask(kPortal, method, arguments, std::move(options),
                                     [self = shared_from_this(), next](base::Result<Variant> details) {
                                         if (!details) return self->give_up(details.error());
                                         (self.get()->*next)(details->get());
                                     });
    }

    void start() {
        if (wish.may_ask) {  // the dialog of the last question may be hidden behind a window
            static std::weak_ptr<Asking> last;
            if (auto open = last.lock()) open->withdraw();
            last = weak_from_this();
        }
        const guint32 pointers = Portals::get().number(kPortal, "AvailableCursorModes");
        if (pointers == 0) return give_up({"этот рабочий стол не показывает экран программам"});
        cast->pointer_is_drawn_ = wish.draws_pointer || !(pointers & kApart);
        Portals::get().open_session(
            kPortal, {},
            [self = shared_from_this()](base::Result<std::string> session) {
                if (!session) return self->give_up(session.error());
                self->cast->session_ = *session;
                self->select();
            },
            [cast = std::weak_ptr(cast)](SessionEnd end) {
                auto tell = [cast, end] {
                    if (auto ended = cast.lock()) ended->on_end(end == SessionEnd::closed);
                };
                if (end == SessionEnd::closed) tell();
                if (end == SessionEnd::desktop_crashed) post_after(kComesBack, tell);
            });
    }

    void withdraw() {
        withdrawn = true;
        Portals::get().withdraw(request);
    }

    void select() {
        Options options{{"types", g_variant_new_uint32(wish.window ? kWindow : kScreen)},
                        {"cursor_mode", g_variant_new_uint32(cast->pointer_is_drawn_ ? kDrawn : kApart)},
                        {"persist_mode", g_variant_new_uint32(kUntilRevoked)}};
        if (!wish.token.empty()) options["restore_token"] = g_variant_new_string(wish.token.c_str());
        ask("SelectSources", {}, std::move(options), &Asking::begin);
    }

    void begin(GVariant*) { ask("Start", {g_variant_new_string("")}, {}, &Asking::finish); }

    void finish(GVariant* details) {
        const char* token = "";
        g_variant_lookup(details, "restore_token", "&s", &token);
        cast->token_ = token;
        const Variant streams(g_variant_lookup_value(details, "streams", G_VARIANT_TYPE("a(ua{sv})")));
        if (!streams || g_variant_n_children(streams.get()) == 0)
            return give_up({"рабочий стол ничего не показал"});
        GVariant* facts = nullptr;
        g_variant_get_child(streams.get(), 0, "(u@a{sv})", &cast->node_, &facts);
        const Variant kept(facts);
        gint32 x = 0, y = 0;
        g_variant_lookup(facts, "position", "(ii)", &x, &y);
        cast->corner_ = Point(x, y);
        answer.set_value(cast);
    }
};

base::Result<std::shared_ptr<Cast>> Cast::ask(const Wish& wish) {
    auto asking = std::make_shared<Asking>();
    asking->wish = wish;
    auto answer = asking->answer.get_future();
    post([asking] { asking->start(); });
    if (answer.wait_for(wish.may_ask ? kUserDecides : kNobodyIsAsked) == std::future_status::ready)
        return answer.get();
    post([asking] { asking->withdraw(); });
    return std::unexpected(base::Error{"рабочему столу никто не ответил",
                                       wish.may_ask ? base::ErrorKind::cancelled : base::ErrorKind::failed});
}

base::Result<> Cast::start(std::function<bool()> is_there) {
    {
        std::lock_guard lock(closing_);
        is_there_ = std::move(is_there);
    }
    auto remote = Portals::get().open_pipewire(session_);
    if (!remote) return base::pass(remote);
    auto stream = CastStream::open(std::move(*remote), node_, corner_);
    if (!stream) return base::pass(stream);
    std::lock_guard lock(closing_);
    if (stopped_) return base::fail_cancelled(kClosed);
    stream_ = std::move(*stream);
    return {};
}

bool Cast::was_stopped() {
    std::lock_guard lock(closing_);
    return stopped_;
}

void Cast::on_end(bool closed) {
    std::lock_guard lock(closing_);
    stopped_ = closed && (!is_there_ || is_there_());
    if (stream_) stream_->end({kClosed, stopped_ ? base::ErrorKind::cancelled : base::ErrorKind::failed});
}

Cast::~Cast() {
    stream_.reset();
    if (!session_.empty()) Portals::get().close_session(session_);
}

}  // namespace platform::native
