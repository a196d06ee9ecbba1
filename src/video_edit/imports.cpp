#include "video_edit/imports.h"

#include <algorithm>
#include <span>

#include "base/disk.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/media.h"
#include "record_files/side_files.h"
#include "video_defaults/video_defaults.h"
#include "video_edit/video_edit.h"

namespace video_edit {

namespace {

constexpr std::string_view kMusicExtensions[] = {"mp3", "m4a", "aac", "wav", "ogg", "flac", "opus"};
constexpr int kMostMusic = 999;

// What may be imported, and the sentences for what may not.
struct ImportKind {
    std::span<const std::string_view> extensions;
    uint64_t largest;
    const char *remote, *other_kind, *missing, *too_large, *disguised;
};
constexpr ImportKind kPicture = {video_defaults::kPictureExtensions,
                                 40 << 20,
                                 "Картинка должна лежать на этом компьютере.",
                                 "Нужна картинка: PNG, JPG, WebP или BMP.",
                                 "Картинка не найдена.",
                                 "Картинка больше 40 МБ — выберите поменьше.",
                                 "Файл не похож на картинку."};
constexpr ImportKind kMusic = {kMusicExtensions,
                               200 << 20,
                               "Музыка должна лежать на этом компьютере.",
                               "Нужен звук: MP3, M4A, AAC, WAV, OGG, FLAC или Opus.",
                               "Файл не найден.",
                               "Файл больше 200 МБ — выберите поменьше.",
                               "Файл не похож на звук."};

// How files begin; "?" is any byte.
constexpr std::pair<std::string_view, std::string_view> kSignatures[] = {{"png", "\x89PNG\r\n\x1a\n"},
                                                                         {"jpg", "\xff\xd8\xff"},
                                                                         {"jpeg", "\xff\xd8\xff"},
                                                                         {"webp", "RIFF????WEBP"},
                                                                         {"bmp", "BM"},
                                                                         {"mp3", "ID3"},
                                                                         {"aac", "ID3"},
                                                                         {"m4a", "????ftyp"},
                                                                         {"wav", "RIFF????WAVE"},
                                                                         {"ogg", "OggS"},
                                                                         {"opus", "OggS"},
                                                                         {"flac", "fLaC"}};

bool begins_like(const fs::path& file, std::string_view extension) {
    const std::string head = base::read_start(file, 12);
    // Without a tag these begin with the set bits that mark every frame.
    if (head.starts_with('\xff') && head.size() > 1 && (extension == "mp3" || extension == "aac"))
        return static_cast<uint8_t>(head[1]) >= (extension == "mp3" ? 0xe0 : 0xf0);
    auto fits = [](char wanted, char found) { return wanted == '?' || wanted == found; };
    return std::ranges::any_of(kSignatures, [&](const auto& known) {
        return known.first == extension &&
               std::ranges::equal(known.second, head.substr(0, known.second.size()), fits);
    });
}

bool has_extension(const fs::path& file, std::span<const std::string_view> extensions) {
    return std::ranges::find(extensions, base::extension(file)) != extensions.end();
}

// The answer is the anchor beside which the copy is to lie.
Result<fs::path> prepare_import(const std::string& key, const std::string& from, const ImportKind& kind) {
    auto record = record_files::resolve_record(key);
    if (!record) return base::pass(record);
    if (from.size() >= 2 && from.find_first_not_of("/\\") >= 2) return base::fail_text(kind.remote);
    if (!has_extension(from, kind.extensions)) return base::fail_text(kind.other_kind);
    uint64_t size = base::size_of(from);
    if (size == 0) return base::fail_text(kind.missing);
    if (size > kind.largest) return base::fail_text(kind.too_large);
    // Pictures from the web are often called "….jpg" and are of another of these kinds.
    if (std::ranges::none_of(kind.extensions, [&](auto extension) { return begins_like(from, extension); }))
        return base::fail_text(kind.disguised);
    if (auto made = ensure_edit_dir(*record); !made) return base::pass(made);
    return record->work;
}

std::optional<fs::path> free_music_path(const fs::path& anchor, std::string_view extension) {
    for (int number = 1; number <= kMostMusic; ++number) {
        fs::path path = record_files::companion_path(
            anchor, fmt::format("{}{}.{}", record_files::kMusic, number, extension));
        if (std::error_code unknown; !fs::exists(path, unknown)) return path;
    }
    return std::nullopt;
}

}  // namespace

Result<std::string> video_bg_import(const std::string& key, const std::string& from) {
    auto anchor = prepare_import(key, from, kPicture);
    if (!anchor) return base::pass(anchor);
    auto copy = video_defaults::set_background(*anchor, from);
    if (!copy) return base::fail("Картинка не скопировалась: {}", copy.error().text);
    platform::allow_file(*copy);
    return base::path_text(*copy);
}

Result<Json> video_music_import(const std::string& key, const std::string& from) {
    auto anchor = prepare_import(key, from, kMusic);
    if (!anchor) return base::pass(anchor);
    auto copy = free_music_path(*anchor, base::extension(from));
    if (!copy) return base::fail("Музыки у записи слишком много.");
    if (auto copied = base::copy_via_part(from, *copy); !copied)
        return base::fail("Файл не скопировался: {}", copied.error().text);
    platform::allow_file(*copy);
    return Json{{"path", base::path_text(*copy)},
                {"file", base::file_name(*copy)},
                {"name", record_files::display_stem(from, "Музыка")}};
}

bool is_music_file_name(std::string_view name) {
    return name.size() <= 300 &&
           name.find_first_of(std::string_view("/:\\\0", 4)) == std::string_view::npos &&
           !name.starts_with('.') && name.contains(fmt::format(".{}", record_files::kMusic)) &&
           has_extension(name, kMusicExtensions);
}

std::optional<fs::path> find_music(const fs::path& anchor, std::string_view name) {
    const fs::path prefix = record_files::companion_path(anchor, record_files::kMusic);
    if (!name.starts_with(prefix.filename().native()) || !is_music_file_name(name)) return std::nullopt;
    fs::path file = prefix.parent_path() / name;
    return base::is_regular_file(file) ? std::optional(file) : std::nullopt;
}

std::vector<fs::path> music_copies(const fs::path& anchor) {
    std::vector<fs::path> copies = base::entries_of(anchor.parent_path());
    std::erase_if(copies, [&](const fs::path& file) {
        const std::string name = file.filename();
        return !base::is_utf8(name) || !find_music(anchor, name);
    });
    std::ranges::sort(copies);
    return copies;
}

}  // namespace video_edit
