#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "config/config.h"
#include "record_files/record_files.h"
#include "record_files/remains.h"

namespace record_files {

// Holds the source for which the copy was written last.
fs::path copy_owner_path(const fs::path& copy) {
    return config::data_dir() / "copy-owners" /
           fmt::format("{:016x}", base::siphash13(copy.lexically_normal().native()));
}

void claim_copy(const fs::path& copy, const fs::path& source) {
    if (auto written = base::write_atomic(copy_owner_path(copy), source.native()); !written)
        base::log_warn("владелец копии {} не записан: {}", base::path_text(copy), written.error().text);
}

std::string own_copy(const Json& record, const char* member) {
    std::string copy = base::json_string(record, member);
    if (copy.empty()) return copy;
    auto owner = base::read_file(copy_owner_path(copy));
    return !owner || same_file_path(*owner, base::json_string(record, "file")) ? copy : "";
}

}  // namespace record_files
