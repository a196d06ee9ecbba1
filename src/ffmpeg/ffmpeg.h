#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/threads.h"

// The media converter: where it is, running it, and turning any media file into samples.
namespace ffmpeg {

namespace fs = std::filesystem;

// ---- Where it is

base::Result<fs::path> ffmpeg_path();  // see models::resolve_tool

int major_version(const fs::path& converter);  // asked once for each converter; 0 when it can't be told

// The option that reads a filter graph from a file: it was renamed in version 7.
std::string filter_script_option(const fs::path& converter);

// A path among the converter's arguments: never taken for an option or for another protocol.
std::string file_url(const fs::path& path);

// The arguments that open a user's file, "-i" among them, as a real container only. The converter would also
// take a text that lists other files and addresses, whatever it is called.
std::vector<std::string> media_input(const fs::path& file);

// Stands before them where only one kind of the file's streams is used, so that its time counts from the
// beginning of the file all the same, not from that stream's first packet.
enum class Part { picture, sound };
std::vector<std::string> only(Part part);

bool has_encoder(const fs::path& converter, std::string_view encoder);

// What a slow disk takes to read all of the file.
std::chrono::seconds reading_time(const fs::path& file);

std::optional<double> ffprobe_duration(const fs::path& media);  // seconds, above 0
// By its head, from its first time stamp on; nothing when it could only be guessed.
std::optional<double> header_duration(const fs::path& media);

// What a file has to offer; a cover picture counts for nothing. Nothing when that can't be told.
struct Streams {
    bool picture = false;
    bool sound = false;
};
std::optional<Streams> find_streams(const fs::path& media);

// The title of the track of our own videos in which all their other sound is, too.
inline constexpr const char* kWholeSound = "Общая";

// The sound that is recognised. Recorders write the microphone, the game and so on as tracks of their own:
// they are heard together. Films have one for each language: only the main one is heard.
struct SoundTracks {
    std::vector<size_t> heard;       // by their numbers among the sound tracks; empty when that can't be told
    std::vector<size_t> unreadable;  // phones add one that only their maker can read
    // How many channels those have of which nobody tells where they belong. The converter would take them for
    // a cinema's, where some hold no speech, or refuse them.
    std::map<size_t, int64_t> unnamed;
    bool mono = true;
    bool left_out = false;  // there are others, in which something else is said
    // How long the file's own header says that its sound is; nothing when that could only be guessed.
    std::optional<double> promised_seconds;
    bool has_silent_packets = false;  // telephones': the converter takes them for errors

    bool breaks_off_at(double seconds) const;  // which the user is told
};
SoundTracks find_sound_tracks(const fs::path& media, const base::CancelFlag& cancel);
// A filter with a comma before it that brings the channels of a mixing desk or a field recorder to two; "" if
// the track's are named.
std::string mix_of_unnamed(const SoundTracks& tracks, size_t track);

// Whether such a telephone's file is whole, though nothing comes of the silence at its end.
bool ends_in_silence(const fs::path& media, const SoundTracks& tracks);

bool is_protected(const fs::path& media);  // only the program for which it was bought can read it

// By which the file's first sound track is known, whatever its tags, its pictures and its head say. "" when
// it can't be read.
std::string sound_digest(const fs::path& media, const base::CancelFlag& cancel);

// A video as it is shown: turned, with square pixels.
struct MediaProbe {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t raw_width = 0;                     // turned, but in the file's own pixels
    uint64_t duration_ms = 0;                   // the container's, else the video stream's
    std::optional<uint64_t> video_duration_ms;  // the video stream's own
    double picture_late_sec = 0;                // by which it begins after the file: where the sound is first
    std::vector<uint32_t> audio_channels;       // of each audio stream
    uint64_t file_size = 0;
    std::string color_space;     // "bt709"; empty when the file doesn't say
    std::string color_transfer;  // "bt709"; "smpte2084" and "arib-std-b67" are those of HDR
};
bool is_hdr(const MediaProbe& video);
// Filters with a comma before them that give it the colours and the brightness of other videos; "" if it
// isn't HDR.
std::string usual_brightness(const MediaProbe& video);

// Fails for a file without a picture or a duration; when the probe can't be started or takes too long, with
// the kind "no answer". An empty format is guessed.
base::Result<MediaProbe> probe_media(const fs::path& video, std::string_view format = {});

// When each frame of the first video stream begins, in order. Nothing when the probe gives no answer.
std::optional<std::vector<int64_t>> frame_starts_ms(const fs::path& video);

// Where the converter must seek for the pictures that a video shows from these places on: what it then reads
// begins with the picture of that place, or before it. All in seconds from the beginning of the file.
std::vector<double> seek_targets(const fs::path& video, const std::vector<double>& places,
                                 const base::CancelFlag& cancel = {});

// Whether the picture that a video shows there stands for seconds, as slides do.
bool picture_stands(const fs::path& video, double place);

// Whether a video's sound or picture is over long before the other, by the file's head.
bool ends_apart(const fs::path& video);

// Input options that read a file's sound from a place on, behind those of `only`; a length of 0 is all the
// rest. In Matroska files a seek goes to a picture. Where the encoder has held slides back, the sound beside
// them lies before it and is read from the beginning.
std::vector<std::string> sound_from(const fs::path& media, double place, double length_sec = 0);

// The largest size of a video's pictures, where they have several: in a browser's recording of a call they
// grow with the line.
struct Size {
    int width = 0, height = 0;
};
std::optional<Size> largest_of_several(const fs::path& video, const base::CancelFlag& cancel);

// The frames that the first video stream really holds: the converter can end well and write too few.
std::optional<uint64_t> count_frames(const fs::path& video, const base::CancelFlag& cancel = {});

// ---- Short conversions

// The arguments come after our own (errors only, overwrite). The converter is killed when the time is up.
base::Result<> run_ffmpeg_timed(const fs::path& converter, const fs::path& folder,
                                const std::vector<std::string>& arguments,
                                std::chrono::milliseconds limit = std::chrono::minutes(1));

// ---- Samples for recognition

// Mono, 16,000 a second. Cancelling gives the cancelled kind of error.
base::Result<std::vector<float>> decode_f32_16k(const fs::path& media, const base::CancelFlag& cancel);
base::Result<std::vector<float>> decode_f32_16k(const fs::path& media, const SoundTracks& tracks,
                                                const base::CancelFlag& cancel);

// ---- Long conversions

struct FfmpegControl {
    base::CancelFlag cancel;
    // Asked four times a second, on the thread that runs the conversion.
    std::function<bool()> must_wait = [] { return false; };
    bool background = false;  // paused together with the other background children
};

struct FfmpegOutcome {
    enum Kind { finished, cancelled, failed, not_started } kind = finished;
    std::string text;  // why, for failed and not_started; what was complained of, for finished
};

using ProgressCallback = std::function<void(uint64_t frames, uint64_t out_time_us)>;

// Comes back when it needn't wait any more; false when cancelled.
bool watch_status_loop(const FfmpegControl& control);

// The arguments come after our own (errors only, overwrite, progress). An empty folder is this process's. The
// progress is told on the caller's thread.
FfmpegOutcome run_with_progress(const fs::path& converter, const fs::path& folder,
                                const std::vector<std::string>& arguments, const FfmpegControl& control,
                                const ProgressCallback& on_progress = {});

}  // namespace ffmpeg
