#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "base/threads.h"

// Hearing a chain before anything is exported: on a piece of a recording, or, for the default look, on a few
// seconds that are recorded for it.
namespace live_filters {

// Records microphone and computer at once; waits that long. {mic, sys: whether each could be opened; secs}
base::Result<base::Json> filters_test_record(std::optional<uint64_t> seconds);

struct PreviewRequest {
    std::string key;    // of a record, or of the defaults
    std::string track;  // "mic", "sys", "mix"
    base::Json filters;
    uint64_t at_ms = 0;
};

class Previews {
public:
    // Up to ten seconds as a WAV file that the pages may play: {path}. Else {error, id} of the filter that
    // failed, or {cancelled} when a newer request came meanwhile.
    base::Result<base::Json> render(const PreviewRequest& request);

private:
    base::CancelFlag supersede();

    std::mutex mutex_;
    base::CancelFlag newest_;
};

void remove_old_previews();                  // those of the program's earlier runs
void remove_previews(std::string_view key);  // of a record that goes
void remove_test_recording();                // with its previews; only an open window has a use for it

}  // namespace live_filters
