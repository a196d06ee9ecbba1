#include "appicon/appicon.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include "appicon/web_services.h"
#include "base/files.h"
#include "base/http.h"
#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "config/endpoints.h"
#include "platform/desktop.h"

namespace appicon {

namespace {

constexpr int kSize = 32;
constexpr size_t kSmallestIcon = 400;  // shorter answers are placeholders
constexpr uint64_t kBiggestIcon = 1 << 20;

bool is_picture(std::string_view bytes) {
    using namespace std::string_view_literals;
    constexpr std::string_view kSignatures[] = {"\x89PNG\r\n", "\0\0\1\0"sv, "\xff\xd8\xff", "GIF8", "RIFF"};
    return std::ranges::any_of(kSignatures, [&](auto signature) { return bytes.starts_with(signature); });
}

std::string data_url(std::string_view picture) {
    return "data:image/png;base64," + base::base64_encode(picture);
}

std::string fetch_icon(std::string_view domain) {  // "" when there is none
    const std::string addresses[] = {
        fmt::format("{}/s2/favicons?domain={}&sz=128",
                    config::service_address("icons", "https://www.google.com"), domain),
        fmt::format("{}/ip3/{}.ico", config::service_address("other_icons", "https://icons.duckduckgo.com"),
                    domain),
    };
    for (const std::string& address : addresses) {
        auto answer = base::http_send({
            .url = address,
            .headers = {{"User-Agent", ""}},  // who asks is none of their business
            .redirects = 5,
            .total_limit = std::chrono::seconds(6),
            .body_limit = kBiggestIcon,
        });
        bool usable = answer && answer->status / 100 == 2 && answer->body.size() >= kSmallestIcon;
        if (usable && is_picture(answer->body)) return answer->body;
    }
    return {};
}

std::optional<std::string> web_service_icon(const std::string& program) {
    static std::mutex one_at_a_time;
    static auto* asked = new std::set<std::string>;  // several programs belong to one site
    std::string domain(domain_of(program));
    if (domain.empty()) return std::nullopt;
    std::lock_guard lock(one_at_a_time);
    base::fs::path file = config::data_dir() / "icons" / (domain + ".png");
    if (auto kept = base::read_file(file, kBiggestIcon); kept && !kept->empty()) return data_url(*kept);
    // Whoever sends no statistics doesn't want those sites to hear of him either.
    if (!config::is_on(config::load(), "telemetry.enabled", true)) return std::nullopt;
    if (!asked->insert(domain).second) return std::nullopt;
    std::string fetched = fetch_icon(domain);
    if (fetched.empty()) return std::nullopt;
    (void)base::write_atomic(file, fetched);  // without it the next run asks again
    base::log_info("значок {} загружен с {}", program, domain);
    return data_url(fetched);
}

// "C:\Zoom\Zoom.exe" and "/opt/zoom/zoom" are both the program "zoom".
std::string_view stem_of(std::string_view name) {
    name = name.substr(name.find_last_of("/\\") + 1);
    for (std::string_view ending : {".exe", ".app"})
        while (name.ends_with(ending)) name.remove_suffix(ending.size());
    return name;
}

std::optional<std::string> installed_icon(const std::string& program, const std::string& key) {
    std::error_code error;
    for (const std::string& path : {program, key})
        if (path.starts_with('/') && std::filesystem::exists(path, error))
            if (auto icon = platform::program_icon(path, kSize)) return icon;
    for (const std::string& name : {program, std::string(stem_of(key))})
        if (!name.empty())
            if (auto icon = platform::program_icon(name, kSize)) return icon;
    return std::nullopt;
}

}  // namespace

std::optional<std::string> icon_data_url(const std::string& program) {
    static std::mutex mutex;
    static auto* known = new std::map<std::string, std::optional<std::string>>;
    std::string key = base::lower(program);
    {
        std::lock_guard lock(mutex);
        if (auto found = known->find(key); found != known->end()) return found->second;
    }
    std::optional<std::string> icon;
    if (auto picture = installed_icon(program, key)) icon = data_url(*picture);
    if (!icon) {
        if (!config::is_on(config::load(), "onboarding.completed")) return std::nullopt;
        icon = web_service_icon(key);
    }
    std::lock_guard lock(mutex);
    (*known)[key] = icon;
    return icon;
}

base::Json icons_of(const std::vector<std::string>& programs) {
    base::Json icons = base::Json::object();
    for (const std::string& program : programs)
        if (auto icon = icon_data_url(program)) icons[program] = *icon;
    return icons;
}

}  // namespace appicon
