#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "ffmpeg/ffmpeg.h"
#include "record_files/record_files.h"

// What the editor's page asks about a recording, which it names by the key of its record. Whatever the user
// decides lies beside the recording's anchor; every file that an answer names may then be loaded by the page.
namespace video_edit {

namespace fs = std::filesystem;
using base::Json;
using base::Result;
using record_files::RecordFiles;

// ---- The project. Its content is the page's business; only its version and size are checked here.

Result<Json> video_project_get(const std::string& key);  // with all that the page needs to start
Result<> video_project_save(const std::string& key, const Json& project);
Result<> ensure_edit_dir(const RecordFiles& record);

// ---- Pictures and music of the user's are copied, so that they can't get lost.

Result<std::string> video_bg_import(const std::string& key, const std::string& from);
Result<Json> video_music_import(const std::string& key, const std::string& from);

bool is_music_file_name(std::string_view name);  // safe to be looked for in a folder
std::optional<fs::path> find_music(const fs::path& anchor, std::string_view name);  // among its own copies

// ---- The video and what the recorder left beside it. Null where a recording has no such thing.

struct Source {
    RecordFiles record;
    ffmpeg::MediaProbe probe;
};
Result<Source> open_source(const std::string& key, std::string_view log_topic);

Result<Json> video_source_meta(const std::string& key);
Result<Json> video_frame_steps(const std::string& key);  // ms from each frame to the next; null: all alike
Result<Json> video_cursor_read(const std::string& key);
Result<Json> video_camera_info(const std::string& key);
Result<Json> video_audio_tracks(const std::string& key);
Result<Json> video_thumbs(const std::string& key, uint32_t count);  // one picture of stills in a row
void remove_thumbs(const fs::path& video);

struct CameraTrack {
    fs::path file;
    int64_t offset_ms = 0;  // by which it starts later than the screen
    uint32_t width = 0, height = 0;
};
std::optional<CameraTrack> find_camera(const RecordFiles& record);

}  // namespace video_edit
