// What the screen's benchmark films: a display full of moving boxes. Its top row holds the bits of a counter,
// so that a repeated frame shows, and one cell that flashes when a beep is heard. Ends with its display.
#include "screen/scene.h"

#include <pulse/simple.h>
#include <xcb/xcb.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <thread>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int kBeepEvery = 101, kBeepLasts = 20;  // blocks of 10 ms; not in step with the frames

std::atomic<Clock::time_point> beep_heard;

void beep() {
    const pa_sample_spec format{PA_SAMPLE_FLOAT32LE, 48'000, 1};
    const pa_buffer_attr buffer{UINT32_MAX, 4 * 48 * 150, UINT32_MAX, UINT32_MAX, UINT32_MAX};
    pa_simple* stream = pa_simple_new(nullptr, "scene", PA_STREAM_PLAYBACK, nullptr, "beeps", &format,
                                      nullptr, &buffer, nullptr);
    std::array<float, 480> block{};
    for (int n = 1; stream; ++n) {
        const bool loud = n >= kBeepEvery && n % kBeepEvery < kBeepLasts;
        for (size_t i = 0; i < block.size(); ++i)
            block[i] = loud ? 0.5f * std::sin(static_cast<float>(i) * 0.1309f) : 0;
        if (n % kBeepEvery == 0)
            beep_heard = Clock::now() + std::chrono::microseconds(pa_simple_get_latency(stream, nullptr));
        if (pa_simple_write(stream, block.data(), sizeof block, nullptr) < 0) return;
    }
}

}  // namespace

int main() {
    xcb_connection_t* server = xcb_connect(nullptr, nullptr);
    if (xcb_connection_has_error(server)) return 1;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
    const xcb_gcontext_t pen = xcb_generate_id(server);
    xcb_create_gc(server, pen, root, 0, nullptr);
    auto fill = [&](uint32_t colour, int x, int y, int width, int height) {
        const xcb_rectangle_t box{static_cast<int16_t>(x), static_cast<int16_t>(y),
                                  static_cast<uint16_t>(width), static_cast<uint16_t>(height)};
        xcb_change_gc(server, pen, XCB_GC_FOREGROUND, &colour);
        xcb_poly_fill_rectangle(server, root, pen, 1, &box);
    };
    auto cell = [&](int n, bool lit) {
        fill(lit ? 0xffffff : 0, n * scene::kCell, 0, scene::kCell, scene::kCell);
    };

    std::thread(beep).detach();
    for (int step = 0; !xcb_connection_has_error(server); ++step) {
        const auto since_beep = Clock::now() - beep_heard.load();
        cell(scene::kCells - 1, since_beep >= 0ms && since_beep < kBeepLasts * 10ms);
        for (int bit = 0; bit + 1 < scene::kCells; ++bit) cell(bit, step >> bit & 1);
        for (int box = step % 8; box < 64; box += 8)
            fill(static_cast<uint32_t>(box * 0x1f3d5b + step / 8 * 0x010203) & 0xffffff,
                 (box * 331 + step * (1 + box % 3) / 2) % scene::kWidth - 100,
                 scene::kCell + box * 173 % (scene::kHeight - scene::kCell), 200, 120);
        std::free(xcb_get_input_focus_reply(server, xcb_get_input_focus(server), nullptr));  // it is drawn
        std::this_thread::sleep_for(2ms);
    }
    std::_Exit(0);
}
