#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "base/result.h"

// Files outside the program that a page may load. Nothing is allowed at first; the list only grows. Players
// read them from the disk (linux/media_links.h); pictures and live streams come from a server on the loopback
// address (ranges, random port and token, Host checked). From any thread.
namespace platform {

// The page names it as it is named here: fileUrl(path, 'kvvideo') for <video> and <audio> alone.
void allow_file(const std::filesystem::path& file);

// "http://127.0.0.1:<port>/<token>/". Starts the server when needed; "" when it can't.
std::string media_root();

// Prefix of a window's live streams, which no other window can guess. The page API's fileUrl('', 'kvvideo')
// gives "<root><prefix>/".
std::string stream_prefix(const std::string& window_label);

struct MediaRequest {
    std::string path;  // after "<prefix>/", decoded, without query
};
struct MediaAnswer {
    int status = 404;
    std::string type;
    std::string body;
};
// Live streams: requests below "<root><prefix>/" are answered by the handler, each on a thread of its own.
// It gives the whole body: the server cuts the Range that was asked for out of an answer 200.
void serve_prefix(std::string prefix, std::function<MediaAnswer(const MediaRequest&)> handler);

}  // namespace platform
