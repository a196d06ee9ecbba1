#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <string_view>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"

// Sound in which the three voices of the tiny speaker models say tokens of the tiny speech models, written
// the way tests/tools/make_tiny_speaker_models.py reads it: "~0.5 2:1,2" is half a second of silence, then
// voice 2 says two words.
inline std::vector<float> scene(std::string_view items) {
    constexpr double kTones[] = {1000, 1250, 2000, 2500, 3500, 4000};
    std::vector<float> samples;
    auto add = [&](std::string_view voices, int token, double seconds) {
        for (size_t end = samples.size() + static_cast<size_t>(std::lround(seconds * 16000));
             samples.size() < end;) {
            const size_t i = samples.size();
            double value = token / 32.0;
            for (char voice : voices)
                if (voice != '0')
                    value += 0.1 * std::sin(2 * std::numbers::pi * kTones[2 * (voice - '1') + i / 1600 % 2] *
                                            static_cast<double>(i) / 16000);
            samples.push_back(static_cast<float>(std::lround(value * 32768)) / 32768);
        }
    };
    for (std::string_view item : base::split(items, " ")) {
        if (item.starts_with('~')) {
            add("", 0, base::parse_number(item.substr(1)).value());
            continue;
        }
        const size_t colon = item.find(':');
        for (std::string_view token : base::split(item.substr(colon + 1), ",")) {
            add(item.substr(0, colon), base::parse_int<int>(token).value(), 0.4);
            add(item.substr(0, colon), 0, 0.1);
        }
    }
    return samples;
}
