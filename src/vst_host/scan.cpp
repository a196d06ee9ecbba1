#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"
#include "platform/machine.h"
#include "record_files/record_files.h"
#include "vst_host/classes.h"
#include "vst_host/folders.h"
#include "vst_host/protocol.h"
#include "vst_host/vst_host.h"

namespace vst_host {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Class, cid, name, vendor, sub)

namespace {

using base::Json;

constexpr size_t kMostPlugins = 2000;
constexpr int kDeepestFolder = 4;
constexpr int kCacheVersion = 1;
constexpr int kMostChildren = 4;

// ---- Finding them

void collect_bundles(const fs::path& folder, int depth, std::vector<fs::path>& found) {
    std::vector<fs::path> entries = base::entries_of(folder);
    std::ranges::sort(entries);
    for (const fs::path& entry : entries) {
        if (found.size() >= kMostPlugins) return;
        if (looks_like_plugin(entry))
            found.push_back(entry);
        else if (depth < kDeepestFolder && base::is_folder(entry))
            collect_bundles(entry, depth + 1, found);
    }
}

// Each once, however many links lead to it.
std::vector<fs::path> find_plugins() {
    std::vector<fs::path> found, kept;
    for (const fs::path& folder : plugin_folders()) collect_bundles(folder, 0, found);
    const TrustedFolders trusted;
    std::set<std::string> seen;
    for (fs::path& plugin : found)
        if (std::error_code gone; trusted.resolve(plugin) && seen.insert(fs::canonical(plugin, gone)).second)
            kept.push_back(std::move(plugin));
    return kept;
}

// ---- The cache: an unchanged plug-in is never loaded twice, not even one that failed

struct CacheItem {
    std::string stamp;
    std::vector<Class> classes;
    std::optional<std::string> error;
};
using Cache = std::map<std::string, CacheItem>;  // by path

fs::path cache_file() {
    return config::data_dir() / "vst3-plugins.json";
}

std::string stamp_of(const fs::path& plugin) {
    struct stat info {};
    const std::string half =
        ::stat(plugin.c_str(), &info) == 0
            ? fmt::format("Some(({}, {}))", std::max<time_t>(info.st_mtime, 0), info.st_size)
            : "None";
    return half + half;  // as the file has always had it
}

// One flaw anywhere, and all is scanned anew.
Cache load_cache() try {
    const Json stored = record_files::read_json_or_none(cache_file()).value_or(Json());
    if (base::json_member(stored, "v") != kCacheVersion) return {};
    Cache cache;
    for (const auto& [path, item] : stored.at("items").items()) {
        CacheItem& known = cache[path] = {item.at("stamp"), item.value("classes", std::vector<Class>())};
        if (const Json& error = base::json_member(item, "error"); !error.is_null()) known.error = error;
    }
    return cache;
} catch (const Json::exception&) {
    return {};
}

void save_cache(const Cache& cache) {
    Json items = Json::object();
    for (const auto& [path, item] : cache)
        items[path] = {{"stamp", item.stamp},
                       {"classes", item.classes},
                       {"error", item.error ? Json(*item.error) : Json()}};
    (void)base::write_atomic(cache_file(),
                             base::json_text(Json{{"v", kCacheVersion}, {"items", std::move(items)}}));
}

// ---- The scan

const char* format_of(const fs::path& plugin) {
    return is_vst2(plugin) ? "VST2" : "VST3";
}

CacheItem read_item(const fs::path& plugin) {
    std::string stamp = stamp_of(plugin);
    auto classes = read_classes(plugin);
    if (classes) return {std::move(stamp), std::move(*classes)};
    base::log_warn("{}: {} не открылся: {}", format_of(plugin), base::path_text(plugin),
                   classes.error().text);
    if (classes.error().cancelled()) stamp.clear();  // so it is tried again
    return {std::move(stamp), {}, classes.error().text};
}

// Several at a time: a collection has hundreds, and each child takes its while to start.
void read_items(const std::vector<fs::path>& plugins, Cache& cache) {
    const int children = std::min(kMostChildren, platform::logical_cores() / 2);
    base::side_by_side("kv-vst-scan", children, plugins.size(),
                       [&](size_t n) { cache.at(base::path_text(plugins[n])) = read_item(plugins[n]); });
}

Cache scan(const std::vector<fs::path>& plugins, bool force) {
    Cache before = force ? Cache() : load_cache(), now;
    std::vector<fs::path> unread;
    for (const fs::path& plugin : plugins) {
        auto [item, is_new] = now.try_emplace(base::path_text(plugin));
        auto known = before.extract(item->first);
        if (known && known.mapped().stamp == stamp_of(plugin))
            item->second = std::move(known.mapped());
        else if (is_new)  // names that aren't UTF-8 may read the same
            unread.push_back(plugin);
    }
    read_items(unread, now);
    if (force || !unread.empty() || !before.empty()) save_cache(now);
    return now;
}

}  // namespace

Json vst_list(bool force) {
    const std::vector<fs::path> plugins = find_plugins();
    const Cache items = scan(plugins, force);
    Json effects = Json::array(), failed = Json::array(), folders = Json::array();
    for (const fs::path& plugin : plugins) {
        const std::string path = base::path_text(plugin);
        const CacheItem& item = items.at(path);
        auto placed = [&](Json entry) {
            entry["path"] = path;
            entry["format"] = format_of(plugin);
            return entry;
        };
        if (item.error)
            failed.push_back(placed(
                {{"name", record_files::display_stem(plugin, protocol::kUnnamed)}, {"error", *item.error}}));
        for (const Class& effect : item.classes) effects.push_back(placed(effect));
    }
    for (const fs::path& folder : plugin_folders()) folders.push_back(base::path_text(folder));
    return {{"plugins", std::move(effects)},
            {"failed", std::move(failed)},
            {"dirs", std::move(folders)},
            {"user_dir", base::path_text(user_folder())}};
}

}  // namespace vst_host
