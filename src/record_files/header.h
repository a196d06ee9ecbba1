#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace record_files {

// The members of a record that the index needs. Members of another kind count as missing.
struct Header {
    std::optional<uint64_t> created_at, updated_at;
    std::optional<std::string> key, file, kind, title, call_app, text, target_app, source_stamp,
        source_digest, video, compressed, twin, video_mode, app_md;
    std::vector<std::string> names;
    bool compress_only = false;
    std::optional<bool> video_call;
    bool unfinished = false;  // see Entry::unfinished
};

// Picks them without building the rest. Nothing when the text isn't exactly one JSON value.
std::optional<Header> read_header(std::string_view text);

std::string search_text(const Header& header);  // folded; by the same words as the page's list
std::string names_text(const Header& header);   // see Entry::names
std::string twin_text(const Header& header);    // see Entry::twin
std::string kinds_text(const Header& header);   // see Entry::kinds

}  // namespace record_files
