#include <cmath>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/media.h"
#include "record_files/side_files.h"
#include "screenrec/screenrec.h"
#include "video_defaults/video_defaults.h"
#include "video_edit/imports.h"
#include "video_edit/video_edit.h"

namespace video_edit {

namespace {

constexpr uint64_t kVersion = 2;  // version 1 is still read; the page converts it
constexpr size_t kLargestProject = 1 << 20;

std::unexpected<base::Error> not_saved(std::string_view why) {
    return base::fail("Правка не сохранилась: {}", why);
}

fs::path project_path(const RecordFiles& record) {
    return record_files::companion_path(record.work, record_files::kProject);
}

uint64_t version_of(const Json& project) {
    const Json& version = base::json_member(project, "v");
    return version.is_number_integer() && version > 0 ? version.get<uint64_t>() : 0;
}

struct StoredProject {
    // Unreadable may pass by itself, a disk that woke too late, say; broken doesn't.
    enum { missing, unreadable, broken, usable, newer } state;
    Json project = {};
};

StoredProject read_project(const fs::path& file) {
    if (!base::is_regular_file(file)) return {StoredProject::missing};
    auto text = base::read_file(file);
    if (!text || !base::is_utf8(*text)) return {StoredProject::unreadable};
    Json project = base::parse_json(*text).value_or(Json());
    uint64_t version = version_of(project);
    if (version == 0) return {StoredProject::broken};
    return {version > kVersion ? StoredProject::newer : StoredProject::usable, std::move(project)};
}

Result<> set_aside(const fs::path& file) {
    base::log_warn("правка ролика: файл проекта не читается — отложен в .bad");
    std::error_code failure;
    fs::rename(file, fs::path(file) += ".bad", failure);
    if (failure) return base::system_failure(failure.value());
    return {};
}

// The page starts anew when the file holds another video by now. What was done to the one before is kept.
bool is_of_another_video(const Json& stored, const Json& project) {
    constexpr double kSameLengthMs = 500;
    const Json &then = base::json_member(stored, "source"), &now = base::json_member(project, "source");
    auto differs = [&](const char* name) {
        const double earlier = base::json_double(then, name), present = base::json_double(now, name);
        return earlier > 0 && present > 0 && earlier != present;
    };
    return (differs("size") || differs("mtime")) &&
           std::abs(base::json_double(then, "ms") - base::json_double(now, "ms")) > kSameLengthMs;
}

Result<> keep_earlier(const fs::path& file) {
    fs::path kept;
    std::error_code failure;
    for (int n = 1; kept.empty() || fs::exists(kept, failure); ++n)
        kept = fs::path(file) += fmt::format(".old{}", n);
    fs::rename(file, kept, failure);
    if (failure) return base::system_failure(failure.value());
    base::log_info("правка ролика: в файле другое видео, прежняя правка отложена: {}", base::path_text(kept));
    return {};
}

// The video of an edit that was set aside may be back.
void bring_back_earlier(const fs::path& file, const fs::path& video) {
    auto is_of_this_video = [size = base::size_of(video)](const StoredProject& stored) {
        const Json& source = base::json_member(stored.project, "source");
        return size > 0 && base::json_double(source, "size") == static_cast<double>(size);
    };
    const StoredProject present = read_project(file);
    if (present.state == StoredProject::newer || is_of_this_video(present)) return;
    const std::string prefix = file.filename().native() + ".old";
    for (const fs::path& earlier : base::entries_of(file.parent_path())) {
        if (!earlier.filename().native().starts_with(prefix) || !is_of_this_video(read_project(earlier)))
            continue;
        if (present.state != StoredProject::missing && !keep_earlier(file)) return;
        std::error_code failure;
        fs::rename(earlier, file, failure);
        return;
    }
}

Json project_for_page(const fs::path& file) {
    StoredProject stored = read_project(file);
    if (stored.state == StoredProject::broken) (void)set_aside(file);  // a save tries again
    if (stored.state != StoredProject::newer) return std::move(stored.project);
    base::log_warn("правка ролика: проект новой версии — открываю с нуля");
    return {{"newer", true}};
}

Json source_facts(const fs::path& video) {
    auto stamp = base::file_stamp(video);
    return {{"path", base::path_text(video)},
            {"exists", stamp.has_value()},
            {"size", stamp ? stamp->size : 0},
            {"mtime", stamp ? std::max<int64_t>(stamp->modified_ns / 1'000'000, 0) : 0}};
}

Json recorder_facts(const std::string& key, const RecordFiles& record) {
    if (record.imported)
        return {{"cursor", false}, {"cursor_bytes", 0}, {"mic_live", nullptr}, {"mic_clean", false}};
    uint64_t trail = base::size_of(screenrec::cursor_trail_path(record.work));
    return {
        {"cursor", trail > 0},
        {"cursor_bytes", trail},
        {"mic_live", base::json_member(record_files::read_entry_cached(key).value_or(Json()), "mic_live")},
        {"mic_clean", record_files::has_companion(screenrec::clean_mic_path(record.source))}};
}

Json seeded_defaults(const RecordFiles& record) {
    Json defaults = record_files::read_defaults();
    if (ensure_edit_dir(record)) video_defaults::seed_recording(record.work, defaults);
    return defaults;
}

Json handed_over(const fs::path& file) {
    platform::allow_file(file);
    return base::path_text(file);
}

}  // namespace

Result<> ensure_edit_dir(const RecordFiles& record) {
    if (!record.imported) return {};
    auto made = base::make_private_folder(record.work.parent_path());
    if (!made) return base::fail("Папка правки не создалась: {}", made.error().text);
    return {};
}

Result<Json> video_project_get(const std::string& key) {
    record_files::forget_cached_entry();
    auto record = record_files::resolve_record(key);
    if (!record) return base::pass(record);
    Json info = recorder_facts(key, *record);
    info["source"] = source_facts(record->source);
    info["imported"] = record->imported;
    bring_back_earlier(project_path(*record), record->source);
    info["project"] = project_for_page(project_path(*record));
    info["defaults"] = info["project"].is_null() ? seeded_defaults(*record) : Json();
    auto background = video_defaults::find_background(record->work);
    info["bg"] = background ? handed_over(*background) : Json();
    info["music"] = Json::array();
    for (const fs::path& copy : music_copies(record->work)) info["music"].push_back(handed_over(copy));
    return info;
}

Result<> video_project_save(const std::string& key, const Json& project) {
    auto record = record_files::resolve_record(key);
    if (!record) return base::pass(record);
    if (!project.is_object()) return not_saved("неверный формат.");
    if (version_of(project) != kVersion) return not_saved("неизвестная версия.");
    if (base::json_text(project).size() > kLargestProject) return not_saved("слишком большая.");
    if (auto made = ensure_edit_dir(*record); !made) return made;

    const fs::path file = project_path(*record);
    const auto [stored, earlier] = read_project(file);
    if (stored == StoredProject::newer)
        return base::fail("Правку сохранила более новая версия Korvel — обновите программу.");
    if (stored == StoredProject::unreadable || stored == StoredProject::broken)
        if (auto kept = set_aside(file); !kept) return not_saved(kept.error().text);
    if (stored == StoredProject::usable && is_of_another_video(earlier, project))
        if (auto kept = keep_earlier(file); !kept) return not_saved(kept.error().text);
    auto written = base::write_atomic(file, base::json_text(project, 2));
    if (!written) return not_saved(written.error().text);
    return {};
}

}  // namespace video_edit
