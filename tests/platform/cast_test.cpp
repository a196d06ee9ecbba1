#include <dlfcn.h>
#include <gio/gunixfdlist.h>
#include <gmock/gmock.h>
#include <spa/param/video/format-utils.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/disk.h"
#include "platform/identity.h"
#include "platform/linux/cast_library.h"
#include "platform/linux/cast_screen.h"
#include "platform/linux/cast_tokens.h"
#include "platform/linux/portals.h"
#include "pretended_portal.h"

namespace platform::native {

namespace {

constexpr int kWidth = 400, kHeight = 250;  // a quarter of the test's desktop
constexpr Box kWhole{0, 0, kWidth, kHeight};

int connect_to(const std::string& socket) {
    const int fd = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{.sun_family = AF_UNIX};
    socket.copy(address.sun_path, sizeof address.sun_path - 1);
    EXPECT_EQ(::connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address), 0) << socket;
    return fd;
}

// Casts as GNOME does: a picture only when somebody wants to show one, and room for the pointer only where
// 384 by 384 are offered.
class Caster {
public:
    explicit Caster(const std::string& socket, spa_video_format colours = SPA_VIDEO_FORMAT_BGRx) {
        if (colours == SPA_VIDEO_FORMAT_BGRA) around_ = 0;
        context_ = pw_context_new(pw_thread_loop_get_loop(loop_), nullptr, 0);
        core_ = pw_context_connect_fd(context_, connect_to(socket), nullptr, 0);
        stream_ =
            pw_stream_new(core_, "desktop", pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source", nullptr));
        static const pw_stream_events events{
            .version = PW_VERSION_STREAM_EVENTS,
            .state_changed = [](void* self, pw_stream_state, pw_stream_state now,
                                const char*) { static_cast<Caster*>(self)->state_ = now; },
            .param_changed = on_param,
            .trigger_done = [](void* self) { static_cast<Caster*>(self)->on_its_way_ = false; }};
        pw_stream_add_listener(stream_, &listener_, &events, this);
        const spa_rectangle size{kWidth, kHeight};
        const spa_fraction any{0, 1}, most{60, 1};
        uint8_t room[512];
        spa_pod_builder pod{room, sizeof room, 0, {}, {}};
        const auto* format = static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &pod, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType,
            SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),
            SPA_FORMAT_VIDEO_format, SPA_POD_Id(colours), SPA_FORMAT_VIDEO_size, SPA_POD_Rectangle(&size),
            SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&any), SPA_FORMAT_VIDEO_maxFramerate,
            SPA_POD_Fraction(&most)));
        pw_stream_connect(stream_, PW_DIRECTION_OUTPUT, PW_ID_ANY,
                          static_cast<pw_stream_flags>(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS),
                          &format, 1);
        trigger_(stream_);  // from now on only that shows something
        pw_thread_loop_start(loop_);
        EXPECT_TRUE(eventually([&] { return state_ == PW_STREAM_STATE_PAUSED; }));
    }
    ~Caster() {
        pw_thread_loop_stop(loop_);
        pw_stream_destroy(stream_);
        pw_core_disconnect(core_);
        pw_context_destroy(context_);
        pw_thread_loop_destroy(loop_);
    }

    uint32_t node() { return function<uint32_t (*)(pw_stream*)>("pw_stream_get_node_id")(stream_); }
    bool is_watched() const { return state_ == PW_STREAM_STATE_STREAMING; }

    struct View {
        std::optional<uint32_t> colour;  // 0xRRGGBB; without one only the pointer is told
        Box part = kWhole;               // that has it; the rest is white, or with BGRA clear
        std::optional<spa_point> pointer{};
        Box crop = kWhole;
    };
    void show(const View& view) {
        // The server drops what comes before the last picture has arrived.
        ASSERT_TRUE(eventually([&] { return !on_its_way_; }));
        ASSERT_TRUE(draw(view));
    }
    // Whether anything arrives or not.
    bool draw(const View& view) {
        pw_thread_loop_lock(loop_);
        base::ScopeGuard unlock([&] { pw_thread_loop_unlock(loop_); });
        on_its_way_ = true;
        base::ScopeGuard trigger([&] { trigger_(stream_); });
        pw_buffer* buffer = pw_stream_dequeue_buffer(stream_);
        if (!buffer) return false;
        spa_buffer* all = buffer->buffer;
        spa_data& data = all->datas[0];
        *data.chunk = {.size = view.colour ? data.maxsize : 0, .stride = kWidth * 4};
        auto* pixels = static_cast<uint32_t*>(data.data);
        for (int i = 0; view.colour && i < kWidth * kHeight; ++i)
            pixels[i] = common({i % kWidth, i / kWidth, 1, 1}, view.part).is_empty()
                            ? around_
                            : *view.colour | 0xff000000;
        if (auto* crop = static_cast<spa_meta_region*>(spa_buffer_find_meta_data(all, SPA_META_VideoCrop, 1)))
            crop->region = SPA_REGION(view.crop.x, view.crop.y, static_cast<uint32_t>(view.crop.width),
                                      static_cast<uint32_t>(view.crop.height));
        if (auto* cursor = static_cast<spa_meta_cursor*>(spa_buffer_find_meta_data(all, SPA_META_Cursor, 1)))
            *cursor = {.id = view.pointer.has_value(), .position = view.pointer.value_or(spa_point{})};
        pw_stream_queue_buffer(stream_, buffer);
        return true;
    }

private:
    template <class Function>
    static Function function(const char* name) {
        return reinterpret_cast<Function>(::dlsym(::dlopen("libpipewire-0.3.so.0", RTLD_NOW), name));
    }

    static void on_param(void* data, uint32_t id, const spa_pod* param) {
        if (!param || id != SPA_PARAM_Format) return;
        uint8_t room[1024];
        spa_pod_builder pod{room, sizeof room, 0, {}, {}};
        auto meta = [&](spa_meta_type type, size_t size) {
            return static_cast<const spa_pod*>(spa_pod_builder_add_object(
                &pod, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type, SPA_POD_Id(type),
                SPA_PARAM_META_size, SPA_POD_Int(static_cast<int>(size))));
        };
        const spa_pod* params[] = {
            static_cast<const spa_pod*>(spa_pod_builder_add_object(
                &pod, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
                SPA_POD_CHOICE_RANGE_Int(16, 2, 16), SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1),
                SPA_PARAM_BUFFERS_size, SPA_POD_Int(kWidth * kHeight * 4), SPA_PARAM_BUFFERS_stride,
                SPA_POD_Int(kWidth * 4))),
            meta(SPA_META_VideoCrop, sizeof(spa_meta_region)),
            meta(SPA_META_Cursor, sizeof(spa_meta_cursor) + sizeof(spa_meta_bitmap) + 384 * 384 * 4)};
        pw_stream_update_params(static_cast<Caster*>(data)->stream_, params, std::size(params));
    }

    pw_thread_loop* loop_ = load_pipewire() ? pw_thread_loop_new("desktop", nullptr) : nullptr;
    pw_context* context_;
    pw_core* core_;
    pw_stream* stream_;
    spa_hook listener_{};
    uint32_t around_ = 0xffffff;
    std::atomic<pw_stream_state> state_ = PW_STREAM_STATE_UNCONNECTED;
    std::atomic<bool> on_its_way_ = false;
    int (*const trigger_)(pw_stream*) = function<int (*)(pw_stream*)>("pw_stream_trigger_process");
};

constexpr const char* kServices = R"(<interface name='org.freedesktop.portal.ScreenCast'>
<method name='CreateSession'><arg type='a{sv}' direction='in'/><arg type='o' direction='out'/></method>
<method name='SelectSources'><arg type='o' direction='in'/><arg type='a{sv}' direction='in'/>
<arg type='o' direction='out'/></method>
<method name='Start'><arg type='o' direction='in'/><arg type='s' direction='in'/><arg type='a{sv}' direction='in'/>
<arg type='o' direction='out'/></method>
<method name='OpenPipeWireRemote'><arg type='o' direction='in'/><arg type='a{sv}' direction='in'/>
<arg type='h' direction='out'/></method>
<property name='version' type='u' access='read'/><property name='AvailableCursorModes' type='u' access='read'/>
</interface>
<interface name='org.freedesktop.portal.Session'><method name='Close'/></interface>
<interface name='org.freedesktop.impl.portal.PermissionStore'><method name='Lookup'>
<arg type='s' direction='in'/><arg type='s' direction='in'/>
<arg type='a{sas}' direction='out'/><arg type='v' direction='out'/></method></interface>
<interface name='org.gnome.Mutter.DisplayConfig'><method name='GetCurrentState'><arg type='u' direction='out'/>
<arg type='a((ssss)a(siiddada{sv})a{sv})' direction='out'/><arg type='a(iiduba(ssss)a{sv})' direction='out'/>
<arg type='a{sv}' direction='out'/></method></interface>)";

// Two monitors side by side. Their connectors are words that every X server knows by these numbers.
constexpr uint32_t kPrimary = 1, kSecondary = 2;
struct Monitor {
    std::string serial;
    uint32_t connector;
};

// Its user allows at once what he was asked for, or doesn't answer at all.
class Desktop : public Screen {
public:
    explicit Desktop(std::string socket) : socket_(std::move(socket)) {}

    std::vector<Display> displays() override {
        std::lock_guard lock(mutex);
        std::vector<Display> all;
        for (const Monitor& monitor : monitors)
            all.push_back(
                {monitor.connector, {1600.0 * static_cast<double>(all.size()), 0, 1600, 1000}, all.empty()});
        return all;
    }
    std::vector<ScreenWindow> windows() override { return {}; }
    std::optional<ScreenWindow> window(uint64_t) override { return std::nullopt; }
    std::optional<Pointer> pointer() override { return Pointer(); }
    base::Result<std::unique_ptr<PictureStream>> record(const ScreenRequest&, PictureHandler) override {
        return base::fail("X11 has no pictures");
    }

    void stop_showing() {
        portal.signal(PretendedPortal::kSession, "org.freedesktop.portal.Session", "Closed");
    }

    std::mutex mutex;
    std::vector<Monitor> monitors{{"left", kPrimary}};
    std::string picked = "left";  // by the user, when he is asked
    std::atomic<int> questions = 0;
    std::atomic<bool> silent = false, revoked = false;
    std::atomic<bool> mistaken = false;  // in the monitor that it once was allowed to show
    std::atomic<uint32_t> node = 0;
    std::atomic<bool> closed = false;

private:
    void on_call(const PretendedPortal::Call& call) {
        std::lock_guard lock(mutex);
        if (call.method == "Close") {
            closed = true;
            call.answer();
        } else if (call.method == "OpenPipeWireRemote") {
            const int fd = connect_to(socket_);
            const Object<GUnixFDList> files(g_unix_fd_list_new_from_array(&fd, 1));
            g_dbus_method_invocation_return_value_with_unix_fd_list(call.invocation, g_variant_new("(h)", 0),
                                                                    files.get());
        } else if (call.method == "Lookup") {
            call.answer(
                g_variant_new_parsed(revoked ? "(@a{sas} {}, <0>)" : "({%s: ['yes']}, <0>)", kApplicationId));
        } else if (call.method == "GetCurrentState") {
            call.answer(state());
        } else if (call.method == "CreateSession") {
            call.decide(g_variant_new_parsed("{'session_handle': <%s>}", PretendedPortal::kSession));
        } else if (call.method == "SelectSources") {
            shown_ = call.option("restore_token");
            call.decide(g_variant_new("a{sv}", nullptr));
        } else {
            start(call);
        }
    }

    // The token is the monitor that was allowed.
    void start(const PretendedPortal::Call& call) {
        const bool asks = revoked || std::ranges::count(monitors, shown_, &Monitor::serial) == 0;
        questions += asks;
        if (asks && silent) return call.answer(g_variant_new("(o)", call.request().c_str()));
        if (asks) shown_ = picked;
        if (!asks && mistaken) shown_ = monitors.front().serial;
        const auto place = std::ranges::find(monitors, shown_, &Monitor::serial) - monitors.begin();
        call.decide(
            g_variant_new_parsed("{'restore_token': <%s>, 'streams': <[(%u, {'position': <(%i, 0)>})]>}",
                                 shown_.c_str(), node.load(), 1600 * static_cast<int>(place)));
    }

    GVariant* state() {
        constexpr const char* kNames[] = {"", "PRIMARY", "SECONDARY"};
        GVariantBuilder list;
        g_variant_builder_init(&list, G_VARIANT_TYPE("a((ssss)a(siiddada{sv})a{sv})"));
        for (const Monitor& monitor : monitors)
            g_variant_builder_add_parsed(&list,
                                         "((%s, 'maker', 'screen', %s), @a(siiddada{sv}) [], @a{sv} {})",
                                         kNames[monitor.connector], monitor.serial.c_str());
        return g_variant_new_parsed("(uint32 1, %*, @a(iiduba(ssss)a{sv}) [], @a{sv} {})",
                                    g_variant_builder_end(&list));
    }

    const std::string socket_;
    std::string shown_;

public:
    PretendedPortal portal{kServices, [this](const auto& call) { on_call(call); }};
};

struct Seen {
    std::vector<uint8_t> bytes;
    std::chrono::steady_clock::time_point time;
};

// What a recording gets.
class Viewer {
public:
    Viewer(Screen& screen, const ScreenRequest& request) : width_(request.width) {
        auto started = screen.record(request, {[this](const Picture& picture) {
                                                   std::lock_guard lock(mutex_);
                                                   expect_next_tick(picture.time);
                                                   bytes_.assign(picture.bytes.begin(), picture.bytes.end());
                                               },
                                               [this](const base::Error& why) {
                                                   by_user = why.cancelled();
                                                   lost = true;
                                               }});
        EXPECT_TRUE(started) << started.error().text;
        if (started) stream_ = std::move(*started);
    }
    testing::AssertionResult shows(int x, int y, int brightness) {
        auto at = [&] {
            std::lock_guard lock(mutex_);
            return bytes_.empty() ? -1 : bytes_[static_cast<size_t>(y * width_ + x)];
        };
        return testing::AssertionResult(DesktopSession::wait([&] { return at() == brightness; })) << at();
    }
    std::atomic<bool> lost = false, by_user = false;

private:
    // A time between two ticks of the video would put the picture up to one off its sound.
    void expect_next_tick(std::chrono::steady_clock::time_point time) {
        EXPECT_GT(time, time_);
        time_ = time;
        const double ticks = 30 * std::chrono::duration<double>(time - first_.value_or(time)).count();
        EXPECT_NEAR(ticks, std::round(ticks), 0.001);
        first_ = first_.value_or(time);
    }

    const int width_;
    std::mutex mutex_;
    std::vector<uint8_t> bytes_;
    std::chrono::steady_clock::time_point time_;
    std::optional<std::chrono::steady_clock::time_point> first_;
    std::unique_ptr<PictureStream> stream_;
};

constexpr uint32_t kGreen = 0x00ff00, kRed = 0xff0000, kBlue = 0x0000ff;
constexpr int kGreenIs = 172, kRedIs = 63, kBlueIs = 32, kBlackIs = 16, kWhiteIs = 235;  // bright

// A desktop draws on while its dialog goes. What it draws at the moment that the watcher joins may get lost.
base::Result<Permit> ask(Screen& screen, const ScreenRequest& wish, Caster& caster,
                         const Caster::View& shown) {
    auto worker = base::Worker<base::Result<Permit>>::start("ask", [&] { return screen.permit(wish); });
    int64_t drawn_at = 0;
    EXPECT_TRUE(DesktopSession::wait([&] {
        if (caster.is_watched() && base::steady_millis() - drawn_at > 100) {
            caster.draw(shown);
            drawn_at = base::steady_millis();
        }
        return worker->ended();
    }));
    return *worker->take();
}

class Casts : public testing::Test {
protected:
    Casts() {
        desktop.node = caster.node();
        // By its answer the end of the last test's portal has come, too, which calls off all that is asked.
        Portals::get().number("ScreenCast", "version");
        while (g_main_context_iteration(nullptr, FALSE)) {
        }
    }

    static void SetUpTestSuite() {
        DesktopSession::get();
        const std::string folder = *base::user_temp_dir() / "pipewire-cast";
        ASSERT_TRUE(base::write_atomic(folder + "/wireplumber/bluetooth.lua.d/90-enable-all.lua", ""));
        auto start = [&](const char* program) {
            services.push_back(*base::Process::start(
                {.program = program,
                 .variables = {{"XDG_RUNTIME_DIR", folder}, {"XDG_CONFIG_HOME", folder}}}));
        };
        start("pipewire");
        socket = folder + "/pipewire-0";
        ASSERT_TRUE(DesktopSession::wait([&] { return base::fs::exists(socket); }));
        start("wireplumber");
    }
    static void TearDownTestSuite() { services.clear(); }

    template <class Question>
    static bool answers(Question question) {
        auto worker = base::Worker<bool>::start("question", question);
        EXPECT_TRUE(DesktopSession::wait([&] { return worker->ended(); }));
        return *worker->take();
    }

    static inline std::vector<base::Process> services;
    static inline std::string socket;
    Caster caster{socket};
    Desktop desktop{socket};
    Screen& screen = *new_cast_screen(desktop);
};

TEST_F(Casts, OfAMonitorNeedOneQuestionWhereverItStands) {
    // Where the monitor is that comes for the one at this place.
    auto shown_for = [&](double x) {
        auto permit = ask(screen, {.area = {x, 0, 1600, 1000}}, caster, {kGreen});
        return permit ? permit->area.x : -1;
    };
    auto remembers = [&](uint32_t connector) {
        return answers([=] { return eventually([=] { return !read_cast_token(connector).empty(); }); });
    };
    auto change = [&](std::vector<Monitor> monitors, const char* picked) {
        std::lock_guard lock(desktop.mutex);
        desktop.monitors = std::move(monitors);
        desktop.picked = picked;
    };
    EXPECT_EQ(shown_for(0), 0);
    EXPECT_TRUE(remembers(kPrimary));
    EXPECT_EQ(shown_for(0), 0);
    EXPECT_EQ(desktop.questions, 1);

    change({{"new", kPrimary}, {"left", kSecondary}}, "new");
    EXPECT_EQ(shown_for(1600), 1600);
    EXPECT_EQ(desktop.questions, 1);
    EXPECT_EQ(shown_for(0), 0);
    EXPECT_EQ(desktop.questions, 2);
    EXPECT_TRUE(remembers(kPrimary));

    change({{"new", kPrimary}, {"left", kSecondary}}, "left");
    desktop.mistaken = true;
    EXPECT_EQ(shown_for(1600), 1600);
    EXPECT_EQ(desktop.questions, 3) << "another one came than was chosen";

    desktop.revoked = true;
    EXPECT_FALSE(answers([&] { return screen.record({.area = {0, 0, 1600, 1000}}, {}).has_value(); }));
    EXPECT_EQ(desktop.questions, 3) << "in the middle of a call";
}

TEST_F(Casts, AreAskedForAnewWhileAQuestionStandsOpen) {
    const ScreenRequest window{.window = kPickedWindow};
    desktop.silent = true;
    auto first = base::Worker<base::Result<Permit>>::start("first", [&] { return screen.permit(window); });
    ASSERT_TRUE(DesktopSession::wait([&] { return desktop.questions == 1; }));
    desktop.silent = false;
    EXPECT_TRUE(ask(screen, window, caster, {kGreen}));
    ASSERT_TRUE(DesktopSession::wait([&] { return first->ended(); }));
    EXPECT_TRUE(first->take()->error().cancelled());

    desktop.silent = true;
    auto last = base::Worker<base::Result<Permit>>::start("last", [&] { return screen.permit(window); });
    ASSERT_TRUE(DesktopSession::wait([&] { return desktop.questions == 3; }));
    desktop.portal.crash();
    EXPECT_TRUE(DesktopSession::wait([&] { return last->ended(); }));
}

TEST_F(Casts, ShowTheScreenAndAWindow) {
    const ScreenRequest whole{.area = {0, 0, 1600, 1000}, .width = kWidth, .height = kHeight};
    auto permit = ask(screen, whole, caster, {kGreen});
    ASSERT_TRUE(permit) << permit.error().text;
    EXPECT_EQ(permit->area, whole.area);
    EXPECT_EQ(screen.pixels(whole), Size(kWidth, kHeight));
    auto move_it = [&](std::vector<Monitor> monitors) {
        std::lock_guard lock(desktop.mutex);
        desktop.monitors = std::move(monitors);
    };
    move_it({{"new", kSecondary}, {"left", kPrimary}});
    EXPECT_EQ(screen.pixels({.area = {1600, 0, 1600, 1000}}), Size(kWidth, kHeight));
    move_it({{"left", kPrimary}});
    {
        Viewer viewer(screen, whole);
        EXPECT_TRUE(viewer.shows(200, 125, kGreenIs));  // though nothing has changed since
        // Of a burst the last one counts: nothing may come after it.
        for (uint32_t colour : {kRed, kGreen, kRed, kBlue}) caster.show({colour});
        EXPECT_TRUE(viewer.shows(200, 125, kBlueIs));
        caster.show({.pointer = spa_point{100, 50}});
        EXPECT_TRUE(DesktopSession::wait([&] {
            const auto pointer = screen.pointer();
            return pointer && pointer->place.x == 400 && pointer->place.y == 200;
        }));
        EXPECT_TRUE(viewer.shows(200, 125, kBlueIs));
        base::sleep_ms(50);  // the next one comes between two ticks
        caster.show({kRed});
        EXPECT_TRUE(viewer.shows(200, 125, kRedIs));
        caster.show({});
        EXPECT_TRUE(DesktopSession::wait([&] { return screen.pointer()->place.x < 0; }));
    }
    {
        Viewer corner(screen, {.area = {1200, 600, 400, 400}, .width = 100, .height = 100});
        caster.show({kGreen, {300, 150, 50, 100}});
        EXPECT_TRUE(corner.shows(49, 50, kGreenIs) && corner.shows(51, 50, kWhiteIs));
        desktop.stop_showing();
        EXPECT_TRUE(DesktopSession::wait([&] { return corner.lost.load(); }));
        EXPECT_TRUE(corner.by_user);
    }
    EXPECT_TRUE(screen.record(whole, {}).error().cancelled()) << "the user doesn't want it any more";
    permit->held.reset();
    EXPECT_TRUE(DesktopSession::wait([&] { return desktop.closed.load(); }));

    permit = ask(screen, whole, caster, {kGreen});
    ASSERT_TRUE(permit) << permit.error().text;
    {
        Viewer viewer(screen, whole);
        move_it({});
        desktop.stop_showing();
        EXPECT_TRUE(DesktopSession::wait([&] { return viewer.lost.load(); }));
        EXPECT_FALSE(viewer.by_user) << "its monitor has gone";
        move_it({{"left", kPrimary}});
    }
    permit->held.reset();

    permit = ask(screen, whole, caster, {kGreen});
    ASSERT_TRUE(permit) << permit.error().text;
    {
        Viewer viewer(screen, whole);
        PretendedPortal::crash_desktop();
        EXPECT_TRUE(DesktopSession::wait([&] { return viewer.lost.load(); }));
        EXPECT_FALSE(viewer.by_user);
    }
    permit->held.reset();

    Caster window(socket, SPA_VIDEO_FORMAT_BGRA);
    desktop.node = window.node();
    desktop.closed = false;
    permit = ask(screen, {.window = kPickedWindow}, window,
                 {kGreen, {40, 20, 200, 200}, {}, {0, 0, 300, 240}});  // within its shadow
    ASSERT_TRUE(permit) << permit.error().text;
    EXPECT_EQ(permit->area, Rect(0, 0, 200, 200));
    {
        Viewer viewer(screen, {.window = permit->window, .width = 100, .height = 100});
        EXPECT_TRUE(viewer.shows(1, 1, kGreenIs));
        window.show({kRed, {40, 20, 200, 100}, {}, {0, 0, 300, 140}});  // it has changed its size
        EXPECT_TRUE(viewer.shows(1, 50, kRedIs) && viewer.shows(1, 1, kBlackIs));
    }
    desktop.stop_showing();
    EXPECT_TRUE(DesktopSession::wait([&] { return !screen.window(permit->window); }));
    permit->held.reset();
    EXPECT_TRUE(DesktopSession::wait([&] { return desktop.closed.load(); }));
}

}  // namespace

}  // namespace platform::native
