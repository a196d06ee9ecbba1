#include <algorithm>
#include <array>

#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/media_endings.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/desktop.h"
#include "record_files/exports.h"
#include "record_files/record_files.h"
#include "record_files/remains.h"
#include "record_files/videos.h"

namespace record_files {

namespace {

constexpr std::string_view kOpened[] = {"mp4", "mkv", "mov", "avi", "m4v", "gif", "webm", "webp"};
constexpr const char* kForeign = "Это не запись Korvel.";
constexpr const char* kSilent = "Диск с роликом не отвечает.";
constexpr const char* kGone = "Файла нет на месте — его переместили или удалили.";
constexpr size_t kNameCharacters = 60;
constexpr size_t kNameBytes = 180;

std::optional<fs::path> video_path_of(const Json& record, const char* member) {
    fs::path path = base::json_string(record, member);
    if (std::ranges::find(base::kVideoEndings, base::extension(path)) == std::end(base::kVideoEndings))
        return std::nullopt;
    return path;
}

// The compressed copy stands in for an original that has gone.
std::optional<fs::path> imported_source(const Json& record) {
    auto original = video_path_of(record, "file");
    if (!original) original = video_path_of(record, "key");
    auto compressed = video_path_of(record, "compressed");
    const bool stands_in = compressed && is_its_copy(record, *compressed);
    return original && (base::is_regular_file(*original) || !stands_in) ? original : compressed;
}

// The name of an imported file's side files: readable, and made unique by the key's hash.
std::string editing_name(const std::string& key) {
    std::u32string kept;
    for (char32_t c : base::to_utf32(display_stem(key, "Видео")))
        if (kept.size() < kNameCharacters && !base::is_control(c) &&
            std::u32string_view(U"<>:\"/\\|?*").find(c) == std::u32string_view::npos)
            kept += c;
    const std::string whole = base::to_utf8(kept);
    std::string name(base::trim(base::first_bytes(whole, kNameBytes)));
    name.erase(name.find_last_not_of('.') + 1);
    return fmt::format("{} · {}.wav", name.empty() ? "Видео" : name, base::sha256_hex(key).substr(0, 12));
}

Result<RecordFiles> resolve_recording(const std::string& path) {
    auto record = read_entry_cached(path);
    if (!record) return base::fail("Записи нет в Истории.");
    if (!base::disk_answers(base::json_string(*record, "video"), base::kToWakeUp))
        return base::fail_text(kSilent);
    follow_moved_video(*record);
    const Json& video = base::json_member(*record, "video");
    if (!video.is_string()) return base::fail("У этой записи нет ролика.");
    fs::path source = video.get<std::string>();
    return RecordFiles{source, path, display_stem(source), false};
}

Result<RecordFiles> resolve_imported(const std::string& path) {
    Json record = read_entry_cached(path).value_or(Json());
    std::string key = base::json_string(record, "key");
    if (key.empty() || base::json_string(record, "kind", "file") != "file" ||
        !base::json_member(record, "video").is_null())
        return base::fail_text(kForeign);
    auto source = imported_source(record);
    if (!source) return base::fail_text(kForeign);
    std::string file = base::json_string(record, "file");
    return RecordFiles{*source, imported_anchor(key), display_stem(file.empty() ? key : file), true};
}

std::optional<fs::path> record_video(const std::string& key) {
    Json record = load_transcript(key).value_or(Json());
    follow_moved_video(record);
    fs::path video = base::json_string(record, "video");
    return base::is_regular_file(video) ? std::optional(video) : std::nullopt;
}

std::optional<fs::path> record_file_for(const std::string& key, std::string_view what) {
    constexpr std::string_view kExport = "export:";
    if (what == "video") return record_video(key);
    if (!what.starts_with(kExport)) return std::nullopt;
    what.remove_prefix(kExport.size());
    if (what.starts_with('+')) what.remove_prefix(1);
    auto number = base::parse_int<uint64_t>(what);
    auto exports = number ? record_exports(key) : std::vector<fs::path>();
    return number && *number < exports.size() ? std::optional(exports[*number]) : std::nullopt;
}

std::string name_or_empty(const fs::path& path) {
    std::string name = path.filename().native();
    return base::is_utf8(name) ? name : "";
}

}  // namespace

fs::path imported_anchor(const std::string& key) {
    return editing_dir() / editing_name(key);
}

bool in_calls_folder(const fs::path& path) {
    std::error_code failure;
    fs::path parent = fs::canonical(path.parent_path(), failure);
    if (failure || path.extension() != ".wav") return false;
    fs::path calls = fs::canonical(calls_dir(), failure);
    return !failure && parent == calls;
}

Result<RecordFiles> resolve_record(const std::string& path) {
    if (!base::disk_answers(path, base::kToWakeUp)) return base::fail_text(kSilent);
    return in_calls_folder(path) ? resolve_recording(path) : resolve_imported(path);
}

Json history_files(const std::string& key) {
    auto video = record_video(key);
    Json exports = Json::array();
    for (const fs::path& file : record_exports(key)) exports.push_back(name_or_empty(file));
    return {{"video", video ? Json(video->native()) : Json()}, {"exports", std::move(exports)}};
}

Result<> history_open(const std::string& key, const std::string& what) {
    auto file = record_file_for(key, what);
    if (!file) return base::fail_text(kGone);
    if (std::ranges::find(kOpened, base::extension(*file)) == std::end(kOpened))
        return base::fail("Этот файл отсюда не открыть.");
    base::log_info("история: открываю {}", base::path_text(*file));
    auto opened = platform::open_path(*file);
    if (!opened) return base::fail("Не открылось: {}", opened.error().text);
    return {};
}

Result<> history_reveal(const std::string& key, const std::string& what) {
    auto file = record_file_for(key, what);
    if (!file) return base::fail_text(kGone);
    auto shown = platform::show_in_folder(*file);
    if (!shown) return base::fail("Не открылось: {}", shown.error().text);
    base::log_info("история: показываю в папке {}", base::path_text(*file));
    return {};
}

}  // namespace record_files
