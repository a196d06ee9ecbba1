#include <algorithm>

#include "base/files.h"
#include "base/numbers.h"
#include "commands/areas.h"
#include "config/config.h"
#include "pipeline/pipeline.h"
#include "platform/desktop.h"
#include "platform/media.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace commands {

namespace {

// Answers whether the record of this file was made from another one. The smaller copy of a given file is
// refused when another video's has its name by now.
base::Result<bool> allow_asset(const std::string& path, const std::optional<std::string>& copy_of) {
    const std::string file = copy_of.value_or(path);
    const base::Json record = record_files::load_transcript(file).value_or(base::Json());
    const bool is_copy = file != path && !record.is_null();
    std::error_code gone;
    if (!shell::is_supported_media(path) || !base::is_regular_file(path) ||
        !shell::is_supported_media(std::filesystem::canonical(path, gone)) ||  // a link may lead anywhere
        (is_copy && !record_files::is_its_copy(record, path)))
        return base::fail("видеофайл не найден — возможно, он был перемещён или удалён");
    platform::allow_file(path);
    return !is_copy && pipeline::is_source_replaced(record);
}

base::OrderedJson get_integrations() {
    base::Json settings = config::load();
    auto watch = config::watch_settings(settings);
    return {
        {"autostart", platform::login_entry_exists()},
        {"context_menu", false},
        {"watch_folder", watch.folder},
        {"watch_enabled", watch.enabled},
        {"compression", config::is_on(settings, "switches.compression")},
        {"compression_height", base::saturate<int32_t>(config::get_num(settings, "compression.height", 720))},
        {"youtube", base::is_regular_file(youtube::cookies_path())}};
}

base::Result<> set_compression(bool on, std::optional<int32_t> height) {
    constexpr int32_t kHeights[] = {480, 720, 1080, 2160};
    if (height && std::ranges::find(kHeights, *height) == std::end(kHeights))
        return base::fail("неподдерживаемая высота сжатия");
    return config::change([&](base::Json& settings) {
        config::set(settings, "switches.compression", on);
        if (height) config::set(settings, "compression.height", *height);
    });
}

base::Result<> store_watch(pipeline::AppState& jobs, const char* key, const base::Json& value) {
    auto stored = config::change([&](base::Json& settings) { config::set(settings, key, value); });
    if (stored) pipeline::watch_restart(jobs);
    return stored;
}

base::Result<> set_watch_folder(pipeline::AppState& jobs, const std::string& folder) {
    if (auto usable = config::check_folder(folder); !usable) return usable;
    return store_watch(jobs, "watch_folder", folder);
}

base::Result<> set_watch_enabled(pipeline::AppState& jobs, bool enabled) {
    if (auto stored = store_watch(jobs, "watch_enabled", enabled); !stored) return stored;
    if (enabled && config::watch_settings(config::load()).folder.empty())
        return base::fail("папка для слежки не выбрана");
    return {};
}

// Why nothing comes from the watched folder, which may have got another name since it was chosen.
std::string watch_problem() {
    const auto usable = config::check_folder(config::watch_settings(config::load()).folder);
    return usable ? "" : usable.error().text;
}

}  // namespace

void bind_jobs(Binder& bind, State& state) {
    pipeline::AppState& jobs = state.jobs;
    bind("enqueue_paths", [&](const std::vector<std::string>& paths, std::optional<bool> again) {
        return pipeline::enqueue_paths(jobs, paths, again.value_or(false));
    });
    bind("queue_snapshot", [&] { return pipeline::queue_snapshot(jobs); });
    bind("choose_speakers",
         [&](const std::string& key, int count) { pipeline::choose_speakers(jobs, key, count); });
    bind("cancel_job", [&](const std::string& key) { return pipeline::cancel_job(jobs, key); });
    bind("regenerate",
         [&](const std::string& file, std::optional<bool> replace, const std::optional<std::string>& action) {
             return pipeline::regenerate(jobs, file, replace.value_or(false), action.value_or("transcribe"));
         });
    bind("fetch_sound", [&](const std::string& file) { return pipeline::fetch_sound(jobs, file); });
    bind("transcribe_url", [&](const std::string& link) { return jobs.links.transcribe_url(link); });
    bind("youtube_login", [&] { youtube::login(jobs.emit); });
    bind("youtube_logout", youtube::log_out);
    bind("allow_asset", allow_asset);

    bind("get_integrations", get_integrations);
    bind("set_compression", set_compression);
    bind("set_watch_folder", [&](const std::string& folder) { return set_watch_folder(jobs, folder); });
    bind("set_watch_enabled", [&](bool enabled) { return set_watch_enabled(jobs, enabled); });
    bind("watch_problem", watch_problem);
}

}  // namespace commands
