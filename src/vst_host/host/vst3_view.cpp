#include <fcntl.h>

#include <algorithm>

#include "base/time.h"
#include "platform/plugin_window.h"
#include "vst_host/host/vst3_objects.h"

namespace vst_host::vst3 {

namespace {

using platform::PluginWindow;

PluginWindow::Size size_of(const ViewRect& rect) {
    auto extent = [](int64_t from, int64_t to) {
        return static_cast<int>(std::clamp<int64_t>(to - from, 0, INT32_MAX));
    };
    return {extent(rect.left, rect.right), extent(rect.top, rect.bottom)};
}

// On Linux a view has no event loop of its own: the host watches its descriptors and runs its timers.
class RunLoop final : public Object<IRunLoop> {
public:
    Status register_event_handler(IEventHandler* handler, int32_t fd) override {
        if (!handler || fd < 0) return kInvalidArgument;
        watches_.push_back(std::make_shared<Watch>(keep(handler), fd));
        return kOk;
    }
    Status register_timer(ITimerHandler* handler, uint64_t milliseconds) override {
        if (!handler) return kInvalidArgument;
        const auto interval = static_cast<int64_t>(std::clamp<uint64_t>(milliseconds, 1, INT32_MAX));
        timers_.push_back(std::make_shared<Timer>(keep(handler), interval, base::steady_millis() + interval));
        return kOk;
    }
    Status unregister_event_handler(IEventHandler* handler) override { return remove(watches_, handler); }
    Status unregister_timer(ITimerHandler* handler) override { return remove(timers_, handler); }

    // Handlers register and unregister while they are called: so copies of the lists are walked, which also
    // keep the called one alive.
    void turn(PluginWindow& window) {
        // A descriptor that the view has closed without a word would end every wait at once.
        std::erase_if(watches_, [](const auto& watch) { return ::fcntl(watch->fd, F_GETFD) < 0; });
        std::vector<int> fds;
        for (const auto& watch : watches_) fds.push_back(watch->fd);
        const std::vector<int> ready = window.wait(time_to_next_timer(), fds);
        for (const auto& watch : std::vector(watches_))
            if (std::ranges::count(ready, watch->fd) && std::ranges::count(watches_, watch))
                watch->handler->on_fd_is_set(watch->fd);
        for (const auto& timer : std::vector(timers_)) {
            if (timer->due > base::steady_millis() || !std::ranges::count(timers_, timer)) continue;
            timer->due = base::steady_millis() + timer->interval;
            timer->handler->on_timer();
        }
    }

private:
    struct Watch {
        Ref<IEventHandler> handler;
        int fd;
    };
    struct Timer {
        Ref<ITimerHandler> handler;
        int64_t interval, due;
    };

    template <class Handler>
    static Ref<Handler> keep(Handler* handler) {
        handler->add_ref();
        return Ref<Handler>(handler);
    }
    static Status remove(auto& list, const IUnknown* handler) {
        return std::erase_if(list, [&](const auto& entry) { return entry->handler.get() == handler; })
                   ? kOk
                   : kFalse;
    }

    std::chrono::milliseconds time_to_next_timer() const {
        int64_t wait = PluginWindow::kTurn.count();
        for (const auto& timer : timers_)
            wait = std::clamp<int64_t>(timer->due - base::steady_millis(), 0, wait);
        return std::chrono::milliseconds(wait);
    }

    std::vector<std::shared_ptr<Watch>> watches_;
    std::vector<std::shared_ptr<Timer>> timers_;
};

class PlugFrame final : public Object<IPlugFrame> {
public:
    explicit PlugFrame(std::unique_ptr<PluginWindow> window) : window_(std::move(window)) {}
    PluginWindow& window() { return *window_; }
    void turn() { loop_->turn(*window_); }

    Status query_interface(const Id* iid, void** object) override {
        return iid && *iid == IRunLoop::kId ? loop_->query_interface(iid, object)
                                            : Object::query_interface(iid, object);
    }
    Status resize_view(IPlugView* view, ViewRect* size) override {
        if (!view || !size) return kInvalidArgument;
        window_->resize(size_of(*size));
        view->on_size(size);
        return kOk;
    }

private:
    std::unique_ptr<PluginWindow> window_;
    Ref<RunLoop> loop_ = make<RunLoop>();
};

class Vst3Editor final : public host::Editor {
public:
    Vst3Editor(Ref<IPlugView> view, std::unique_ptr<PluginWindow> window, std::function<bool()> after_turn)
        : frame_(make<PlugFrame>(std::move(window))),
          view_(std::move(view)),
          after_turn_(std::move(after_turn)) {}

    ~Vst3Editor() override {
        if (attached_) view_->removed();
        view_->set_frame(nullptr);
    }

    bool attach() {
        if (auto scale = query<IContentScale>(*view_)) scale->set_content_scale_factor(1);
        view_->set_frame(frame_.get());
        return attached_ = view_->attached(window().handle(), kX11Window) == kOk;
    }

    PluginWindow& window() override { return frame_->window(); }
    bool tells_of_changes() const override { return true; }

    bool turn() override {
        frame_->turn();
        if (auto size = window().take_user_resize()) {
            ViewRect rect{0, 0, size->width, size->height};
            view_->check_size_constraint(&rect);
            view_->on_size(&rect);
        }
        return after_turn_();
    }

private:
    Ref<PlugFrame> frame_;  // outlives the view
    Ref<IPlugView> view_;
    std::function<bool()> after_turn_;
    bool attached_ = false;
};

}  // namespace

base::Result<std::unique_ptr<host::Editor>> open_view(Ref<IPlugView> view, const std::string& title,
                                                      std::function<bool()> after_turn) {
    if (!view) return base::fail_text(host::kNoEditor);
    if (view->is_platform_type_supported(kX11Window) != kOk)
        return base::fail("Окно плагина не открывается на этой системе.");
    ViewRect rect{0, 0, PluginWindow::kUsualSize.width, PluginWindow::kUsualSize.height};
    view->get_size(&rect);
    auto window = PluginWindow::open(title, size_of(rect), view->can_resize() == kOk);
    if (!window) return base::pass(window);
    auto editor = std::make_unique<Vst3Editor>(std::move(view), std::move(*window), std::move(after_turn));
    if (!editor->attach()) return base::fail("Плагин не показал своё окно.");
    return editor;
}

}  // namespace vst_host::vst3
