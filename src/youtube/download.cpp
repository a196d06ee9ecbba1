#include "youtube/download.h"

#include "base/files.h"
#include "base/http.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "models/models.h"
#include "youtube/youtube.h"

namespace youtube {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kProgressMark = "KV ", kMediaMark = "KV-MEDIA ";

bool is_video_site(const std::string& link) {
    auto url = base::parse_url(link);
    if (!url) return false;
    for (std::string_view site : {"youtube.com", "youtu.be"})
        if (url->host == site || url->host.ends_with("." + std::string(site))) return true;
    return false;
}

struct Downloader {
    fs::path program;
    bool outdated = false;
};

// Sites change faster than a system's packages: an old packaged copy serves only when ours can't be had.
base::Result<Downloader> find_downloader(const base::CancelFlag& cancel) {
    auto present = models::ytdlp_path();
    if (present && !models::is_outdated_ytdlp(*present)) return Downloader{*present};
    auto installed = models::install_ytdlp({}, cancel);
    if (auto own = installed ? models::ytdlp_path() : std::nullopt) return Downloader{*own};
    if (installed) return base::fail("yt-dlp не найден");
    if (!present || installed.error().cancelled()) return base::pass(installed);
    base::log_warn("ссылки: свежий yt-dlp не скачался ({}), работает старый", installed.error().text);
    return Downloader{*present, true};
}

std::vector<std::string> arguments_for(const Downloader& downloader, const std::string& link,
                                       const fs::path& folder, const base::CancelFlag& cancel) {
    std::vector<std::string> arguments = {"--ignore-config",
                                          "--no-playlist",
                                          "--playlist-items",
                                          "1",
                                          "--newline",
                                          "--progress",
                                          "--progress-template",
                                          "download:KV %(progress.downloaded_bytes)s "
                                          "%(progress.total_bytes)s %(progress.total_bytes_estimate)s",
                                          "--print",
                                          "pre_process:KV-MEDIA %(playlist_index)s %(playlist_count)s "
                                          "%(is_live)s",
                                          "--print",
                                          "after_move:filepath",
                                          "-f",
                                          "ba/b",
                                          "--no-mtime",
                                          "-P",
                                          folder,
                                          "-o",
                                          "%(title).120B.%(ext)s",
                                          "--match-filter",
                                          "!is_live"};
    if (auto converter = ffmpeg::ffmpeg_path())
        arguments.insert(arguments.end(), {"--ffmpeg-location", converter->parent_path()});
    if (!downloader.outdated) {  // an old one doesn't know the option
        auto runtime = models::script_runtime(cancel);
        if (runtime)
            arguments.insert(arguments.end(), {"--js-runtimes", "deno:" + runtime->native()});
        else
            base::log_warn("ссылки: среда сценариев не установлена: {}", runtime.error().text);
    }
    if (is_video_site(link) && base::is_regular_file(cookies_path()))
        arguments.insert(arguments.end(), {"--cookies", cookies_path()});
    arguments.insert(arguments.end(), {"--", link});
    return arguments;
}

// The downloader's lines: what it found, its progress, and the path of the finished file.
class Lines {
public:
    explicit Lines(const std::function<void(double)>& on_progress) : on_progress_(on_progress) {}

    void add(std::string_view bytes) {
        text_ += bytes;
        base::take_lines(text_, [&](std::string_view line) { take(line); });
    }
    const std::string& file() const { return file_; }
    bool is_first_of_many() const { return is_first_of_many_; }
    bool is_live() const { return is_live_; }

private:
    void take(std::string_view line) {
        if (line.starts_with(kMediaMark)) {
            auto facts = base::split(line.substr(kMediaMark.size()), " ");
            facts.resize(3);
            is_first_of_many_ = facts[0] == "1" && facts[1] != "1";
            is_live_ = facts[2] == "True";
            return;
        }
        if (!line.starts_with(kProgressMark)) {
            if (!line.empty()) file_ = line;
            return;
        }
        auto parts = base::split(line.substr(kProgressMark.size()), " ");
        parts.resize(3);
        auto done = base::parse_number(parts[0]), total = base::parse_number(parts[1]);
        if (!total) total = base::parse_number(parts[2]);
        if (done && total && *total > 0) on_progress_(std::min(1.0, *done / *total));
    }

    const std::function<void(double)>& on_progress_;
    std::string text_, file_;
    bool is_first_of_many_ = false, is_live_ = false;
};

constexpr const char* kTooOld =
    "yt-dlp из пакетов системы слишком старый для этого сайта, а свежий не скачался";

// What the downloader says, in lower case, and what it means for the user.
struct Reason {
    std::string_view words;
    const char* meaning;
    bool may_be_age = false;  // sites turn old downloaders away like this, too
};
constexpr Reason kReasons[] = {
    {"http error 404", "по этой ссылке ничего нет"},
    {"http error 403", "сайт отказал в доступе к этой записи", true},
    {"http error 429", "сайт просит подождать: запросов было слишком много"},
    {"http error 5", "на сайте неполадки — попробуйте позже"},
    {"private video", "автор закрыл доступ к этому видео"},
    {"video unavailable", "это видео недоступно", true},
    {"no space left on device", "на диске не осталось места"},
    {"[errno", "нет связи с сайтом — проверьте интернет и адрес"},
    {"timed out", "сайт не отвечает"},
    {"giving up after", "связь с сайтом прервалась"},
};

std::string reason_for(std::string_view errors, bool outdated) {
    std::string last;
    for (std::string_view line : base::split_lines(errors))
        if (line.starts_with("ERROR:")) last = base::trim(line.substr(6));
    base::log_warn("ссылка не скачалась: {}", last);
    const std::string said = base::lower(last);
    for (const Reason& reason : kReasons)
        if (said.contains(reason.words)) return outdated && reason.may_be_age ? kTooOld : reason.meaning;
    if (outdated) return kTooOld;
    return last.empty() ? "загрузчик остановился" : std::string(base::first_chars(last, 200));
}

// A private video may have been shared with the user or be his own. A sign-in also replaces damaged cookies.
bool wants_sign_in(const std::string& link, std::string_view errors) {
    return errors.contains("sign in to confirm") || errors.contains("not a bot") ||
           errors.contains("format cookies file") ||
           (errors.contains("sign in if") && is_video_site(link) && !base::is_regular_file(cookies_path()));
}

bool is_file_in(const fs::path& file, const fs::path& folder) {
    std::error_code problem;
    return base::is_regular_file(file) &&
           fs::canonical(file, problem).parent_path() == fs::canonical(folder, problem);
}

}  // namespace

fs::path downloads_folder() {
    return base::user_temp_dir().value_or(config::data_dir() / "temp") / "links";
}

fs::path cookies_path() {
    return config::data_dir() / "youtube-cookies.txt";
}

base::Result<Sound> download_sound(const std::string& link, const fs::path& folder,
                                   const base::CancelFlag& cancel,
                                   const std::function<void(double part)>& on_progress) {
    auto downloader = find_downloader(cancel);
    if (cancel.is_set()) return base::fail_cancelled();
    if (!downloader) return base::fail("не удалось скачать: {}", downloader.error().text);
    if (auto made = base::make_private_folder(folder); !made)
        return base::fail("не удалось скачать: {}", made.error().text);

    Lines lines(on_progress);
    base::RunLimits limits;
    limits.cancel = &cancel;
    limits.on_output = [&](std::string_view bytes) { lines.add(bytes); };
    auto run = base::run_process(
        {.program = downloader->program, .arguments = arguments_for(*downloader, link, folder, cancel)}, {},
        limits);
    if (!run && run.error().cancelled()) return base::fail_cancelled();
    if (!run) return base::fail("не удалось скачать: {}", run.error().text);

    std::string errors = base::lower(run->errors);
    if (run->status.ok() && is_file_in(lines.file(), folder))
        return Sound{lines.file(), lines.is_first_of_many()};
    if (run->status.ok() && lines.is_live())
        return base::fail("это прямой эфир — его можно расшифровать, когда он закончится");
    if (!downloader->outdated && wants_sign_in(link, errors)) return base::fail(kSignInNeeded);
    if (run->status.ok() || errors.contains("unsupported url"))
        return base::fail("по этой ссылке нет видео или звука");
    return base::fail("не удалось скачать: {}", reason_for(run->errors, downloader->outdated));
}

}  // namespace youtube
