#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "live_filters/live_filters.h"

// A look is how a recording is shown and heard: a part of its edit project, or the default one that new
// recordings start with. Its picture and the settings of its plug-ins are files beside an anchor.
namespace video_defaults {

namespace fs = std::filesystem;
using base::Json;
using base::Result;

// ---- Reading a look

struct TrackFilters {  // only those that are switched on
    live_filters::FilterChain mic, sys, mix;
};
Result<TrackFilters> parse_track_filters(const Json& filters);  // null is none; the error is for the log
std::vector<std::string> vst_filter_ids(const Json& look);

// ---- Its files

inline constexpr std::string_view kPictureExtensions[] = {"png", "jpg", "jpeg", "webp", "bmp"};

std::optional<fs::path> find_background(const fs::path& anchor);
// The picture before it goes only once the new one stands. The answer is the copy.
Result<fs::path> set_background(const fs::path& anchor, const fs::path& picture);

// ---- The default look. It is read by record_files::read_defaults.

// With a recording's key its picture becomes the default one, too.
Result<> video_defaults_save(const std::optional<std::string>& key, const Json& defaults);

// Gives a recording those files of the default look that it hasn't got.
void seed_recording(const fs::path& anchor, const Json& defaults);

}  // namespace video_defaults
