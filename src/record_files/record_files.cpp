#include "record_files/record_files.h"

#include <algorithm>

#include "base/files.h"
#include "base/hash.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "platform/desktop.h"
#include "record_files/index.h"
#include "record_files/members.h"

namespace record_files {

namespace {

constexpr int64_t kCacheMillis = 60'000;
constexpr size_t kStemCharacters = 60;
constexpr size_t kStemBytes = 180;  // a file name has 255

struct Cache {
    std::string key;
    Json record;
    int64_t stored_at = 0;  // 0: empty
};
std::mutex cache_mutex;
Cache cache;
uint64_t cache_generation = 0;  // rises with every write, so that a slow reader can't store what is outdated

// Called after every change of a record file.
void changed(const fs::path& file) {
    read_again(file);
    forget_cached_entry();
}

bool is_windows_path(std::string_view text) {
    if (text.starts_with("\\\\") || text.starts_with("//")) return true;
    char drive = text.size() >= 3 ? static_cast<char>(text[0] | 0x20) : 0;
    return drive >= 'a' && drive <= 'z' && text[1] == ':' && (text[2] == '/' || text[2] == '\\');
}

// Windows names files without regard to case and slashes.
std::string normal_path(std::string_view text) {
    std::string_view trimmed = base::trim(text);
    return is_windows_path(trimmed) ? base::lower(base::replace_all(std::string(trimmed), "\\", "/"))
                                    : std::string(text);
}

std::string record_stem(const Json& entry) {
    std::string kind = base::json_string(entry, "kind");
    const char* unnamed = kind == "call" ? "созвон" : kind == "dictation" ? "надиктовка" : "запись";
    std::u32string kept;
    for (char32_t c : base::to_utf32(display_stem(base::json_string(entry, "file"), unnamed)))
        if (kept.size() < kStemCharacters &&
            (base::is_alphabetic(c) || base::is_numeric(c) || c == ' ' || c == '-' || c == '_'))
            kept += c;
    const std::string whole = base::to_utf8(kept);
    return std::string(base::first_bytes(whole, kStemBytes));
}

fs::path new_record_file(uint64_t created_at, const std::string& stem) {
    std::error_code ignored;
    fs::path file = history_dir() / fmt::format("{}-{}.json", created_at, stem);
    for (int n = 2; fs::exists(fs::symlink_status(file, ignored)); ++n)
        file = history_dir() / fmt::format("{}-{}-{}.json", created_at, n, stem);
    return file;
}

uint64_t creation_time(const Json& entry) {
    const Json& given = base::json_member(entry, "created_at");
    if (given.is_number_integer() && (given.is_number_unsigned() || given.get<int64_t>() >= 0))
        return given.get<uint64_t>();
    return static_cast<uint64_t>(base::unix_seconds());
}

// The name of the record's file, or "". An id needs no look at the index, which may be long.
std::string find_id(const HistoryLock& lock, std::string_view key, std::optional<uint64_t> created_at) {
    if (key.empty()) return "";
    if (key.ends_with(".json") && !key.contains('/') && base::is_regular_file(history_dir() / key))
        return std::string(key);
    const Entries records = known_records(lock);
    const Entry* known = find_entry(records, key, created_at);
    return known ? known->file : "";
}

std::optional<Json> read_record(const std::string& id) {
    auto record = id.empty() ? std::nullopt : read_json_or_none(history_dir() / id);
    if (record && record->is_object()) (*record)[kRecordId] = id;
    return record;
}

std::mutex HISTORY_LOCK;

Result<std::optional<Json>> write_entry(Json entry, bool may_be_new) {
    if (!entry.is_object()) return base::fail("запись истории должна быть объектом");
    HistoryLock lock;
    if (auto made = base::make_private_folder(history_dir()); !made) return base::pass(made);
    uint64_t created_at = creation_time(entry);
    entry["created_at"] = created_at;

    std::string key = base::json_string(entry, "key");
    Entries records = key.empty() ? nullptr : known_records(lock);
    const Entry* known = records ? find_entry(records, key) : nullptr;
    if (!known && !may_be_new) return std::nullopt;
    fs::path file = known ? history_dir() / known->file : new_record_file(created_at, record_stem(entry));
    if (known)
        if (auto stored = read_json_or_none(file)) keep_members(*stored, entry);
    if (auto written = write_history_file(lock, file, entry); !written) return base::pass(written);
    entry[kRecordId] = base::file_name(file);
    return entry;
}

}  // namespace

HistoryLock::HistoryLock() : held_(HISTORY_LOCK) {}

fs::path history_dir() {
    return config::data_dir() / "transcripts";
}
fs::path calls_dir() {
    return config::data_dir() / "Созвоны";
}
fs::path transcript_copies_dir() {
    return config::data_dir() / "Расшифровки";
}

Json utterances_json(const std::vector<Utterance>& utterances) {
    Json list = Json::array();
    for (const Utterance& line : utterances)
        list.push_back({{"start", base::json_number(line.start)},
                        {"end", base::json_number(line.end)},
                        {"speaker", line.speaker ? Json(*line.speaker) : Json()},
                        {"text", line.text}});
    return list;
}

Result<> write_history_file(const HistoryLock&, const fs::path& file, Json record) {
    if (record.is_object()) record.erase(kRecordId);
#ifdef KORVEL_TEST_BUILD
    check_members(file, record);
#endif
    auto written = base::write_atomic(file, base::json_text(record));
    if (!written) return base::fail_to_write("не удалось сохранить историю", file, written.error());
    changed(file);
    return {};
}

void forget_record(const HistoryLock&, const fs::path& file) {
    changed(file);
    drop_index_file(file.parent_path());  // it holds the record's names, and a dictation's text
}

std::optional<Json> read_json_or_none(const fs::path& file) {
    auto text = base::read_file(file);
    auto value = text ? base::parse_json(*text) : base::pass(text);
    if (!value) return std::nullopt;
    return std::move(*value);
}

Result<Json> upsert_history_entry(Json entry) {
    auto written = write_entry(std::move(entry), true);
    if (!written) return base::pass(written);
    return std::move(**written);
}

Result<std::optional<Json>> replace_history_entry(Json entry) {
    return write_entry(std::move(entry), false);
}

Result<std::optional<Json>> modify_history_entry(std::string_view key, const std::function<bool(Json&)>& edit,
                                                 std::optional<uint64_t> created_at) {
    HistoryLock lock;
    const std::string id = find_id(lock, key, created_at);
    auto record = read_record(id);
    if (!record || !record->is_object()) return std::nullopt;
    if (edit(*record))
        if (auto written = write_history_file(lock, history_dir() / id, *record); !written)
            return base::pass(written);
    return record;
}

std::optional<Json> load_transcript(std::string_view key) {
    HistoryLock lock;
    return read_record(find_id(lock, key, std::nullopt));
}

std::string record_id(std::string_view key) {
    return find_id(HistoryLock(), key, std::nullopt);
}

bool is_there(std::string_view id) {
    return !id.empty() && base::is_regular_file(history_dir() / id);
}

void forget_cached_entry() {
    std::lock_guard lock(cache_mutex);
    cache = {};
    ++cache_generation;
}

std::optional<Json> read_entry_cached(std::string_view key) {
    uint64_t generation;
    {
        std::lock_guard lock(cache_mutex);
        if (cache.stored_at && cache.key == key && base::steady_millis() - cache.stored_at < kCacheMillis)
            return cache.record;
        generation = cache_generation;
    }
    auto record = load_transcript(key);
    std::lock_guard lock(cache_mutex);
    if (record && generation == cache_generation) cache = {std::string(key), *record, base::steady_millis()};
    return record;
}

bool same_file_path(std::string_view a, std::string_view b) {
    return a == b || (is_windows_path(base::trim(a)) && normal_path(a) == normal_path(b));
}

fs::path words_path(std::string_view key) {
    return config::data_dir() / "words" /
           fmt::format("{:016x}.json", base::siphash13(std::string(key) + '\xFF'));
}

fs::path answers_path(std::string_view id) {
    return words_path(id).replace_extension("answers");
}

std::string display_stem(const fs::path& path, const std::string& otherwise) {
    std::string stem = path.stem().native();
    return stem.empty() || stem == "." || stem == ".." || !base::is_utf8(stem) ? otherwise : stem;
}

Result<> move_to_trash(const fs::path& file) {
    auto moved = platform::move_to_trash(file);
    if (!moved) return base::fail("система не переместила файл в Корзину: {}", moved.error().text);
    return {};
}

}  // namespace record_files
