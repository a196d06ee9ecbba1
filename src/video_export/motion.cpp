#include "video_export/motion.h"

#include "base/text.h"

namespace video_export {

namespace {

template <class Row, class Take>
void for_each_change(const std::vector<Row>& rows, Frames frames, Take take) {
    for (auto row = std::next(row_at(rows, frames.first)); row != rows.end() && row->frame < frames.end;
         ++row)
        take(*std::prev(row), *row);
}

void zoom_commands(const std::vector<CameraRow>& rows, Frames frames, const CommandSink& sink) {
    static constexpr std::pair<char, int64_t Rect::*> kOptions[] = {
        {'w', &Rect::w}, {'h', &Rect::h}, {'x', &Rect::x}, {'y', &Rect::y}};
    for_each_change(rows, frames, [&](const CameraRow& before, const CameraRow& row) {
        for (auto [option, member] : kOptions)
            if (row.crop.*member != before.crop.*member)
                sink(kVideoBranch, row.frame, fmt::format("crop@cam {} {}", option, row.crop.*member));
    });
}

void sprite_commands(const SpriteLayer& layer, Frames frames, const CommandSink& sink) {
    const std::string& name = layer.name;
    for_each_change(layer.track, frames, [&](const SpriteRow& before, const SpriteRow& row) {
        if (row.x != before.x) sink(kVideoBranch, row.frame, fmt::format("overlay@{} x {}", name, row.x));
        if (row.y != before.y) sink(kVideoBranch, row.frame, fmt::format("overlay@{} y {}", name, row.y));
        if (row.side != before.side)
            for (char option : {'w', 'h'})
                sink(name, row.frame, fmt::format("scale@{} {} {}", name, option, row.side));
        if (row.alpha != before.alpha)
            sink(name, row.frame, fmt::format("colorchannelmixer@{} aa {:.4f}", name, row.alpha));
    });
}

}  // namespace

std::vector<SpriteLayer> sprite_layers(const ExportJob& job) {
    std::vector<SpriteLayer> layers;
    if (job.highlight) layers.push_back({"hl", "hl.png", job.highlight->png, job.highlight->track});
    for (size_t slot = 0; job.ripples && slot < job.ripples->slots.size(); ++slot)
        layers.push_back({fmt::format("rp{}", slot), "rp.png", job.ripples->png, job.ripples->slots[slot]});
    if (job.cursor) layers.push_back({"cu", "cur.png", job.cursor->png, job.cursor->track});
    return layers;
}

void track_commands(const ExportJob& job, Frames frames, const CommandSink& sink) {
    zoom_commands(job.camera, frames, sink);
    for (const SpriteLayer& layer : sprite_layers(job)) sprite_commands(layer, frames, sink);
}

std::map<std::string, std::string> command_scripts(const ExportJob& job, Frames frames) {
    std::map<std::pair<std::string, int64_t>, std::vector<std::string>> lines;
    track_commands(job, frames, [&](const std::string& branch, int64_t frame, const std::string& command) {
        lines[{branch, frame}].push_back(command);
    });
    std::map<std::string, std::string> scripts;
    for (const auto& [place, commands] : lines) {
        // Rounded down, so that its frame never comes before it.
        const int64_t us = (place.second - frames.first) * 1'000'000 / job.fps;
        scripts[place.first] +=
            fmt::format("{}.{:06} {};\n", us / 1'000'000, us % 1'000'000, base::join(commands, ", "));
    }
    return scripts;
}

}  // namespace video_export
