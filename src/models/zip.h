#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/result.h"

namespace models {

// Reads zip archives: stored and deflated entries, sizes below 4 GB.
class ZipArchive {
public:
    struct Entry {
        std::string name;
        uint16_t method = 0;
        uint32_t crc = 0, packed_size = 0, size = 0, offset = 0;
    };

    static base::Result<ZipArchive> open(const std::filesystem::path& file);
    const std::vector<Entry>& entries() const { return entries_; }

    // Hands the content on in pieces; length and checksum are compared at the end.
    base::Result<> extract(const Entry& entry,
                           const std::function<base::Result<>(std::string_view)>& take) const;

private:
    base::Result<std::string> read(uint64_t offset, size_t size) const;

    base::Fd fd_;
    std::vector<Entry> entries_;
};

}  // namespace models
