#include "video_export/destination.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "ffmpeg/work_files.h"
#include "record_files/exports.h"
#include "record_files/work_folder.h"
#include "screenrec/screenrec.h"
#include "sinks/sinks.h"
#include "video_export/video_export.h"

namespace video_export {

namespace {

constexpr const char* kCannotSaveHere = "Сюда сохранить нельзя. Выберите другую папку.";
constexpr size_t kLongestName = 255;  // bytes, of most file systems

// Leaves room for the number that makes a name free.
std::string fitting_name(std::string_view stem, std::string_view ending) {
    const size_t room = kLongestName - ending.size() - std::string_view(" (999)").size();
    return fmt::format("{}{}", base::first_bytes(stem, room), ending);
}

std::string default_name(const fs::path& folder, const record_files::RecordFiles& record, Format format) {
    return base::name_for(folder,
                          fitting_name(record.name, fmt::format(" · правка.{}", extension_of(format))));
}

// By the letters too, while one of them isn't there: the volume may not tell capitals from small ones.
bool is_same_file(const fs::path& a, const fs::path& b) {
    std::error_code unknown;
    if (fs::exists(a, unknown) && fs::exists(b, unknown)) return fs::equivalent(a, b, unknown);
    return base::lower_ascii(a.native()) == base::lower_ascii(b.native());
}

Result<Destination> check_chosen(fs::path file, Format format, const std::vector<fs::path>& originals) {
    const fs::path folder = file.parent_path();
    const std::string name = file.filename();
    // The name may hold "%", as titles do.
    if (auto plain = screenrec::check_plain_local_path(folder, kCannotSaveHere); !plain)
        return base::pass(plain);
    if (name.empty() || name == "." || name == ".." || name.contains('\0') || !base::is_folder(folder) ||
        !screenrec::check_dir_writable(folder))
        return base::fail_text(kCannotSaveHere);
    if (base::extension(file) != extension_of(format)) {
        // Nobody was asked about a file of that other name.
        auto free = sinks::unique_path(
            folder, fitting_name(record_files::display_stem(file), fmt::format(".{}", extension_of(format))));
        if (!free) return base::fail_text(kCannotSaveHere);
        file = *free;
    }
    if (base::is_folder(file) || file.filename().native().size() > kLongestName)
        return base::fail_text(kCannotSaveHere);
    if (std::ranges::any_of(originals,
                            [&](const fs::path& original) { return is_same_file(file, original); }))
        return base::fail("Нельзя сохранить поверх самой записи. Выберите другое имя.");
    return Destination{folder, file.filename(), base::is_regular_file(file)};
}

// Where a shared folder gives its group to all that is made in it, a file that was made elsewhere takes it,
// too.
void join_group(const fs::path& file, const fs::path& folder) {
    struct stat shared {};
    if (::stat(folder.c_str(), &shared) != 0 || !(shared.st_mode & S_ISGID)) return;
    if (::chown(file.c_str(), static_cast<uid_t>(-1), shared.st_gid) != 0)
        base::log_warn("выгрузка: файл не получил группу папки: {}", base::system_error_text(errno));
}

}  // namespace

Result<std::string> video_export_suggest(const std::string& key, const std::string& format_name) {
    auto format = format_named(format_name);
    if (!format) return base::fail_text(kUnreadableJob);
    auto record = record_files::resolve_record(key);
    if (!record) return base::pass(record);
    const Json settings = config::load();
    const fs::path folder = record_files::next_export_dir(settings);
    const std::string name = default_name(folder, *record, *format);
    return base::path_text(sinks::unique_path(folder, name).value_or(folder / name));
}

Result<Destination> default_destination(const record_files::RecordFiles& record, Format format) {
    const fs::path folder = record_files::default_export_dir(config::load());
    if (auto plain = screenrec::check_plain_local_path(
            folder, "Папка для выгрузки задана неверно. Выберите её заново в настройках «Запись экрана».");
        !plain)
        return base::pass(plain);
    if (!base::is_folder_in_reach(folder))
        return base::fail(
            "Папки для выгрузки нет — её переименовали или отключили диск. Выберите папку в настройках "
            "«Запись "
            "экрана».");
    if (!screenrec::check_dir_writable(folder)) return base::fail_text(kExportDirNotWritable);
    return Destination{folder, default_name(folder, record, format)};
}

Result<Destination> chosen_destination(const fs::path& chosen, Format format,
                                       const std::vector<fs::path>& originals) {
    auto destination = check_chosen(chosen, format, originals);
    if (destination)
        (void)config::change([&](Json& settings) {
            config::set(settings, record_files::kLastExportDir, base::path_text(destination->folder));
        });
    else
        base::log_warn("выгрузка: файл из «Сохранить как» не годится");
    return destination;
}

Result<fs::path> place_result(const fs::path& result, const Destination& destination,
                              const NoteOutput& note_output, const base::CancelFlag& cancel) {
    join_group(result, destination.folder);
    auto next_name = [&]() -> Result<fs::path> {
        if (cancel.is_set()) return base::fail_cancelled();
        if (!base::is_folder(destination.folder)) return base::fail("папки для выгрузки нет");
        auto target = destination.replaces ? destination.folder / destination.name
                                           : sinks::unique_path(destination.folder, destination.name);
        if (target) note_output(*target);
        return target;
    };
    auto placed = record_files::place(
        result, next_name, {.replaces = destination.replaces, .cancel = cancel, .sources_stay = true});
    if (placed || placed.error().cancelled()) return placed;
    base::log_warn("выгрузка: итог не перенёсся в папку выгрузок: {}", placed.error().text);
    if (placed.error().too_large())
        return base::fail("{} Выберите папку на другом диске.", ffmpeg::kFileTooLarge);
    return base::fail_text(placed.error().full_disk() ? ffmpeg::kDiskFull : kExportDirNotWritable);
}

}  // namespace video_export
