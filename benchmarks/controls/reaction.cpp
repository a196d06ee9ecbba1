// bench_reaction X Y key NAME | click | move X Y: does that as the user would, and prints the milliseconds
// until the screen's pixel at X, Y has another colour.
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

#include <chrono>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

unsigned long pixel(Display* display, int x, int y) {
    XImage* image = XGetImage(display, DefaultRootWindow(display), x, y, 1, 1, AllPlanes, ZPixmap);
    const unsigned long colour = XGetPixel(image, 0, 0) & 0xffffff;
    XDestroyImage(image);
    return colour;
}

void act(Display* display, const std::vector<std::string>& words) {
    if (words[0] == "move")
        XTestFakeMotionEvent(display, 0, std::stoi(words.at(1)), std::stoi(words.at(2)), 0);
    for (Bool down : {True, False}) {
        if (words[0] == "click") XTestFakeButtonEvent(display, 1, down, 0);
        if (words[0] == "key")
            XTestFakeKeyEvent(display, XKeysymToKeycode(display, XStringToKeysym(words.at(1).c_str())), down,
                              0);
    }
}

}  // namespace

int main(int count, char** words) {
    Display* display = XOpenDisplay(nullptr);
    if (!display || count < 4) return 2;
    const int x = std::stoi(words[1]), y = std::stoi(words[2]);
    const unsigned long before = pixel(display, x, y);
    const auto begun = std::chrono::steady_clock::now();
    act(display, {words + 3, words + count});
    // A window is black before its page shows.
    for (auto now = before; now == before || now == 0; now = pixel(display, x, y)) {
        if (std::chrono::steady_clock::now() - begun > 240s) return 1;
        std::this_thread::sleep_for(1ms);
    }
    std::printf("%ld\n", static_cast<long>((std::chrono::steady_clock::now() - begun) / 1ms));
}
