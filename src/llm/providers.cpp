#include <array>

#include "base/text.h"
#include "config/endpoints.h"
#include "llm/llm.h"

namespace llm {

namespace {

std::string gateway(const char* name, std::string_view address, std::string_view path) {
    std::string base = normalize_base_url(config::service_address(name, address));
    return base.empty() ? base : base.append(path);
}

}  // namespace

std::span<const AiProvider> providers() {
    static const std::array table{
        AiProvider{"polza", "Polza AI", gateway("polza", KORVEL_POLZA_ADDRESS, "/api/v1"), "", true, false},
        AiProvider{"proxyapi", "ProxyAPI", gateway("proxyapi", KORVEL_PROXYAPI_ADDRESS, "/v1"), "", true,
                   false},
        AiProvider{"custom", "Свой адрес", "", "", false, false},
        AiProvider{"ollama", "Ollama", "", "http://127.0.0.1:11434", false, true},
        AiProvider{"lmstudio", "LM Studio", "", "http://127.0.0.1:1234/v1", false, true},
    };
    return table;
}

const AiProvider& provider(std::string_view id) {
    for (const AiProvider& row : providers())
        if (row.id == id) return row;
    return providers().front();
}

std::string normalize_base_url(std::string_view address) {
    address = base::trim(address);
    while (address.ends_with('/')) address.remove_suffix(1);
    return std::string(address);
}

std::string server_root(std::string_view address) {
    std::string root = normalize_base_url(address);
    while (root.ends_with("/v1")) root.resize(root.size() - 3);
    return root;
}

bool is_local_url(std::string_view address) {
    std::string whole(base::trim(address));
    if (!whole.contains("://")) whole.insert(0, "http://");
    auto url = base::parse_url(whole);
    return url && base::is_loopback(*url);
}

base::Result<> check_address(std::string_view address) {
    if (address.starts_with("http://") || address.starts_with("https://")) return {};
    return base::fail("Адрес должен начинаться с http:// или https://");
}

std::string server_of(std::string_view address) {
    auto url = base::parse_url(address);
    if (!url || url->host.empty()) return {};
    return base::Url{.scheme = url->scheme, .host = url->host, .port = url->port}.text();
}

bool is_slow(const AiEndpoint& endpoint) {
    const auto url = base::parse_url(endpoint.base_url);
    return endpoint.local_server || (url && (base::is_loopback(*url) || base::is_private(*url)));
}

bool is_gateway(const AiEndpoint& endpoint) {
    return !provider(endpoint.provider).fixed_base.empty();
}

std::string url_host(std::string_view address) {
    size_t start = address.find("://");
    if (start == std::string_view::npos) return "?";
    address = address.substr(start + 3);
    address = address.substr(0, address.find('/'));
    return std::string(address.substr(address.rfind('@') + 1));
}

}  // namespace llm
