#include "lib/assets.h"

#include <brotli/decode.h>

#include <array>
#include <map>

#include "base/files.h"
#include "base/text.h"
#include "lib/asset_table.h"

namespace lib {

namespace {

const std::map<std::string_view, std::string_view>& assets() {
    static const auto table = [] {
        std::map<std::string_view, std::string_view> map;
        for (const Asset* asset = kAssets; asset->path; ++asset)
            map[asset->path] = {asset->begin, static_cast<size_t>(asset->end - asset->begin)};
        return map;
    }();
    return table;
}

std::string unpack(std::string_view packed) {
    std::string bytes;
    BrotliDecoderState* state = BrotliDecoderCreateInstance(nullptr, nullptr, nullptr);
    size_t left = packed.size();
    auto next = reinterpret_cast<const uint8_t*>(packed.data());
    BrotliDecoderResult result;
    do {
        size_t room = 0;
        result = BrotliDecoderDecompressStream(state, &left, &next, &room, nullptr, nullptr);
        size_t size = 0;
        const uint8_t* piece = BrotliDecoderTakeOutput(state, &size);
        bytes.append(reinterpret_cast<const char*>(piece), size);
    } while (result == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT);
    BrotliDecoderDestroyInstance(state);
    return bytes;
}

std::string content_type(std::string_view path) {
    static constexpr std::array<std::pair<std::string_view, std::string_view>, 11> kTypes = {{
        {"html", "text/html"},
        {"js", "text/javascript"},
        {"mjs", "text/javascript"},
        {"css", "text/css"},
        {"json", "application/json"},
        {"woff2", "font/woff2"},
        {"jpg", "image/jpeg"},
        {"png", "image/png"},
        {"svg", "image/svg+xml"},
        {"md", "text/markdown"},
        {"txt", "text/plain"},
    }};
    std::string extension = base::extension(path);
    for (const auto& [known, type] : kTypes)
        if (known == extension) return std::string(type);
    return "application/octet-stream";
}

}  // namespace

platform::PageFile page_file(std::string_view request) {
    std::string path = base::percent_decode(request.substr(0, request.find_first_of("?#")));
    if (path.ends_with('/')) path.pop_back();
    if (!path.starts_with('/')) path = "/" + path;
    for (const std::string& name : {path, path + ".html", std::string("/index.html")})
        if (auto asset = assets().find(name); asset != assets().end())
            return {unpack(asset->second), content_type(name)};
    return {};
}

std::vector<std::string> page_files() {
    std::vector<std::string> paths;
    for (const auto& [path, packed] : assets()) paths.emplace_back(path);
    return paths;
}

}  // namespace lib
