#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "asr/asr.h"
#include "asr_load/asr_load.h"

// Short phrases are recognised while the user speaks. One thread holds the model, keeps it between phrases
// and lets it go when it wasn't needed for a while.
namespace live_asr {

using LoadEngine = std::function<base::Result<std::shared_ptr<asr::AsrEngine>>(
    const std::string& repo, const std::string& language, bool accelerate)>;

// What tests replace.
struct Parts {
    LoadEngine load = asr_load::shared_engine;
    std::function<std::chrono::milliseconds()> idle = asr_load::idle_limit;
};

// May be used from any thread. Destroying it waits for the request in work.
class LiveAsr {
public:
    explicit LiveAsr(Parts parts = {});
    ~LiveAsr();
    LiveAsr(const LiveAsr&) = delete;

    // Waits for the words, and calls the recognition off when the time is up.
    base::Result<asr::Segments> transcribe(std::vector<float> samples,
                                           std::shared_ptr<asr::Speaker> speaker = {},
                                           std::chrono::milliseconds limit = std::chrono::minutes(1));
    void unload();  // frees the model after the requests before it; doesn't wait

    bool busy() const;
    float real_time_factor() const;  // recognition time for a second of sound, 0 before the first
    std::optional<std::string> engine_key() const;  // "model|language|device" of the loaded model

private:
    struct State;
    std::unique_ptr<State> state_;
    base::Thread thread_;
};

}  // namespace live_asr
