#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

#include "base/disk.h"
#include "base/files.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "ffmpeg/ffmpeg.h"
#include "models/models.h"

namespace ffmpeg {

namespace {

std::string output_of(const fs::path& program, std::vector<std::string> arguments) {
    base::ProcessOptions options;
    options.program = program;
    options.arguments = std::move(arguments);
    auto result = base::run_process(options, {}, {.time = std::chrono::seconds(30)});
    return result ? base::repair_utf8(result->output) : "";
}

// Whether a WAV holds more sound than its head says: it is over 4 GB, or its recorder lost its power. What
// follows the sound otherwise is another chunk.
bool outgrew_its_head(const fs::path& file) {
    constexpr size_t kHead = 64 << 10, kChunk = 8;
    const base::Fd fd = base::open_file(file);
    std::string head(kHead, '\0');
    head.resize(static_cast<size_t>(std::max<ssize_t>(::pread(fd.get(), head.data(), kHead, 0), 0)));
    if (head.size() < kChunk + 4 || !head.starts_with("RIFF") || head.substr(8, 4) != "WAVE") return false;
    uint32_t bytes = 0;
    std::memcpy(&bytes, head.data() + 4, sizeof bytes);
    if (base::size_of(file) <= kChunk + bytes + 1) return false;  // its head knows where it ends
    for (uint64_t at = 12; at + kChunk <= head.size(); at += kChunk + bytes + bytes % 2) {
        std::memcpy(&bytes, head.data() + at + 4, sizeof bytes);
        if (head.compare(at, 4, "data") != 0) continue;
        if (bytes == 0) return false;  // it is read to its end
        char next[4];
        const auto end = static_cast<off_t>(at + kChunk + bytes + bytes % 2);
        return ::pread(fd.get(), next, sizeof next, end) == sizeof next &&
               !std::ranges::all_of(next, [](char c) { return c >= ' ' && c <= '~'; });
    }
    return false;
}

int parse_major_version(std::string_view text) {
    constexpr std::string_view start = "ffmpeg version ";
    if (!text.starts_with(start)) return 0;
    text.remove_prefix(start.size());
    if (text.starts_with("N-")) return INT32_MAX;  // a snapshot of the newest
    if (text.starts_with('n')) text.remove_prefix(1);
    return base::parse_int<int>(text.substr(0, text.find_first_not_of("0123456789"))).value_or(0);
}

}  // namespace

base::Result<fs::path> ffmpeg_path() {
    return models::resolve_tool("ffmpeg");
}

int major_version(const fs::path& converter) {
    static std::mutex mutex;
    static std::map<fs::path, int> known;
    std::lock_guard lock(mutex);
    auto [entry, is_new] = known.try_emplace(converter, 0);
    if (is_new) entry->second = parse_major_version(output_of(converter, {"-version"}));
    return entry->second;
}

std::string filter_script_option(const fs::path& converter) {
    return major_version(converter) >= 7 ? "-/filter_complex" : "-filter_complex_script";
}

std::string file_url(const fs::path& path) {
    return "file:" + path.native();
}

std::vector<std::string> media_input(const fs::path& file) {
    constexpr const char* kContainers =
        "mov,matroska,avi,asf,flv,mpeg,mpegts,mpegvideo,m4v,h264,hevc,mxf,ogg,rm,dv,nut,gif,"
        "wav,w64,aiff,au,caf,mp3,aac,loas,flac,ac3,eac3,dts,amr,ape,wv";
    std::vector<std::string> arguments = {"-format_whitelist", kContainers, "-i", file_url(file)};
    if (outgrew_its_head(file)) arguments.insert(arguments.begin(), {"-ignore_length", "1"});
    return arguments;
}

std::vector<std::string> only(Part part) {
    // The offset does it for the converter's older versions; newer ones count from the streams that aren't
    // switched off, and of these only the key frames are read.
    return {"-itsoffset", "1us", part == Part::picture ? "-discard:a" : "-discard:v", "nokey", "-sn", "-dn"};
}

bool has_encoder(const fs::path& converter, std::string_view encoder) {
    return output_of(converter, {"-hide_banner", "-encoders"}).contains(encoder);
}

}  // namespace ffmpeg
