#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/disk.h"
#include "base/files.h"
#include "config/config.h"
#include "platform/volumes.h"
#include "screenrec/screenrec.h"

namespace screenrec {

namespace {

constexpr double kReserve = 2e9;  // bytes that a recording leaves free
// Gigabytes an hour of the raw 48 kHz tracks and of the 16 kHz ones.
constexpr double kRawTracks = 1.0368, kSpeechTracks = 0.3456;
constexpr double kMinutesToStart = 5;
constexpr size_t kLongestLabel = 40;

}  // namespace

const QualityPreset& quality_preset(const Json& settings) {
    const std::string key = base::json_string(base::json_member(settings, "recording"), "quality");
    for (const QualityPreset& preset : kQualityPresets)
        if (preset.key == key) return preset;
    return kQualityPresets[1];
}

const char* volume_text(Volume volume) {
    return volume == Volume::app ? "App" : "Recordings";
}

// The video counts twice: it is written once more when the recording is assembled.
double minutes_left(double free_bytes, const QualityPreset& preset) {
    return (free_bytes - kReserve) / 1e9 / (2 * preset.gb_per_hour + kRawTracks + kSpeechTracks) * 60;
}

bool is_room_to_start(uint64_t free_bytes, const QualityPreset& preset) {
    return free_bytes >= kRoomToStart &&
           minutes_left(static_cast<double>(free_bytes), preset) >= kMinutesToStart;
}

Result<fs::path> ensure_recordings_dir(const Json& settings) {
    const fs::path folder = recordings_dir(settings);
    if (auto plain = check_plain_local_path(
            folder, "Папка для записей задана неверно. Выберите её заново в настройках «Запись экрана».");
        !plain)
        return base::pass(plain);
    if (!base::disk_answers(folder / "", base::kToWakeUp))
        return base::fail(
            "Диск с папкой для записей не отвечает. Проверьте, подключён ли он, или выберите другую папку в "
            "настройках «Запись экрана».");
    if (folder / "" == default_recordings_dir() / "")
        if (auto made = base::make_private_folder(folder); !made)
            return base::fail("Не удалось создать папку для записей: {}", made.error().text);
    if (!base::is_folder(folder))
        return base::fail(
            "Папки для записей нет — её переименовали или отключили диск. Выберите папку в настройках "
            "«Запись экрана».");
    if (!check_dir_writable(folder))
        return base::fail("В папку для записей нельзя писать. Выберите другую в настройках «Запись экрана».");
    return folder;
}

Result<> check_companion_dir(const fs::path& recordings) {
    const base::Fd folder(::open(record_files::companion_dir(recordings / "").c_str(),
                                 O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (folder ? ::faccessat(folder.get(), ".", W_OK | X_OK, 0) == 0 : errno == ENOENT) return {};
    return base::fail(
        "Служебная папка «.korvel» в папке для записей закрыта для вас. Откройте к ней доступ или выберите "
        "другую папку в настройках «Запись экрана».");
}

Result<> check_plain_local_path(const fs::path& path, const char* otherwise) {
    const std::string& text = path.native();
    if (!text.starts_with('/') || text.contains("://")) return base::fail_text(otherwise);
    if (text.contains('%'))
        return base::fail(
            "В названии папки есть знак «%», такие не подходят. Переименуйте её или выберите другую.");
    return {};
}

Result<> check_dir_writable(const fs::path& folder) {
    const fs::path probe = folder / fmt::format(".korvel-write-test-{}", ::getpid());
    base::Fd file(::open(probe.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (file)
        ::unlink(probe.c_str());
    else if (errno != EEXIST)
        return base::system_failure();
    return {};
}

std::optional<std::string> volume_label_of(const fs::path& path) {
    const std::string name = shorten_label(platform::volume_name(path).value_or(""), kLongestLabel);
    return name.empty() ? std::nullopt : std::optional("«" + name + "»");
}

std::string volume_label(const fs::path& path) {
    return volume_label_of(path).value_or(path.empty() ? "" : base::path_text(*path.begin()));
}

}  // namespace screenrec
