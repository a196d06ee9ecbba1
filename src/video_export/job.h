#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "ffmpeg/ffmpeg.h"
#include "video_defaults/video_defaults.h"

// The export job. The page works out every number in it with the functions that move its preview; nothing is
// worked out again here. Frames are those of the clip: frame i is its moment i / fps.
namespace video_export {

namespace fs = std::filesystem;
using base::Json;
using base::Result;

// The page knows these sentences by their beginning.
inline constexpr const char* kUnreadableJob = "Настройки выгрузки не читаются — обновите программу.";
inline constexpr const char* kJobTooLarge = "Правка слишком большая для выгрузки.";

struct Size {
    int64_t w = 0, h = 0;
};
struct Rect {
    int64_t x = 0, y = 0, w = 0, h = 0;
    bool operator==(const Rect&) const = default;
};
struct Frames {
    int64_t first = 0, end = 0;  // without the end
};
using Png = std::string;  // base64 as it is sent, the file's bytes once it is checked

// Rows hold from their frame until the next row.
struct CameraRow {
    int64_t frame = 0;
    Rect crop;  // of the source
};
struct SpriteRow {
    int64_t frame = 0, x = 0, y = 0, side = 0;
    double alpha = 0;
};
using SpriteTrack = std::vector<SpriteRow>;  // once checked, it begins with a hidden row before frame 0

struct Sprite {
    Png png;
    SpriteTrack track;
};
struct Ripples {
    Png png;
    std::vector<SpriteTrack> slots;  // a ring keeps its slot for its whole life
};
struct Chrome {
    Png png;
    int64_t x = 0, y = 0;
};

struct WebcamView {
    Rect place;  // on the stage
    Rect crop;   // of the camera's frame
    Png mask_png;
    std::optional<Png> ring_png;
};
struct WebcamRun {
    Frames frames;
    int64_t view = -1;  // among the layouts; -1 hides the camera
};

// Areas are in the source's pixels: they move with the zoom.
struct BlurRun {
    Frames frames;
    Rect area;
    int64_t kind = 0;  // 0 blurs with this radius, 1 makes pixels of this side
    int64_t size = 0;
};
struct SpotRun {
    Frames frames;
    Rect area;
    int64_t dim_percent = 0;
    int64_t mask = -1;  // -1: sharp corners
};
struct Spot {
    std::vector<Png> masks;
    std::vector<SpotRun> runs;
};

struct Music {
    std::string file;  // a name as it is sent, the whole path once it is found
    int64_t at_ms = 0, len_ms = 0, offset_ms = 0;
    int64_t volume = 0;  // percent
    int64_t fade_in_ms = 0, fade_out_ms = 0;
    bool duck = false;  // gives way to speech
};
struct Volume {
    int64_t mic = 100, sys = 100, mix = 100;  // percent
};

// What keeps its form when the job is checked.
struct Composition {
    int64_t fps = 0;
    Size stage;
    Rect content;  // where the source lies on the stage
    std::optional<Png> backdrop_png, mask_png;
    std::optional<Chrome> chrome;
    std::vector<CameraRow> camera;  // the zoom
    std::optional<Sprite> highlight, cursor;
    std::optional<Ripples> ripples;
    std::optional<WebcamView> webcam;  // outside all runs
    std::vector<WebcamView> webcam_layouts;
    std::vector<WebcamRun> webcam_runs;
    std::vector<BlurRun> blur;
    Spot spot;
    std::vector<Music> music;
    Volume volume;
};

// ---- As it is sent: of the right shape, and no more is known.

struct RawJob : Composition {
    std::string key, format;
    std::optional<int64_t> frames;
    std::vector<std::vector<int64_t>> segments;
    std::optional<std::string> audio, dest_path;
    Json filters;
    bool mic_clean = false;
};
Result<RawJob> parse_job(Json job);

// ---- Checked against its limits and against the video. No sum of its numbers overflows.

enum class Format { mp4, gif, webp };
std::optional<Format> format_named(std::string_view name);
const char* extension_of(Format format);

enum class Audio { mix, mic, sys, none };

struct Segment {
    int64_t from_ms = 0, to_ms = 0;  // of the source
    int64_t out_ms = 0;              // its length in the clip: less when it is sped up
    bool mute = false;
    int64_t source_ms() const { return to_ms - from_ms; }
};

struct ExportJob : Composition {
    Format format = Format::mp4;
    Audio audio = Audio::none;
    std::vector<Segment> segments;
    int64_t length_ms = 0, frames = 0;
    video_defaults::TrackFilters filters;

    int64_t first_frame_from(int64_t clip_ms) const { return (clip_ms * fps + 999) / 1000; }
};
Result<ExportJob> check_job(RawJob raw, const ffmpeg::MediaProbe& source);  // logs what exactly is wrong

}  // namespace video_export
