#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ffmpeg/graph.h"
#include "screenrec/assembly.h"

// The converter's part of the assembly: its arguments and its runs.
namespace screenrec {

using ffmpeg::append;
using ffmpeg::Arguments;
using ffmpeg::seconds_text;

// Starting the converter or its probe takes longer than most of what they do here.
void side_by_side(const std::vector<std::function<void()>>& steps);

// The first line of what the converter says is the error.
Result<> run_assembly(const Arguments& arguments, int64_t duration_ms);

// Of its picture; nothing when it has none or can't be read. An error says that the probe gave no answer.
Result<std::optional<int64_t>> video_length_ms(const fs::path& file);

// Segments as one video stream that is copied, not encoded. The converter ends well at the first segment that
// it can't read and loses all behind it: such ones are left out.
class JoinedSegments {
public:
    // The list is a file for the time that this lives.
    JoinedSegments(const std::vector<VideoSegment>& segments, fs::path list);
    ~JoinedSegments();
    JoinedSegments(const JoinedSegments&) = delete;

    const Result<>& probed() const { return probed_; }  // without an answer about each nothing may be joined
    Result<Arguments> input() const;                    // the converter's first
    Arguments output() const;
    int64_t length_ms() const { return length_ms_; }  // what the recorder says it has filmed

    bool all_in(const fs::path& video) const;  // false: it is clearly shorter
    void remove_sources() const;               // but for those that were left out and may hold something

private:
    std::vector<VideoSegment> readable_;
    std::vector<fs::path> spent_;
    const fs::path list_;
    Result<> probed_;
    int64_t length_ms_ = 0;
};

// Puts the track on the video's timeline: filters, each with its comma.
std::string lead_filter(const AssemblyTrack& track);
Arguments track_input(const AssemblyTrack& track);

// The sound of the video: the mix, then each side where they are kept apart.
struct SoundStream {
    std::string title;
    Arguments arguments{};  // of a run that encodes it, but for the output
};
std::vector<SoundStream> sound_streams(const RecordingAssembly& recording, const Json& settings);

// Makes the track companions of a video that is known to have its sides apart.
Result<> copy_sides(const fs::path& video);

// Draws the camera, which starts so much later, into the picture as the default look places it.
Result<> burn_camera(const fs::path& video, const fs::path& camera, int64_t offset_ms,
                     const fs::path& target);

}  // namespace screenrec
