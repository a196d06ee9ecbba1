#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <set>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "pipeline/events.h"
#include "pipeline/job_record.h"
#include "record_files/record_files.h"
#include "sinks/sinks.h"

namespace pipeline {

namespace {

constexpr std::chrono::seconds kPatience{3};

struct Copy {
    const char* member = nullptr;  // that names it
    base::Json record;
};

// Answers what went wrong. The record is read again: it may have changed while the copy waited for its turn.
std::string write_copy(const std::string& file, const Copy& copy) {
    const std::string id = base::json_string(copy.record, record_files::kRecordId);
    const base::Json record =
        id.empty() ? copy.record : record_files::load_transcript(id).value_or(base::Json());
    if (record_files::untouched_copy(record, copy.member) != file || !base::is_regular_file(file)) return "";
    const auto transcript = text_in(record);
    if (!transcript) {  // the copy may hold all that is left of the text
        base::log_warn("копия расшифровки не обновлена: в записи нет читаемых реплик");
        return "";
    }
    const std::string text = sinks::render_markdown(*transcript);
    (void)record_files::claim_copy(file, transcript->owner, text);
    if (auto written = base::write_atomic(file, text, 0666); !written) {
        base::log_warn("не удалось обновить {}: {}", file, written.error().text);
        return written.error().text;
    }
    base::log_info("расшифровка обновлена: {}", file);
    return "";
}

// Writes the copies of each folder one after another, and those of a folder that doesn't answer when it does.
class Writers {
public:
    // What went wrong with these.
    std::set<std::string> write(const std::map<std::string, Copy>& copies) {
        std::unique_lock lock(mutex_);
        for (const auto& [file, copy] : copies) {
            const fs::path place = fs::path(file).parent_path();
            Folder& folder = folders_[place];
            folder.waiting[file] = copy;
            problems_.erase(file);
            if (!std::exchange(folder.works, true)) base::run_on_pool([this, place] { work_off(place); });
        }
        changed_.wait_for(lock, kPatience, [&] {
            return std::ranges::none_of(copies, [&](const auto& copy) { return is_awaited(copy.first); });
        });
        std::set<std::string> problems;
        for (const auto& [file, copy] : copies) {
            if (is_awaited(file)) {
                const fs::path place = fs::path(file).parent_path();
                folders_[place].silent = true;
                problems.insert(fmt::format("папка {} не отвечает", base::path_text(place)));
            } else if (auto problem = problems_.extract(file)) {
                problems.insert(std::move(problem.mapped()));
            }
        }
        return problems;
    }

private:
    struct Folder {
        std::map<std::string, Copy> waiting;
        std::string written;  // right now
        bool works = false;
        bool silent = false;  // nobody waits for it again
    };

    bool is_awaited(const std::string& file) const {
        auto folder = folders_.find(fs::path(file).parent_path());
        return folder != folders_.end() && !folder->second.silent &&
               (folder->second.written == file || folder->second.waiting.contains(file));
    }

    void work_off(const fs::path& place) {
        std::unique_lock lock(mutex_);
        Folder& folder = folders_[place];
        while (!folder.waiting.empty()) {
            auto next = folder.waiting.extract(folder.waiting.begin());
            folder.written = next.key();
            lock.unlock();
            std::string problem = base::kInternalError;
            base::run_guarded("копии", [&] { problem = write_copy(next.key(), next.mapped()); });
            lock.lock();
            if (!problem.empty()) problems_[next.key()] = std::move(problem);
            folder.written.clear();
            folder.silent = false;
            changed_.notify_all();
        }
        folders_.erase(place);
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<fs::path, Folder> folders_;  // that have work
    std::map<std::string, std::string> problems_;
};

}  // namespace

base::Result<> refresh_copies(const base::Json& record) {
    static Writers& writers = *new Writers;  // a folder may not answer before the program ends
    std::map<std::string, Copy> copies;
    for (const char* member : {"app_md", "saved_md"})
        if (const std::string file = base::json_string(record, member); !file.empty())
            copies.try_emplace(file, Copy{member, record});
    const std::set<std::string> problems = writers.write(copies);
    if (problems.empty()) return {};
    return base::fail("История сохранена, но файлы расшифровки обновлены не полностью: {}",
                      base::join(std::vector(problems.begin(), problems.end()), "; "));
}

void refresh_copies(const AppState& state, const base::Json& record) {
    if (auto copied = refresh_copies(record); !copied)
        Events(state, base::json_string(record, "key")).warn(copied.error().text);
}

}  // namespace pipeline
