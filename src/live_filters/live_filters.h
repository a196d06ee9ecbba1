#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "base/time.h"
#include "ffmpeg/ffmpeg.h"
#include "record_files/working_files.h"

// Chains of sound filters on one track, while it is recorded and when it is exported. The converter does the
// built-in filters, the plug-in host the others; between them go stereo frames of floats, 48,000 a second.
namespace live_filters {

namespace fs = std::filesystem;
using base::Result;

// ---- A chain, as the pages store it. Levels are decibels, times milliseconds.

struct Gain {
    double db = 0;
};
struct Invert {};
struct Noise {
    bool speex = false;  // false: the denoise model
    int suppress_level = -30;
};
struct Gate {
    double open_threshold = -26, close_threshold = -32;
    int attack_time = 25, hold_time = 200, release_time = 150;
};
struct Expander {
    double ratio = 2, threshold = -40, output_gain = 0;
    int attack_time = 10, release_time = 50;
    bool rms = true;  // false: peaks
};
struct Compressor {
    double ratio = 10, threshold = -18, output_gain = 0;
    int attack_time = 6, release_time = 60;
};
struct Limiter {
    double threshold = -6;
    int release_time = 60;
};
struct Equaliser {
    double low = 0, mid = 0, high = 0;
};
struct Plugin {
    std::string path;  // as stored: see resolve_plugins
    std::string cid;
    std::string name;
};
using Effect = std::variant<Gain, Invert, Noise, Gate, Expander, Compressor, Limiter, Equaliser, Plugin>;

struct AudioFilter {
    std::string id;
    bool on = true;
    Effect effect;

    const Plugin* plugin() const { return std::get_if<Plugin>(&effect); }  // null for a built-in filter
};
using FilterChain = std::vector<AudioFilter>;

Result<FilterChain> parse_chain(const base::Json& value);  // the error names the first problem, for the log
FilterChain switched_on(FilterChain chain);

// Before a chain runs: gives its plug-ins the paths to load. Those that aren't in a plug-in folder are taken
// out of the chain and are the answer.
FilterChain resolve_plugins(FilterChain& chain);

// ---- Steps: one child process each

// One plug-in, or built-in filters that follow each other. Filters that are off or do nothing are in none.
using FilterStep = std::span<const AudioFilter>;
std::vector<FilterChain> split_runs(const FilterChain& chain);
std::string ffmpeg_graph(FilterStep step);  // from [src] to [o]

// Graphs name the model by this bare name: the converter must work in a folder that holds it.
inline constexpr const char* kDenoiseModel = "std.rnnn";
Result<fs::path> ensure_denoise_model();  // such a folder, in the data folder

// ---- While recording

struct LiveChain {
    FilterChain filters;  // switched on, plug-ins resolved; at least one step
    base::Json stored;    // as it stands in the defaults
};
std::optional<LiveChain> load_chain(std::string_view track);  // of the default look; "mic" or "sys"

// Appends interleaved samples to a file of 16-bit samples, which is complete once the writer is destroyed.
using SampleWriter = std::move_only_function<void(std::span<const float>)>;

struct LiveTrack {
    fs::path path;
    unsigned channels = 1;  // or 2
    SampleWriter filtered;  // into path; called on a thread of the run
    SampleWriter clean;     // into clean_copy_path(path); called by feed
};
using record_files::clean_copy_path;

struct LiveTrackResult {
    std::optional<uint64_t>
        fallback_ms;  // where the filtered sound stops; nothing: the chain worked to the end
    std::string reason;
    std::string filter_id;  // to blame
    base::Json chain;       // as stored
};

// One track on its way through a chain. Whatever the chain does, no sound is lost: it is given up, and at the
// end the track is completed from the clean copy.
class LiveFilterRun {
public:
    static Result<std::unique_ptr<LiveFilterRun>> start(LiveChain chain, LiveTrack track,
                                                        const base::Clock& clock = base::steady_clock());
    virtual ~LiveFilterRun() = default;  // finishes

    virtual void feed(std::span<const float> samples) = 0;  // from the capture's thread; never waits
    virtual bool gave_up() const = 0;
    virtual LiveTrackResult finish() = 0;  // after the last feed; waits at most about 20 s
};

// ---- For an export or a preview

struct TrackSource {
    fs::path file;
    size_t stream = 0;  // among its sound streams
    bool mono = false;
    uint64_t length_ms = 0;            // of what is rendered
    std::optional<uint64_t> start_ms;  // only length_ms from here on; nothing: all of it
    bool surround = false;             // more than two channels
};

struct OfflineRender {
    fs::path converter;
    fs::path folder;  // the caller's, who also removes what is left in it
    TrackSource source;
    FilterChain chain;  // plug-ins resolved
    fs::path anchor;    // beside which the plug-ins' settings lie
    std::string track;  // "mic", "sys", "mix": for file names and the log
    std::function<void(double fraction)> on_progress = {};
};

struct RenderFailure {
    base::Error error;           // may be of the cancelled kind
    std::string filter_id = {};  // empty: no filter is to blame
    bool plugin_crashed = false;
};

// The answer is the name of a file in the folder: raw stereo floats, 48,000 frames a second.
std::expected<std::string, RenderFailure> render_offline(const OfflineRender& render,
                                                         const ffmpeg::FfmpegControl& control);

}  // namespace live_filters
