#include "video_stream/streams.h"

#include <algorithm>

#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "ffmpeg/ffmpeg.h"
#include "video_stream/folder.h"

namespace video_stream {

namespace {

constexpr size_t kMostSessions = 8;
constexpr double kLongestSec =
    1'000'000;  // a damaged header may claim anything, and the playlist grows with it
constexpr int64_t kSegmentWaitMs = 30'000, kLookEveryMs = 20;
constexpr const char* kPastTheEnd = "за концом ролика";
constexpr const char* kClosed = "поток закрыт";

platform::MediaAnswer refusal(int status, std::string text) {
    return {status, "text/plain; charset=utf-8", std::move(text)};
}

platform::MediaAnswer failure(uint32_t segment, std::string why) {
    base::log_warn("поток для просмотра: кусок {} не собрался — {}", segment, why);
    return refusal(500, std::move(why));
}

bool is_sid(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

std::optional<uint32_t> segment_named(std::string_view name) {
    if (!name.starts_with("seg") || !name.ends_with(".ts")) return std::nullopt;
    return base::parse_int<uint32_t>(name.substr(3, name.size() - 6));
}

}  // namespace

base::Result<StreamSession> Streams::open(const fs::path& file, const std::string& name) {
    const int pages = closed_pages_;
    auto duration = ffmpeg::ffprobe_duration(file);
    if (!duration)
        if (auto probe = ffmpeg::probe_media(file)) duration = static_cast<double>(probe->duration_ms) / 1000;
    if (!duration || *duration > kLongestSec) return base::fail("ролик не читается");
    const int height = converter_.uses_video_card() ? 1080 : 720;
    const StreamSession session{base::random_hex(8), file,
                                copies_dir() / fmt::format("{}.{}p.hls", name, height), *duration,
                                playable_picture(file, height)};
    if (auto made = base::make_private_folder(session.folder); !made)
        return base::fail("папка копий недоступна: {}", made.error().text);
    (void)base::write_atomic(session.folder / kPlaylist,
                             session.playlist());  // only marks the folder as used
    base::log_info("поток для просмотра: {} ({:.0f} мин)", base::path_text(file), *duration / 60);

    std::lock_guard lock(mutex_);
    if (pages != closed_pages_) return base::fail_text(kClosed);  // a slow disk takes its time
    sessions_.push_back(session);
    if (sessions_.size() > kMostSessions) sessions_.pop_front();
    return session;
}

std::optional<StreamSession> Streams::find_session(std::string_view sid) const {
    std::lock_guard lock(mutex_);
    auto session = std::ranges::find(sessions_, sid, &StreamSession::sid);
    return session == sessions_.end() ? std::nullopt : std::optional(*session);
}

platform::MediaAnswer Streams::serve(std::string_view path) {
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    const auto parts = base::split(path, "/");
    const auto segment = parts.size() == 2 ? segment_named(parts[1]) : std::nullopt;
    if (parts.size() != 2 || !is_sid(parts[0]) || (!segment && parts[1] != kPlaylist))
        return refusal(404, "нет такого");
    const auto session = find_session(parts[0]);
    if (!session) return refusal(404, kClosed);
    if (!segment) return {200, "application/vnd.apple.mpegurl", session->playlist()};
    if (*segment >= session->segments()) return refusal(404, kPastTheEnd);
    return serve_segment(*session, *segment);
}

platform::MediaAnswer Streams::serve_segment(const StreamSession& session, uint32_t segment) {
    const uint64_t ticket = ++segment_requests_;
    for (const int64_t deadline = clock_.millis() + kSegmentWaitMs;; base::sleep_ms(kLookEveryMs)) {
        if (auto bytes = base::read_file(session.segment_file(segment)))
            return {200, "video/mp2t", std::move(*bytes)};
        // After a seek the requests before it would pull the converter back.
        if (ticket == segment_requests_) {
            auto comes = converter_.supervise(session, segment);
            if (!comes) return failure(segment, comes.error().text);
            if (!*comes) return refusal(404, kPastTheEnd);
        }
        // Left meanwhile, and this request may have started the converter anew.
        if (!find_session(session.sid)) {
            stop_unwatched(session.folder);
            return refusal(404, kClosed);
        }
        if (clock_.millis() > deadline) return failure(segment, "FFmpeg не успел за 30 с");
    }
}

void Streams::leave(const std::string& sid) {
    const auto session = find_session(sid);
    if (!session) return;
    {
        std::lock_guard lock(mutex_);
        std::erase_if(sessions_, [&](const StreamSession& each) { return each.sid == sid; });
    }
    stop_unwatched(session->folder);
}

void Streams::page_closed() {
    {
        std::lock_guard lock(mutex_);
        ++closed_pages_;
        sessions_.clear();
    }
    if (auto folder = converter_.folder()) stop_unwatched(*folder);
}

void Streams::stop_unwatched(const fs::path& folder) {
    {
        std::lock_guard lock(mutex_);
        if (std::ranges::find(sessions_, folder, &StreamSession::folder) != sessions_.end()) return;
    }
    converter_.leave(folder);
}

}  // namespace video_stream
