#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/threads.h"

// Speech becomes timed words: one engine interface before four families of models; asr_load makes them.
namespace asr {

namespace fs = std::filesystem;

// A recognised word; times are seconds from the first sample.
struct AsrSegment {
    std::string text;
    float start = 0;
    float end = 0;
    bool operator==(const AsrSegment&) const = default;
};
using Segments = std::vector<AsrSegment>;

// All words so far and the part that is done (0 to 1), on the caller's thread; false ends the work.
using AsrProgress = std::function<bool(const Segments& so_far, float done)>;

// Somebody whose phrases come one by one. A short phrase may not tell its language: then it is that of those
// before.
struct Speaker {
    std::string language = "ru";      // at first that of the program's pages
    std::atomic<bool> hurry = false;  // the phrase comes late: time counts more than the last word
};

// Samples are mono, 16,000 a second. Several threads may use one engine: the model is large. Destroying it
// frees the model.
class AsrEngine {
public:
    virtual ~AsrEngine();

    // Ends with the cancelled error when the callback answers false, and soon after the flag is set. Without
    // a speaker the recording stands for itself.
    virtual base::Result<Segments> transcribe_with_progress(std::span<const float> samples,
                                                            const AsrProgress& progress,
                                                            const base::CancelFlag& cancel = {},
                                                            Speaker* speaker = nullptr) = 0;
    base::Result<Segments> transcribe(std::span<const float> samples, const base::CancelFlag& cancel = {},
                                      Speaker* speaker = nullptr) {
        return transcribe_with_progress(
            samples, [](const Segments&, float) { return true; }, cancel, speaker);
    }

    // How many pieces of a long recording are recognised together. Words and callbacks keep their order.
    int pieces_at_once = 1;
};

// What the settings want for live recognition.
struct ModelChoice {
    std::string repo;
    std::string language;
    bool accelerate = false;  // on Linux the runtime has no accelerator, so the processor computes anyway
};
ModelChoice current_model_choice();

// A feature graph that ships with the program: in "resources" beside the program or above it.
std::optional<fs::path> find_preprocessor(std::string_view name);

}  // namespace asr
