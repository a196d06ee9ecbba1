#pragma once

#include "live_filters/live_filters.h"

namespace live_filters {

// What filters_test_record left of a track; the errors tell the user what to press.
Result<TrackSource> test_recording(std::string_view track);
fs::path test_recording_folder();

}  // namespace live_filters
