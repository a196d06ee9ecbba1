#include "video_export/webp.h"

#include <fstream>
#include <string>

#include "base/disk.h"

namespace video_export {

namespace {

std::string bytes_at(std::ifstream& file, uint64_t offset, size_t count) {
    std::string bytes(count, '\0');
    file.seekg(offset).read(bytes.data(), count);
    return bytes;
}

uint64_t number_at(std::ifstream& file, uint64_t offset, size_t count) {
    const std::string bytes = bytes_at(file, offset, count);
    uint64_t number = 0;
    for (size_t i = count; i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[i]);
    return number;
}

}  // namespace

// A chunk is four letters, its length in four bytes and its content, filled up to an even length.
std::optional<uint64_t> webp_duration_ms(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (bytes_at(file, 0, 4) != "RIFF" || bytes_at(file, 8, 4) != "WEBP") return std::nullopt;
    const uint64_t size = base::size_of(path);
    if (number_at(file, 4, 4) + 8 != size) return std::nullopt;
    uint64_t duration_ms = 0, offset = 12;
    for (; file && offset < size; offset += 8 + (number_at(file, offset + 4, 4) + 1) / 2 * 2)
        if (bytes_at(file, offset, 4) == "ANMF") duration_ms += number_at(file, offset + 20, 3);
    return file && offset == size ? std::optional(duration_ms) : std::nullopt;
}

}  // namespace video_export
