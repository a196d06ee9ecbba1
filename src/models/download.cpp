#include "models/download.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/disk.h"
#include "base/hash.h"
#include "base/http.h"
#include "base/log.h"
#include "base/new_file.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "models/verify.h"

namespace models {

namespace {

constexpr int kTries = 3,
              kPatientTries = 8;  // the latter where nothing that has come is lost, for some minutes
constexpr base::milliseconds kLongestPause{30'000};
constexpr int64_t kTellEveryMs = 50;  // a fast download comes in thousands of pieces a second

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
    bool final = (error.problem == stalled && !resumable) || error.problem == refused ||
                 error.problem == address || error.problem == cancelled;
    return {error.text, 0, !final};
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

// One file on its way here, over several connections if need be.
class Download {
public:
    Download(std::string url, fs::path destination, std::string_view sha256, int mode)
        : url_(std::move(url)),
          destination_(std::move(destination)),
          pinned_(!sha256.empty()),
          sha256_(sha256),
          mode_(mode) {}

    const std::string& url() const { return url_; }
    const fs::path& destination() const { return destination_; }
    uint64_t received() const { return received_; }
    bool can_go_on() const { return file_ && received_ > 0 && !state_.empty(); }

    Fetched<base::FileStamp> go_on(const PieceCallback& on_piece, const base::CancelFlag& cancel) {
        std::optional<DownloadError> problem;
        base::HttpRequest request;
        request.url = url_;
        request.redirects = 10;
        request.cancel = &cancel;
        request.connect_limit = base::milliseconds(20'000);
        request.stall_limit = base::milliseconds(can_go_on() ? 60'000 : 600'000);
        if (can_go_on())
            request.headers = {{"Range", fmt::format("bytes={}-", received_)}, {"If-Range", state_}};
        request.on_headers = [&](const base::HttpResponse& response) {
            const std::string rest = fmt::format("bytes {}-", received_);
            if (response.status == 206 && can_go_on() && response.header("content-range").starts_with(rest))
                return true;
            if (auto begun = begin(response); !begun) problem = begun.error();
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
            if (!sha256_.empty()) digest_.add(piece);
            received_ += piece.size();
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
    // From its first byte: also when the server has another state of the file by now.
    Fetched<> begin(const base::HttpResponse& response) {
        constexpr int kNoSuchRange = 416;
        if (response.status >= 300 && response.status != kNoSuchRange)
            return std::unexpected(status_error(response.status));
        // It was asked to go on with the very same file.
        const std::string refused = can_go_on() ? state_ : "";
        file_.reset();
        received_ = total_ = 0;
        digest_ = {};
        if (response.status != 200)
            return std::unexpected(DownloadError{"сервер не продолжил загрузку", response.status, true});
        state_ = state_named_by(response);
        if (!pinned_) sha256_ = digest_named_by(response);
        if (state_ == refused) state_.clear();
        total_ = base::parse_int<uint64_t>(response.header("content-length")).value_or(0);
        auto created = base::NewFile::beside(destination_, mode_);
        if (!created) return std::unexpected(DownloadError{created.error().text});
        file_.emplace(std::move(*created));
        return {};
    }

    Fetched<base::FileStamp> finish() {
        if (!sha256_.empty() && !same_digest(digest_.hex(), sha256_))
            return final_error("контрольная сумма не совпала — компонент не установлен; повторите загрузку");
        auto stamp = file_->commit();
        if (!stamp) return final_error(stamp.error().text);
        return *stamp;
    }

    std::string url_;
    fs::path destination_;
    bool pinned_;
    std::string sha256_;  // "" when nobody knows it
    int mode_;
    std::optional<base::NewFile> file_;
    base::Sha256 digest_;
    uint64_t received_ = 0, total_ = 0;
    std::string state_;  // of the file; "" when the server can't go on where it broke off
};

// Downloads that were given up half-way, by their address: the next try goes on with them.
std::mutex broken_off_mutex;
std::map<std::string, Download> broken_off;

Download take_up(const std::string& url, const fs::path& destination, std::string_view sha256, int mode) {
    std::lock_guard lock(broken_off_mutex);
    auto known = broken_off.extract(url);
    if (known && known.mapped().destination() == destination) return std::move(known.mapped());
    return {url, destination, sha256, mode};
}

void keep_for_later(Download download) {
    std::lock_guard lock(broken_off_mutex);
    broken_off.emplace(download.url(), std::move(download));
}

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

Fetched<> download_verified(const std::string& url, const fs::path& destination, std::string_view sha256,
                            const PieceCallback& on_piece, int mode, const base::CancelFlag& cancel) {
    if (!sha256.empty() && !is_sha256(sha256))
        return final_error("некорректная контрольная сумма компонента");
    Download download = take_up(url, destination, sha256, mode);
    for (int attempt = 1;; ++attempt) {
        const uint64_t before = download.received();
        auto stamp = download.go_on(on_piece, cancel);
        if (stamp) {
            if (!sha256.empty() && base::lies_in(destination, models_dir()))
                write_hash_sidecar(destination, *stamp, sha256);
            std::error_code ignored;
            fs::remove(corrupt_path(destination), ignored);
            return {};
        }
        const bool goes_on = download.can_go_on();
        if (goes_on && download.received() > before) attempt = 1;
        const int tries = goes_on ? kPatientTries : kTries;
        bool gives_up = attempt >= tries || !stamp.error().transient;
        if (!gives_up) {
            base::log_warn("загрузка {}: {} — пробую ещё раз ({} из {})", url.substr(url.rfind('/') + 1),
                           stamp.error().text, attempt + 1, tries);
            gives_up = cancel.wait_for(std::min(base::milliseconds(1000 << attempt), kLongestPause));
        }
        if (!gives_up) continue;
        if (goes_on && stamp.error().transient) keep_for_later(std::move(download));
        return std::unexpected(stamp.error());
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
    auto response = base::http_send({.method = "HEAD", .url = hub_file_url(repo, file).url, .redirects = 10});
    if (!response || response->status != 200) return 0;
    return base::parse_int<uint64_t>(response->header("content-length")).value_or(0);
}

bool is_http_404(const DownloadError& error) {
    return error.http_status == 404;
}

}  // namespace models
