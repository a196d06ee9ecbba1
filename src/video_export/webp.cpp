#include "video_export/webp.h"

#include <algorithm>
#include <fstream>
#include <string>

#include "base/disk.h"

namespace video_export {

namespace {

std::string four_bytes_at(std::ifstream& file, uint64_t offset) {
    std::string bytes(4, '\0');
    file.seekg(offset).read(bytes.data(), 4);
    return bytes;
}

uint64_t number_at(std::ifstream& file, uint64_t offset) {
    const std::string bytes = four_bytes_at(file, offset);
    uint64_t number = 0;
    for (size_t i = 4; i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[i]);
    return number;
}

}  // namespace

// A chunk is four letters, its length in four bytes and its content, filled up to an even length.
std::optional<uint64_t> count_webp_frames(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (four_bytes_at(file, 0) != "RIFF" || four_bytes_at(file, 8) != "WEBP") return std::nullopt;
    const uint64_t size = base::size_of(path);
    if (number_at(file, 4) + 8 != size) return std::nullopt;
    uint64_t moving = 0, offset = 12;
    for (; file && offset < size; offset += 8 + (number_at(file, offset + 4) + 1) / 2 * 2)
        moving += four_bytes_at(file, offset) == "ANMF";
    return std::max<uint64_t>(moving, 1);  // a still picture has none
}

}  // namespace video_export
