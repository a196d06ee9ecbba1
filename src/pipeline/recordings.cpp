#include "pipeline/recordings.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <map>
#include <span>

#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/sound.h"
#include "ffmpeg/ffmpeg.h"
#include "record_files/record_files.h"

namespace pipeline {

namespace {

constexpr size_t kSections = 32;
constexpr double kSameSeconds = 0.1;

bool has_other_length(const base::Json& record, const ffmpeg::SoundTracks& tracks) {
    const double seconds = base::json_double(record, "duration_sec");
    return seconds > 0 && tracks.promised_seconds && std::abs(*tracks.promised_seconds - seconds) > 1;
}

// Of pieces from all over the file's first bytes: one that has grown since still begins with them. The head
// is left out, it tells lengths and tags.
std::string digest_of(const fs::path& file, uint64_t size) {
    constexpr uint64_t kPiece = 4096, kPieces = 16;
    std::ifstream stream(file, std::ios::binary);
    std::string pieces, piece(std::min(size, kPiece), '\0');
    for (uint64_t i = 1; i <= kPieces; ++i) {
        stream.seekg(static_cast<std::streamoff>((size - piece.size()) * i / kPieces));
        if (!stream.read(piece.data(), static_cast<std::streamsize>(piece.size()))) return "";
        pieces += piece;
    }
    return fmt::format("{:016x}", base::siphash13(pieces));
}

// Another converter may round the samples otherwise.
bool same_levels(std::string_view a, std::string_view b) {
    if (a.size() != b.size()) return false;
    for (size_t i = 0; i < a.size(); ++i)
        if (std::abs(a[i] - b[i]) > 1) return false;
    return true;
}

// Records of earlier versions tell only how long the sound was.
bool has_same_sound(const base::Json& record, const fs::path& file) {
    const double seconds = base::json_double(record, "duration_sec");
    if (seconds <= 0) return false;
    const ffmpeg::SoundTracks tracks = ffmpeg::find_sound_tracks(file, {});
    if (has_other_length(record, tracks)) return false;
    auto samples = ffmpeg::decode_f32_16k(file, tracks, {});
    if (!samples ||
        std::abs(static_cast<double>(samples->size()) / base::kSpeechRate - seconds) > kSameSeconds)
        return false;
    const std::string levels = base::json_string(record, "source_levels");
    return levels.empty() || same_levels(levels, levels_of(*samples));
}

// Whether the record can be of the file as it is now; those of earlier versions have only their time.
bool looks_unchanged(const base::Json& record, const base::FileStamp& now) {
    return is_made_from(record, now)
        .value_or(now.modified_ns / 1'000'000'000 <= base::json_int(record, "created_at"));
}

enum class Content { same, grown, other };

// How many bytes of the file are those that were read; nothing when it begins otherwise now.
std::optional<uint64_t> known_beginning(const base::Json& source, const fs::path& file) {
    const std::string stamp = base::json_string(source, "source_stamp");
    const auto size = base::parse_int<uint64_t>(std::string_view(stamp).substr(0, stamp.find(':')));
    const std::string digest = base::json_string(source, "source_digest");
    if (digest.empty() || !size || digest_of(file, *size) != digest) return std::nullopt;
    return *size;
}

Content content_of(const base::Json& record, const fs::path& file, const base::FileStamp& now) {
    const auto known = known_beginning(record, file);
    if (known == now.size || has_same_sound(record, file)) return Content::same;
    return known ? Content::grown : Content::other;
}

// A record that has lost the file with these bytes. Nobody works on it. Of a recording that lay there under
// several names, each finds its own.
std::optional<base::Json> find_lost_record(const AppState& state, const fs::path& file, uint64_t size) {
    const std::string digest = digest_of(file, size), source = fmt::format("{}:{}", size, digest);
    if (digest.empty()) return std::nullopt;
    const record_files::Entries records = record_files::known_records(record_files::HistoryLock());
    std::optional<base::Json> found;
    for (const record_files::Entry& entry : *records) {
        const bool has_its_name = fs::path(entry.key).filename() == file.filename();
        if (entry.source != source || (found && !has_its_name) || state.queue.holds(entry.key) ||
            digest_of(entry.key, size) == digest)
            continue;
        auto record = record_files::load_transcript(entry.file);
        if (!record || base::json_string(*record, "kind", "file") != "file") continue;
        if (has_its_name) return record;
        found = std::move(record);
    }
    return found;
}

// What the program remembers of the recording goes with its record.
void tell_moved(AppState& state, const std::string& from, base::Json record) {
    const std::string key = base::json_string(record, "key");
    if (auto voices = state.speaker_centroids.take(from)) state.speaker_centroids.put(key, *voices);
    if (auto words = state.recognised.take(from)) state.recognised.put(key, *words);
    state.emit("history:moved", {{"from", from}, {"record", std::move(record)}});
}

base::Result<> report(AppState& state, const std::string& from,
                      base::Result<std::optional<base::Json>> moved) {
    if (!moved) return base::pass(moved);
    if (*moved) tell_moved(state, from, std::move(**moved));
    return {};
}

// So that its next look at the file is a short one.
void note_state(const base::Json& record, const fs::path& file, const base::FileStamp& now) {
    const base::Json members = source_members(file, now);
    auto noted = record_files::modify_history_entry(base::json_string(record, record_files::kRecordId),
                                                    [&](base::Json& stored) {
                                                        stored.update(members);
                                                        return true;
                                                    });
    if (!noted) base::log_warn("история: {}", noted.error().text);
}

}  // namespace

base::Result<bool> find_own_record(AppState& state, const std::string& path) {
    const auto now = base::file_stamp(path);
    if (!now || youtube::is_download(path)) return false;
    if (auto record = record_files::load_transcript(path)) {
        if (base::json_string(*record, "kind", "file") != "file") return false;
        if (looks_unchanged(*record, *now)) return is_made_from(*record, *now).has_value();
        const Content content = content_of(*record, path, *now);
        if (content == Content::same) note_state(*record, path, *now);
        if (content != Content::other) return content == Content::same;
        if (auto apart = report(state, path, record_files::set_apart(*record)); !apart)
            return base::pass(apart);
    }
    auto lost = find_lost_record(state, path, now->size);
    if (!lost) return false;
    const std::string from = base::json_string(*lost, "key");
    auto moved = record_files::follow_recording(*lost, path);
    const bool is_found = moved && *moved;
    if (auto told = report(state, from, std::move(moved)); !told) return base::pass(told);
    return is_found;
}

std::string stamp_text(const base::FileStamp& stamp) {
    return fmt::format("{}:{}", stamp.size, stamp.modified_ns);
}

std::optional<bool> is_made_from(const base::Json& record, const base::FileStamp& source) {
    const base::Json& stored = base::json_member(record, "source_stamp");
    return stored.is_string() ? std::optional(stored == stamp_text(source)) : std::nullopt;
}

bool is_another_recording(const base::Json& record, const fs::path& file) {
    return !base::json_string(record, "source_digest").empty() && !known_beginning(record, file);
}

bool is_source_replaced(const base::Json& record) {
    const fs::path file = base::json_string(record, "file");
    return base::is_regular_file(file) && is_another_recording(record, file) &&
           has_other_length(record, ffmpeg::find_sound_tracks(file, {}));
}

base::Json source_members(const fs::path& file, const base::FileStamp& source) {
    return {{"source_stamp", stamp_text(source)},
            {"source_digest", base::file_stamp(file) == source ? digest_of(file, source.size) : ""}};
}

void check_source(base::Json& source, const fs::path& file) {
    if (base::is_regular_file(file) && !known_beginning(source, file)) source["source_digest"] = "";
}

std::string levels_of(const std::vector<float>& samples) {
    constexpr double kSilence = 1e-7;  // of the mean square
    std::string levels;
    for (size_t i = 0; i < kSections; ++i) {
        const size_t from = samples.size() * i / kSections, to = samples.size() * (i + 1) / kSections;
        double energy = 0;
        for (float sample : std::span(samples).subspan(from, to - from)) energy += double{sample} * sample;
        const double level =
            10 * std::log10(energy / static_cast<double>(std::max<size_t>(to - from, 1)) / kSilence + 1);
        levels += static_cast<char>('0' + std::clamp(static_cast<int>(level), 0, 70));  // dB
    }
    return levels;
}

}  // namespace pipeline
