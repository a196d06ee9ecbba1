#pragma once

#include <cstddef>
#include <string_view>

// What the child says, one line each. Sound, in files and in pipes, is stereo frames of 32-bit floats, 48,000
// a second. STATE is kNoState, or "file:" and the path.
//
//     scan    PLUGIN                         kClasses
//     edit    PLUGIN CID STATE TITLE         kReady, kSaved …; ends on kClose or at the end of its input
//     render  PLUGIN CID STATE INPUT OUTPUT  kProgress …, kDone
//     stream  PLUGIN CID STATE               no lines: sound in, sound out
namespace vst_host::protocol {

inline constexpr std::string_view kClasses =
    "kv-classes: ";  // {"classes":[{category, cid, name, sub, vendor}]}
inline constexpr std::string_view kReady = "kv-ready";
inline constexpr std::string_view kSaved = "kv-saved";
inline constexpr std::string_view kProgress = "kv-progress: ";  // 0.2500
inline constexpr std::string_view kDone = "kv-done";
inline constexpr std::string_view kError = "kv-error: ";  // on standard error, where plug-ins print, too
inline constexpr std::string_view kClose = "close";       // to the child

inline constexpr std::string_view kNoState = "-";
inline constexpr std::string_view kAudioClass = "Audio Module Class";
inline constexpr const char* kUnnamed = "Плагин";
inline constexpr const char* kNoVst2Entry = "Это не плагин VST2: нет VSTPluginMain.";

inline constexpr size_t kLongestLine = 4 << 20;  // a shell's 2000 classes fit

}  // namespace vst_host::protocol
