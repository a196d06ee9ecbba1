#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "ffmpeg/work_files.h"
#include "platform/volumes.h"
#include "screenrec/screenrec.h"
#include "video_export/export.h"

namespace video_export {

namespace {

constexpr double kReserve = 2e9;        // bytes that an export leaves free where it works
constexpr double kSoundRate = 192'000;  // bytes a second of the raw mix; the result's is an eighth

double bits_per_second(const Export& work) {
    const ExportJob& job = work.job;
    const double pixel_rate = static_cast<double>(job.stage.w * job.stage.h * job.fps);
    if (job.format != Format::mp4) return pixel_rate;
    const ffmpeg::MediaProbe& source = work.probe;
    const double source_rate = source.file_size * 8.0 / std::max(source.duration_ms / 1000.0, 1.0);
    const double scale = std::clamp(pixel_rate / (30.0 * source.width * source.height), 0.25, 4.0);
    return std::max(source_rate * scale * 1.5, pixel_rate * 0.02);
}

struct Need {
    double working, result;  // bytes
};

// The picture counts twice where the work is done: its pieces stay until the result is whole.
Need needed_bytes(const Export& work) {
    const double seconds = static_cast<double>(work.job.frames) / work.job.fps;
    const double picture = seconds * bits_per_second(work) / 8;
    const double sound = work.job.audio == Audio::none ? 0 : seconds * kSoundRate;
    return {.working = 2 * picture + sound + kReserve, .result = picture + sound / 8};
}

std::string size_text(double bytes) {
    if (bytes < 1e9) return fmt::format("{:.0f} МБ", std::max(std::round(bytes / 1e6), 1.0));
    return base::replace_all(base::fixed_text(bytes / 1e9, 1), ".", ",") + " ГБ";
}

}  // namespace

Result<> check_room(const Export& work, const fs::path& folder) {
    const Need need = needed_bytes(work);
    // The result may go to a memory stick, where nothing else needs room.
    const std::pair<fs::path, double> folders[] = {{folder, need.working},
                                                   {work.destination.folder, need.result}};
    for (const auto& [place, needed] : folders) {
        auto free = platform::free_bytes(place);
        if (!free || *free >= needed) continue;
        return base::fail("Не хватает места: нужно около {}, на диске {} свободно {}.", size_text(needed),
                          platform::disk_name(place), size_text(*free));
    }
    return {};
}

Result<record_files::WorkFolder> make_work_folder(const Export& work) {
    if (!base::is_folder(work.destination.folder)) return base::fail_text(kExportDirNotWritable);
    auto folder = record_files::WorkFolder::make(work.work_parent);
    if (!folder) {
        base::log_warn("выгрузка: рабочая папка не создалась: {}", folder.error().text);
        return base::fail_text(folder.error().full_disk() ? ffmpeg::kDiskFull : ffmpeg::kFolderNotWritable);
    }
    if (auto room = check_room(work, folder->path()); !room) return base::pass(room);
    return folder;
}

}  // namespace video_export
