#pragma once

#include <optional>
#include <string>
#include <vector>

#include "screenrec/screenrec.h"

// The working files of a recording become one video and its companions. All of it blocks.
namespace screenrec {

// Times are milliseconds without the pauses.
struct VideoSegment {
    uint32_t n = 1;
    fs::path file;
    int64_t at_ms = 0;                  // after the start of the first one
    std::optional<int64_t> video_ms{};  // its length; missing while it runs
};

struct AssemblyTrack {
    fs::path path;         // 16-bit samples, 48,000 frames a second
    int64_t delay_ms = 0;  // by which it starts later than the video; negative: earlier
    int channels = 1;
};

struct CameraTake {
    std::vector<VideoSegment> segments;
    std::string device;
    CameraMeta meta;
};

struct RecordingAssembly {
    fs::path base;
    fs::path target;  // a taken name gets a number
    std::vector<VideoSegment> segments;
    std::optional<AssemblyTrack> mic{}, sys{};
    std::optional<CameraTake> camera{};
    int64_t duration_ms = 0;
    bool separate_tracks = true;  // each side as a stream and a companion of its own, too
    bool one_file = false;        // the camera goes into the picture, and there are no companions
};

// The target, or a file of that name in the present recordings folder when the target's own has gone. The
// error names the missing one.
Result<fs::path> target_within_reach(const fs::path& target);

// The answer is the video. A working file is deleted only when what was made of it has proved whole. Where
// the target's disk stores no file of that size, the present recordings folder takes it.
Result<fs::path> assemble_recording(const RecordingAssembly& recording);

// For a recording whose target was written before the program died: makes what is still missing.
Result<fs::path> complete_assembly(const RecordingAssembly& recording);

// ---- The members of a history record from which a later run can assemble it

Json segments_json(const std::vector<VideoSegment>& segments);
Json camera_fields(const std::optional<CameraTake>& camera);

// What the record doesn't tell is taken from the files. Nothing when no segment is left; an error when the
// probe gave no answer.
Result<std::optional<RecordingAssembly>> assembly_request_from_entry(const Json& record, const fs::path& base,
                                                                     const fs::path& target);

// Members for the record after an assembly; a null one is to be removed. Those of a failure keep the record
// waiting for the next start or another folder; only what can't be read is given up, after three tries.
Json assembled_fields(const fs::path& video);
Json failed_assembly_fields(const Json& record, const fs::path& target, const base::Error& error);

inline constexpr const char* kWorkingFilesGone = "рабочие файлы ролика не найдены";
// The pages know it.
inline constexpr const char* kDiskOfSmallFiles = "диск не хранит файлы больше 4 ГБ";

// Assembles what an earlier run has left. The answer holds members for the record: "video" or "video_error"
// and what goes with them.
Json recover_video(const Json& record, const fs::path& base, const fs::path& target);

}  // namespace screenrec
