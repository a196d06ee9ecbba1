#include "video_stream/video_stream.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/cache.h"
#include "base/disk.h"
#include "base/files.h"
#include "ffmpeg/ffmpeg.h"
#include "video_stream/copies.h"
#include "video_stream/folder.h"
#include "video_stream/streams.h"

namespace video_stream {

namespace {

using base::Json;

// The converters work in other folders.
fs::path absolute_path(const std::string& file) {
    std::error_code ignored;
    return fs::absolute(file, ignored);
}

// Counts as its use.
std::optional<std::string> finished_copy(const std::string& name) {
    const fs::path copy = copy_path(name);
    if (!base::is_regular_file(copy)) return std::nullopt;
    base::touch(copy);
    return base::path_text(copy);
}

// The web view stands still where the second of two joined files begins: its pages have another number.
bool is_joined_ogg(const fs::path& file) {
    constexpr size_t kLongestPage = 65'307, kNumberAt = 14, kNumberEnd = 18;
    const std::string start = base::read_start(file, kNumberEnd);
    const uint64_t size = base::size_of(file);
    if (!start.starts_with("OggS") || size < kNumberEnd) return false;
    const base::Fd fd = base::open_file(file);
    std::string end(std::min<uint64_t>(size, kLongestPage), '\0');
    if (::pread(fd.get(), end.data(), end.size(), static_cast<off_t>(size - end.size())) != std::ssize(end))
        return false;
    const size_t last = end.rfind("OggS", end.size() - kNumberEnd);
    return last != std::string::npos && end.compare(last + kNumberAt, 4, start, kNumberAt, 4) != 0;
}

// Of more than eight the web view plays the first ones, refuses them all or ends.
bool has_many_channels(const fs::path& wav) {
    constexpr size_t kNotes = 1 << 16, kChannelsAt = 10;  // recorders write notes before the format
    const std::string head = base::read_start(wav, kNotes);
    const size_t format = head.find("fmt ");
    uint16_t channels = 0;
    if (format != std::string::npos && format + kChannelsAt + sizeof channels <= head.size())
        std::memcpy(&channels, head.data() + format + kChannelsAt, sizeof channels);
    return channels > 8;
}

}  // namespace

struct Playback::Parts {
    explicit Parts(platform::Emit emit) : copies(std::move(emit)) {}
    StreamConverter converter;
    Streams streams{converter};
    CopyBuilder copies;
};

Playback::Playback(platform::Emit emit) : parts_(std::make_unique<Parts>(std::move(emit))) {}
Playback::~Playback() = default;

base::Result<Json> Playback::open_stream(const std::string& file) {
    const fs::path source = absolute_path(file);
    auto name = preview_copy_name(source);
    if (!name) return base::pass(name);
    if (auto copy = finished_copy(*name)) return Json{{"copy", *copy}};
    auto session = parts_->streams.open(source, *name);
    if (!session) return base::pass(session);
    // Every player begins with it, and is still loading meanwhile. A failure is told when it asks.
    if (!base::is_regular_file(session->segment_file(0))) (void)parts_->converter.supervise(*session, 0);
    return Json{{"sid", session->sid}, {"ms", std::llround(session->duration_sec * 1000)}};
}

bool Playback::is_endless(const std::string& file) const {
    if (base::extension(file) == "wav") return has_many_channels(file);
    if (base::extension(file) != "webm" && base::extension(file) != "mkv") return is_joined_ogg(file);
    const std::string head = base::read_start(file, 128);
    return head.contains("\x18\x53\x80\x67\x01\xff\xff\xff\xff\xff\xff\xff");  // the size of all that follows
}

bool Playback::needs_stream(const std::string& file, std::optional<double> second) const {
    return ffmpeg::ends_apart(file) || (second && ffmpeg::picture_stands(file, *second));
}

platform::MediaAnswer Playback::serve(std::string_view path) {
    return parts_->streams.serve(path);
}

void Playback::leave_stream(const std::string& sid) {
    parts_->streams.leave(sid);
}

void Playback::page_closed() {
    parts_->streams.page_closed();
}

base::Result<Json> Playback::make_preview(const std::string& file) {
    const fs::path source = absolute_path(file);
    auto name = preview_copy_name(source);
    if (!name) return base::pass(name);
    if (auto copy = finished_copy(*name)) return Json(*copy);
    if (auto started = parts_->copies.start(file, source, copy_path(*name)); !started)
        return base::pass(started);
    return Json();
}

std::vector<fs::path> Playback::in_use() const {
    std::vector<fs::path> used = parts_->copies.parts();
    if (auto folder = parts_->converter.folder()) used.push_back(*folder);
    return used;
}

void Playback::remove_copies(const std::string& file) {
    parts_->copies.stop(file);
    for (const fs::path& entry : base::entries_of(copies_dir())) {
        if (!base::may_come_from(entry, file, kStemOtherwise)) continue;
        parts_->converter.leave(entry);
        base::remove_with_contents(entry);
    }
}

}  // namespace video_stream
