#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "asr/asr.h"
#include "audio_in/audio_in.h"
#include "base/time.h"
#include "inject/inject.h"
#include "platform/desktop.h"
#include "platform/emit.h"
#include "platform/machine.h"
#include "platform/main_loop.h"
#include "platform/typing.h"

namespace live_asr {
class LiveAsr;
}

namespace dictation {

struct Recogniser {
    std::function<base::Result<asr::Segments>(std::vector<float> samples, std::chrono::seconds limit)>
        recognise;
    std::function<bool()> installed;  // the model that the settings name
    std::function<bool()> busy;
    std::function<float()> real_time_factor;             // 0: not measured yet
    std::function<std::optional<std::string>()> loaded;  // the key of the model in memory
    std::function<void()> unload;

    bool fast_enough_to_guess() const { return real_time_factor() <= 0.25f; }
};
Recogniser recogniser_of(live_asr::LiveAsr& engine);

// What a dictation takes from the rest of the program, and tests replace.
struct Services {
    platform::Emit emit;
    Recogniser recogniser;
    std::function<base::Result<audio_in::CaptureHandle>(const audio_in::CaptureConfig&,
                                                        audio_in::CaptureSink)>
        open_sound = audio_in::start_capture;
    std::function<base::Result<inject::Target>()> front_target = inject::front_target;
    std::function<base::Result<>(std::string_view, const inject::Target&)> insert = inject::insert_dictation;
    std::function<bool()> must_wait =
        platform::must_wait_for_keys;  // with the insertion, until the keys are up
    std::function<bool()> next_is_held = platform::shortcut_is_held;  // the key, for another dictation
    std::function<base::Result<>(std::string_view)> copy = platform::write_clipboard;
    std::function<void(const std::string& title, const std::string& text)> notify = platform::notify;
    std::function<std::shared_ptr<void>()> keep_screen_on = [] {
        return std::make_shared<platform::ScreenAwake>("Диктовка");
    };
    std::function<void(std::function<void()>)> on_main = platform::post;
    const base::Clock* clock = &base::steady_clock();
};

}  // namespace dictation
