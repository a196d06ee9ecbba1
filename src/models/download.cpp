#include "models/download.h"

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

constexpr int kTries = 3;
constexpr int64_t kTellEveryMs = 50;  // a fast download comes in thousands of pieces a second

bool is_sha256(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

DownloadError status_error(int status) {
    return {fmt::format("сервер ответил ошибкой {}", status), status, status == 429 || status >= 500};
}

DownloadError transport_error(const base::HttpError& error, uint64_t received, uint64_t total) {
    using enum base::HttpProblem;
    // The body ended too early without a torn connection: the server has no more to give.
    if (error.problem == partial && !error.reset && total > 0)
        return {fmt::format("загрузка оборвалась: получено {} из {} байт", received, total)};
    if (error.problem == connect || error.problem == timeout)
        return {.text = "нет интернета или сервер недоступен — проверьте подключение",
                .transient = true,
                .offline = true};
    bool final = error.problem == stalled || error.problem == refused || error.problem == address ||
                 error.problem == cancelled;
    return {error.text, 0, !final};
}

Fetched<base::FileStamp> try_download(const std::string& url, const fs::path& destination,
                                      std::string_view sha256, const PieceCallback& on_piece, int mode,
                                      const base::CancelFlag& cancel) {
    std::optional<base::NewFile> file;
    base::Sha256 digest;
    uint64_t received = 0, total = 0;
    std::optional<DownloadError> problem;

    base::HttpRequest request;
    request.url = url;
    request.redirects = 10;
    request.cancel = &cancel;
    request.connect_limit = base::milliseconds(20'000);
    request.stall_limit = base::milliseconds(600'000);
    request.on_headers = [&](const base::HttpResponse& response) {
        if (response.status >= 300) {
            problem = status_error(response.status);
            return false;
        }
        total = base::parse_int<uint64_t>(response.header("content-length")).value_or(0);
        auto created = base::NewFile::beside(destination, mode);
        if (created)
            file.emplace(std::move(*created));
        else
            problem = DownloadError{created.error().text};
        return created.has_value();
    };
    uint64_t told = 0;
    int64_t told_at = 0;
    auto tell = [&] {
        if (!on_piece || told == received) return;
        told = received;
        told_at = base::steady_millis();
        on_piece(received, total);
    };
    request.on_body = [&](std::string_view piece) {
        if (auto written = file->write(piece); !written) {
            problem = DownloadError{written.error().text};
            return false;
        }
        if (!sha256.empty()) digest.add(piece);
        received += piece.size();
        if (base::steady_millis() - told_at >= kTellEveryMs) tell();
        return true;
    };

    auto response = base::http_send(request);
    tell();
    if (problem) return std::unexpected(*problem);
    if (!response) return std::unexpected(transport_error(response.error(), received, total));
    if (!file) return std::unexpected(status_error(response->status));
    if (!sha256.empty() && !same_digest(digest.hex(), sha256))
        return final_error("контрольная сумма не совпала — компонент не установлен; повторите загрузку");
    auto stamp = file->commit();
    if (!stamp) return final_error(stamp.error().text);
    return *stamp;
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
    for (int attempt = 1;; ++attempt) {
        auto stamp = try_download(url, destination, sha256, on_piece, mode, cancel);
        if (stamp) {
            if (!sha256.empty() && base::lies_in(destination, models_dir()))
                write_hash_sidecar(destination, *stamp, sha256);
            std::error_code ignored;
            fs::remove(corrupt_path(destination), ignored);
            return {};
        }
        if (attempt == kTries || !stamp.error().transient) return std::unexpected(stamp.error());
        base::log_warn("загрузка {}: {} — пробую ещё раз ({} из {})", url.substr(url.rfind('/') + 1),
                       stamp.error().text, attempt + 1, kTries);
        if (cancel.wait_for(base::milliseconds(1000 << attempt))) return std::unexpected(stamp.error());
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

bool is_http_404(const DownloadError& error) {
    return error.http_status == 404;
}

}  // namespace models
