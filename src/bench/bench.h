#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "asr/asr.h"
#include "base/json.h"
#include "base/result.h"
#include "platform/emit.h"

// The list of speech models as the user sees it, and how fast each of them is on this machine.
namespace bench {

using platform::Emit;

struct ModelRow {
    std::string repo;
    std::string label;
    std::string name;    // the short one; the user's own models have neither this nor the next two
    std::string praise;  // "" where the label says enough
    int speed = 0;       // 1 to 3: the fastest
    bool downloaded = false;
    bool active = false;
    bool recommended = false;  // the best that keeps up with live speech here
    uint32_t size_mb = 0;      // 0: unknown
    std::string vendor;        // "sber", "nvidia", "openai" or ""
};
std::vector<ModelRow> model_catalog();
base::Json row_json(const ModelRow& row);

std::string hardware_id();

// Commands of the settings page.
base::Result<> bench_run(std::vector<std::string> repos, Emit emit);  // goes on by "bench:…" events
void bench_cancel();
base::Json bench_status();

// Half a minute of speech, 16,000 samples a second; empty when the file is missing or damaged.
const std::vector<float>& test_clip();

}  // namespace bench
