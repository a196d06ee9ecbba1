#include "updater/release.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "base/http.h"
#include "base/json.h"
#include "base/numbers.h"
#include "base/text.h"
#include "config/endpoints.h"
#include "feedback/feedback.h"
#include "platform/machine.h"
#include "updater/updater.h"

namespace updater {

namespace {

using namespace std::chrono_literals;

constexpr uint64_t kLargestManifest = 1 << 20, kLargestPackage = 1 << 30;

std::string public_key() {
    return config::service_address("update_key", KORVEL_UPDATER_PUBLIC_KEY);
}

std::string target() {
    return "linux-" + platform::architecture();
}

std::vector<std::string> manifest_addresses() {
    const std::pair<std::string, const char*> places[] = {
        {config::service_address("updates", KORVEL_UPDATES_BASE_URL), "/korvel/updates"},
        {feedback::backend_base_url(), "/storage/v1/object/public/updates"},
    };
    std::vector<std::string> addresses;
    for (const auto& [host, folder] : places)
        if (!host.empty()) addresses.push_back(fmt::format("{}{}/latest-{}.json", host, folder, target()));
    return addresses;
}

base::Result<std::string> fetch(base::HttpRequest request) {
    request.redirects = 5;
    auto response = base::http_send(request);
    if (!response) return base::fail_text(response.error().text);
    if (response->status != 200) return base::fail("сервер обновлений ответил {}", response->status);
    return std::move(response->body);
}

struct Version {
    std::array<uint64_t, 3> numbers{};
    std::vector<std::string_view> pre_release;
};

std::optional<Version> parse_version(std::string_view text) {
    if (text.starts_with('v')) text.remove_prefix(1);
    text = text.substr(0, text.find('+'));
    Version version;
    size_t dash = text.find('-');
    if (dash != text.npos) version.pre_release = base::split(text.substr(dash + 1), ".");
    auto numbers = base::split(text.substr(0, dash), ".");
    if (numbers.size() != version.numbers.size()) return std::nullopt;
    for (size_t i = 0; i < numbers.size(); ++i) {
        auto number = base::parse_int<uint64_t>(numbers[i]);
        if (!number) return std::nullopt;
        version.numbers[i] = *number;
    }
    return version;
}

// Numbers by their value and before all words.
bool comes_before(std::string_view a, std::string_view b) {
    auto first = base::parse_int<uint64_t>(a), second = base::parse_int<uint64_t>(b);
    if (first && second) return *first < *second;
    return first || second ? first.has_value() : a < b;
}

base::Result<Release> read_manifest(const std::string& address) {
    auto text = fetch({.url = address, .total_limit = 30s, .body_limit = kLargestManifest});
    if (!text) return base::pass(text);
    auto manifest = base::parse_json(*text);
    if (!manifest)
        return base::fail("вместо сервера обновлений ответила чужая страница — возможно, сеть просит войти");
    const base::Json& platforms = base::json_member(*manifest, "platforms");
    const base::Json& ours =
        platforms.is_object() ? base::json_member(platforms, target().c_str()) : *manifest;
    Release release{base::json_string(*manifest, "version"), base::json_string(*manifest, "notes"),
                    base::json_string(ours, "url"), base::json_string(ours, "signature")};
    if (!parse_version(release.version)) return base::fail("в описании нет номера версии");
    if (release.url.empty() || release.signature.empty()) return base::fail("нет сборки для {}", target());
    return release;
}

}  // namespace

bool has_update_host() {
    return !manifest_addresses().empty() && !public_key().empty();
}

base::Result<Release> latest_release() {
    std::string trouble;
    for (const std::string& address : manifest_addresses()) {
        auto release = read_manifest(address);
        if (release) return release;
        trouble = release.error().text;
    }
    return base::fail("не удалось узнать о новой версии: {}", trouble);
}

base::Result<std::string> download(const Release& release, BegunPackage& begun) {
    if (begun.signature != release.signature) begun = {release.signature, ""};
    base::HttpRequest request{.url = release.url, .redirects = 5, .total_limit = 2h};
    if (!begun.bytes.empty()) request.headers = {{"Range", fmt::format("bytes={}-", begun.bytes.size())}};
    request.on_headers = [&](const base::HttpResponse& response) {
        if (response.status == 206) return true;
        begun.bytes.clear();
        return response.status == 200;
    };
    request.on_body = [&](std::string_view piece) {
        begun.bytes += piece;
        return begun.bytes.size() <= kLargestPackage;
    };
    auto response = base::http_send(request);
    std::string trouble = response ? "" : response.error().text;
    if (response && response->status >= 300)
        trouble = fmt::format("сервер обновлений ответил {}", response->status);
    if (!trouble.empty())
        return std::unexpected(base::Error{fmt::format("не удалось скачать обновление: {}", trouble),
                                           base::ErrorKind::no_answer});
    std::string package = std::exchange(begun.bytes, "");
    if (auto ours = verify_signature(package, release.signature, public_key()); !ours)
        return base::pass(ours);
    return package;
}

bool is_newer(std::string_view version, std::string_view than) {
    auto offered = parse_version(version), running = parse_version(than);
    if (!offered || !running) return false;
    if (offered->numbers != running->numbers) return offered->numbers > running->numbers;
    if (offered->pre_release.empty() || running->pre_release.empty()) return !running->pre_release.empty();
    return std::ranges::lexicographical_compare(running->pre_release, offered->pre_release, comes_before);
}

}  // namespace updater
