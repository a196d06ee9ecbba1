#pragma once

#include "ffmpeg/encoders.h"
#include "video_export/export.h"
#include "video_export/workshop.h"

namespace video_export {

struct FailedFilter {
    std::string track, id;
    bool crashed = false;
};

struct Rendered {
    Result<fs::path> file;  // in the work folder, and checked to hold all its frames
    std::optional<FailedFilter> blamed = {};
    std::string moved = {};  // why it isn't where the user wanted it, and where it is
};

std::vector<ffmpeg::Encoder> encoders_for(const ExportJob& job);  // to be tried in their order

Rendered render(const Export& work, const Workshop& shop, const std::vector<ffmpeg::Encoder>& encoders,
                const Report& report);

}  // namespace video_export
