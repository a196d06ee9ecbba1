#pragma once

#include "video_export/export.h"
#include "video_export/workshop.h"

// The sound of an MP4. Every segment is cut to the sample, so that it keeps in step with the picture.
namespace video_export {

struct SoundTrack {
    std::string name;  // "mix", "sys", "mic"
    live_filters::TrackSource source;
    double level = 1;
    live_filters::FilterChain chain;
    size_t filter_steps = 0;    // 0: read from the video as it is
    std::string rendered = {};  // in the work folder, once those steps have run
};
std::vector<SoundTrack> plan_sound(const Export& work);  // none, one or two

inline constexpr const char* kMixFile = "audio.pcm";  // 16 bits, stereo, 48,000 frames a second
Result<> render_sound(const Workshop& shop, const std::vector<Segment>& segments,
                      const std::vector<SoundTrack>& tracks, const Report& report);

// All that is heard: that mix, if there is one, and the music.
inline constexpr const char* kSoundFile = "sound.m4a";
Result<> encode_sound(const Workshop& shop, const ExportJob& job, bool with_mix, const Report& report);

}  // namespace video_export
