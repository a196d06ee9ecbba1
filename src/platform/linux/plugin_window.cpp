#include "platform/plugin_window.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/time.h"
#include "platform/identity.h"

// Last: its macros have names that other headers use.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace platform {

namespace {

using Size = PluginWindow::Size;

constexpr Size kSmallest{80, 60}, kLargest{8000, 8000};
constexpr int64_t kLongestShowingMs = 5000;

Size limited(Size size) {
    return {std::clamp(size.width, kSmallest.width, kLargest.width),
            std::clamp(size.height, kSmallest.height, kLargest.height)};
}

class X11Window final : public PluginWindow {
public:
    X11Window(Display* display, const std::string& title, Size size, bool resizable)
        : display_(display), resizable_(resizable), size_(limited(size)) {
        const unsigned long black = BlackPixel(display_, DefaultScreen(display_));
        window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, size_.width, size_.height,
                                      0, black, black);
        XSelectInput(display_, window_, StructureNotifyMask);
        XSetWMProtocols(display_, window_, &close_request_, 1);
        introduce(title);
        resize(size_);
    }

    // The connection stays open: plug-ins leave hooks in the library that closing it would run.
    ~X11Window() override {
        XDestroyWindow(display_, window_);
        XSync(display_, False);
    }

    void* handle() const override { return reinterpret_cast<void*>(window_); }

    void resize(Size size) override {
        size_ = limited(size);
        const Size least = resizable_ ? kSmallest : size_, most = resizable_ ? kLargest : size_;
        XSizeHints hints{.flags = PMinSize | PMaxSize,
                         .min_width = least.width,
                         .min_height = least.height,
                         .max_width = most.width,
                         .max_height = most.height};
        XSetWMNormalHints(display_, window_, &hints);
        XResizeWindow(display_, window_, size_.width, size_.height);
        XSync(display_,
              False);  // the plug-in has a connection of its own and must find the window as it is now
        take_events();
        user_resize_.reset();
        size_ = limited(size);
    }

    void show() override {
        XMapRaised(display_, window_);
        for (const int64_t start = base::steady_millis();
             !mapped_ && base::steady_millis() - start < kLongestShowingMs;)
            wait(kTurn, {});
    }

    std::vector<int> wait(std::chrono::milliseconds time, std::span<const int> fds) override {
        std::vector<pollfd> watched{{ConnectionNumber(display_), POLLIN, 0}};
        for (int fd : fds) watched.push_back({fd, POLLIN, 0});
        ::poll(watched.data(), watched.size(), XPending(display_) ? 0 : static_cast<int>(time.count()));
        take_events();
        std::vector<int> ready;
        for (const pollfd& one : std::span(watched).subspan(1))
            if (one.revents & (POLLIN | POLLHUP)) ready.push_back(one.fd);
        return ready;
    }

    bool closed() const override { return closed_; }
    std::optional<Size> take_user_resize() override { return std::exchange(user_resize_, std::nullopt); }

private:
    Atom atom(const char* name) const { return XInternAtom(display_, name, False); }

    void set_number(const char* property, Atom type, unsigned long value) {
        XChangeProperty(display_, window_, atom(property), type, 32, PropModeReplace,
                        reinterpret_cast<unsigned char*>(&value), 1);
    }

    void introduce(const std::string& title) {
        for (const char* property : {"_NET_WM_NAME", "WM_NAME"})
            XChangeProperty(display_, window_, atom(property), atom("UTF8_STRING"), 8, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(title.data()),
                            static_cast<int>(title.size()));
        std::string name = "korvel-plugin", program = kApplicationName;
        XClassHint owner{name.data(), program.data()};
        XSetClassHint(display_, window_, &owner);
        set_number("_NET_WM_PID", XA_CARDINAL, static_cast<unsigned long>(::getpid()));
        // Window managers centre a dialog on the monitor where the user is, and tiling ones leave its size
        // alone.
        set_number("_NET_WM_WINDOW_TYPE", XA_ATOM, atom("_NET_WM_WINDOW_TYPE_DIALOG"));
    }

    void take_events() {
        for (XEvent event; XPending(display_);) {
            XNextEvent(display_, &event);
            mapped_ |= event.type == MapNotify;
            closed_ |=
                event.type == DestroyNotify ||
                (event.type == ClientMessage && static_cast<Atom>(event.xclient.data.l[0]) == close_request_);
            if (event.type == ConfigureNotify) note_size({event.xconfigure.width, event.xconfigure.height});
        }
    }

    void note_size(Size size) {
        if (std::exchange(size_, size) != size && resizable_) user_resize_ = size;
    }

    Display* const display_;
    const bool resizable_;
    Atom close_request_ = atom("WM_DELETE_WINDOW");
    Window window_ = 0;
    Size size_;  // as last set or seen
    std::optional<Size> user_resize_;
    bool mapped_ = false, closed_ = false;
};

}  // namespace

base::Result<std::unique_ptr<PluginWindow>> PluginWindow::open(const std::string& title, Size size,
                                                               bool resizable) {
    Display* display = XOpenDisplay(nullptr);
    if (!display) return base::fail("Окну плагина нужен экран X11 (или XWayland), а его нет.");
    // By default a slip of the plug-in's drawing would end the process, and the settings wouldn't be saved.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    return std::make_unique<X11Window>(display, title, size, resizable);
}

}  // namespace platform
