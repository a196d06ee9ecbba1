#pragma once

#include <filesystem>
#include <string_view>

#include "base/result.h"

// Conversions of an export or a preview: their files in a work folder, and what the user reads when they
// fail.
namespace ffmpeg {

inline constexpr const char* kConverterMissing = "Не найден FFmpeg — без него выгрузка не работает.";
inline constexpr const char* kConverterFailed = "FFmpeg остановился с ошибкой. Подробности — в журнале.";
inline constexpr const char* kSoundChanges =
    "Звук посреди ролика меняет число каналов или частоту.";  // see kOneForm
inline constexpr const char* kDiskFull = "Кончилось место на диске.";
inline constexpr const char* kFileTooLarge =
    "Ролик больше 4 ГБ, а диск с этой папкой таких файлов не хранит.";
inline constexpr const char* kFolderNotWritable = "В папку с роликом нельзя писать.";

// One of the last five sentences, for what the converter or the system said.
std::string export_error_text(std::string_view error);

// A graph, a script, a picture: nothing that has to outlast a crash. The cause of a failure goes to the log.
base::Result<> write_work_file(const std::filesystem::path& folder, std::string_view name,
                               std::string_view bytes);

}  // namespace ffmpeg
