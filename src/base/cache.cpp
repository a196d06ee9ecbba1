#include "base/cache.h"

#include "base/files.h"
#include "base/hash.h"
#include "base/text.h"

namespace base {

namespace {

constexpr size_t kDigits = 16;

// Up to 40 characters that are safe in any file name and any address.
std::string plain_stem(const fs::path& file, std::string_view otherwise) {
    const std::string stem = file.stem().native();
    std::u32string kept;
    for (char32_t c : to_utf32(!stem.empty() && is_utf8(stem) ? stem : otherwise))
        if (kept.size() < 40 && (is_alphabetic(c) || is_numeric(c) || c == '-' || c == '_')) kept += c;
    return to_utf8(kept);
}

}  // namespace

std::string cache_name(const fs::path& file, std::string_view stem_otherwise, std::string_view variant) {
    std::error_code failure;
    fs::path real = fs::canonical(file, failure);
    FileStamp stamp = file_stamp(file).value_or(FileStamp{});
    std::string identity = fmt::format("{}\n{}\n{}\n{}", (failure ? file : real).native(), stamp.size,
                                       stamp.modified_ns, variant);
    return fmt::format("{}-{:0{}x}", plain_stem(file, stem_otherwise), siphash13(identity), kDigits);
}

bool may_come_from(const fs::path& cached, const fs::path& file, std::string_view stem_otherwise) {
    const std::string name = cached.filename(), start = plain_stem(file, stem_otherwise) + "-";
    return name.starts_with(start) && name.find('.') == start.size() + kDigits;
}

}  // namespace base
