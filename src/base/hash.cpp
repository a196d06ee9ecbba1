#include "base/hash.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <unistd.h>

#include <bit>
#include <cstring>
#include <vector>

#include "base/files.h"
#include "base/text.h"

namespace base {

struct Sha256::State {
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    State() { EVP_DigestInit_ex(context, EVP_sha256(), nullptr); }
    ~State() { EVP_MD_CTX_free(context); }
};

Sha256::Sha256() : state_(std::make_unique<State>()) {}
Sha256::~Sha256() = default;
Sha256::Sha256(Sha256&&) noexcept = default;
Sha256& Sha256::operator=(Sha256&&) noexcept = default;

void Sha256::add(std::string_view bytes) {
    EVP_DigestUpdate(state_->context, bytes.data(), bytes.size());
}

std::string Sha256::hex() {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_DigestFinal_ex(state_->context, digest, &length);
    return base::hex({reinterpret_cast<char*>(digest), length});
}

std::string sha256_hex(std::string_view bytes) {
    Sha256 digest;
    digest.add(bytes);
    return digest.hex();
}

Result<uint64_t> Sha256::add_file(const std::filesystem::path& file) {
    const Fd fd = open_file(file);
    if (!fd) return system_failure();
    posix_fadvise(fd.get(), 0, 0, POSIX_FADV_SEQUENTIAL);
    std::vector<char> block(1 << 20);
    for (uint64_t size = 0;;) {
        ssize_t count = ::read(fd.get(), block.data(), block.size());
        if (count == 0) return size;
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_failure();
        add({block.data(), static_cast<size_t>(count)});
        size += static_cast<uint64_t>(count);
    }
}

Result<std::string> sha256_file(const std::filesystem::path& file) {
    Sha256 digest;
    if (auto read = digest.add_file(file); !read) return pass(read);
    return digest.hex();
}

uint64_t siphash13(std::string_view bytes) {
    uint64_t v0 = 0x736f6d6570736575, v1 = 0x646f72616e646f6d, v2 = 0x6c7967656e657261,
             v3 = 0x7465646279746573;
    auto round = [&] {
        v0 += v1, v1 = std::rotl(v1, 13), v1 ^= v0, v0 = std::rotl(v0, 32);
        v2 += v3, v3 = std::rotl(v3, 16), v3 ^= v2;
        v0 += v3, v3 = std::rotl(v3, 21), v3 ^= v0;
        v2 += v1, v1 = std::rotl(v1, 17), v1 ^= v2, v2 = std::rotl(v2, 32);
    };
    size_t whole = bytes.size() / 8 * 8;
    for (size_t i = 0; i < whole; i += 8) {
        uint64_t word;
        std::memcpy(&word, bytes.data() + i, 8);
        v3 ^= word;
        round();
        v0 ^= word;
    }
    uint64_t last = static_cast<uint64_t>(bytes.size()) << 56;
    for (size_t i = whole; i < bytes.size(); ++i)
        last |= static_cast<uint64_t>(static_cast<uint8_t>(bytes[i])) << (8 * (i - whole));
    v3 ^= last;
    round();
    v0 ^= last;
    v2 ^= 0xff;
    round(), round(), round();
    return v0 ^ v1 ^ v2 ^ v3;
}

std::string random_hex(size_t bytes) {
    std::string out(bytes, '\0');
    RAND_bytes(reinterpret_cast<unsigned char*>(out.data()), static_cast<int>(bytes));
    return hex(out);
}

}  // namespace base
