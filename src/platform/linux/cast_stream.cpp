#include "platform/linux/cast_stream.h"

#include <spa/param/video/format-utils.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>

#include "base/threads.h"
#include "platform/linux/cast_library.h"
#include "platform/linux/picture_maker.h"
#include "platform/linux/x11.h"

namespace platform::native {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr auto kOnItsWay = 8ms;    // a picture of the desktop's, after the moment that it shows
constexpr auto kOldest = 250ms;    // a time before that can't be the picture's
constexpr int kFirstPicture = 15;  // s; a busy desktop takes its time
constexpr auto kLastWord = 500ms;  // until the desktop has said why it ends
constexpr int kBlink = 100;        // ms
constexpr int kPointerSide =
    1024;  // the largest there is room for; with less than 384 GNOME tells no pointer

constexpr uint32_t pointer_room(uint32_t side) {
    return static_cast<uint32_t>(sizeof(spa_meta_cursor) + sizeof(spa_meta_bitmap)) + side * side * 4;
}

class Pod {
public:
    // The values as spa_pod_builder_add_object takes them.
    template <class... Values>
    const spa_pod* object(uint32_t type, uint32_t id, Values... values) {
        return static_cast<const spa_pod*>(spa_pod_builder_add_object(&builder_, type, id, values...));
    }

private:
    std::array<uint8_t, 2048> room_;
    spa_pod_builder builder_{room_.data(), static_cast<uint32_t>(room_.size()), 0, {}, {}};
};

// The desktop gives no picture of a still screen. So a pixel of it comes and goes until there is one.
class Speck {
public:
    explicit Speck(const Point& corner) {
        if (!server_.works()) return;
        constexpr int kBesidePanels = 200;                            // they would cover it
        const uint32_t values[] = {server_.screen().black_pixel, 1};  // and no window manager
        window_ = xcb_generate_id(server_.get());
        xcb_create_window(server_.get(), XCB_COPY_FROM_PARENT, window_, server_.root(),
                          static_cast<int16_t>(corner.x + kBesidePanels),
                          static_cast<int16_t>(corner.y + kBesidePanels), 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                          XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
    }
    void blink() {
        if (!window_) return;
        shown_ = !shown_;
        shown_ ? xcb_map_window(server_.get(), window_) : xcb_unmap_window(server_.get(), window_);
        xcb_flush(server_.get());
    }

private:
    XServer server_;  // takes the window along
    xcb_window_t window_ = 0;
    bool shown_ = false;
};

class Stream : public CastStream {
public:
    ~Stream() override {
        if (loop_) pw_thread_loop_stop(loop_);
        if (stream_) pw_stream_destroy(stream_);
        if (core_) pw_core_disconnect(core_);
        if (context_) pw_context_destroy(context_);
        if (loop_) pw_thread_loop_destroy(loop_);
    }

    base::Result<> start(base::Fd remote, uint32_t node, const Point& corner) {
        loop_ = pw_thread_loop_new("kv-screen", nullptr);
        context_ = loop_ ? pw_context_new(pw_thread_loop_get_loop(loop_), nullptr, 0) : nullptr;
        core_ = context_ ? pw_context_connect_fd(context_, remote.release(), nullptr, 0) : nullptr;
        if (!core_) return base::fail("PipeWire не ответил");
        stream_ = pw_stream_new(core_, "Korvel",
                                pw_properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY,
                                                  "Capture", PW_KEY_MEDIA_ROLE, "Screen", nullptr));
        if (!stream_) return base::fail("PipeWire не дал потока");
        due_ = pw_loop_add_timer(
            pw_thread_loop_get_loop(loop_),
            [](void* self, uint64_t) { static_cast<Stream*>(self)->hand_over_if_due(); }, this);
        pw_stream_add_listener(stream_, &listener_, &events(), this);
        if (!connect(node) || pw_thread_loop_start(loop_) != 0)
            return base::fail("PipeWire не начал показ экрана");
        Speck speck(corner);
        for (const auto end = Clock::now() + std::chrono::seconds(kFirstPicture); Clock::now() < end;) {
            {
                const Lock lock(*this);
                if (lost_) return std::unexpected(*lost_);
                if (picture_) return {};
            }
            base::sleep_ms(kBlink);
            speck.blink();
        }
        return base::fail("рабочий стол не дал ни кадра за {} с", kFirstPicture);
    }

    Size size() const override {
        const Lock lock(*this);
        return Size(shown_.width, shown_.height);
    }
    std::optional<Point> pointer() const override {
        const Lock lock(*this);
        if (!pointer_ || lost_) return std::nullopt;
        return Point(pointer_->x - shown_.x, pointer_->y - shown_.y);
    }
    bool ended() const override {
        const Lock lock(*this);
        return lost_.has_value();
    }
    void end(base::Error reason) override {
        const Lock lock(*this);
        lose(std::move(reason));
    }

    std::unique_ptr<PictureStream> watch(const Rect& part, int width, int height,
                                         PictureHandler handler) override {
        auto watcher =
            std::make_unique<Watcher>(*this, part, PictureMaker(width, height), std::move(handler));
        const Lock lock(*this);
        watcher_ = watcher.get();
        is_new_ = picture_ != nullptr;
        taken_ = watcher_->since;
        wake_in(1ns);
        return watcher;
    }

private:
    // The loop runs its callbacks under it, too.
    class Lock {
    public:
        explicit Lock(const Stream& stream) : loop_(stream.loop_) { pw_thread_loop_lock(loop_); }
        ~Lock() { pw_thread_loop_unlock(loop_); }
        Lock(const Lock&) = delete;

    private:
        pw_thread_loop* loop_;
    };

    struct Watcher : PictureStream {
        Watcher(Stream& stream, const Rect& part, PictureMaker maker, PictureHandler handler)
            : stream(stream), part(part), maker(std::move(maker)), handler(std::move(handler)) {}
        ~Watcher() override {
            const Lock lock(stream);
            if (stream.watcher_ == this) stream.watcher_ = nullptr;
        }
        Stream& stream;
        const Rect part;
        PictureMaker maker;
        const PictureHandler handler;
        const Clock::time_point since = Clock::now();
        FrameTicks last{-1};  // that a picture was handed over for
        bool told = false;
    };

    static const pw_stream_events& events() {
        static const pw_stream_events events{
            .version = PW_VERSION_STREAM_EVENTS,
            .state_changed =
                [](void* self, pw_stream_state before, pw_stream_state now, const char* error) {
                    static_cast<Stream*>(self)->on_state(before, now, error);
                },
            .param_changed =
                [](void* self, uint32_t id, const spa_pod* param) {
                    if (param && id == SPA_PARAM_Format) static_cast<Stream*>(self)->on_format(param);
                },
            .remove_buffer =
                [](void* self, pw_buffer* buffer) {
                    auto& held = static_cast<Stream*>(self)->picture_;
                    if (held == buffer) held = nullptr;
                },
            .process = [](void* self) { static_cast<Stream*>(self)->on_pictures(); },
        };
        return events;
    }

    bool connect(uint32_t node) {
        const spa_rectangle usual{1920, 1080}, smallest{1, 1}, largest{16384, 16384};
        const spa_fraction when_it_changes{0, 1}, wanted{60, 1}, slowest{1, 1}, fastest{240, 1};
        Pod pod;
        const spa_pod* format = pod.object(
            SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType,
            SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),
            SPA_FORMAT_VIDEO_format,
            SPA_POD_CHOICE_ENUM_Id(3, SPA_VIDEO_FORMAT_BGRA, SPA_VIDEO_FORMAT_BGRA, SPA_VIDEO_FORMAT_BGRx),
            SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usual, &smallest, &largest),
            SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&when_it_changes), SPA_FORMAT_VIDEO_maxFramerate,
            SPA_POD_CHOICE_RANGE_Fraction(&wanted, &slowest, &fastest));
        return pw_stream_connect(
                   stream_, PW_DIRECTION_INPUT, node,
                   static_cast<pw_stream_flags>(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS),
                   &format, 1) == 0;
    }

    void on_state(pw_stream_state before, pw_stream_state now, const char* error) {
        if (now == PW_STREAM_STATE_ERROR || (now == PW_STREAM_STATE_UNCONNECTED && before > now))
            lose({error ? error : "показ экрана прервался"}, kLastWord);
    }

    void on_format(const spa_pod* param) {
        spa_format_video_raw_parse(param, &format_);
        Pod pod;
        const auto meta = [&](spa_meta_type type, size_t size) {
            return pod.object(SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type,
                              SPA_POD_Id(type), SPA_PARAM_META_size, SPA_POD_Int(static_cast<int>(size)));
        };
        const spa_pod* params[] = {
            // Memory that can be read, and one to keep while others fill.
            pod.object(SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
                       SPA_POD_CHOICE_RANGE_Int(6, 3, 16), SPA_PARAM_BUFFERS_dataType,
                       SPA_POD_CHOICE_FLAGS_Int((1 << SPA_DATA_MemFd) | (1 << SPA_DATA_MemPtr))),
            pod.object(SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type,
                       SPA_POD_Id(SPA_META_Cursor), SPA_PARAM_META_size,
                       SPA_POD_CHOICE_RANGE_Int(static_cast<int>(pointer_room(64)),
                                                static_cast<int>(pointer_room(0)),
                                                static_cast<int>(pointer_room(kPointerSide)))),
            meta(SPA_META_VideoCrop, sizeof(spa_meta_region)),
            meta(SPA_META_Header, sizeof(spa_meta_header))};
        pw_stream_update_params(stream_, params, std::size(params));
    }

    // ---- The loop's thread

    void on_pictures() {
        while (pw_buffer* buffer = pw_stream_dequeue_buffer(stream_)) {
            read_pointer(*buffer->buffer);
            if (!has_picture(*buffer->buffer)) {
                pw_stream_queue_buffer(stream_, buffer);
                continue;
            }
            const auto taken = time_of(*buffer->buffer);
            if (is_awaited() && taken > time_of_tick()) hand_over();
            if (picture_) pw_stream_queue_buffer(stream_, picture_);
            picture_ = buffer;
            shown_ = shown_part(*buffer->buffer);
            taken_ = taken;
            is_new_ = true;
        }
        hand_over_if_due();
    }

    template <class Meta>
    static const Meta* meta_of(const spa_buffer& buffer, spa_meta_type type) {
        return static_cast<const Meta*>(spa_buffer_find_meta_data(&buffer, type, sizeof(Meta)));
    }

    void read_pointer(const spa_buffer& buffer) {
        const auto* cursor = meta_of<spa_meta_cursor>(buffer, SPA_META_Cursor);
        if (!cursor) return;
        pointer_ = spa_meta_cursor_is_valid(cursor) ? std::optional(cursor->position) : std::nullopt;
    }

    // Some only tell where the pointer is.
    bool has_picture(const spa_buffer& buffer) const {
        const spa_data& data = buffer.datas[0];
        if (buffer.n_datas == 0 || !data.data || (data.chunk->flags & SPA_CHUNK_FLAG_CORRUPTED)) return false;
        const uint64_t row = uint64_t{format_.size.width} * 4;
        return data.chunk->size > 0 && data.chunk->stride > 0 &&
               row <= static_cast<uint64_t>(data.chunk->stride) &&
               data.chunk->offset + static_cast<uint64_t>(data.chunk->stride) * (format_.size.height - 1) +
                       row <=
                   data.maxsize;
    }

    // A window comes in a picture that is as large as the screen, with its shadow around it.
    Box shown_part(const spa_buffer& buffer) const {
        const Box whole{0, 0, static_cast<int>(format_.size.width), static_cast<int>(format_.size.height)};
        const auto* crop = meta_of<spa_meta_region>(buffer, SPA_META_VideoCrop);
        if (!crop || !spa_meta_region_is_valid(crop)) return whole;
        const Box part = common(
            whole, {crop->region.position.x, crop->region.position.y,
                    static_cast<int>(crop->region.size.width), static_cast<int>(crop->region.size.height)});
        if (part.is_empty()) return whole;
        return format_.format == SPA_VIDEO_FORMAT_BGRA ? without_shadow(buffer.datas[0], part) : part;
    }

    // What lets nothing shine through along the two lines in the middle.
    static Box without_shadow(const spa_data& data, const Box& part) {
        const auto solid = [&](int x, int y) {
            return static_cast<const uint8_t*>(
                       data.data)[data.chunk->offset + static_cast<ptrdiff_t>(y) * data.chunk->stride +
                                  x * 4 + 3] == 255;
        };
        int left = part.x, right = part.x + part.width - 1, top = part.y, bottom = part.y + part.height - 1;
        const int x = (left + right) / 2, y = (top + bottom) / 2;
        while (left < right && !solid(left, y)) ++left;
        while (right > left && !solid(right, y)) --right;
        while (top < bottom && !solid(x, top)) ++top;
        while (bottom > top && !solid(x, bottom)) --bottom;
        const Box inside{left, top, right - left + 1, bottom - top + 1};
        return inside.width > 1 && inside.height > 1 ? inside : part;
    }

    static Clock::time_point time_of(const spa_buffer& buffer) {
        const auto now = Clock::now();
        const auto* header = meta_of<spa_meta_header>(buffer, SPA_META_Header);
        const Clock::time_point told{std::chrono::nanoseconds(header ? header->pts : 0)};
        return told <= now && now - told < kOldest ? told : now;
    }

    void wake_in(std::chrono::nanoseconds time) {
        timespec value{.tv_sec = 0, .tv_nsec = std::max<long>(time.count(), 1)};
        pw_loop_update_timer(pw_thread_loop_get_loop(loop_), due_, &value, nullptr, false);
    }

    bool is_awaited() const { return watcher_ && !lost_ && picture_ && is_new_; }

    // The desktop draws in a rhythm of its own. Each tick of the video gets what the screen showed then: the
    // last picture before it.
    FrameTicks tick() const {
        return std::max(std::chrono::ceil<FrameTicks>(taken_ - watcher_->since),
                        watcher_->last + FrameTicks(1));
    }
    Clock::time_point time_of_tick() const {
        return watcher_->since + std::chrono::duration_cast<Clock::duration>(tick());
    }

    void hand_over_if_due() {
        if (watcher_ && lost_) return tell_loss();
        if (!is_awaited()) return;
        const auto left = time_of_tick() + kOnItsWay - Clock::now();
        if (left > 0ns) return wake_in(left);
        hand_over();
    }

    void hand_over() {
        const auto time = time_of_tick();
        watcher_->last = tick();
        is_new_ = false;
        const spa_data& data = picture_->buffer->datas[0];
        const Rect& part = watcher_->part;
        const int x = static_cast<int>(std::lround(part.x * shown_.width)),
                  y = static_cast<int>(std::lround(part.y * shown_.height));
        const Pixels pixels{
            static_cast<const uint8_t*>(data.data) + data.chunk->offset +
                static_cast<ptrdiff_t>(shown_.y + y) * data.chunk->stride + (shown_.x + x) * 4,
            data.chunk->stride,
            std::clamp(static_cast<int>(std::lround(part.width * shown_.width)), 1, shown_.width - x),
            std::clamp(static_cast<int>(std::lround(part.height * shown_.height)), 1, shown_.height - y)};
        watcher_->handler.picture(watcher_->maker.make(pixels, time));
    }

    void lose(base::Error reason, std::chrono::nanoseconds told_after = 1ns) {
        if (lost_ && !reason.cancelled()) return;
        lost_ = std::move(reason);
        wake_in(told_after);
    }
    void tell_loss() {
        if (!std::exchange(watcher_->told, true) && watcher_->handler.lost) watcher_->handler.lost(*lost_);
    }

    pw_thread_loop* loop_ = nullptr;
    pw_context* context_ = nullptr;
    pw_core* core_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook listener_{};
    spa_source* due_ = nullptr;

    // Under the lock.
    spa_video_info_raw format_{};
    pw_buffer* picture_ = nullptr;  // the newest, kept until the next one comes
    Box shown_;                     // of its pixels
    Clock::time_point taken_;
    bool is_new_ = false;  // to the watcher
    std::optional<spa_point> pointer_;
    std::optional<base::Error> lost_;
    Watcher* watcher_ = nullptr;
};

}  // namespace

base::Result<std::unique_ptr<CastStream>> CastStream::open(base::Fd remote, uint32_t node,
                                                           const Point& corner) {
    if (auto loaded = load_pipewire(); !loaded) return base::pass(loaded);
    auto stream = std::make_unique<Stream>();
    if (auto started = stream->start(std::move(remote), node, corner); !started) return base::pass(started);
    return stream;
}

}  // namespace platform::native
