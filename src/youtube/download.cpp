#include "youtube/download.h"

#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/http.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "models/models.h"
#include "platform/volumes.h"
#include "youtube/cookies.h"
#include "youtube/downloader_lines.h"
#include "youtube/reasons.h"
#include "youtube/youtube.h"

namespace youtube {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;

// A silent site is given up, later once something has come.
constexpr int64_t kFirstPatienceMs = 60'000, kPatienceMs = 240'000;
constexpr int kMostBeginnings = 5;              // of a file that the site can't go on with
constexpr uint64_t kLeastRoom = 1'000'000'000;  // left on the disk by a sound of unknown length
constexpr uint64_t kFullDisk = 100'000'000;     // less is left to the other programs
constexpr size_t kLongestName = 180;            // bytes; copies add to it
constexpr size_t kMostErrors = 64 << 10;

// Scripts and pages deliver media, too, but the downloader refuses to write a file of such a name.
constexpr const char* kNoMediaName =
    "^(?!(?:ts|mts|m2ts|mp4|m4v|mov|mkv|avi|wmv|flv|mpg|mpeg|webm|3gp|ogv|vob|mxf|asf|f4v|"
    "wav|mp3|m4a|aac|flac|ogg|opus|wma|aiff)$).*$";

constexpr const char* kNoRoom = "на диске не осталось места";
constexpr const char* kNothingThere = "по этой ссылке нет видео или звука";
constexpr const char* kNoEnd =
    "это бесконечный эфир, как у радио, — расшифровать можно только готовую запись";

bool is_video_site(const std::string& link) {
    auto url = base::parse_url(link);
    if (!url) return false;
    for (std::string_view site : {"youtube.com", "youtu.be"})
        if (url->host == site || url->host.ends_with("." + std::string(site))) return true;
    return false;
}

// Of a stream that comes in pieces, the site may lack one.
bool lacks_a_piece(std::string_view errors) {
    return errors.contains("giving up after") &&
           (errors.contains("http error 404") || errors.contains("http error 410"));
}

struct Ended {
    base::ExitStatus status = {};
    std::string errors = {};
};

// One run for one link, in its work folder. What an earlier one has left there is gone on with.
class Download {
public:
    Download(const std::string& link, const fs::path& work, const base::CancelFlag& cancel,
             const std::function<void(const Progress&)>& on_progress)
        : link_(link), work_(work), cancel_(cancel), teller_(on_progress), lines_(teller_, work, cancel) {}

    base::Result<models::Downloader> find_downloader() {
        return models::find_downloader(is_video_site(link_),
                                       teller_.pieces("Скачиваем помощника для ссылок, yt-dlp…"), cancel_);
    }

    base::Result<Ended> run(const models::Downloader& downloader) {
        auto arguments = arguments_for(downloader);
        if (cancel_.is_set()) return base::fail_cancelled();
        teller_.set({});
        auto ended = run(downloader.program, arguments);
        if (!ended || ended->status.ok() || !lacks_a_piece(base::lower(ended->errors))) return ended;
        arguments.emplace_back("--skip-unavailable-fragments");
        return run(downloader.program, arguments);
    }

    const Lines& lines() const { return lines_; }

private:
    std::vector<std::string> arguments_for(const models::Downloader& downloader) {
        std::vector<std::string> arguments = Lines::arguments();
        auto add = [&](std::initializer_list<std::string> more) { arguments.insert(arguments.end(), more); };
        add({"--ignore-config", "--no-playlist", "--playlist-items", "1", "--match-filter", "!is_live"});
        add({"-f", "ba/b", "-S", "+res"});  // where there is no sound alone: of the smallest video
        add({"--replace-in-metadata", "video:ext", kNoMediaName, "mp4", "--no-mtime"});
        // What came of one recording isn't gone on with for another that the link leads to by now.
        add({"-P", work_, "-o", "sound.%(id).120B.%(format_id)s.%(ext)s", "--batch-file", "-"});
        // How long a line that is gone is waited for is our decision.
        add({"--retries", "infinite", "--retry-sleep", "exp=1:10", "--abort-on-error",
             "--abort-on-unavailable-fragments"});
        // Progress is told block by block, and these would grow with the speed.
        add({"--buffer-size", "64K", "--no-resize-buffer"});
        if (auto converter = ffmpeg::ffmpeg_path()) add({"--ffmpeg-location", converter->parent_path()});
        if (!is_video_site(link_)) return arguments;
        if (downloader.takes_runtime()) {
            auto runtime =
                models::script_runtime(teller_.pieces("Скачиваем помощника для YouTube, deno…"), cancel_);
            if (runtime)
                add({"--js-runtimes", "deno:" + runtime->native()});
            else
                base::log_warn("ссылки: среда сценариев не установлена: {}", runtime.error().text);
        }
        if (base::is_regular_file(cookies_path())) add({"--cookies", cookies_path()});
        return arguments;
    }

    // The link goes through a pipe: every user of the computer can read the arguments, and links hold
    // passwords.
    base::Result<Ended> run(const fs::path& program, const std::vector<std::string>& arguments) {
        // The released program unpacks itself into the temporary folder and, when killed, leaves 50 MB there.
        const fs::path unpacked = work_ / "unpacked";
        if (auto made = base::make_private_folder(unpacked); !made) return base::pass(made);
        base::ScopeGuard tidy([&] { base::remove_with_contents(unpacked); });
        std::vector<std::pair<std::string, std::string>> variables = {{"TMPDIR", unpacked},
                                                                      {"YTDLP_NO_PLUGINS", "1"}};
        if (const std::string proxy = base::proxy_for(link_); !proxy.empty())
            for (const char* name : {"http_proxy", "https_proxy"}) variables.emplace_back(name, proxy);
        auto child = base::Process::start({.program = program,
                                           .arguments = arguments,
                                           .variables = variables,
                                           .input = base::Stream::pipe,
                                           .output = base::Stream::pipe,
                                           .errors = base::Stream::pipe,
                                           .lifetime = base::Lifetime::asked_to_end});
        if (!child) return base::pass(child);
        (void)child->write(link_ + "\n");  // one that has ended already says why
        child->close_input();
        base::LineReader reader(child->output_fd(), 64 << 10), complaints(child->errors_fd(), 4 << 10);
        auto take_waiting = [](base::LineReader& from, const auto& take) {
            for (auto line = from.next({.time = 0ms}); line.kind == base::LineReader::Line::Kind::text;
                 line = from.next({.time = 0ms}))
                take(line.text);
        };
        std::string errors;
        for (;;) {
            const auto status = child->wait_for(100ms);  // first: its last words count, too
            take_waiting(reader, [&](const std::string& text) { lines_.take(text); });
            take_waiting(complaints, [&](const std::string& text) { errors += text + "\n"; });
            if (errors.size() > kMostErrors) errors.erase(0, errors.size() - kMostErrors);
            if (status) return Ended{*status, base::repair_utf8(errors)};
            if (auto may_go_on = check(); !may_go_on) return base::pass(may_go_on);
            if (lines_.is_another_file()) return Ended{};
            if (const char* given_up = patience_is_over()) return Ended{.errors = given_up};
            teller_.look();
        }
    }

    base::Result<> check() const {
        if (cancel_.is_set()) return base::fail_cancelled();
        if (lines_.is_endless()) return base::fail(kNoEnd);
        const uint64_t room = platform::free_bytes(work_).value_or(kLeastRoom);
        if (room < kFullDisk) return base::fail(kNoRoom);
        if (!lines_.is_length_known() && room < kLeastRoom)
            return base::fail("на диске кончается место, а конца у этой записи не видно");
        return {};
    }

    // What the downloader would say, had it given up itself.
    const char* patience_is_over() const {
        if (!lines_.has_begun() && teller_.silence() >= kFirstPatienceMs) return "ERROR: timed out";
        if (teller_.silence() >= kPatienceMs || lines_.beginnings() > kMostBeginnings)
            return "ERROR: Giving up after all these tries";
        return nullptr;
    }

    const std::string& link_;
    const fs::path& work_;
    const base::CancelFlag& cancel_;
    Teller teller_;
    Lines lines_;
};

// A private video may have been shared with the user or be his own, and he may be a member of the channel. A
// sign-in also replaces damaged cookies.
bool wants_sign_in(const std::string& link, std::string_view errors) {
    if (errors.contains("sign in to confirm") || errors.contains("not a bot") ||
        errors.contains("format cookies file"))
        return true;
    return is_video_site(link) && !is_signed_in() &&
           (errors.contains("sign in") || errors.contains("join this channel"));
}

bool is_file_in(const fs::path& file, const fs::path& folder) {
    std::error_code problem;
    return base::is_regular_file(file) &&
           fs::canonical(file, problem).parent_path() == fs::canonical(folder, problem);
}

std::string name_for(const std::string& title) {
    std::string name(whole_words(title, kLongestName));
    std::ranges::replace(name, '/', '-');
    name.erase(0, std::min(name.find_first_not_of(". "), name.size()));
    return name.empty() ? "Запись по ссылке" : name;
}

// Sites answer with all sorts of files. Nothing is said against one that can't be looked into.
base::Result<> check_sound(const fs::path& file) {
    auto streams = ffmpeg::find_streams(file);
    if (streams && !streams->sound) return base::fail("в записи по этой ссылке нет звука");
    if (!streams && models::resolve_tool("ffprobe")) return base::fail(kNothingThere);
    return {};
}

// Out of the work folder, under a name for people.
base::Result<Sound> take_sound(const Lines& lines, const fs::path& folder) {
    if (auto usable = check_sound(lines.file()); !usable) return base::pass(usable);
    const fs::path file = folder / (name_for(lines.title()) + fs::path(lines.file()).extension().native());
    std::error_code problem;
    fs::rename(lines.file(), file, problem);
    if (problem) return base::system_failure(problem.value());
    return Sound{file, lines.title(), lines.own_link(), lines.is_first_of_many()};
}

}  // namespace

fs::path downloads_folder() {
    return config::data_dir() / "links";  // the temporary folder may lie in memory
}

fs::path cookies_path() {
    return config::data_dir() / "youtube-cookies.txt";
}

base::Result<Sound> download_sound(const std::string& link, const fs::path& folder,
                                   const base::CancelFlag& cancel,
                                   const std::function<void(const Progress&)>& on_progress) {
    const fs::path work = folder / kWorkFolder;  // an earlier try's may be there
    if (auto made = base::make_private_folder(work); !made) return base::pass(made);
    base::ScopeGuard tidy([&] { base::remove_with_contents(work); });

    Download download(link, work, cancel, on_progress);
    auto downloader = download.find_downloader();
    if (!downloader) return base::pass(downloader);
    auto ended = download.run(*downloader);
    if (!ended) return base::pass(ended);
    const Lines& lines = download.lines();
    if (lines.is_another_file()) {
        base::remove_with_contents(work);
        tidy.dismiss();
        return download_sound(link, folder, cancel, on_progress);
    }
    if (ended->status.ok() && is_file_in(lines.file(), work)) return take_sound(lines, folder);
    if (ended->status.ok() && lines.is_live())
        return base::fail("это прямой эфир — его можно расшифровать, когда он закончится");
    const std::string errors = base::lower(ended->errors);
    if (!downloader->outdated && wants_sign_in(link, errors))
        return base::fail_as(base::ErrorKind::not_allowed, "YouTube просит войти в аккаунт");
    if (ended->status.ok() || errors.contains("unsupported url")) return base::fail(kNothingThere);
    if (!base::entries_of(work).empty()) tidy.dismiss();  // the next try goes on with it
    return std::unexpected(reason_for(ended->errors, downloader->outdated));
}

}  // namespace youtube
