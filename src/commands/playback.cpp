#include "commands/areas.h"
#include "video_stream/video_stream.h"

namespace commands {

void bind_playback(Binder& bind, State& state) {
    video_stream::Playback& playback = state.playback;
    bind("video_stream_open", [&](const std::string& file) { return playback.open_stream(file); });
    bind("video_stream_leave", [&](const std::string& sid) { playback.leave_stream(sid); });
    bind("is_endless", [&](const std::string& file) { return playback.is_endless(file); });
    bind("needs_stream", [&](const std::string& file, std::optional<double> second) {
        return playback.needs_stream(file, second);
    });
    bind("make_preview", [&](const std::string& file) { return playback.make_preview(file); });
}

}  // namespace commands
