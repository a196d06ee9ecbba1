#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "base/result.h"

// Files outside the program that a page may load: pictures through the asset scheme, sound and video through a
// server on the loopback address (ranges, random port and token, Host checked). Nothing is allowed at first; the
// list only grows. From any thread.
namespace platform {

void allow_file(const std::filesystem::path& file);
bool is_file_allowed(const std::filesystem::path& file);

// Address under which pages load an allowed file; the page API's fileUrl gives the same.
std::string media_address(const std::filesystem::path& file);
std::string media_root();  // "http://127.0.0.1:<port>/<token>/", starts the server when needed

struct MediaRequest {
    std::string path;  // after the prefix, decoded
};
struct MediaAnswer {
    int status = 404;
    std::string type;
    std::string body;
};
// Live streams: requests below "<root><prefix>/" are answered by the handler, each on a thread of its own.
void serve_prefix(std::string prefix, std::function<MediaAnswer(const MediaRequest&)> handler);

}  // namespace platform
