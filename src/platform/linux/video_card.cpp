#include "platform/video_card.h"

#include "base/files.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"

namespace platform {

namespace {

constexpr uint64_t kMiB = 1 << 20;
// Integrated graphics report the small part of the main memory that is set aside for them.
constexpr uint64_t kLeastOwnMemory = 3072 * kMiB;

void keep_larger(std::optional<VideoCard>& best, VideoCard card) {
    if (card.memory >= kLeastOwnMemory && (!best || card.memory > best->memory)) best = std::move(card);
}

// The driver tells the size only through its own tool: "GeForce RTX 3060, 12288" a card.
void ask_driver_tool(std::optional<VideoCard>& best) {
    if (!base::is_folder("/proc/driver/nvidia/gpus")) return;
    auto told =
        base::run_process({.program = "nvidia-smi",
                           .arguments = {"--query-gpu=name,memory.total", "--format=csv,noheader,nounits"}},
                          {}, {.time = std::chrono::seconds(5)});
    if (!told || !told->status.ok()) return;
    for (std::string_view line : base::split_lines(told->output)) {
        const size_t comma = line.rfind(',');
        if (comma == std::string_view::npos) continue;
        auto size = base::parse_int<uint64_t>(base::trim(line.substr(comma + 1)));
        if (size) keep_larger(best, {std::string(base::trim(line.substr(0, comma))), *size * kMiB});
    }
}

std::optional<VideoCard> look_up() {
    std::optional<VideoCard> best;
    for (int number = 0; number < 16; ++number) {
        const std::string device = fmt::format("/sys/class/drm/card{}/device/", number);
        auto size = base::read_file(device + "mem_info_vram_total", 64);
        if (!size) continue;
        auto name = base::read_file(device + "product_name", 256);
        keep_larger(best, {name ? std::string(base::trim(*name)) : "",
                           base::parse_int<uint64_t>(base::trim(*size)).value_or(0)});
    }
    ask_driver_tool(best);
    return best;
}

}  // namespace

bool has_graphics_card() {
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator("/dev/dri", ignored))
        if (entry.path().filename().native().starts_with("renderD")) return true;
    return false;
}

std::optional<VideoCard> video_card() {
    static const std::optional<VideoCard> card = look_up();
    return card;
}

}  // namespace platform
