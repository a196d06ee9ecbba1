#include "youtube/download.h"

#include <algorithm>

#include "base/disk.h"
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
#include "platform/volumes.h"
#include "youtube/cookies.h"
#include "youtube/reasons.h"
#include "youtube/youtube.h"

namespace youtube {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;

constexpr std::string_view kProgressMark = "KV ", kMediaMark = "KV-MEDIA ", kAddressMark = "KV-FROM ";
constexpr int64_t kTellEveryMs = 500;
// A silent site: it is told, then given up, later once something has come.
constexpr int64_t kSilenceMs = 10'000, kFirstPatienceMs = 60'000, kPatienceMs = 240'000;
constexpr int kMostBeginnings = 5;                         // of a file that the site can't go on with
constexpr uint64_t kLeastRoom = 1'000'000'000;             // left on the disk by a sound of unknown length
constexpr uint64_t kFullDisk = 100'000'000;                // less is left to the other programs
constexpr size_t kLongestTitle = 300, kLongestName = 180;  // bytes; copies add to the name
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

// Tells at most twice a second; what was held back follows as soon as it may.
class Teller {
public:
    explicit Teller(const std::function<void(const Progress&)>& tell) : tell_(tell) {}

    void set(Progress progress) {
        progress.title = title_;
        newest_ = std::move(progress);
        look();
    }
    // Whether more should come from the site: its silence is told then.
    void expect_more(bool expected) {
        expects_more_ = expected;
        heard_at_ = base::steady_millis();
    }
    int64_t silence() const { return expects_more_ ? base::steady_millis() - heard_at_ : 0; }
    void look() {
        const bool was_silent = std::exchange(is_silent_, silence() >= kSilenceMs);
        if (is_silent_ && !was_silent) set({.note = "Сайт не отвечает — ждём…"});
        if (!newest_ || base::steady_millis() - told_at_ < kTellEveryMs) return;
        told_at_ = base::steady_millis();
        tell_(*std::exchange(newest_, std::nullopt));
    }
    void name(std::string title) {
        title_ = std::move(title);
        set({});
    }
    // Of a helper that is fetched first.
    models::PieceCallback pieces(const char* note) {
        return [this, note](uint64_t done, uint64_t total) {
            Progress progress{.note = note};
            if (total > 0) progress.part = static_cast<double>(done) / static_cast<double>(total);
            set(std::move(progress));
        };
    }

private:
    const std::function<void(const Progress&)>& tell_;
    std::optional<Progress> newest_;
    std::string title_;
    bool expects_more_ = false, is_silent_ = false;
    int64_t told_at_ = base::steady_millis(), heard_at_ = 0;
};

std::vector<std::string> arguments_for(const models::Downloader& downloader, const std::string& link,
                                       const fs::path& folder, Teller& teller,
                                       const base::CancelFlag& cancel) {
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
                                          "%(is_live)s %(extractor)s %(title)j",
                                          "--print",
                                          "before_dl:KV-FROM %(url)s",
                                          "--print",
                                          "after_move:filepath",
                                          "-f",
                                          "ba/b",
                                          "-S",
                                          "+res",  // where there is no sound alone: of the smallest video
                                          "--replace-in-metadata",
                                          "video:ext",
                                          kNoMediaName,
                                          "mp4",
                                          "--no-mtime",
                                          "-P",
                                          folder,
                                          "-o",
                                          "sound.%(format_id)s.%(ext)s",
                                          "--match-filter",
                                          "!is_live",
                                          "--batch-file",
                                          "-"};
    // How long a line that is gone is waited for is our decision.
    arguments.insert(arguments.end(), {"--retries", "infinite", "--retry-sleep", "exp=1:10",
                                       "--abort-on-error", "--abort-on-unavailable-fragments"});
    // Progress is told block by block, and these would grow with the speed.
    arguments.insert(arguments.end(), {"--buffer-size", "64K", "--no-resize-buffer"});
    if (auto converter = ffmpeg::ffmpeg_path())
        arguments.insert(arguments.end(), {"--ffmpeg-location", converter->parent_path()});
    if (is_video_site(link)) {
        if (downloader.takes_runtime()) {
            auto runtime =
                models::script_runtime(teller.pieces("Скачиваем помощника для YouTube, deno…"), cancel);
            if (runtime)
                arguments.insert(arguments.end(), {"--js-runtimes", "deno:" + runtime->native()});
            else
                base::log_warn("ссылки: среда сценариев не установлена: {}", runtime.error().text);
        }
        if (base::is_regular_file(cookies_path()))
            arguments.insert(arguments.end(), {"--cookies", cookies_path()});
    }
    return arguments;
}

// Radio stations on the net say so in their headers.
bool is_radio(const std::string& address, const base::CancelFlag& cancel) {
    bool found = false;
    base::HttpRequest request{.url = address,
                              .redirects = 5,
                              .allow_plain = true,
                              .stall_limit = 10s,
                              .total_limit = 20s,
                              .cancel = &cancel,
                              .on_headers = [&](const base::HttpResponse& response) {
                                  for (const auto& [name, value] : response.headers)
                                      found |= name.starts_with("icy-");
                                  return false;
                              }};
    (void)base::http_send(request);
    return found;
}

// At most so many bytes, and no half word where that can be helped.
std::string_view whole_words(std::string_view text, size_t most) {
    if (text.size() <= most) return text;
    std::string_view cut = base::first_bytes(text, most);
    size_t space = text[cut.size()] == ' ' ? cut.size() : cut.rfind(' ');
    return space == std::string_view::npos || space < most / 2 ? cut : cut.substr(0, space);
}

std::string in_one_line(std::string_view title) {
    std::string line;
    for (char32_t c : base::to_utf32(title)) {
        const bool blank = base::is_white_space(c) || base::is_control(c);
        if (!blank)
            base::append_utf8(line, c);
        else if (!line.empty() && !line.ends_with(' '))
            line += ' ';
    }
    return std::string(base::trim(whole_words(line, kLongestTitle)));
}

// The downloader's lines: what it found, its progress, and the path of the finished file.
class Lines {
public:
    // The folder holds what an earlier try has left, and the length of its file.
    Lines(Teller& teller, const fs::path& folder, const base::CancelFlag& cancel)
        : teller_(teller), length_file_(folder / "length"), cancel_(cancel) {
        if (auto known = base::read_file(length_file_)) length_ = base::parse_number(*known);
    }

    void take(std::string_view line) {
        if (line.starts_with(kMediaMark))
            take_media(line.substr(kMediaMark.size()));
        else if (line.starts_with(kAddressMark))
            take_address(line.substr(kAddressMark.size()));
        else if (line.starts_with(kProgressMark))
            take_progress(line.substr(kProgressMark.size()));
        else if (!line.empty())
            file_ = line;
    }
    const std::string& file() const { return file_; }
    const std::string& title() const { return title_; }
    bool is_first_of_many() const { return is_first_of_many_; }
    bool is_live() const { return is_live_; }
    bool is_length_known() const { return is_length_known_; }
    bool is_endless() const { return is_endless_; }
    // The site has another file by now, as podcasts do with each new advertisement: what had come doesn't
    // fit.
    bool is_another_file() const { return is_another_file_; }
    bool has_begun() const { return done_ > 0; }
    int beginnings() const { return beginnings_; }

private:
    void take_media(std::string_view line) {
        auto facts = base::split(line, " ");
        if (facts.size() < 3) return;
        is_first_of_many_ = facts[0] == "1" && facts[1] != "1";
        is_live_ = facts[2] == "True";
        if (facts.size() < 5) return;
        auto title = base::parse_json(line.substr(static_cast<size_t>(facts[4].data() - line.data())));
        if (!title || !title->is_string()) return;
        title_ = in_one_line(title->get<std::string>());
        constexpr std::string_view kNumber = " (1)";  // it counts what a page plays, also where that is one
        if (facts[3] == "html5" && title_.ends_with(kNumber)) title_.resize(title_.size() - kNumber.size());
        teller_.name(title_);
    }
    void take_address(std::string_view line) {
        address_ = line;
        teller_.expect_more(true);
    }
    void take_progress(std::string_view line) {
        auto parts = base::split(line, " ");
        parts.resize(3);
        auto done = base::parse_number(parts[0]), total = base::parse_number(parts[1]);
        if (total) take_length(*total);
        if (!total) total = base::parse_number(parts[2]);
        if (!done) return;
        teller_.expect_more(!total || *done < *total);
        if (*done < std::exchange(done_, *done) / 2) ++beginnings_;
        if (total && *total > 0) {
            is_length_known_ = true;
            return teller_.set({std::min(1.0, *done / *total)});
        }
        if (is_length_known_ && !address_.empty())
            is_endless_ = is_radio(std::exchange(address_, {}), cancel_);
        is_length_known_ = false;
        if (*done >= 1e6) teller_.set({.note = fmt::format("Скачано {:.0f} МБ", std::floor(*done / 1e6))});
    }

    void take_length(double length) {
        constexpr double kSlack = 100;  // bytes; the downloader grants them, too
        if (length_ == length) return;
        is_another_file_ = length_ && std::abs(*length_ - length) > kSlack;
        length_ = length;
        (void)base::write_atomic(length_file_, fmt::format("{}", length));
    }

    Teller& teller_;
    const fs::path length_file_;
    const base::CancelFlag& cancel_;
    std::optional<double> length_;
    double done_ = 0;
    int beginnings_ = 1;
    bool is_another_file_ = false;
    std::string file_, title_, address_;
    bool is_first_of_many_ = false, is_live_ = false, is_length_known_ = true, is_endless_ = false;
};

struct Ended {
    base::ExitStatus status = {};
    std::string errors = {};
};

// The link goes through a pipe: every user of the computer can read the arguments, and links hold passwords.
base::Result<Ended> run(const fs::path& program, const std::vector<std::string>& arguments,
                        const std::string& link, const fs::path& folder, Lines& lines, Teller& teller,
                        const base::CancelFlag& cancel) {
    using Line = base::LineReader::Line::Kind;
    // The released program unpacks itself into the temporary folder and, when killed, leaves 50 MB there.
    const fs::path unpacked = folder / "unpacked";
    if (auto made = base::make_private_folder(unpacked); !made) return base::pass(made);
    base::ScopeGuard tidy([&] { base::remove_with_contents(unpacked); });
    auto child = base::Process::start({.program = program,
                                       .arguments = arguments,
                                       .variables = {{"TMPDIR", unpacked}, {"YTDLP_NO_PLUGINS", "1"}},
                                       .input = base::Stream::pipe,
                                       .output = base::Stream::pipe,
                                       .errors = base::Stream::pipe,
                                       .lifetime = base::Lifetime::asked_to_end});
    if (!child) return base::pass(child);
    (void)child->write(link + "\n");  // one that has ended already says why
    child->close_input();
    base::LineReader reader(child->output_fd(), 64 << 10), complaints(child->errors_fd(), 4 << 10);
    auto take_waiting = [](base::LineReader& from, const auto& take) {
        for (auto line = from.next({.time = 0ms}); line.kind == Line::text; line = from.next({.time = 0ms}))
            take(line.text);
    };
    std::string errors;
    auto take_errors = [&] {
        take_waiting(complaints, [&](const std::string& text) { errors += text + "\n"; });
        if (errors.size() > kMostErrors) errors.erase(0, errors.size() - kMostErrors);
    };
    std::optional<base::ExitStatus> status;
    for (auto last = Line::text; !status;) {
        if (last != Line::end) {
            auto line = reader.next({.time = 100ms, .cancel = &cancel});
            last = line.kind;
            if (last == Line::text) lines.take(line.text);
        }
        take_errors();
        if (cancel.is_set()) return base::fail_cancelled();
        if (lines.is_endless()) return base::fail(kNoEnd);
        if (lines.is_another_file()) return Ended{};
        if (!lines.has_begun() && teller.silence() >= kFirstPatienceMs)
            return Ended{.errors = "ERROR: timed out"};
        if (teller.silence() >= kPatienceMs || lines.beginnings() > kMostBeginnings)
            return Ended{.errors = "ERROR: Giving up after all these tries"};
        const uint64_t room = platform::free_bytes(folder).value_or(kLeastRoom);
        if (room < kFullDisk) return base::fail(kNoRoom);
        if (!lines.is_length_known() && room < kLeastRoom)
            return base::fail("на диске кончается место, а конца у этой записи не видно");
        teller.look();
        if (last == Line::end) status = child->wait_for(100ms);
        if (last == Line::timed_out) status = child->wait_for(0ms);  // a grandchild may keep the pipe
    }
    // Between the last look and its end it may have said more, such as where the file is.
    take_waiting(reader, [&](const std::string& text) { lines.take(text); });
    take_errors();
    return Ended{*status, base::repair_utf8(errors)};
}

// A private video may have been shared with the user or be his own, and he may be a member of the channel. A
// sign-in also replaces damaged cookies.
bool wants_sign_in(const std::string& link, std::string_view errors) {
    if (errors.contains("sign in to confirm") || errors.contains("not a bot") ||
        errors.contains("format cookies file"))
        return true;
    return is_video_site(link) && !is_signed_in() &&
           (errors.contains("sign in") || errors.contains("join this channel"));
}

// Of a stream that comes in pieces, the site may lack one.
bool lacks_a_piece(std::string_view errors) {
    return errors.contains("giving up after") &&
           (errors.contains("http error 404") || errors.contains("http error 410"));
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

    Teller teller(on_progress);
    auto downloader = models::find_downloader(
        is_video_site(link), teller.pieces("Скачиваем помощника для ссылок, yt-dlp…"), cancel);
    if (cancel.is_set()) return base::fail_cancelled();
    if (!downloader) return base::pass(downloader);
    auto arguments = arguments_for(*downloader, link, work, teller, cancel);
    if (cancel.is_set()) return base::fail_cancelled();
    teller.set({});

    Lines lines(teller, work, cancel);
    auto ended = run(downloader->program, arguments, link, work, lines, teller, cancel);
    if (ended && !ended->status.ok() && lacks_a_piece(base::lower(ended->errors))) {
        arguments.emplace_back("--skip-unavailable-fragments");
        ended = run(downloader->program, arguments, link, work, lines, teller, cancel);
    }
    if (!ended) return base::pass(ended);
    if (lines.is_another_file()) {
        base::remove_with_contents(work);
        tidy.dismiss();
        return download_sound(link, folder, cancel, on_progress);
    }
    if (ended->status.ok() && is_file_in(lines.file(), work)) {
        if (auto usable = check_sound(lines.file()); !usable) return base::pass(usable);
        const fs::path file =
            folder / (name_for(lines.title()) + fs::path(lines.file()).extension().native());
        std::error_code problem;
        fs::rename(lines.file(), file, problem);
        if (problem) return base::system_failure(problem.value());
        return Sound{file, lines.title(), lines.is_first_of_many()};
    }
    if (ended->status.ok() && lines.is_live())
        return base::fail("это прямой эфир — его можно расшифровать, когда он закончится");
    const std::string errors = base::lower(ended->errors);
    if (!downloader->outdated && wants_sign_in(link, errors))
        return base::fail_as(base::ErrorKind::not_allowed, "YouTube просит войти в аккаунт");
    if (ended->status.ok() || errors.contains("unsupported url")) return base::fail(kNothingThere);
    if (!base::entries_of(work).empty()) tidy.dismiss();  // the next try goes on with it
    return base::fail_text(reason_for(ended->errors, downloader->outdated));
}

}  // namespace youtube
