#pragma once

#include <functional>

#include "base/threads.h"
#include "record_files/record_files.h"
#include "video_export/job.h"

// Where a finished export goes, and how it gets there without destroying another file.
namespace video_export {

inline constexpr const char* kExportDirNotWritable =
    "В папку для выгрузки нельзя писать. Выберите другую в настройках «Запись экрана».";

struct Destination {
    fs::path folder;
    std::string name;       // the next free one is taken when another file has it by then
    bool replaces = false;  // a file was there when the user chose the name, and he agreed to lose it
};

// In the folder of the settings, or as chosen in the save dialog, which will begin there the next time.
Result<Destination> default_destination(const record_files::RecordFiles& record, Format format);
Result<Destination> chosen_destination(const fs::path& chosen, Format format,
                                       const std::vector<fs::path>& originals);

// Hears of a name before a file appears under it.
using NoteOutput = std::function<void(const fs::path&)>;

// The file appears under its name whole or not at all.
Result<fs::path> place_result(const fs::path& result, const Destination& destination,
                              const NoteOutput& note_output, const base::CancelFlag& cancel);

}  // namespace video_export
