#pragma once

#include <array>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace platform {
class PluginWindow;
}

// The child's side: one plug-in, one job, on the main thread. What differs between the formats is behind the
// two interfaces here.
namespace vst_host::host {

namespace fs = std::filesystem;
using base::Result;

inline constexpr int kSampleRate = 48000;
inline constexpr size_t kBlockFrames = 1024;
inline constexpr size_t kLongestLatency = 480'000;  // frames
inline constexpr size_t kLargestState = 256 << 20;  // bytes
inline constexpr std::string_view kHostName = "Korvel";

inline constexpr const char* kNotAnEffect = "Это не эффект: у плагина нет входа или выхода звука.";
inline constexpr const char* kNoEditor = "У плагина нет своего окна.";

using Channel = std::array<float, kBlockFrames>;
struct StereoBlock {
    Channel left{}, right{};
};

// A plug-in's own user interface, inside a window of ours for as long as this object lives.
class Editor {
public:
    virtual ~Editor() = default;
    virtual platform::PluginWindow& window() = 0;

    // Waits a moment for events and lets the plug-in work. True when it told of changed settings.
    virtual bool turn() = 0;
    // VST2 plug-ins often don't tell: their settings have to be compared.
    virtual bool tells_of_changes() const = 0;
};

// Destroying it shuts the plug-in down.
class Plugin {
public:
    virtual ~Plugin() = default;

    virtual Result<> apply_state(std::string_view file) = 0;  // before start
    virtual std::string capture_state() = 0;                  // the bytes of a state file

    virtual Result<> start(bool offline) = 0;
    virtual Result<> process(StereoBlock& block, size_t frames) = 0;  // in place
    virtual size_t latency() const = 0;                               // known only after the first block

    virtual Result<std::unique_ptr<Editor>> open_editor(
        const std::string& title) = 0;  // after start; not shown yet
};

struct ClassRecord {
    std::string cid, category, name, vendor, sub;
};

// Called before the module is shut down, which some don't survive.
using ClassReport = std::function<void(const std::vector<ClassRecord>&)>;
Result<> list_vst2_classes(const fs::path& module, const ClassReport& report);
Result<> list_vst3_classes(const fs::path& bundle, const ClassReport& report);

Result<std::unique_ptr<Plugin>> open_vst2(const fs::path& module, std::string_view cid);
Result<std::unique_ptr<Plugin>> open_vst3(const fs::path& bundle, std::string_view cid);

}  // namespace vst_host::host
