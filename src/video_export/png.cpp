#include "video_export/png.h"

#include "base/text.h"

namespace video_export {

namespace {

int64_t big_endian_32(std::string_view bytes) {
    int64_t number = 0;
    for (uint8_t byte : bytes.substr(0, 4)) number = number << 8 | byte;
    return number;
}

}  // namespace

std::optional<std::string> sent_bytes(std::string_view text) {
    constexpr std::string_view kMark = ";base64,";
    text = base::trim(text);
    if (size_t mark = text.find(kMark); mark != std::string_view::npos)
        text.remove_prefix(mark + kMark.size());
    return base::base64_decode(text);
}

std::optional<PngHeader> read_png_header(std::string_view bytes) {
    constexpr std::string_view kStart("\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR", 16);
    if (bytes.size() <= 32 || !bytes.starts_with(kStart)) return std::nullopt;
    PngHeader header{{big_endian_32(bytes.substr(16)), big_endian_32(bytes.substr(20))},
                     static_cast<uint8_t>(bytes[25])};
    if (header.size.w == 0 || header.size.h == 0) return std::nullopt;
    return header;
}

}  // namespace video_export
