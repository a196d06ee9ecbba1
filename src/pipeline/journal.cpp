#include "pipeline/journal.h"

#include <algorithm>
#include <chrono>
#include <mutex>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/media_endings.h"
#include "base/text.h"
#include "config/config.h"
#include "pipeline/arriving.h"
#include "pipeline/compress.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

std::mutex journal_mutex;

fs::path journal_file() {
    return config::data_dir() / "compressing.json";
}

std::vector<JournalEntry> read_locked() {
    std::vector<JournalEntry> entries;
    for (const base::Json& entry : record_files::read_json_or_none(journal_file()).value_or(base::Json())) {
        JournalEntry read{base::json_string(entry, "src"), usable_height(base::json_double(entry, "height")),
                          base::json_string(entry, "part")};
        if (!read.source.empty()) entries.push_back(std::move(read));
    }
    return entries;
}

std::vector<JournalEntry> read_journal() {
    std::lock_guard lock(journal_mutex);
    return read_locked();
}

void write_locked(const std::vector<JournalEntry>& entries) {
    base::Json list = base::Json::array();
    for (const JournalEntry& entry : entries)
        list.push_back(
            {{"src", entry.source.native()}, {"height", entry.height}, {"part", entry.part.native()}});
    if (auto written = base::write_atomic(journal_file(), base::json_text(list)); !written)
        base::log_warn("журнал сжатия не записан: {}", written.error().text);
}

size_t drop(std::vector<JournalEntry>& entries, const fs::path& source) {
    return std::erase_if(entries, [&](const JournalEntry& entry) { return entry.source == source; });
}

fs::path source_of(const fs::path& folder, const std::string& stem) {
    for (std::string_view extension : base::kVideoEndings) {
        fs::path source = folder / fmt::format("{}.{}", stem, extension);
        if (base::is_regular_file(source)) return source;
    }
    return {};
}

// Those of earlier versions in the watched folder that no journal speaks of any more.
std::vector<JournalEntry> unfinished_copies(const base::Json& settings) {
    constexpr auto kAbandoned = std::chrono::minutes(10);
    auto watch = config::watch_settings(settings);
    std::vector<JournalEntry> found;
    if (!watch.enabled || base::is_blank(watch.folder)) return found;
    const std::string ending = suffix_of_copies(settings) + ".part.mp4";
    for (const fs::path& part : base::entries_of(watch.folder)) {
        std::string name = part.filename();
        if (!name.ends_with(ending) || base::age_of(part) < kAbandoned) continue;
        fs::path source = source_of(watch.folder, name.substr(0, name.size() - ending.size()));
        if (!source.empty()) found.push_back({source, compression_height(settings), part});
    }
    return found;
}

void resume(AppState& state, const JournalEntry& entry, JobQueue::Reservation reserved) {
    wait_for_disk(entry.source);
    base::remove_quietly(entry.part);
    reserved.reset();
    if (!base::is_regular_file(entry.source)) return remove_from_journal(entry.source);
    add_to_journal(
        {entry.source, entry.height});  // the entry lives until the job ends: another crash loses nothing
    enqueue_job(state, entry.source, fmt::format("compress_{}", entry.height), "resume");
}

}  // namespace

void add_to_journal(const JournalEntry& entry) {
    std::lock_guard lock(journal_mutex);
    auto entries = read_locked();
    drop(entries, entry.source);
    entries.push_back(entry);
    write_locked(entries);
}

void remove_from_journal(const fs::path& source) {
    if (shell::EXITING) return;
    std::lock_guard lock(journal_mutex);
    auto entries = read_locked();
    if (drop(entries, source) > 0) write_locked(entries);
}

bool is_in_journal(const fs::path& source) {
    return std::ranges::any_of(read_journal(),
                               [&](const JournalEntry& entry) { return entry.source == source; });
}

void resume_compressions_at_start(AppState& state) {
    // None waits for another one's disk. Where the file is in work already its part is being written anew.
    const auto resume_all = [&](const std::vector<JournalEntry>& entries) {
        for (const JournalEntry& entry : entries)
            if (auto reserved = state.queue.reserve(entry.source))
                base::run_on_pool([&state, entry, reserved = std::move(reserved)]() mutable {
                    resume(state, entry, std::move(reserved));
                });
    };
    resume_all(read_journal());
    resume_all(unfinished_copies(config::load()));  // the watched folder may not answer either
}

}  // namespace pipeline
