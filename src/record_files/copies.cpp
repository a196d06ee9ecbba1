#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "config/config.h"
#include "record_files/record_files.h"
#include "record_files/remains.h"

namespace record_files {

namespace {

struct Claim {
    std::string source;
    std::string digest;  // of the text; empty in claims of earlier versions, which held the source alone
};

std::string digest_of(std::string_view text) {
    return fmt::format("{:016x}", base::siphash13(text));
}

std::optional<Claim> claim_of(const fs::path& copy) {
    auto text = base::read_file(copy_owner_path(copy));
    if (!text) return std::nullopt;
    const size_t end = text->find('\n');
    if (end == std::string::npos) return Claim{std::move(*text), {}};
    return Claim{text->substr(end + 1), text->substr(0, end)};
}

}  // namespace

fs::path copy_owner_path(const fs::path& copy) {
    return config::data_dir() / "copy-owners" /
           fmt::format("{:016x}", base::siphash13(copy.lexically_normal().native()));
}

void claim_copy(const fs::path& copy, const fs::path& source, std::string_view text) {
    const std::string claim = digest_of(text) + '\n' + source.native();
    if (auto written = base::write_atomic(copy_owner_path(copy), claim); !written)
        base::log_warn("владелец копии {} не записан: {}", base::path_text(copy), written.error().text);
}

std::string own_copy(const Json& record, const char* member) {
    std::string copy = base::json_string(record, member);
    if (copy.empty()) return copy;
    auto claim = claim_of(copy);
    return !claim || same_file_path(claim->source, base::json_string(record, "file")) ? copy : "";
}

std::string untouched_copy(const Json& record, const char* member) {
    std::string copy = own_copy(record, member);
    auto claim = copy.empty() ? std::nullopt : claim_of(copy);
    if (!claim || claim->digest.empty()) return copy;
    auto text = base::read_file(copy);
    if (!text || digest_of(*text) == claim->digest) return copy;
    base::log_info("копию расшифровки правили, она остаётся как есть: {}", copy);
    return "";
}

}  // namespace record_files
