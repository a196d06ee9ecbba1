#include <algorithm>
#include <cmath>
#include <ranges>

#include "base/disk.h"
#include "base/files.h"
#include "base/numbers.h"
#include "calls/calls.h"
#include "config/config.h"
#include "platform/volumes.h"
#include "record_files/exports.h"
#include "recwin/recwin.h"

namespace recwin {

namespace fs = std::filesystem;
using screenrec::Volume;

namespace {

constexpr uint64_t kGigabyte = 1'000'000'000;

Disk disk_of(const fs::path& folder) {
    return {screenrec::volume_label(folder), platform::free_bytes(folder)};
}

Json whole_gigabytes(const Disk& disk) {
    return disk.free_bytes ? Json(*disk.free_bytes / kGigabyte) : Json();
}

Json presets() {
    Json list = Json::array();
    for (const screenrec::QualityPreset& preset : screenrec::kQualityPresets | std::views::reverse)
        list.push_back({{"key", preset.key}, {"short", preset.label}, {"weight", preset.size_text}});
    return list;
}

Json export_folder(const Json& settings) {
    const fs::path folder = record_files::default_export_dir(settings);
    const auto volume = base::disk_answers(folder / "", base::kToWakeUp) ? screenrec::volume_label_of(folder)
                                                                         : std::optional<std::string>();
    return {{"export_dir", base::path_text(folder)},
            {"export_next_dir", base::path_text(record_files::next_export_dir(settings))},
            {"export_volume", volume ? Json(*volume) : Json()},
            {"export_is_default", folder / "" == record_files::default_export_dir(Json::object()) / ""}};
}

}  // namespace

Json low_disk_view(const std::string& phase, Volume volume, const Disk& disk, std::optional<double> minutes) {
    return {
        {"view", "low_disk"},
        {"phase", phase},
        {"minutes", minutes ? Json(base::saturate<int64_t>(std::round(std::max(1.0, *minutes)))) : Json()},
        {"volume", volume == Volume::app ? "app" : "recordings"},
        {"disk", disk.label},
        {"free_gb", std::floor(static_cast<double>(disk.free_bytes.value_or(0)) / kGigabyte * 10) / 10},
        {"need_gb", screenrec::kRoomToStart / kGigabyte}};
}

void show_low_disk(const std::string& phase, Volume volume, std::optional<double> minutes,
                   std::optional<uint64_t> recording, Instant asked) {
    const fs::path folder =
        volume == Volume::app ? config::data_dir() : screenrec::recordings_dir(config::load());
    Json view = low_disk_view(phase, volume, disk_of(folder), minutes);
    if (recording) view["recording"] = *recording;
    show_view(std::move(view), asked);
}

Json time_left(const Disk& recordings, const Disk& app, const screenrec::QualityPreset& preset) {
    Json left = {{"free_gb", whole_gigabytes(recordings)},
                 {"app_free_gb", whole_gigabytes(app)},
                 {"app_disk", app.label},
                 {"limit", "recordings"},
                 {"hours", nullptr},
                 {"minutes", nullptr}};
    if (!recordings.free_bytes || !app.free_bytes) return left;
    const auto least = static_cast<double>(std::min(*recordings.free_bytes, *app.free_bytes));
    const auto minutes = base::saturate<uint64_t>(screenrec::minutes_left(least, preset));
    left["minutes"] = minutes;
    left["hours"] = minutes / 60;
    if (*app.free_bytes < *recordings.free_bytes && app.label != recordings.label) left["limit"] = "app";
    return left;
}

Json recording_info(const Json& settings) {
    const fs::path folder = screenrec::recordings_dir(settings);
    const screenrec::QualityPreset& preset = screenrec::quality_preset(settings);
    const bool is_default = folder / "" == screenrec::default_recordings_dir() / "";
    // All wake up together.
    for (const char* other : {"video.export_dir", record_files::kLastExportDir})
        (void)base::disk_answers(fs::path(config::get_str(settings, other)) / "", {});
    std::error_code ignored;
    std::optional<bool> exists;  // nothing: its disk doesn't answer
    // The first recording makes the default folder: nobody need choose another one for that.
    if (base::disk_answers(folder / "", base::kToWakeUp))
        exists = fs::is_directory(folder, ignored) || (is_default && !fs::exists(folder, ignored));
    Json info = {{"supported", true},
                 {"camera_device", config::get_str(settings, "recording.camera_device")},
                 {"dir", base::path_text(folder)},
                 {"is_default", is_default},
                 {"exists", exists ? Json(*exists) : Json()},
                 {"quality", preset.key},
                 {"presets", presets()}};
    info.update(Json(calls::recording_prefs(settings)));
    info.update(export_folder(settings));
    info.update(
        time_left(exists.value_or(false) ? disk_of(folder) : Disk{}, disk_of(config::data_dir()), preset));
    return info;
}

}  // namespace recwin
