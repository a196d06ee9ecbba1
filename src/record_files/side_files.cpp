#include "record_files/side_files.h"

#include "config/config.h"
#include "record_files/record_files.h"

namespace record_files {

fs::path companion_path(const fs::path& anchor, std::string_view suffix) {
    const bool names_file = anchor.filename() != "." && anchor.filename() != "..";
    return (names_file ? anchor.parent_path() : anchor) /
           fmt::format("{}.{}", display_stem(anchor, "rec"), suffix);
}

fs::path defaults_anchor_path() {
    return config::data_dir() / "video-defaults" / "defaults.wav";
}

fs::path defaults_file_path() {
    return defaults_anchor_path().replace_extension("json");
}

Json read_defaults() {
    auto defaults = read_json_or_none(defaults_file_path());
    return defaults && defaults->is_object() ? std::move(*defaults) : Json::object();
}

}  // namespace record_files
