#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <string_view>

#include "vst_host/host/vst2_abi.h"

// A VST2 shell of effects that misbehave. All multiply the sound by their one parameter, 0.5 at first; the id
// tells what else they do. A copy named "hang.so", "crash.so" or "flood.so" does that as soon as it is
// loaded.
namespace {

using namespace vst_host::vst2;

enum Kind {
    kTheShell,
    kPlain,
    kLate,
    kNotANumber,
    kChatty,
    kCrashing,
    kHanging,
    kFlooding,
    kWide,
    kHuge,
    kKinds
};
constexpr const char* kNames[] = {"",         "plain",   "late",     "nan",  "chatty",
                                  "crashing", "hanging", "flooding", "wide", "huge"};
constexpr int kDelay = 100, kWidePorts = 100, kFramesToLive = 48000;

Effect effect;
float gain = 0.5f;
int frames_done = 0, listed = 0;
bool clings = false;  // hangs when it is to close
std::deque<float> delayed(2 * kDelay);

[[noreturn]] void hang() {
    for (;;) ::pause();
}

[[noreturn]] void flood() {
    for (;;) std::puts("kv-progress: 0.5\nkv-done");
}

float shape(float sample) {
    if (effect.unique_id == kNotANumber && sample < 0) return NAN;
    if (effect.unique_id != kLate) return sample;
    delayed.push_back(sample);
    sample = delayed.front();
    delayed.pop_front();
    return sample;
}

void process(Effect*, float** inputs, float** outputs, int32_t frames) {
    const bool time_is_up = (frames_done += frames) > kFramesToLive;
    if (effect.unique_id == kCrashing && time_is_up) std::abort();
    if (effect.unique_id == kHanging && time_is_up) hang();
    if (effect.unique_id == kFlooding) flood();
    if (effect.unique_id == kLate) effect.initial_delay = kDelay;
    if (effect.unique_id == kChatty) std::printf("kv-classes: %d\n", std::getchar()), std::fflush(stdout);
    for (int i = 0; i < frames; ++i)
        for (int port = 0; port < effect.outputs; ++port) outputs[port][i] = shape(inputs[port][i]) * gain;
}

intptr_t dispatch(Effect*, int32_t order, int32_t, intptr_t, void* pointer, float) {
    constexpr size_t kHugeChunk = 256 << 20;
    if (order == kClose && clings) hang();
    if (order == kGetCategory) return effect.unique_id == kTheShell ? kShell : 1;
    if (order == kGetVendor) std::strcpy(static_cast<char*>(pointer), " Tests \xff");
    if (order == kGetChunk) {  // small when its window opens
        static int asked = 0;
        const size_t size = ++asked == 1 ? 1 : kHugeChunk;
        return *static_cast<void**>(pointer) = std::calloc(size, 1), size;
    }
    if (order != kShellGetNext || ++listed == kKinds) return 0;
    std::strcpy(static_cast<char*>(pointer), kNames[listed]);
    return listed;
}

}  // namespace

extern "C" Effect* VSTPluginMain(Call* host) {
    Dl_info self{};
    ::dladdr(&effect, &self);
    const std::string_view file = self.dli_fname;
    if (file.ends_with("/hang.so")) hang();
    if (file.ends_with("/crash.so")) std::abort();
    clings = file.ends_with("/cling.so");
    if (file.ends_with("/flood.so")) flood();

    const auto id = static_cast<int32_t>(host(nullptr, kCurrentId, 0, 0, nullptr, 0));
    effect = {.magic = kMagic,
              .dispatcher = dispatch,
              .set_parameter = [](Effect*, int32_t, float value) { gain = value; },
              .get_parameter = [](Effect*, int32_t) { return gain; },
              .parameters = 1,
              .inputs = id == kWide ? kWidePorts : 2,
              .outputs = id == kWide ? kWidePorts : 2,
              .flags = id == kHuge    ? kHasEditor | kSettingsAreChunk
                       : id == kPlain ? kHasEditor
                                      : 0,
              .unique_id = id < kKinds ? id : kTheShell,
              .process_replacing = process};
    return &effect;
}
