#include "record_files/exports.h"

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "config/config.h"
#include "platform/volumes.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"

namespace record_files {

namespace {

constexpr size_t kMostExports = 10;

fs::path list_path(const std::string& key) {
    return companion_path(key, kExports);
}

}  // namespace

fs::path editing_dir() {
    return config::data_dir() / "Правка видео";
}

fs::path default_export_dir(const Json& settings) {
    std::string chosen = config::get_str(settings, "video.export_dir");
    if (!chosen.empty()) return chosen;
    const char* home = std::getenv("HOME");
    return platform::desktop_folder().value_or(fs::path(home ? home : "/") / "Desktop");
}

fs::path next_export_dir(const Json& settings) {
    for (const fs::path& folder :
         {fs::path(config::get_str(settings, kLastExportDir)), default_export_dir(settings)})
        if (base::is_folder_in_reach(folder) && !folder.native().contains('%'))
            return folder;  // an export refuses "%"
    return default_export_dir({});
}

std::vector<fs::path> record_exports(const std::string& key) {
    std::vector<fs::path> existing;
    if (!in_calls_folder(key)) return existing;
    for (const Json& path : read_json_or_none(list_path(key)).value_or(Json::array()))
        if (path.is_string() && base::is_regular_file(path.get<std::string>()))
            existing.push_back(path.get<std::string>());
    return existing;
}

void remember_export(const std::string& key, const fs::path& file) {
    if (!in_calls_folder(key) || record_id(key).empty()) return;  // it may have been deleted meanwhile
    Json list = Json::array({base::path_text(file)});
    for (const fs::path& older : record_exports(key))
        if (older != file && list.size() < kMostExports) list.push_back(base::path_text(older));
    if (auto written = base::write_atomic(list_path(key), base::json_text(list)); !written)
        base::log_warn("выгрузка: список выгрузок записи не сохранился: {}", written.error().text);
}

}  // namespace record_files
