#include <set>

#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "config/config.h"
#include "record_files/record_files.h"
#include "record_files/remains.h"

namespace record_files {

namespace {

std::string digest_of(std::string_view text) {
    return fmt::format("{:016x}", base::siphash13(text));
}

// Whose a copy is. Copies in the user's folders outlive the record, and so does this: it names no file.
struct Claim {
    std::string source;   // the digest of its path
    std::string digests;  // of the texts it may hold
};

std::optional<Claim> read_claim(const fs::path& file) {
    auto text = base::read_file(file);
    if (!text) return std::nullopt;
    const size_t end = text->find('\n');
    if (end == std::string::npos) return std::nullopt;
    Claim claim{text->substr(end + 1), text->substr(0, end)};
    if (claim.source.starts_with('/')) claim.source = digest_of(claim.source);  // earlier versions name it
    return claim;
}

std::optional<Claim> claim_of(const fs::path& copy) {
    return read_claim(copy_owner_path(copy));
}

std::mutex claims_mutex;  // nothing waits for the copies themselves under it

// By source, where the claims lie: of a long history they take a while to read, and many files may come at
// once from their new place. What one says now stands in itself. Nothing until somebody asks. The program may
// end while a copy is written.
auto& known_claims = *new std::optional<std::set<std::pair<std::string, fs::path>>>;

base::Result<> write_claim(const fs::path& file, const Claim& claim) {
    if (known_claims) known_claims->emplace(claim.source, file);
    auto written = base::write_atomic(file, claim.digests + '\n' + claim.source);
    if (!written) base::log_warn("владелец копии не записан: {}", written.error().text);
    return written;
}

bool is_untouched(const fs::path& copy, const Claim& claim) {
    auto text = base::read_file(copy);
    return !text || claim.digests.contains(digest_of(*text));
}

// Until the new text is there, and after a kill for good, it holds the old one.
std::string digests_for(const fs::path& copy, std::string_view text) {
    auto present = base::read_file(copy);
    return digest_of(text) + (present ? ' ' + digest_of(*present) : "");
}

std::vector<fs::path> claims_of(const std::string& source) {
    if (!known_claims) {
        known_claims.emplace();
        for (const fs::path& file : base::entries_of(config::data_dir() / "copy-owners"))
            if (auto claim = read_claim(file)) known_claims->emplace(std::move(claim->source), file);
    }
    std::vector<fs::path> files;
    for (auto claim = known_claims->lower_bound({source, {}});
         claim != known_claims->end() && claim->first == source; ++claim)
        files.push_back(claim->second);
    return files;
}

}  // namespace

fs::path copy_owner_path(const fs::path& copy) {
    return config::data_dir() / "copy-owners" /
           fmt::format("{:016x}", base::siphash13(copy.lexically_normal().native()));
}

Result<> claim_copy(const fs::path& copy, const fs::path& source, std::string_view text) {
    const std::string digests = digests_for(copy, text);
    std::lock_guard lock(claims_mutex);
    return write_claim(copy_owner_path(copy), {digest_of(source.native()), digests});
}

void renew_claim(const fs::path& copy, const fs::path& source, std::string_view text) {
    const std::string digests = digests_for(copy, text);
    std::lock_guard lock(claims_mutex);
    auto claim = claim_of(copy);
    (void)write_claim(copy_owner_path(copy), {claim ? claim->source : digest_of(source.native()), digests});
}

void take_back_copy(const fs::path& copy) {
    const auto claim = claim_of(copy);
    const bool is_new = claim && !claim->digests.contains(' ');  // else it may hold an earlier text, too
    if (!is_new || !base::disk_answers(copy) || !is_untouched(copy, *claim)) return;
    base::remove_quietly(copy);
    base::remove_quietly(copy_owner_path(copy));
}

bool is_untouched_copy_of(const fs::path& source, const fs::path& copy) {
    auto claim = claim_of(copy);
    return claim && claim->source == digest_of(source.native()) && is_untouched(copy, *claim);
}

void hand_over_copies(const fs::path& source, const fs::path& heir) {
    const std::string from = digest_of(source.native()), to = digest_of(heir.native());
    std::lock_guard lock(claims_mutex);
    for (const fs::path& file : claims_of(from))
        if (auto claim = read_claim(file); claim && claim->source == from)
            (void)write_claim(file, {to, claim->digests});
}

void follow_copy(const fs::path& from, const fs::path& to) {
    std::lock_guard lock(claims_mutex);
    const fs::path file = copy_owner_path(to);
    std::error_code unclaimed;
    fs::rename(copy_owner_path(from), file, unclaimed);
    if (auto claim = known_claims ? read_claim(file) : std::nullopt)
        known_claims->emplace(claim->source, file);
}

std::string bring_copy_beside(const Json& record, const fs::path& recording) {
    const fs::path copy = own_copy(record, "saved_md"), beside = recording.parent_path() / copy.filename();
    // The disk of the recording has just answered; that of a copy elsewhere may not.
    if (!base::is_regular_file(beside) || base::is_regular_file(copy)) return "";
    const auto claim = claim_of(copy);
    if (!claim || claim_of(beside) || !is_untouched(beside, *claim)) return "";
    follow_copy(copy, beside);
    return base::path_text(beside);
}

std::string own_copy(const Json& record, const char* member) {
    std::string copy = base::json_string(record, member);
    if (copy.empty()) return copy;
    auto claim = claim_of(copy);
    return !claim || claim->source == digest_of(base::json_string(record, "file")) ? copy : "";
}

std::string untouched_copy(const Json& record, const char* member) {
    std::string copy = own_copy(record, member);
    auto claim = copy.empty() ? std::nullopt : claim_of(copy);
    if (!claim || is_untouched(copy, *claim)) return copy;
    base::log_info("копию расшифровки правили, она остаётся как есть: {}", copy);
    return "";
}

}  // namespace record_files
