// first_paint PROGRAM [ARGUMENT…]: starts the program, prints the milliseconds until a big window of it shows
// a page (more than a few colours), and ends it. Looks from outside, so that all programs are measured alike.
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <optional>
#include <set>

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto kLimit = std::chrono::seconds(240);
constexpr int kWidth = 600, kHeight = 600;  // smaller windows aren't the main one
constexpr size_t kColours = 8;              // of smooth letters

int ignore_error(Display*, XErrorEvent*) {
    return 0;
}  // windows come and go while we look

bool shows_page(Display* display, Window window) {
    XWindowAttributes place;
    if (!XGetWindowAttributes(display, window, &place) || place.map_state != IsViewable) return false;
    if (place.width < kWidth || place.height < kHeight) return false;
    XImage* image = XGetImage(display, window, 0, 0, place.width, place.height, AllPlanes, ZPixmap);
    if (!image) return false;
    std::set<unsigned long> colours;
    for (int y = 0; y < image->height && colours.size() <= kColours; ++y)
        for (int x = 0; x < image->width && colours.size() <= kColours; ++x)
            colours.insert(XGetPixel(image, x, y));
    XDestroyImage(image);
    return colours.size() > kColours;
}

bool any_shows_page(Display* display) {
    Window root, parent, *children = nullptr;
    unsigned count = 0;
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
    bool found = false;
    for (unsigned i = 0; i < count && !found; ++i) found = shows_page(display, children[i]);
    if (children) XFree(children);
    return found;
}

}  // namespace

int main(int argc, char** argv) {
    Display* display = XOpenDisplay(nullptr);
    if (argc < 2 || !display) return std::fputs("first_paint PROGRAM [ARGUMENT…]\n", stderr), 2;
    XSetErrorHandler(ignore_error);
    if (any_shows_page(display)) return std::fputs("another big window is open on this display\n", stderr), 2;
    auto start = Clock::now();
    pid_t child = 0;
    if (posix_spawn(&child, argv[1], nullptr, nullptr, argv + 1, environ) != 0)
        return std::perror(argv[1]), 1;
    std::optional<Clock::duration> painted;
    while (!painted && Clock::now() - start < kLimit) {
        if (any_shows_page(display)) painted = Clock::now() - start;
        usleep(2000);
    }
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    if (!painted) return std::fputs("no page was painted\n", stderr), 1;
    std::printf("%lld\n", static_cast<long long>(
                              std::chrono::duration_cast<std::chrono::milliseconds>(*painted).count()));
}
