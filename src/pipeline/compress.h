#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pipeline/events.h"

namespace pipeline {

// A smaller copy of a video.
struct Compressed {
    fs::path file;
    uint64_t bytes = 0;
    base::FileStamp source;  // as it was before it was read
    std::string tech;        // the encoder, for the user
    float speed = 0;         // times as fast as playing
};

base::Result<std::string> copy_name(const fs::path& source, const std::string& suffix);
std::string suffix_of_copies(const base::Json& settings);  // by which ours are known; never empty
int compression_height(const base::Json& settings);
int usable_height(double height);

inline constexpr std::string_view kNotCompressed = "сжать не удалось: ";  // before the reason
base::Result<Compressed> compress(const fs::path& source, int height, const base::Json& settings,
                                  const Events& events, const base::CancelFlag& cancel);

// Nothing when one of the lengths isn't known.
std::optional<bool> is_as_long(const fs::path& part, const fs::path& source);

}  // namespace pipeline
