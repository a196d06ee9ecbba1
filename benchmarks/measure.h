#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/result.h"
#include "base/text.h"
#include "platform/identity.h"

// What the benchmarks share: taking times, and the rows of the table that ./bench prints (measure.mjs writes
// the same ones).
namespace measure {

// ./test tries whether each benchmark still works, for a moment: then a figure needn't be good, only be
// there.
inline const bool kTrial = std::getenv("KORVEL_BENCH_TRIAL") != nullptr;

template <class T>
T sized(T whole, T in_trial) {
    return kTrial ? in_trial : whole;
}

template <class T>
T need(base::Result<T> result) {
    if (!result) {
        fmt::print(stderr, "{}\n", result.error().text);
        std::exit(1);
    }
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// For the setting "ui.notes_seen": the notes of a new version would else open over the page.
inline std::string own_notes() {
    const std::string version = platform::kVersion;
    return version.substr(0, version.rfind('.'));
}

inline double seconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

// A number from a line "name: 123 …" of a file in /proc/self.
inline int64_t own_figure(const char* file, std::string_view name) {
    const std::string text = base::read_file(std::filesystem::path("/proc/self") / file).value_or("");
    for (std::string_view line : base::split_lines(text))
        if (line.starts_with(name)) return std::atoll(std::string(line.substr(name.size())).c_str());
    return 0;
}

inline bool all_met = true;  // the goals of the rows so far

inline void row(std::string_view what, std::string_view ours, std::string_view bare, std::string_view ratio,
                std::string_view goal, bool met) {
    std::string line =
        fmt::format("{:<52}{:>11}{:>11}{:>8}{:>12}{}", what, ours, bare, ratio, goal, met ? "" : "  missed");
    line.erase(line.find_last_not_of(' ') + 1);
    fmt::print("{}\n", line);
    std::fflush(stdout);
    all_met &= met;
}

inline std::string figure(double value, std::string_view unit) {
    const double rounded = std::round(value * 1000) / 1000;
    return rounded < 1000 ? fmt::format("{:.3g} {}", rounded, unit) : fmt::format("{:.0f} {}", rounded, unit);
}

// Ours beside the nearest raw thing; the goal is the highest ratio.
inline void compare(std::string_view what, double ours, double bare, std::string_view unit, double goal) {
    const bool met = kTrial ? std::isfinite(ours) && std::isfinite(bare) : ours <= bare * goal;
    row(what, figure(ours, unit), figure(bare, unit), fmt::format("{:.2f}", ours / bare),
        fmt::format("{:g}", goal), met);
}

// A figure of its own; the goal is the highest value.
inline void value(std::string_view what, double value, std::string_view unit,
                  std::optional<double> goal = {}) {
    const bool met = kTrial ? std::isfinite(value) : !goal || value <= *goal;
    row(what, figure(value, unit), "", "", goal ? fmt::format("{:g} {}", *goal, unit) : "", met);
}

}  // namespace measure
