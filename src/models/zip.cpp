#include "models/zip.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>

#include "base/hash.h"

namespace models {

namespace {

constexpr size_t kEndRecordSize = 22, kCentralHeaderSize = 46, kLocalHeaderSize = 30, kPiece = 64 << 10;
constexpr size_t kLongestComment = 65535;
constexpr uint16_t kStored = 0, kDeflated = 8;

uint32_t number(std::string_view bytes, size_t offset, int size) {
    uint32_t value = 0;
    for (int i = size - 1; i >= 0; --i) value = value << 8 | static_cast<unsigned char>(bytes[offset + i]);
    return value;
}

auto damaged() {
    return base::fail("архив повреждён");
}

struct Inflater {
    z_stream stream{};
    Inflater() { inflateInit2(&stream, -MAX_WBITS); }
    ~Inflater() { inflateEnd(&stream); }
};

}  // namespace

base::Result<std::string> ZipArchive::read(uint64_t offset, size_t size) const {
    std::string bytes(size, '\0');
    for (size_t filled = 0; filled < size;) {
        ssize_t count =
            ::pread(fd_.get(), bytes.data() + filled, size - filled, static_cast<off_t>(offset + filled));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return base::system_failure();
        if (count == 0) return damaged();
        filled += static_cast<size_t>(count);
    }
    return bytes;
}

base::Result<ZipArchive> ZipArchive::open(const std::filesystem::path& file) {
    ZipArchive archive;
    archive.fd_.reset(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!archive.fd_ || ::fstat(archive.fd_.get(), &status) != 0) return base::system_failure();
    auto size = static_cast<uint64_t>(status.st_size);

    size_t tail_size = std::min<uint64_t>(size, kEndRecordSize + kLongestComment);
    auto tail = archive.read(size - tail_size, tail_size);
    if (!tail) return base::pass(tail);
    size_t end = tail->rfind("PK\x05\x06");
    if (end == std::string::npos || end + kEndRecordSize > tail->size()) return damaged();
    size_t count = number(*tail, end + 10, 2);
    uint64_t directory_size = number(*tail, end + 12, 4), directory_offset = number(*tail, end + 16, 4);
    if (directory_offset + directory_size > size) return damaged();
    auto directory = archive.read(directory_offset, directory_size);
    if (!directory) return base::pass(directory);

    for (size_t at = 0; count > 0; --count) {
        if (at + kCentralHeaderSize > directory->size() || number(*directory, at, 4) != 0x02014b50)
            return damaged();
        size_t name_size = number(*directory, at + 28, 2);
        size_t next = at + kCentralHeaderSize + name_size + number(*directory, at + 30, 2) +
                      number(*directory, at + 32, 2);
        if (next > directory->size()) return damaged();
        archive.entries_.push_back({.name = directory->substr(at + kCentralHeaderSize, name_size),
                                    .method = static_cast<uint16_t>(number(*directory, at + 10, 2)),
                                    .crc = number(*directory, at + 16, 4),
                                    .packed_size = number(*directory, at + 20, 4),
                                    .size = number(*directory, at + 24, 4),
                                    .offset = number(*directory, at + 42, 4)});
        at = next;
    }
    return archive;
}

base::Result<> ZipArchive::extract(const Entry& entry,
                                   const std::function<base::Result<>(std::string_view)>& take) const {
    if (entry.method != kStored && entry.method != kDeflated)
        return base::fail("архив сжат неизвестным способом");
    auto header = read(entry.offset, kLocalHeaderSize);
    if (!header) return base::pass(header);
    if (number(*header, 0, 4) != 0x04034b50) return damaged();
    uint64_t at = entry.offset + kLocalHeaderSize + number(*header, 26, 2) + number(*header, 28, 2);

    uint64_t written = 0;
    uint32_t crc = 0;
    auto pass_on = [&](std::string_view piece) -> base::Result<> {
        written += piece.size();
        if (written > entry.size) return damaged();
        crc = base::crc32(piece, crc);
        return take(piece);
    };

    Inflater inflater;
    std::string unpacked(kPiece, '\0');
    for (uint64_t left = entry.packed_size; left > 0;) {
        auto packed = read(at, std::min<uint64_t>(left, kPiece));
        if (!packed) return base::pass(packed);
        at += packed->size();
        left -= packed->size();
        if (entry.method == kStored) {
            if (auto taken = pass_on(*packed); !taken) return taken;
            continue;
        }
        inflater.stream.next_in = reinterpret_cast<Bytef*>(packed->data());
        inflater.stream.avail_in = static_cast<uInt>(packed->size());
        do {
            inflater.stream.next_out = reinterpret_cast<Bytef*>(unpacked.data());
            inflater.stream.avail_out = static_cast<uInt>(unpacked.size());
            int state = inflate(&inflater.stream, Z_NO_FLUSH);
            if (state != Z_OK && state != Z_STREAM_END && state != Z_BUF_ERROR) return damaged();
            size_t size = unpacked.size() - inflater.stream.avail_out;
            if (auto taken = pass_on({unpacked.data(), size}); !taken) return taken;
        } while (inflater.stream.avail_out == 0);
    }
    if (written != entry.size || crc != entry.crc) return damaged();
    return {};
}

}  // namespace models
