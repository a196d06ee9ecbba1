#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/files.h"
#include "base/hash.h"
#include "base/numbers.h"
#include "record_files/record_files.h"

namespace record_files {

std::string digest_of(const fs::path& file, uint64_t size, int64_t begin) {
    constexpr uint64_t kPiece = 4096, kPieces = 16;
    const base::Fd opened = base::open_file(file);
    std::string pieces, piece(std::min(size, kPiece), '\0');
    for (uint64_t i = 1; i <= kPieces; ++i) {
        const auto place = begin + static_cast<off_t>((size - piece.size()) * i / kPieces);
        if (::pread(opened.get(), piece.data(), piece.size(), place) != std::ssize(piece)) return "";
        pieces += piece;
    }
    return fmt::format("{:016x}", base::siphash13(pieces));
}

std::string source_mark(std::string_view stamp, std::string_view digest) {
    return digest.empty() ? "" : fmt::format("{}:{}", stamp.substr(0, stamp.find(':')), digest);
}

bool is_its_copy(const Json& record, const fs::path& file) {
    const auto stamp = base::file_stamp(file);
    if (!stamp) return false;
    const auto now = static_cast<int64_t>(stamp->size);
    if (now == base::json_int(record, "compressed_bytes")) return true;
    const std::string twin = base::json_string(record, "twin");
    const size_t colon = twin.find(':');
    const auto size = base::parse_int<int64_t>(std::string_view(twin).substr(0, colon));
    return size && digest_of(file, static_cast<uint64_t>(*size), now - *size) == twin.substr(colon + 1);
}

}  // namespace record_files
