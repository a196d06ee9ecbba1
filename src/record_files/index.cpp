#include "record_files/index.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <unordered_map>
#include <unordered_set>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "record_files/folder_watch.h"
#include "record_files/header.h"

namespace record_files {

namespace {

using Folder = std::unique_ptr<DIR, decltype([](DIR* folder) { ::closedir(folder); })>;
using ByFile = std::unordered_map<std::string_view, const Entry*>;

struct Index {
    fs::path folder;
    Entries entries = std::make_shared<const std::vector<Entry>>();
    ByFile by_file;  // into entries
    FolderWatch watch{folder};
    size_t unreadable = 0;  // files that may hold records
    size_t unsaved = 0;     // entries that the index file doesn't have yet, or has too many

    void replace(std::vector<Entry> fresh);
};

struct RecordFile {
    std::string name;
    uint64_t size = 0;
    uint64_t modified_ns = 0;
};

std::mutex index_mutex;
std::optional<Index> last_index;
// Files that this process wrote since the last look: two writes within one tick of the file system's clock
// can leave the same size and time.
std::unordered_set<std::string> written;

bool newer(const Entry& a, const Entry& b) {
    return a.created_at != b.created_at ? a.created_at > b.created_at : a.file > b.file;
}

void Index::replace(std::vector<Entry> fresh) {
    std::ranges::sort(fresh, newer);
    entries = std::make_shared<const std::vector<Entry>>(std::move(fresh));
    by_file.clear();
    for (const Entry& entry : *entries) by_file.emplace(entry.file, &entry);
}

std::optional<Entry> stored_entry(const Json& value) {
    Entry entry;
    for (auto [name, text] : {std::pair{"file", &entry.file},
                              {"key", &entry.key},
                              {"search", &entry.search},
                              {"names", &entry.names},
                              {"source", &entry.source},
                              {"twin", &entry.twin},
                              {"copy", &entry.copy},
                              {"kind", &entry.kinds}}) {  // "kinds" in versions that missed some videos
        const Json& member = base::json_member(value, name);
        if (!member.is_string()) return std::nullopt;
        *text = member.get_ref<const std::string&>();
    }
    for (auto [name, number] : {std::pair{"size", &entry.size},
                                {"modified_ns", &entry.modified_ns},
                                {"created_at", &entry.created_at},
                                {"updated_at", &entry.updated_at}}) {
        const Json& member = base::json_member(value, name);
        if (!member.is_number_unsigned()) return std::nullopt;
        *number = member.get<uint64_t>();
    }
    const Json& unfinished = base::json_member(value, "unfinished");
    if (!unfinished.is_boolean()) return std::nullopt;
    entry.unfinished = unfinished;
    return entry;
}

// Anything odd makes the whole file count as absent: all records are read again then.
Index load_index(const fs::path& folder) {
    Index index{.folder = folder};
    auto text = base::read_file(index_path(folder));
    if (!text) return index;
    auto stored = base::parse_json(*text);
    if (!stored || !stored->is_array()) return index;
    std::vector<Entry> entries;
    entries.reserve(stored->size());
    for (const Json& value : *stored) {
        auto entry = stored_entry(value);
        if (!entry) return index;
        entries.push_back(std::move(*entry));
    }
    index.replace(std::move(entries));
    return index;
}

void save_index(Index& index) {
    std::vector<const Entry*> sorted;
    for (const Entry& entry : *index.entries) sorted.push_back(&entry);
    std::ranges::sort(sorted, {}, [](const Entry* entry) -> std::string_view { return entry->file; });
    std::string text = "[";
    for (const Entry* entry : sorted)
        fmt::format_to(
            std::back_inserter(text),
            R"({}{{"file":{},"size":{},"modified_ns":{},"created_at":{},"updated_at":{},"key":{},"search":{},"names":{},"source":{},"twin":{},"copy":{},"kind":{},"unfinished":{}}})",
            text.size() > 1 ? "," : "", base::json_text(Json(entry->file)), entry->size, entry->modified_ns,
            entry->created_at, entry->updated_at, base::json_text(Json(entry->key)),
            base::json_text(Json(entry->search)), base::json_text(Json(entry->names)),
            base::json_text(Json(entry->source)), base::json_text(Json(entry->twin)),
            base::json_text(Json(entry->copy)), base::json_text(Json(entry->kinds)), entry->unfinished);
    text += "]";
    auto saved = base::write_atomic(index_path(index.folder), text);
    if (!saved) base::log_warn("индекс истории не сохранился: {}", saved.error().text);
    index.unsaved = 0;
}

std::optional<Entry> summarise(const RecordFile& file, const std::string& text) {
    auto header = read_header(text);
    if (!header) return std::nullopt;
    return Entry{file.name,
                 file.size,
                 file.modified_ns,
                 header->created_at.value_or(0),
                 header->updated_at.value_or(0),
                 header->key.value_or(""),
                 search_text(*header),
                 names_text(*header),
                 source_mark(header->source_stamp.value_or(""), header->source_digest.value_or("")),
                 twin_text(*header),
                 header->app_md.value_or(""),
                 kinds_text(*header),
                 header->unfinished};
}

// Parsing it would take most of the time of a page.
std::string with_id(std::string record, const std::string& id) {
    const size_t end = record.find_last_not_of(" \t\r\n");
    if (end == std::string::npos || end == 0 || record[end] != '}') return record;
    const bool is_empty = record[record.find_last_not_of(" \t\r\n", end - 1)] == '{';
    return record.replace(
        end, std::string::npos,
        fmt::format("{}\"{}\":{}}}", is_empty ? "" : ",", kRecordId, base::json_text(Json(id))));
}

std::vector<RecordFile> list_records(DIR* folder) {
    std::vector<RecordFile> files;
    while (const dirent* item = ::readdir(folder)) {
        std::string_view name = item->d_name;
        if (name.size() <= 5 || !name.ends_with(".json") || !base::is_utf8(name)) continue;
        struct stat status {};
        if (::fstatat(::dirfd(folder), item->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        int64_t modified_ns = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
        files.push_back({std::string(name), static_cast<uint64_t>(status.st_size),
                         static_cast<uint64_t>(std::max<int64_t>(modified_ns, 0))});
    }
    return files;
}

// Null when the file is new or has changed.
const Entry* present_entry(const Index& index, const RecordFile& file) {
    auto known = index.by_file.find(file.name);
    const bool is_present = known != index.by_file.end() && known->second->size == file.size &&
                            known->second->modified_ns == file.modified_ns && !written.contains(file.name);
    return is_present ? known->second : nullptr;
}

// Compares the folder with the entries and reads what is new or changed; with a limit at most so many texts
// and no dictations, of which there may be thousands.
void refresh(Index& index, size_t most_texts) {
    if (!index.watch.changed()) return;
    Folder folder(::opendir(index.folder.c_str()));
    if (!folder && errno != ENOENT) {
        base::log_warn("каталог истории не читается ({}) — отдаю индекс как есть",
                       base::system_error_text(errno));
        index.watch = FolderWatch(index.folder);  // what it told of is still to be seen
        index.unreadable = std::max<size_t>(index.entries->size(), 1);
        return;
    }
    std::vector<const Entry*> kept;
    std::vector<Entry> fresh;
    index.unreadable = 0;
    bool is_whole = true;
    const bool is_quick = most_texts != SIZE_MAX;
    for (const RecordFile& file : folder ? list_records(folder.get()) : std::vector<RecordFile>()) {
        if (const Entry* known = present_entry(index, file))
            kept.push_back(known);
        else if (most_texts == 0 || (is_quick && file.name.ends_with("-надиктовка.json")))
            is_whole = false;
        else if (auto text = base::read_file(index.folder / file.name); !text)
            index.unreadable += base::is_regular_file(index.folder / file.name);
        else if (auto entry = summarise(file, *text)) {
            most_texts -= !entry->copy.empty();
            fresh.push_back(std::move(*entry));
        }
    }
    if (index.unreadable > 0) base::log_warn("история: файлы записей не читаются: {}", index.unreadable);
    if (is_whole)
        written.clear();
    else
        index.watch = FolderWatch(index.folder);  // the rest is still to be seen
    if (fresh.empty() && kept.size() == index.entries->size()) return;
    index.unsaved += std::max(fresh.size(), index.entries->size() - kept.size());
    for (const Entry* entry : kept) fresh.push_back(*entry);
    index.replace(std::move(fresh));
}

Entries current_entries(const fs::path& folder, bool save, size_t most_texts = SIZE_MAX) {
    std::lock_guard lock(index_mutex);
    if (!last_index || last_index->folder != folder) last_index = load_index(folder);
    refresh(*last_index, most_texts);
    // Of a long history the file may lack a few: the next start reads those again, which costs far less than
    // a new file after every dictation.
    constexpr size_t kOf = 200;
    if (save && last_index->unsaved > last_index->entries->size() / kOf) save_index(*last_index);
    return last_index->entries;
}

}  // namespace

fs::path index_path(const fs::path& folder) {
    std::string name = base::file_name(folder);
    return folder.parent_path() / ((name.empty() ? "history" : name) + "-index.json");
}

Entries build_history_index(const HistoryLock&, const fs::path& folder) {
    return current_entries(folder, true);
}
Entries known_records(const HistoryLock&, size_t most_texts) {
    return current_entries(history_dir(), false, most_texts);
}

size_t unreadable_records(const HistoryLock&) {
    std::lock_guard lock(index_mutex);
    return last_index ? last_index->unreadable : 0;
}

void read_again(const fs::path& file) {
    std::lock_guard lock(index_mutex);
    written.insert(base::file_name(file));
}

void drop_index_file(const fs::path& folder) {
    std::lock_guard lock(index_mutex);
    base::remove_quietly(index_path(folder));
    if (last_index) last_index->unsaved += last_index->entries->size();
}

const Entry* find_entry(const Entries& entries, std::string_view key, std::optional<uint64_t> created_at) {
    const Entry* equal_path = nullptr;
    for (const Entry& entry : *entries) {
        if (entry.file == key) return &entry;
        if (created_at && entry.created_at != *created_at) continue;
        if (entry.key == key) return &entry;
        if (!equal_path && same_file_path(entry.key, key)) equal_path = &entry;
    }
    return equal_path;
}

std::optional<std::string> record_text(const HistoryLock&, const Entry& entry) {
    fs::path file = history_dir() / entry.file;
    auto text = base::read_file(file);
    if (!text) return std::nullopt;
    // An unchanged file was checked when the index read it.
    base::FileStamp indexed{entry.size, static_cast<int64_t>(entry.modified_ns)};
    bool checked = text->size() == entry.size && base::file_stamp(file) == indexed;
    if (!checked && !read_header(*text)) return std::nullopt;
    // A power cut can leave zeros at the end. Our parser stops at them, the pages' would refuse the whole
    // list.
    text->resize(std::min(text->size(), text->find('\0')));
    return with_id(std::move(*text), entry.file);
}

}  // namespace record_files
