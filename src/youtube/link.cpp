#include <algorithm>

#include "base/http.h"
#include "base/text.h"
#include "youtube/youtube.h"

namespace youtube {

namespace {

constexpr size_t kLongestLink = 4096;

// Characters that an address can't hold as they are.
std::string encode_unsafe(std::string_view text) {
    std::string out;
    for (char c : text) {
        auto byte = static_cast<unsigned char>(c);
        bool safe = byte > 0x20 && byte < 0x7f && std::string_view("\"<>").find(c) == std::string_view::npos;
        out += safe ? std::string(1, c) : fmt::format("%{:02X}", byte);
    }
    return out;
}

}  // namespace

base::Result<std::string> normal_link(std::string_view text) {
    text = base::trim(text);
    if (text.empty() || text.size() > kLongestLink) return base::fail("ссылка пустая или слишком длинная");
    size_t host = text.find("://");
    if (host == std::string_view::npos) return base::fail("нужна полная ссылка http(s)");
    size_t path = std::min(text.find_first_of("/?#", host + 3), text.size());
    auto url = base::parse_url(text.substr(0, path));
    std::string scheme = base::lower_ascii(text.substr(0, host));
    if (scheme != "http" && scheme != "https")
        return base::fail("поддерживаются только ссылки http:// и https://");
    if (!url || url->host.empty()) return base::fail("нужна полная ссылка http(s)");
    if (text.substr(0, path).contains('@')) return base::fail("ссылки с логином и паролем не поддерживаются");

    url->path.clear();
    std::string rest = encode_unsafe(text.substr(path));
    return url->text() + (rest.starts_with('/') ? "" : "/") + rest;
}

}  // namespace youtube
