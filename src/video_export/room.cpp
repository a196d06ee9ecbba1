#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "screenrec/screenrec.h"
#include "video_export/export.h"

namespace video_export {

namespace {

constexpr double kReserve = 2e9;        // bytes that an export leaves free
constexpr double kSoundRate = 192'000;  // bytes a second of the raw mix

double bits_per_second(const Export& work) {
    const ExportJob& job = work.job;
    const double pixel_rate = static_cast<double>(job.stage.w * job.stage.h * job.fps);
    if (job.format != Format::mp4) return pixel_rate;
    const ffmpeg::MediaProbe& source = work.probe;
    const double source_rate = source.file_size * 8.0 / std::max(source.duration_ms / 1000.0, 1.0);
    const double scale = std::clamp(pixel_rate / (30.0 * source.width * source.height), 0.25, 4.0);
    return std::max(source_rate * scale * 1.5, pixel_rate * 0.02);
}

// The picture counts twice: its pieces stay until the result is whole.
double needed_bytes(const Export& work) {
    const double seconds = static_cast<double>(work.job.frames) / work.job.fps;
    const double sound_rate = work.job.audio == Audio::none ? 0 : kSoundRate;
    return seconds * (2 * bits_per_second(work) / 8 + sound_rate) + kReserve;
}

std::string size_text(double bytes) {
    if (bytes < 1e9) return fmt::format("{:.0f} МБ", std::max(std::round(bytes / 1e6), 1.0));
    return base::replace_all(base::fixed_text(bytes / 1e9, 1), ".", ",") + " ГБ";
}

}  // namespace

Result<> check_room(const Export& work) {
    const double needed = needed_bytes(work);
    for (const fs::path& folder : {work.work_parent, work.destination.folder}) {
        auto free = screenrec::free_disk_bytes(folder);
        if (!free || *free >= needed) continue;
        auto label = screenrec::volume_label_of(folder);
        return base::fail("Не хватает места: нужно около {}, {}свободно {}.", size_text(needed),
                          label ? fmt::format("на диске {} ", *label) : "", size_text(*free));
    }
    return {};
}

}  // namespace video_export
