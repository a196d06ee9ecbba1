#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "feedback/backend.h"
#include "feedback/feedback.h"
#include "logs/logs.h"
#include "platform/desktop.h"
#include "platform/identity.h"

namespace feedback {

namespace {

namespace fs = std::filesystem;
using Paths = std::vector<std::string>;

constexpr size_t kMostScreenshots = 5, kLongestText = 20'000;
constexpr uint64_t kLargestScreenshot = 20 << 20, kLargestTotal = 50 << 20;

struct PictureKind {
    std::string_view extension, type;
    std::string_view head;  // how such a file begins; ? is any byte
};
constexpr PictureKind kKinds[] = {
    {"png", "image/png", "\x89PNG\r\n\x1A\n"}, {"jpg", "image/jpeg", "\xFF\xD8\xFF"},
    {"jpeg", "image/jpeg", "\xFF\xD8\xFF"},    {"bmp", "image/bmp", "BM"},
    {"webp", "image/webp", "RIFF????WEBP"},
};

const PictureKind* kind_of(const std::string& path) {
    auto kind = std::ranges::find(kKinds, base::extension(path), &PictureKind::extension);
    return kind == std::end(kKinds) ? nullptr : kind;
}

std::unexpected<base::Error> unreadable(const std::string& path, const std::string& reason) {
    return base::fail("скриншот {}: {}", path, reason);
}

base::Result<> check_content(const std::string& path) {
    char head[12];
    const base::Fd file = base::open_file(path);
    const ssize_t count = file ? ::read(file.get(), head, sizeof head) : -1;
    if (count < 0) return unreadable(path, base::system_error_text(errno));
    const PictureKind* kind = kind_of(path);
    auto fits = [](char wanted, char found) { return wanted == '?' || wanted == found; };
    if (!kind || count < std::ssize(kind->head) ||
        !std::equal(kind->head.begin(), kind->head.end(), head, fits))
        return base::fail("{} не похож на PNG, JPEG, WebP или BMP", path);
    return {};
}

// Named by the present second, or by the first later one that is free.
base::Result<fs::path> new_report_folder() {
    const fs::path reports = config::data_dir() / "bugreports";
    if (auto made = base::make_private_folder(reports); !made) return base::pass(made);
    for (int64_t second = base::unix_seconds();; ++second) {
        fs::path folder = reports / std::to_string(second);
        if (::mkdir(folder.c_str(), 0700) == 0) return folder;
        if (errno != EEXIST) return base::system_failure();
    }
}

// stamp is the name of the report's own folder, so that two reports never share their pictures' names.
base::Result<> upload_bug_report(const std::string& text, const std::string& log_tail,
                                 const Paths& screenshots, const std::string& stamp) {
    if (auto named = need_backend(); !named) return named;
    if (auto usable = check_screenshots(screenshots); !usable) return usable;
    auto id = device_id();
    if (!id) return base::pass(id);
    Paths objects;
    for (const std::string& path : screenshots) {
        auto bytes = base::read_file(path, kLargestScreenshot);
        if (!bytes) return unreadable(path, bytes.error().text);
        const PictureKind& kind = *kind_of(path);
        objects.push_back(
            fmt::format("{}/{}/screenshot-{}.{}", *id, stamp, objects.size() + 1, kind.extension));
        auto stored = ask_backend(
            {.path = "/storage/v1/object/bug-screenshots/" + base::percent_encode(objects.back(), "-._/"),
             .type = std::string(kind.type),
             .body = std::move(*bytes)});
        if (!stored) return base::pass(stored);
    }
    return insert_row("kv_bug_reports", {{"device_id", *id},
                                         {"app_version", platform::kVersion},
                                         {"report", text},
                                         {"log_tail", log_tail},
                                         {"screenshots", objects}});
}

// So that the user can send it by other means.
void keep_whole_report(const fs::path& folder, bool include_logs, const Paths& screenshots) {
    std::error_code ignored;
    for (size_t i = 0; i < screenshots.size(); ++i) {
        const fs::path source = screenshots[i];
        fs::copy_file(source, folder / fmt::format("screenshot-{}{}", i + 1, source.extension().native()),
                      ignored);
    }
    if (include_logs) (void)base::write_atomic(folder / "log-tail.txt", logs::read_tail());
    (void)platform::open_path(folder);
}

}  // namespace

base::Result<> check_screenshots(const Paths& paths) {
    if (paths.size() > kMostScreenshots)
        return base::fail("можно приложить не больше {} скриншотов", kMostScreenshots);
    uint64_t total = 0;
    for (const std::string& path : paths) {
        struct stat about {};
        if (path.contains('\0')) return unreadable(path, base::system_error_text(EINVAL));
        if (::stat(path.c_str(), &about) != 0) return unreadable(path, base::system_error_text(errno));
        if (!S_ISREG(about.st_mode)) return base::fail("скриншот {} не является файлом", path);
        const auto size = static_cast<uint64_t>(about.st_size);
        if (size > kLargestScreenshot) return base::fail("скриншот {} больше 20 МБ", path);
        if ((total += size) > kLargestTotal) return base::fail("скриншоты вместе занимают больше 50 МБ");
        if (auto picture = check_content(path); !picture) return picture;
    }
    return {};
}

base::Result<base::OrderedJson> send_bug_report(const std::string& typed, bool include_logs,
                                                const Paths& screenshots) {
    const std::string text(base::trim(typed));
    if (text.empty()) return base::fail("опишите проблему хотя бы одной фразой");
    if (base::char_count(text) > kLongestText) return base::fail("текст отчёта длиннее 20 000 символов");
    if (auto usable = check_screenshots(screenshots); !usable) return base::pass(usable);

    auto folder = new_report_folder();
    if (!folder) return base::fail("не удалось создать локальный отчёт: {}", folder.error().text);
    if (auto saved = base::write_atomic(*folder / "report.txt", text); !saved)
        return base::fail("не удалось сохранить локальный отчёт: {}", saved.error().text);

    auto sent =
        upload_bug_report(text, include_logs ? logs::read_tail() : "", screenshots, folder->filename());
    base::OrderedJson reply{{"sent", sent.has_value()}, {"error", sent ? "" : sent.error().text}};
    if (sent) {
        base::log_info("баг-репорт отправлен");
        return reply;
    }
    base::log_warn("баг-репорт не отправился: {}", sent.error().text);
    keep_whole_report(*folder, include_logs, screenshots);
    if (!need_backend()) reply["folder"] = base::path_text(*folder);
    return reply;
}

}  // namespace feedback
