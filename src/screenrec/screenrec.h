#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "platform/camera.h"
#include "record_files/videos.h"
#include "record_files/working_files.h"

// Recording the screen and the camera: what there is to film, where recordings go and what their files are
// called. The recording itself is in recorder.h, its way into one video in assembly.h. From any thread.
namespace screenrec {

namespace fs = std::filesystem;
using base::Json;
using base::Result;

// ---- What there is to film. Places are points of the whole desktop, as those of our windows are.

struct Area {
    int32_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Area&) const = default;
};
bool holds(const Area& area, int64_t x, int64_t y);
Area common(const Area& display, const Area& area);  // without width or height where they don't overlap
Area pointer_area();                                 // the point under the pointer
bool button_is_down();                               // any of the mouse

struct DisplayEntry {
    uint32_t id = 0;
    std::string label;  // "Экран 1 · 2880×1800 · основной"
    Area area;
    int pixel_width = 0, pixel_height = 0;
    bool main = false;
};
std::vector<DisplayEntry> display_labels();  // left to right, then top to bottom; without mirrors

// The index of the display that holds the centre, else of the one that holds most.
std::optional<size_t> display_for_rect(const std::vector<DisplayEntry>& displays, const Area& area);
// The part on that display, with even sides. Nothing when a side is shorter than 64 points.
std::optional<Area> area_on_display(const std::vector<DisplayEntry>& displays, const Area& area);

struct WindowRecord {
    uint64_t number = 0;
    int pid = 0;  // 0: unknown
    std::string owner;
    std::string title;
    Area area;
    int layer = 0;  // 0: an ordinary window; 1: a menu, a dock or the like
    double alpha = 1;
};
std::vector<WindowRecord> list_windows();                   // those that show, front to back
std::optional<WindowRecord> window_by_id(uint64_t number);  // also a hidden one; nothing when it was closed

struct DisplaySource {
    uint32_t id = 0;
    bool operator==(const DisplaySource&) const = default;
};
struct WindowSource {
    int pid = 0;
    uint64_t number = 0;
    bool operator==(const WindowSource&) const = default;
};
using ScreenSource = std::variant<DisplaySource, WindowSource, Area>;

inline constexpr const char* kDisplayGone = "Этого экрана больше нет. Выберите экран заново.";
inline constexpr const char* kAreaTooSmall = "Область слишком маленькая — выделите побольше.";

// Whether this desktop gives frames of the source at all; the error is a sentence for the user.
Result<> check_screen_access(const ScreenSource& source);

// Some desktops ask their user before anything is recorded, and let him pick the window there.
bool desktop_asks_user();
extern const WindowSource kPickedWindow;
struct Permitted {
    ScreenSource source;               // what he picked
    std::shared_ptr<const void> held;  // the desktop shows it until nobody holds this
};
// Waits for the user; cancelled when he says no. pointer: it will be drawn into the frames.
Result<Permitted> ask_desktop(const ScreenSource& source, bool pointer);

// ---- Cameras, known by their names. Asking them takes time: never on the main thread.

// Without refresh a list of the last two minutes answers; with a driver that hangs, the last there was.
std::vector<platform::Camera> camera_devices(bool refresh = false);

struct ChosenCamera {
    std::string name;
    std::string id;
    platform::CameraFormat format;
};
Result<ChosenCamera> resolve_camera(const std::string& name);  // "" is the first one

fs::path preview_image_path();  // the still that whoever runs the camera renews 24 times a second

// Words with single spaces between them; more than max characters end in "…".
std::string shorten_label(std::string_view text, size_t max);

// ---- Quality and room

struct QualityPreset {
    std::string_view key, label, size_text;
    double gb_per_hour = 0;
    int max_height = 0;
    int quality = 0;  // the encoder's number: less is better
};
inline constexpr QualityPreset kQualityPresets[] = {{"high", "4K", "≈7 ГБ/ч", 7.0, 2160, 21},
                                                    {"medium", "1080p", "≈2,5 ГБ/ч", 2.5, 1080, 24},
                                                    {"low", "720p", "≈1,3 ГБ/ч", 1.3, 720, 27},
                                                    {"economy", "480p", "≈0,7 ГБ/ч", 0.7, 480, 30}};
const QualityPreset& quality_preset(const Json& settings);

// A recording grows in the data folder and ends up in the recordings folder.
enum class Volume { recordings, app };
const char* volume_text(Volume volume);  // for the log

double minutes_left(double free_bytes, const QualityPreset& preset);  // may be negative
bool is_room_to_start(uint64_t free_bytes, const QualityPreset& preset);
inline constexpr uint64_t kRoomToStart = 5'000'000'000;  // bytes, at least

using record_files::default_recordings_dir;
using record_files::recordings_dir;
Result<fs::path> ensure_recordings_dir(const Json& settings);  // usable; only the default one is made
// Whether a camera can lie beside videos there. Another account may have made the folder for it.
Result<> check_companion_dir(const fs::path& recordings);
// Absolute, no address and without "%"; else the given error, or what is wrong with the "%".
Result<> check_plain_local_path(const fs::path& path, const char* otherwise);
Result<> check_dir_writable(const fs::path& folder);
std::optional<std::string> volume_label_of(const fs::path& path);  // «Name»
std::string volume_label(const fs::path& path);                    // that, else the path's first component

// ---- The working files of a recording lie beside its base path, which is its sound file in the calls
// folder.

using record_files::camera_segment_path;
using record_files::converter_log_path;
using record_files::cursor_trail_path;
using record_files::encoded_sound_path;
using record_files::list_camera_segments;
using record_files::list_video_segments;
using record_files::remove_recording_files;
using record_files::track_paths;
using record_files::TrackPaths;
using record_files::video_segment_path;

// ---- The companions of a finished video lie in a hidden folder beside it.

using record_files::companion_dir;
using record_files::ensure_companion_dir;

struct CameraCompanions {
    fs::path video, description;
};
CameraCompanions camera_companion_paths(const fs::path& video);

struct TrackCompanions {
    fs::path sys, mic;
};
TrackCompanions track_companion_paths(const fs::path& video);
fs::path clean_mic_path(const fs::path& video);

// Older versions kept them beside the video. True when it had any there.
bool move_companions(const fs::path& video);
void migrate_companions();  // of every video in the recordings folder

struct CameraMeta {
    int64_t offset_ms = 0;  // by which the camera starts later than the screen
    uint32_t width = 0, height = 0;
};
std::string camera_json_text(const CameraMeta& meta, std::string_view device);
std::optional<CameraMeta> read_camera_meta(const fs::path& description);

// Copies the two sides out of the video unless they are there. Nothing when it has no separate ones.
Result<std::optional<TrackCompanions>> extract_audio_tracks(const fs::path& video);

}  // namespace screenrec
