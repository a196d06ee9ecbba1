#pragma once

#include <algorithm>
#include <functional>
#include <map>

#include "video_export/job.h"

// What moves is moved by commands to the graph's filters, so that no graph grows with its clip's length.
namespace video_export {

struct SpriteLayer {
    std::string name;  // of its filters: "overlay@cu", "scale@cu", "colorchannelmixer@cu"
    const char* file;
    const Png& png;
    const SpriteTrack& track;
};
std::vector<SpriteLayer> sprite_layers(const ExportJob& job);  // the lowest first

template <class Row>
auto row_at(const std::vector<Row>& rows, int64_t frame) {
    return std::prev(std::ranges::upper_bound(rows, frame, {}, &Row::frame));
}

// The converter's branches run frames apart, so a command must come from a script on its own filter's branch:
// that of the video, or the one with a sprite's name.
inline constexpr const char* kVideoBranch = "video";
using CommandSink = std::function<void(const std::string& branch, int64_t frame, const std::string& command)>;

// The changes after the first of these frames; what holds at the first stands in the graph.
void track_commands(const ExportJob& job, Frames frames, const CommandSink& sink);
std::map<std::string, std::string> command_scripts(const ExportJob& job, Frames frames);  // by branch

}  // namespace video_export
