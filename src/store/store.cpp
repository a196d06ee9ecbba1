#include "store/store.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"

namespace store {

namespace fs = std::filesystem;
using record_files::Entry;
using record_files::HistoryLock;

namespace {

constexpr size_t kListLimit = 400;
constexpr size_t kPageLimit = 100;
constexpr size_t kSearchLimit = 200;
constexpr size_t kTitleCharacters = 200;

record_files::Entries history_index(const HistoryLock& lock) {
    return record_files::build_history_index(lock, record_files::history_dir());
}

// Up to `limit` readable records as a JSON array; `at` ends behind the last entry looked at.
std::string records_json(const HistoryLock& lock, const std::vector<const Entry*>& entries, size_t limit,
                         size_t& at) {
    std::string list = "[";
    for (size_t count = 0; at < entries.size() && count < limit; ++at) {
        auto text = record_files::record_text(lock, *entries[at]);
        if (!text) continue;
        if (count++ > 0) list += ',';
        list += *text;
    }
    return list += ']';
}

template <class Keep>
std::vector<const Entry*> entries_that(const record_files::Entries& index, Keep keep) {
    std::vector<const Entry*> kept;
    for (const Entry& entry : *index)
        if (keep(entry)) kept.push_back(&entry);
    return kept;
}

// "items" and "nextCursor": the first entries behind the cursor.
std::string page_members(const HistoryLock& lock, std::vector<const Entry*> entries, const Before& before,
                         size_t limit) {
    auto place = [](const Entry* entry) {
        return std::pair(std::max(entry->created_at, entry->updated_at), std::string_view(entry->file));
    };
    if (before)
        std::erase_if(entries, [&](const Entry* entry) {
            return place(entry) >= std::pair(before->created_at, std::string_view(before->file));
        });
    std::ranges::sort(entries, std::greater(), place);
    size_t at = 0;
    std::string items = records_json(lock, entries, limit, at);
    Json next;
    if (at < entries.size()) {
        const auto [time, file] = place(entries[at - 1]);
        next = {{"createdAt", time}, {"file", file}};
    }
    return fmt::format(R"("items":{},"nextCursor":{})", items, base::json_text(next));
}

// std::string::find stops at every first byte, which Cyrillic letters share.
bool holds(const std::string& text, const std::string& part) {
    return ::memmem(text.data(), text.size(), part.data(), part.size()) != nullptr;
}

uint64_t now() {
    return static_cast<uint64_t>(base::unix_seconds());
}

// Edits the addressed record, or tells that there is none.
Result<Json> edit_record(const std::string& key, When created_at, const std::function<void(Json&)>& edit) {
    auto record = record_files::modify_history_entry(
        key,
        [&](Json& stored) {
            edit(stored);
            stored["updated_at"] = now();
            return true;
        },
        created_at);
    if (!record) return base::pass(record);
    if (!*record) return base::fail("запись не найдена в истории");
    return std::move(**record);
}

std::string tidy_title(const std::string& title) {
    std::string tidy;
    bool blank = false;
    for (char32_t c : base::to_utf32(base::trim(title))) {
        if (base::is_white_space(c)) {
            blank = true;
            continue;
        }
        if (blank) tidy += ' ';
        blank = false;
        base::append_utf8(tidy, c);
    }
    return std::string(base::first_chars(tidy, kTitleCharacters));
}

}  // namespace

std::string history_list() {
    HistoryLock lock;
    auto index = history_index(lock);
    if (index->size() > kListLimit)
        base::log_warn("история: показываем {} из {} записей — остальные лежат на диске", kListLimit,
                       index->size());
    size_t at = 0;
    return records_json(lock, entries_that(index, [](const Entry&) { return true; }), kListLimit, at);
}

Result<HistoryCursor> read_cursor(const Json& value) {
    bool pair = value.is_array() && value.size() == 2;
    const Json& created_at = pair ? value[0] : base::json_member(value, "createdAt");
    const Json& file = pair ? value[1] : base::json_member(value, "file");
    if (!created_at.is_number_unsigned() || !file.is_string())
        return base::fail("invalid cursor: expected createdAt and file");
    return HistoryCursor{created_at.get<uint64_t>(), file.get<std::string>()};
}

std::string history_page(const Before& before) {
    HistoryLock lock;
    auto index = history_index(lock);
    std::set<std::string_view> kinds;
    for (const Entry& entry : *index)
        for (std::string_view kind : base::split(entry.kinds, " ")) kinds.insert(kind);
    return fmt::format(
        R"({{{},"total":{},"kinds":{},"unreadable":{}}})",
        page_members(lock, entries_that(index, [](const Entry&) { return true; }), before, kPageLimit),
        index->size(), base::json_text(Json(kinds)), record_files::unreadable_records(lock));
}

std::string history_search(const std::string& query, const Before& before,
                           const std::optional<std::string>& kind) {
    const std::string wanted = base::fold(base::trim(query));
    if (wanted.empty() && !kind) return R"({"items":[],"nextCursor":null,"matches":0})";
    HistoryLock lock;
    auto index = history_index(lock);
    auto found = entries_that(index, [&](const Entry& entry) {
        return holds(entry.search, wanted) && (!kind || holds(entry.kinds, *kind));
    });
    const size_t matches = found.size();
    return fmt::format(R"({{{},"matches":{}}})", page_members(lock, std::move(found), before, kSearchLimit),
                       matches);
}

uint64_t history_total() {
    HistoryLock lock;
    return history_index(lock)->size();
}

Result<Json> update_saved_transcript(const std::string& key, When created_at,
                                     const std::vector<record_files::Utterance>& utterances,
                                     const std::vector<std::string>& names,
                                     std::optional<int64_t> num_speakers, Author author) {
    return edit_record(key, created_at, [&](Json& stored) {
        const Json lines = record_files::utterances_json(utterances);
        const int64_t count = base::json_int(stored, "num_speakers");
        const bool only_count = num_speakers.value_or(count) != count &&
                                base::json_member(stored, "utterances") == lines &&
                                base::json_member(stored, "names") == Json(names);
        stored["utterances"] = lines;
        stored["names"] = names;
        if (num_speakers) stored["num_speakers"] = *num_speakers;
        if (author == Author::program)
            stored.erase("corrected");
        else if (!only_count)
            stored["corrected"] = true;
    });
}

Result<std::string> rename_history(const std::string& key, When created_at, const std::string& title) {
    std::string tidy = tidy_title(title);
    auto record = edit_record(key, created_at, [&](Json& stored) {
        if (tidy.empty())
            stored.erase("title");
        else
            stored["title"] = tidy;
    });
    if (!record) return base::pass(record);
    base::log_info("история: запись переименована ({})", tidy.empty() ? "имя по умолчанию" : "своё имя");
    return tidy;
}

}  // namespace store
