#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "base/process.h"
#include "base/text.h"
#include "ffmpeg/ffmpeg.h"

// Making and reading media files with the real converter.
namespace media {

namespace fs = std::filesystem;

// The words of the text are its arguments; the file stands where "FILE" does.
inline std::string convert(const std::string& words, const fs::path& file) {
    base::ProcessOptions options{.program = "ffmpeg", .arguments = {"-y", "-v", "error"}};
    for (std::string_view word : base::split(words, " "))
        options.arguments.push_back(word == "FILE" ? ffmpeg::file_url(file) : std::string(word));
    auto run = base::run_process(options, {}, {.output = 1 << 30});
    EXPECT_TRUE(run && run->status.ok()) << words << "\n" << (run ? run->errors : "");
    return run ? run->output : "";
}

// One text for each thirtieth of a second: the brightness of so many columns.
inline std::vector<std::string> frames(const fs::path& video, size_t columns = 1,
                                       const std::string& crop = "iw:ih") {
    const std::string bytes = convert(
        fmt::format("-i FILE -an -vf fps=30,crop={},scale={}:2:flags=area -pix_fmt gray -f rawvideo -", crop,
                    2 * columns),
        video);
    std::vector<std::string> all(bytes.size() / (4 * columns));
    for (size_t i = 0; i < all.size(); ++i)
        for (size_t column = 0; column < columns; ++column) all[i] += bytes[4 * columns * i + 2 * column];
    return all;
}

inline int brightness_at(const std::vector<std::string>& frames, double seconds) {
    return static_cast<uint8_t>(frames.at(static_cast<size_t>(seconds * 30))[0]);
}

// The first channel of a stream.
inline std::vector<float> sound(const fs::path& file, int stream = 0) {
    const std::string bytes =
        convert(fmt::format("-i FILE -map 0:a:{} -af pan=mono|c0=c0 -f f32le -", stream), file);
    std::vector<float> samples(bytes.size() / sizeof(float));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
    return samples;
}

inline double onset_ms(const std::vector<float>& samples) {
    auto first = std::ranges::find_if(samples, [](float sample) { return std::abs(sample) > 0.1f; });
    return first == samples.end() ? -1 : static_cast<double>(first - samples.begin()) / 48;
}

inline std::vector<std::string> names_in(const fs::path& folder) {
    std::vector<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (!entry.is_directory()) names.push_back(entry.path().lexically_relative(folder));
    return names;
}

}  // namespace media
