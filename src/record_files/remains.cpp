#include "record_files/remains.h"

#include <fnmatch.h>

#include <algorithm>
#include <span>

#include "base/cache.h"
#include "base/files.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"

namespace record_files {

namespace {

// What follows the anchor's stem. A transcript or a compressed copy that was saved beside it is the user's.
constexpr const char* kSound[] = {"wav", "mic.wav", "sys.wav", "mic.clean.wav"};
constexpr const char* kPieces[] = {"@(video|camera)?(.+([0-9])).@(mp4|ffmpeg.log|concat.txt)",
                                   "@(mic48|sys48)?(.clean).pcm", "sound.[0-9].m4a"};
constexpr const char* kNotes[] = {"cursor.jsonl", "voices.json",     "exports.json",      "video-edit.json*",
                                  "video-bg.*",   "video-music-*.*", "video-vst-*.state*"};

}  // namespace

Remains remains_of(const Json& record) {
    Remains remains;
    const std::string key = base::json_string(record, "key");
    if (key.empty() || base::json_bool(record, "in_progress")) return remains;
    const bool is_recording = base::json_string(record, "kind") == "call" && in_calls_folder(key);
    const bool is_assembling = base::json_bool(record, "video_pending") && !record.contains("video_error");
    const fs::path anchor = is_recording ? fs::path(key) : imported_anchor(key);
    const std::string prefix = companion_path(anchor, "").filename();
    for (const fs::path& file : base::entries_of(anchor.parent_path())) {
        const std::string name = file.filename();
        if (!name.starts_with(prefix) || !base::is_regular_file(file)) continue;
        auto is_among = [&](std::span<const char* const> patterns) {
            return std::ranges::any_of(patterns, [&](const char* pattern) {
                return ::fnmatch(pattern, name.c_str() + prefix.size(), FNM_EXTMATCH) == 0;
            });
        };
        if (is_among(kNotes)) remains.notes.push_back(file);
        if (is_among(kSound) || (is_among(kPieces) && !is_assembling)) remains.recorded.push_back(file);
    }
    return remains;
}

}  // namespace record_files
