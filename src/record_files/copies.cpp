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
    std::string owner;    // see copies_owner
    std::string digests;  // of the texts it may hold
};

// Earlier versions took the recording's path.
std::string without_path(const std::string& owner) {
    return owner.starts_with('/') ? digest_of(owner) : owner;
}

std::optional<Claim> claim_of(const fs::path& copy) {
    auto text = base::read_file(copy_owner_path(copy));
    if (!text) return std::nullopt;
    const size_t end = text->find('\n');
    if (end == std::string::npos) return std::nullopt;
    return Claim{without_path(text->substr(end + 1)), text->substr(0, end)};
}

base::Result<> write_owner(const fs::path& file, const std::string& text) {
    auto written = base::write_atomic(file, text);
    if (!written) base::log_warn("владелец копии не записан: {}", written.error().text);
    return written;
}

bool is_untouched(const fs::path& copy, const Claim& claim) {
    auto text = base::read_file(copy);
    return !text || claim.digests.contains(digest_of(*text));
}

// Where it is noted whose copies are left of a recording without a record. It is known by what it holds.
fs::path note_of_left(const Json& recording) {
    const std::string mark = source_mark(base::json_string(recording, "source_stamp"),
                                         base::json_string(recording, "source_digest"));
    return mark.empty() ? fs::path() : copy_owner_path(mark);
}

void note_left(const Json& recording, const std::string& owner) {
    const fs::path note = note_of_left(recording);
    if (!note.empty()) (void)write_owner(note, without_path(owner));
}

}  // namespace

std::string copies_owner(const Json& record) {
    if (base::json_bool(record, "compress_only")) return "";
    return base::json_string(record, "copies_of", base::json_string(record, "file"));
}

void keep_copies(Json& record, const std::string& path) {
    if (!record.contains("copies_of")) record["copies_of"] = without_path(path);
}

std::string owner_of_left_copies(const fs::path& file, const Json& recording) {
    if (in_calls_folder(file)) return without_path(file);  // names there don't come again
    if (auto owner = base::read_file(note_of_left(recording))) return *owner;
    const std::string owner = base::random_hex(8);
    note_left(recording, owner);  // a kill before there is a record would leave copies behind
    return owner;
}

void take_left_copies(const Json& recording) {
    base::remove_quietly(note_of_left(recording));
}

void leave_copies(const Json& record) {
    const std::string owner = copies_owner(record);
    const bool has_left = !own_copy(record, "saved_md").empty() ||
                          !config::get_str(config::load(), "integrations.obsidian.folder").empty();
    if (has_left && !owner.empty()) note_left(record, owner);
}

fs::path copy_owner_path(const fs::path& copy) {
    return config::data_dir() / "copy-owners" /
           fmt::format("{:016x}", base::siphash13(copy.lexically_normal().native()));
}

Result<> claim_copy(const fs::path& copy, const std::string& owner, std::string_view text) {
    // Until the new text is there, and after a kill for good, it holds the old one.
    const auto present = base::read_file(copy);
    return write_owner(copy_owner_path(copy), digest_of(text) + (present ? ' ' + digest_of(*present) : "") +
                                                  '\n' + without_path(owner));
}

void take_back_copy(const fs::path& copy) {
    const auto claim = claim_of(copy);
    const bool is_new = claim && !claim->digests.contains(' ');  // else it may hold an earlier text, too
    if (!is_new || !base::disk_answers(copy) || !is_untouched(copy, *claim)) return;
    base::remove_quietly(copy);
    base::remove_quietly(copy_owner_path(copy));
}

bool is_untouched_copy_of(const std::string& owner, const fs::path& copy) {
    auto claim = claim_of(copy);
    return claim && claim->owner == without_path(owner) && is_untouched(copy, *claim);
}

void follow_copy(const fs::path& from, const fs::path& to) {
    std::error_code unclaimed;
    fs::rename(copy_owner_path(from), copy_owner_path(to), unclaimed);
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
    const bool is_in_data = std::string_view(member) == "app_md";
    // A record that has come alone names the copy of the home where it was made.
    if (copy.empty() || (is_in_data && !base::lies_in(copy, transcript_copies_dir()))) return "";
    auto claim = claim_of(copy);
    return !claim || claim->owner == without_path(copies_owner(record)) ? copy : "";
}

std::string untouched_copy(const Json& record, const char* member) {
    std::string copy = own_copy(record, member);
    auto claim = copy.empty() ? std::nullopt : claim_of(copy);
    if (!claim || is_untouched(copy, *claim)) return copy;
    base::log_info("копию расшифровки правили, она остаётся как есть: {}", copy);
    return "";
}

}  // namespace record_files
