#include "video_defaults/video_defaults.h"

#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"
#include "vst_host/vst_host.h"

namespace video_defaults {

namespace {

constexpr size_t kLargestLook = 256 << 10;
constexpr const char* kLookMembers[] = {"frame", "background", "cursor", "webcam", "sound", "zoom", "export"};

std::unexpected<base::Error> not_saved(std::string_view why) {
    return base::fail("Настройки ролика не сохранились: {}", why);
}

fs::path background_path(const fs::path& anchor, std::string_view extension) {
    if (anchor == record_files::defaults_anchor_path())
        return anchor.parent_path() / fmt::format("bg.{}", extension);
    return record_files::companion_path(anchor, fmt::format("{}{}", record_files::kBackground, extension));
}

bool shows_picture(const Json& look) {
    return base::json_string(base::json_member(look, "background"), "kind") == "image";
}

// A look works without its files, so whatever fails here is let go.
void copy_background(const fs::path& from_anchor, const fs::path& to_anchor) {
    if (auto picture = find_background(from_anchor)) (void)set_background(to_anchor, *picture);
}

void copy_plugin_state(const fs::path& from_anchor, const fs::path& to_anchor, const std::string& id) {
    (void)vst_host::copy_state_file(vst_host::state_file_path(from_anchor, id),
                                    vst_host::state_file_path(to_anchor, id));
}

void remove_other_plugin_states(const fs::path& anchor, const std::vector<std::string>& ids) {
    const std::string prefix = record_files::companion_path(anchor, record_files::kPluginState).filename();
    for (const fs::path& file : base::entries_of(anchor.parent_path())) {
        auto is_its_state = [&](const std::string& id) {
            return file == vst_host::state_file_path(anchor, id);
        };
        if (file.filename().native().starts_with(prefix) && file.extension() == ".state" &&
            std::ranges::none_of(ids, is_its_state))
            base::remove_quietly(file);
    }
}

Result<Json> look_of(const Json& sent) {
    if (!sent.is_object()) return not_saved("неверный формат.");
    Json look = Json::object();
    for (const char* name : kLookMembers)
        if (const Json& member = base::json_member(sent, name); member.is_object()) look[name] = member;
    if (auto filters = parse_track_filters(base::json_member(base::json_member(look, "sound"), "filters"));
        !filters) {
        base::log_warn("настройки ролика: фильтры не разобрались: {}", filters.error().text);
        return not_saved("неверный формат.");
    }
    if (base::json_text(look).size() > kLargestLook) return not_saved("слишком большие.");
    return look;
}

}  // namespace

std::optional<fs::path> find_background(const fs::path& anchor) {
    for (std::string_view extension : kPictureExtensions)
        if (fs::path picture = background_path(anchor, extension); base::is_regular_file(picture))
            return picture;
    return std::nullopt;
}

Result<fs::path> set_background(const fs::path& anchor, const fs::path& picture) {
    const fs::path target = background_path(anchor, base::extension(picture));
    if (auto copied = base::copy_via_part(picture, target); !copied) return base::pass(copied);
    for (std::string_view extension : kPictureExtensions)
        if (fs::path other = background_path(anchor, extension); other != target) base::remove_quietly(other);
    return target;
}

Result<> video_defaults_save(const std::optional<std::string>& key, const Json& defaults) {
    std::optional<fs::path> recording;
    if (key && !key->empty() && *key != record_files::kDefaultsKey) {
        auto record = record_files::resolve_record(*key);
        if (!record) return base::pass(record);
        recording = record->work;
    }
    auto look = look_of(defaults);
    if (!look) return base::pass(look);
    const fs::path anchor = record_files::defaults_anchor_path();
    if (auto made = base::make_private_folder(anchor.parent_path()); !made)
        return not_saved(made.error().text);

    if (recording && shows_picture(*look)) copy_background(*recording, anchor);
    auto written = base::write_atomic(record_files::defaults_file_path(), base::json_text(*look, 2));
    if (!written) return not_saved(written.error().text);
    remove_other_plugin_states(anchor, vst_filter_ids(*look));  // only now: the look before still needed them
    return {};
}

void seed_recording(const fs::path& anchor, const Json& defaults) {
    const fs::path from = record_files::defaults_anchor_path();
    for (const std::string& id : vst_filter_ids(defaults))
        if (!base::is_regular_file(vst_host::state_file_path(anchor, id)))
            copy_plugin_state(from, anchor, id);
    if (shows_picture(defaults) && !find_background(anchor)) copy_background(from, anchor);
}

}  // namespace video_defaults
