#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

namespace base {

class Sha256 {
public:
    Sha256();
    ~Sha256();
    Sha256(Sha256&&) noexcept;
    Sha256& operator=(Sha256&&) noexcept;
    void add(std::string_view bytes);
    Result<uint64_t> add_file(const std::filesystem::path& file);  // its size
    std::string hex();                                             // lower case; ends the digest

private:
    struct State;
    std::unique_ptr<State> state_;
};

std::string sha256_hex(std::string_view bytes);
Result<std::string> sha256_file(const std::filesystem::path& file);
uint64_t siphash13(std::string_view bytes);  // without a key
std::string random_hex(size_t bytes);

}  // namespace base
