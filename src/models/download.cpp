#include "models/download.h"

#include <algorithm>
#include <mutex>

#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/http.h"
#include "base/json.h"
#include "base/log.h"
#include "base/new_file.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "models/verify.h"
#include "platform/volumes.h"

namespace models {

namespace {

constexpr int kTries = 3,
              kPatientTries = 14;  // the latter where nothing that has come is lost, for some minutes
constexpr base::milliseconds kLongestPause{10'000};
constexpr int64_t kTellEveryMs = 50;           // a fast download comes in thousands of pieces a second
constexpr base::milliseconds kSilence{5'000};  // the line counts as gone then
constexpr base::milliseconds kStall{20'000}, kLongestStall{600'000};  // the latter where all would begin anew
constexpr uint64_t kLeftFree = 100'000'000;                           // bytes, for the other programs

std::mutex line_mutex;
std::function<void(bool)> tell_line;  // these are guarded by line_mutex
bool line_is_gone = false;

void note_line(bool gone) {
    std::lock_guard lock(line_mutex);
    if (std::exchange(line_is_gone, gone) != gone && tell_line) tell_line(gone);
}

bool is_sha256(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

DownloadError status_error(int status) {
    return {fmt::format("сервер ответил ошибкой {}", status), status, status == 429 || status >= 500};
}

// resumable: what has come stays, and another try goes on from there.
DownloadError transport_error(const base::HttpError& error, uint64_t received, uint64_t total,
                              bool resumable) {
    using enum base::HttpProblem;
    // The body ended too early without a torn connection: the server has no more to give.
    if (error.problem == partial && !error.reset && total > 0 && !resumable)
        return {fmt::format("загрузка оборвалась: получено {} из {} байт", received, total)};
    if (error.problem == connect || error.problem == timeout)
        return {.text = "нет интернета или сервер недоступен — проверьте подключение",
                .transient = true,
                .offline = true};
    const bool broke_off = error.problem == stalled || error.problem == partial;
    bool final = (error.problem == stalled && received > 0 && !resumable) || error.problem == refused ||
                 error.problem == address || error.problem == cancelled;
    return {.text = error.text, .transient = !final, .offline = broke_off && !final};
}

// What a server says of a file's state. One that may differ in details doesn't count.
std::string state_named_by(const base::HttpResponse& response) {
    const std::string tag = response.header("etag");
    return tag.empty() || tag.starts_with("W/") ? response.header("last-modified") : tag;
}

// The model host names the digest of a large file in the redirect to where it lies. "" for the others.
std::string digest_named_by(const base::HttpResponse& response) {
    auto tag =
        std::ranges::find(response.earlier, "x-linked-etag", [](auto& header) { return header.first; });
    std::string digest = tag == response.earlier.end() ? "" : base::replace_all(tag->second, "\"", "");
    if (!is_sha256(digest)) digest.clear();
    return digest;
}

// One file on its way here, over several connections if need be. What has come lies beside its place with a
// note of its origin, from which the next try goes on, also after a restart.
class Download {
public:
    Download(std::string url, fs::path destination, std::string_view sha256, int mode)
        : url_(std::move(url)),
          destination_(std::move(destination)),
          part_(base::part_path(destination_)),
          note_(part_.native() + ".json"),
          pinned_(!sha256.empty()),
          sha256_(sha256),
          mode_(mode) {
        take_up();
    }

    uint64_t received() const { return received_; }
    bool can_go_on() const { return file_ && received_ > 0 && !state_.empty(); }
    bool is_noted() const { return can_go_on() && !sha256_.empty(); }  // only what is checked in the end
    void discard() {
        file_.reset();
        digest_ = {};
        received_ = total_ = 0;
        std::error_code ignored;
        fs::remove(part_, ignored);
        fs::remove(note_, ignored);
    }

    Fetched<> go_on(const PieceCallback& on_piece, const base::CancelFlag& cancel) {
        if (can_go_on() && received_ == total_) return finish();  // the program ended at that moment
        std::optional<DownloadError> problem;
        base::HttpRequest request = request_for_rest();
        request.cancel = &cancel;
        request.on_headers = [&](const base::HttpResponse& response) {
            const std::string rest = fmt::format("bytes {}-", received_);
            if (response.status == 206 && can_go_on() && response.header("content-range").starts_with(rest))
                return true;
            if (auto begun = begin(response); !begun) problem = begun.error();
            if (state_.empty()) request.stall_limit = kLongestStall;
            return !problem;
        };
        uint64_t told = 0;
        int64_t told_at = 0;
        auto tell = [&] {
            if (!on_piece || told == received_) return;
            told = received_;
            told_at = base::steady_millis();
            on_piece(received_, total_);
        };
        request.on_body = [&](std::string_view piece) {
            if (auto written = file_->write(piece); !written) {
                problem = DownloadError{written.error().text};
                return false;
            }
            digest_.add(piece);
            received_ += piece.size();
            note_line(false);
            if (base::steady_millis() - told_at >= kTellEveryMs) tell();
            return true;
        };

        auto response = base::http_send(request);
        tell();
        if (problem) return std::unexpected(*problem);
        if (!response)
            return std::unexpected(transport_error(response.error(), received_, total_, can_go_on()));
        if (!file_) return std::unexpected(status_error(response->status));
        return finish();
    }

private:
    base::HttpRequest request_for_rest() const {
        base::HttpRequest request{.url = url_,
                                  .redirects = 10,
                                  .connect_limit = base::milliseconds(20'000),
                                  .stall_limit = kStall,
                                  .on_silence = [](base::milliseconds silent) {
                                      if (silent >= kSilence) note_line(true);
                                  }};
        if (can_go_on())
            request.headers = {{"Range", fmt::format("bytes={}-", received_)}, {"If-Range", state_}};
        return request;
    }

    void take_up() {
        const auto text = base::read_file(note_, 8 << 10);
        const auto note = text ? base::parse_json(*text) : base::fail("");
        if (!note || base::json_string(*note, "url") != url_) return;
        const std::string sha256 = base::json_string(*note, "sha256");
        if (pinned_ && !same_digest(sha256, sha256_)) return;
        const auto size = digest_.add_file(part_);
        auto file = base::NewFile::part_of(destination_, mode_);
        if (!size || !file) return discard();
        file_.emplace(std::move(*file));
        received_ = *size;
        total_ = static_cast<uint64_t>(base::json_int(*note, "total"));
        state_ = base::json_string(*note, "state");
        sha256_ = sha256;
        is_taken_up_ = true;
    }

    // From its first byte: also when the server has another state of the file by now.
    Fetched<> begin(const base::HttpResponse& response) {
        constexpr int kNoSuchRange = 416;
        if (response.status >= 300 && response.status != kNoSuchRange)
            return std::unexpected(status_error(response.status));
        if (response.status == 200 && response.header("content-type").starts_with("text/html"))
            return std::unexpected(
                DownloadError{.text = "вместо файла ответила чужая страница — возможно, сеть просит войти",
                              .transient = can_go_on()});
        // It was asked to go on with the very same file.
        const std::string refused = can_go_on() ? state_ : "";
        discard();
        is_taken_up_ = false;
        if (response.status != 200)
            return std::unexpected(DownloadError{"сервер не продолжил загрузку", response.status, true});
        state_ = state_named_by(response);
        if (!pinned_) sha256_ = digest_named_by(response);
        if (state_ == refused) state_.clear();
        total_ = base::parse_int<uint64_t>(response.header("content-length")).value_or(0);
        // Nobody waits an hour for a full disk, which would also end a recording.
        const uint64_t needed = total_ + kLeftFree;
        if (needed > platform::free_bytes(destination_).value_or(needed))
            return std::unexpected(DownloadError{
                fmt::format("на диске не хватает места, нужно {} МБ", (needed + 999'999) / 1'000'000)});
        auto created = base::NewFile::part_of(destination_, mode_);
        if (!created) return std::unexpected(DownloadError{created.error().text});
        file_.emplace(std::move(*created));
        const base::Json note = {{"url", url_}, {"state", state_}, {"sha256", sha256_}, {"total", total_}};
        if (!state_.empty() && !sha256_.empty()) (void)base::write_atomic(note_, base::json_text(note));
        return {};
    }

    Fetched<> finish() {
        const std::string digest = digest_.hex();
        if (!sha256_.empty() && !same_digest(digest, sha256_)) {
            discard();
            // A power cut may have spoilt what was there: it comes anew.
            return std::unexpected(DownloadError{
                .text = "контрольная сумма не совпала — компонент не установлен; повторите загрузку",
                .transient = is_taken_up_});
        }
        auto stamp = file_->commit();
        if (!stamp) return final_error(stamp.error().text);
        if (base::lies_in(destination_, models_dir())) write_hash_sidecar(destination_, *stamp, digest);
        std::error_code ignored;
        fs::remove(note_, ignored);
        fs::remove(corrupt_path(destination_), ignored);
        return {};
    }

    std::string url_;
    fs::path destination_, part_, note_;
    bool pinned_;
    std::string sha256_;  // "" when nobody knows it
    int mode_;
    std::optional<base::NewFile> file_;
    base::Sha256 digest_;
    uint64_t received_ = 0, total_ = 0;
    std::string state_;  // of the file; "" when the server can't go on where it broke off
    bool is_taken_up_ = false;
};

struct HubFile {
    std::string url;
    std::string sha256;  // "" when not pinned
};

HubFile hub_file_url(std::string_view repo, std::string_view file) {
    const BuildPins& pins = build_pins();
    const std::string place = model_place(repo);
    std::string_view revision = "main";
    for (const auto& [repository, pinned] : pins.revisions)
        if (repository == place) revision = pinned;
    HubFile result{fmt::format("{}/{}/resolve/{}/{}", pins.model_host, place, revision, file), ""};
    for (const auto& row : pins.manifest)
        if (row.repository == repo && row.file == file) result.sha256 = row.digest;
    return result;
}

}  // namespace

void on_line(std::function<void(bool gone)> tell) {
    std::lock_guard lock(line_mutex);
    tell_line = std::move(tell);
}

Fetched<> download_verified(const std::string& url, const fs::path& destination, std::string_view sha256,
                            const PieceCallback& on_piece, int mode, const base::CancelFlag& cancel) {
    if (!sha256.empty() && !is_sha256(sha256))
        return final_error("некорректная контрольная сумма компонента");
    note_line(false);  // nobody knows yet
    Download download(url, destination, sha256, mode);
    for (int attempt = 1;; ++attempt) {
        const uint64_t before = download.received();
        auto done = download.go_on(on_piece, cancel);
        if (done) return done;
        const DownloadError& error = done.error();
        if (error.offline) note_line(true);
        const bool goes_on = download.can_go_on();
        if (goes_on && download.received() > before) attempt = 1;
        const int tries = goes_on ? kPatientTries : kTries;
        if (error.transient && attempt < tries) {
            base::log_warn("загрузка {}: {} — пробую ещё раз ({} из {})", url.substr(url.rfind('/') + 1),
                           error.text, attempt + 1, tries);
            if (!cancel.wait_for(std::min(base::milliseconds(1000 << attempt), kLongestPause))) continue;
        }
        const bool may_go_on = error.transient || cancel.is_set();
        if (!download.is_noted() || !may_go_on) download.discard();
        return done;
    }
}

Fetched<> fetch_model_file(std::string_view repo, std::string_view file, const fs::path& destination,
                           const PieceCallback& on_piece) {
    if (model_place(repo).empty()) return final_error("эта сборка не знает, откуда скачать эту модель");
    HubFile source = hub_file_url(repo, file);
    if (source.sha256.empty())
        base::log_warn("загрузка без контрольной суммы: {}/{} не закреплён в манифесте", repo, file);
    auto fetched = download_verified(source.url, destination, source.sha256, on_piece);
    // The host answers 401 for a repository that doesn't exist, so as not to give private ones away.
    if (!fetched && (fetched.error().http_status == 401 || is_http_404(fetched.error())))
        fetched.error().text = "на сервере нет такой модели";
    return fetched;
}

uint64_t model_file_size(std::string_view repo, std::string_view file) {
    if (model_place(repo).empty()) return 0;
    auto response = base::http_send({.method = "HEAD",
                                     .url = hub_file_url(repo, file).url,
                                     .redirects = 10,
                                     .stall_limit = base::milliseconds(10'000)});
    if (!response || response->status != 200) return 0;
    return base::parse_int<uint64_t>(response->header("content-length")).value_or(0);
}

bool is_http_404(const DownloadError& error) {
    return error.http_status == 404;
}

}  // namespace models
