#include <algorithm>
#include <cmath>

#include "live_filters/live_filters.h"

namespace live_filters {

namespace {

constexpr double kLongestGateTime = 9000;  // ms; the converter refuses more
constexpr double kLowestLimit = -24;       // dB; the same

bool audible(double db) {
    return std::abs(db) >= 0.05;
}

double linear(double db) {
    return std::pow(10, db / 20);
}

std::string volume(double db) {
    return fmt::format("volume={:.1f}dB", db);
}

std::string then_volume(double db) {
    return audible(db) ? "," + volume(db) : "";
}

// What the converter is told for each effect; "" when the effect changes nothing at its values.
struct Describe {
    size_t position = 0;  // in the step: keeps the labels of two equalisers apart

    std::string operator()(const Gain& gain) const { return audible(gain.db) ? volume(gain.db) : ""; }

    // With "c=same", FFmpeg 5.1 loses the layout, and arnndn fails behind it.
    std::string operator()(const Invert&) const { return "aeval=exprs=-val(ch):c=stereo"; }

    std::string operator()(const Noise& noise) const {
        if (noise.speex)
            return noise.suppress_level < 0 ? fmt::format("afftdn=nr={}", -noise.suppress_level) : "";
        return fmt::format("arnndn=m={},aeval=exprs='if(isnan(val(ch)),0,val(ch))':c=stereo", kDenoiseModel);
    }

    // The converter's gate has one threshold: the two become its middle and its knee.
    std::string operator()(const Gate& gate) const {
        auto time = [](int ms) { return std::clamp<double>(ms, 0.01, kLongestGateTime); };
        return fmt::format(
            "agate=threshold={:.6f}:ratio=9000:range=0:attack={}:release={}:knee={:.3f}:detection=peak:link="
            "maximum",
            linear((gate.open_threshold + gate.close_threshold) / 2), time(gate.attack_time),
            time(gate.hold_time + gate.release_time),
            std::min(linear(std::abs(gate.open_threshold - gate.close_threshold)), 8.0));
    }

    std::string operator()(const Expander& expander) const {
        return fmt::format(
            "agate=threshold={:.6f}:ratio={}:range=0.001:attack={}:release={}:knee=1:detection={}:link="
            "maximum{}",
            linear(expander.threshold), expander.ratio, expander.attack_time, expander.release_time,
            expander.rms ? "rms" : "peak", then_volume(expander.output_gain));
    }

    std::string operator()(const Compressor& compressor) const {
        return fmt::format(
            "acompressor=threshold={:.6f}:ratio={}:attack={}:release={}:knee=1:detection=peak:link=maximum{}",
            linear(compressor.threshold), std::min(compressor.ratio, 20.0), compressor.attack_time,
            compressor.release_time, then_volume(compressor.output_gain));
    }

    // Below the lowest limit the sound is raised, limited at full scale and lowered again.
    std::string operator()(const Limiter& limiter) const {
        const std::string timing = fmt::format("attack=1:release={}:level=0:latency=1", limiter.release_time);
        if (limiter.threshold >= kLowestLimit)
            return fmt::format("alimiter=limit={:.6f}:{}", linear(limiter.threshold), timing);
        return fmt::format("{},alimiter=limit=1:{},{}", volume(-limiter.threshold), timing,
                           volume(limiter.threshold));
    }

    std::string operator()(const Equaliser& bands) const {
        if (!audible(bands.low) && !audible(bands.mid) && !audible(bands.high)) return "";
        return fmt::format(
            "acrossover=split=800 5000:order=4th[q{0}l][q{0}m][q{0}h];"
            "[q{0}l]{1}[q{0}L];[q{0}m]{2}[q{0}M];[q{0}h]{3}[q{0}H];"
            "[q{0}L][q{0}M][q{0}H]amix=inputs=3:normalize=0[q{0}];[q{0}]anull",
            position, volume(bands.low), volume(bands.mid), volume(bands.high));
    }

    std::string operator()(const Plugin&) const { return ""; }
};

}  // namespace

std::vector<FilterChain> split_runs(const FilterChain& chain) {
    std::vector<FilterChain> steps;
    for (const AudioFilter& filter : chain) {
        if (!filter.on || (!filter.plugin() && std::visit(Describe{}, filter.effect).empty())) continue;
        if (steps.empty() || filter.plugin() || steps.back().front().plugin()) steps.emplace_back();
        steps.back().push_back(filter);
    }
    return steps;
}

std::string ffmpeg_graph(FilterStep step) {
    std::string graph = "[src]aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=stereo";
    for (size_t position = 0; position < step.size(); ++position)
        if (std::string text = std::visit(Describe{position}, step[position].effect); !text.empty())
            graph += "," + text;
    return graph + "[o]";
}

}  // namespace live_filters
