#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "video_export/job.h"

namespace video_export {

// Base64, bare or in a data address.
std::optional<std::string> sent_bytes(std::string_view text);

struct PngHeader {
    Size size;
    int colour_type = 0;
    bool has_alpha() const { return colour_type == 4 || colour_type == 6; }
};
std::optional<PngHeader> read_png_header(std::string_view bytes);

}  // namespace video_export
