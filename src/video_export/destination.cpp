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

Result<> copy_in_blocks(const fs::path& from, const fs::path& to, const base::CancelFlag& cancel) {
    const base::Fd source(::open(from.c_str(), O_RDONLY | O_CLOEXEC));
    if (!source) return base::system_failure();
    const base::Fd target(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!target) return base::system_failure();
    std::string block(1 << 20, '\0');
    while (!cancel.is_set()) {
        const ssize_t count = ::read(source.get(), block.data(), block.size());
        if (count == 0) return {};
        if (count < 0) return base::system_failure();
        if (auto written = base::write_all(target.get(), {block.data(), static_cast<size_t>(count)});
            !written)
            return written;
    }
    return base::fail_cancelled();
}

Result<> flush(const fs::path& path) {
    const base::Fd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file || !base::flush(file.get())) return base::system_failure();
    return {};
}

// Where a shared folder gives its group to all that is made in it, a file that was made elsewhere takes it,
// too.
void join_group(const fs::path& file, const fs::path& folder) {
    struct stat shared {};
    if (::stat(folder.c_str(), &shared) != 0 || !(shared.st_mode & S_ISGID)) return;
    if (::chown(file.c_str(), static_cast<uid_t>(-1), shared.st_gid) != 0)
        base::log_warn("выгрузка: файл не получил группу папки: {}", base::system_error_text(errno));
}

// On a shared drive a file is busy while a player or a scanner holds it.
int rename_with_retry(const fs::path& from, const fs::path& to, bool replaces) {
    constexpr int kAttempts = 30;
    for (int attempt = 1;; ++attempt) {
        const int problem = record_files::rename_file(from, to, replaces);
        if (problem == 0 && attempt > 1) base::log_info("файл был занят, переименован с попытки {}", attempt);
        if ((problem != EBUSY && problem != EACCES && problem != ETXTBSY) || attempt == kAttempts)
            return problem;
        base::sleep_ms(100);
    }
}

class Placement {
public:
    Placement(const Destination& destination, const NoteOutput& note_output, const base::CancelFlag& cancel)
        : destination_(destination), note_output_(note_output), cancel_(cancel) {}

    Result<fs::path> place(const fs::path& file, bool is_copy = false) const {
        if (!base::is_folder(destination_.folder)) return base::fail("папки для выгрузки нет");
        join_group(file, destination_.folder);
        if (auto flushed = flush(file); !flushed) return base::pass(flushed);
        for (int attempt = 0; attempt < 20; ++attempt) {
            if (cancel_.is_set()) return base::fail_cancelled();
            auto target = destination_.replaces ? destination_.folder / destination_.name
                                                : sinks::unique_path(destination_.folder, destination_.name);
            if (!target) return target;
            note_output_(*target);
            const int problem = rename_with_retry(file, *target, destination_.replaces);
            if (problem == 0) {
                (void)base::flush_moved(file, *target);
                return target;
            }
            if (problem == EXDEV && !is_copy) return place_copy_of(file);
            if (problem != EEXIST) return base::system_failure(problem);
        }
        return base::fail("не нашлось свободного имени");
    }

private:
    Result<fs::path> place_copy_of(const fs::path& file) const {
        auto there = record_files::WorkFolder::make(destination_.folder);
        if (!there) return base::pass(there);
        const fs::path copy = there->path() / file.filename();
        if (auto copied = copy_in_blocks(file, copy, cancel_); !copied) return base::pass(copied);
        return place(copy, true);
    }

    const Destination& destination_;
    const NoteOutput& note_output_;
    const base::CancelFlag& cancel_;
};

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
    if (!base::is_folder(folder))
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
    auto placed = Placement(destination, note_output, cancel).place(result);
    if (placed || placed.error().cancelled()) return placed;
    base::log_warn("выгрузка: итог не перенёсся в папку выгрузок: {}", placed.error().text);
    if (placed.error().too_large())
        return base::fail("{} Выберите папку на другом диске.", ffmpeg::kFileTooLarge);
    return base::fail_text(placed.error().full_disk() ? ffmpeg::kDiskFull : kExportDirNotWritable);
}

}  // namespace video_export
