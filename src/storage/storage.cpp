#include "storage/storage.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <optional>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "platform/desktop.h"
#include "record_files/record_files.h"

namespace storage {

namespace fs = std::filesystem;

namespace {

constexpr int64_t kWalkMillis = 8'000;
constexpr int kDepthLimit = 16;

std::atomic<bool> SCANNING{false};

// Where the local model server keeps its models, when it runs on this computer.
std::optional<fs::path> ollama_folder() {
    std::string address = config::get_str(config::load(), "ai.ollama.base_url", "http://127.0.0.1:11434");
    auto names = [&](const char* host) { return address.find(host) != std::string::npos; };
    if (!names("127.0.0.1") && !names("localhost") && !names("[::1]")) return std::nullopt;
    if (const char* set = std::getenv("OLLAMA_MODELS"); set && base::is_folder(set)) return set;
    const char* home = std::getenv("USERPROFILE");
    if (!home) home = std::getenv("HOME");
    if (!home) return std::nullopt;
    fs::path folder = fs::path(home) / ".ollama/models";
    return base::is_folder(folder) ? std::optional(folder) : std::nullopt;
}

std::optional<Area> find_area(const std::string& id) {
    std::vector<Area> all = areas();
    auto area = std::ranges::find(all, id, &Area::id);
    return area == all.end() ? std::nullopt : std::optional(std::move(*area));
}

struct DirSize {
    uint64_t bytes = 0;
    uint64_t files = 0;
    bool truncated = false;  // the time ran out
};

DirSize dir_size(const fs::path& folder) {
    int64_t start = base::steady_millis();
    DirSize sum;
    std::vector<std::pair<fs::path, int>> waiting = {{folder, 0}};
    while (!waiting.empty()) {
        auto [next, depth] = std::move(waiting.back());
        waiting.pop_back();
        if (base::steady_millis() - start > kWalkMillis) {
            sum.truncated = true;
            break;
        }
        std::error_code failure;
        for (fs::directory_iterator entry(next, failure), end; !failure && entry != end;
             entry.increment(failure)) {
            struct stat status {};
            if (::lstat(entry->path().c_str(), &status) != 0) continue;
            if (S_ISDIR(status.st_mode)) {
                if (depth + 1 < kDepthLimit) waiting.emplace_back(entry->path(), depth + 1);
                continue;
            }
            sum.bytes += static_cast<uint64_t>(status.st_size);
            ++sum.files;
        }
    }
    return sum;
}

Json measure(const Area& area) {
    DirSize size = dir_size(area.folder);
    return {{"bytes", size.bytes},
            {"files", size.files},
            {"id", area.id},
            {"partial", size.truncated},
            {"path", base::path_text(area.folder)}};
}

void remember_scan(Json areas, int64_t at) {
    for (Json& area : areas) area.erase("path");
    // The numbers are only a convenience; a failure shows at the next real setting.
    (void)config::change([&](Json& document) {
        config::set(document, "storage.cache", {{"areas", std::move(areas)}, {"at", at}});
    });
}

void scan_worker(const Emit& emit) {
    base::ScopeGuard end([] { SCANNING = false; });
    std::vector<Area> all = areas();
    Json measured = Json::array();
    for (const Area& area : all) {
        measured.push_back(measure(area));
        emit("storage:area",
             {{"area", measured.back()}, {"index", measured.size() - 1}, {"total", all.size()}});
    }
    int64_t at = base::unix_seconds();
    remember_scan(measured, at);
    end.dismiss();
    SCANNING = false;  // first: a page that is told of a running scan waits for its end
    emit("storage:done", {{"areas", std::move(measured)}, {"at", at}});
}

}  // namespace

std::vector<Area> areas() {
    const fs::path data = config::data_dir();
    std::vector<Area> list = {
        {"logs", data / "logs", true},
        {"bugreports", data / "bugreports", true},
        {"words", data / "words", true},
        {"transcripts", record_files::history_dir()},
        {"exports", record_files::transcript_copies_dir()},
        {"updates", data / "updates", true},
        {"preview", data / "Копии для просмотра", true},
        {"models", data / "models"},
        {"calls", record_files::calls_dir()},
    };
    if (auto folder = ollama_folder()) list.push_back({"ollama", *folder});
    return list;
}

Json storage_quick() {
    Json document = config::load();
    auto stored = [&](const char* key) {
        const Json* value = config::find(document, key);
        return value ? *value : Json::array();
    };
    Json known = Json::array();
    for (const Area& area : areas())
        known.push_back(
            {{"clearable", area.clearable}, {"id", area.id}, {"path", base::path_text(area.folder)}});
    const Json at = stored("storage.cache.at");
    return {{"areas", stored("storage.cache.areas")},
            {"at", at.is_number_unsigned() ? at : Json(0)},
            {"known", std::move(known)},
            {"off", stored("storage.off")},
            {"scanning", SCANNING.load()}};
}

Result<> storage_scan(Emit emit) {
    if (SCANNING.exchange(true)) return base::fail("Замер уже идёт");
    base::run_on_pool([emit = std::move(emit)] { scan_worker(emit); });
    return {};
}

Result<uint64_t> storage_clear(const std::string& id, const std::vector<fs::path>& in_use) {
    auto area = find_area(id);
    if (!area || !area->clearable) return base::fail("Эту папку приложение не чистит");
    if (!base::is_folder(area->folder)) return 0;
    uint64_t before = dir_size(area->folder).bytes;
    for (const fs::path& entry : base::entries_of(area->folder))
        if (std::ranges::count(in_use, entry) == 0) base::remove_with_contents(entry);
    uint64_t after = dir_size(area->folder).bytes;
    uint64_t freed = before > after ? before - after : 0;
    base::log_info("очистка {}: освободилось {} Б", id, freed);
    return freed;
}

Result<> storage_open(const std::string& id) {
    auto area = find_area(id);
    if (!area) return base::fail("Неизвестная папка");
    if (!base::is_folder(area->folder)) return base::fail("Папки пока нет — приложение её ещё не создавало");
    return platform::open_path(area->folder);
}

}  // namespace storage
