#pragma once

#include "record_files/work_folder.h"
#include "video_export/destination.h"
#include "video_export/job.h"

namespace video_export {

struct WebcamSource {
    fs::path file;
    double offset_sec = 0;  // where it starts in the source; may be negative
    double duration_sec = 0;
};

// A job with all the files that it needs: what waits in the queue.
struct Export {
    std::string key;
    ExportJob job;
    fs::path video;
    ffmpeg::MediaProbe probe;
    bool has_sides = false;  // the program's own recording with the computer and the microphone as tracks
    fs::path anchor;         // beside which the plug-ins' settings lie
    std::optional<WebcamSource> webcam;
    std::optional<fs::path> clean_mic;  // in place of the video's microphone track
    fs::path work_parent;               // where the work folder is made
    Destination destination;
};

// A camera or a clean microphone that can't be had is done without; whatever else is wrong is the error.
Result<Export> prepare_export(Json job);

// For the work files in this folder, and for the result.
Result<> check_room(const Export& work, const fs::path& folder);
// Where there is room.
Result<record_files::WorkFolder> make_work_folder(const Export& work);

}  // namespace video_export
