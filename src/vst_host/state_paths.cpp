#include <algorithm>

#include "base/files.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"
#include "vst_host/protocol.h"
#include "vst_host/vst_host.h"

namespace vst_host {

namespace {

Result<fs::path> anchor_of(const std::string& key) {
    if (key == record_files::kDefaultsKey) {
        fs::path anchor = record_files::defaults_anchor_path();
        if (auto made = base::make_private_folder(anchor.parent_path()); !made) return base::pass(made);
        return anchor;
    }
    auto files = record_files::resolve_record(key);
    if (!files) return base::pass(files);
    return files->work;
}

}  // namespace

bool is_valid_cid(std::string_view cid) {
    return cid.size() == 32 && cid.find_first_not_of("0123456789abcdefABCDEF") == cid.npos;
}

bool is_filter_id(std::string_view id) {
    return !id.empty() && id.size() <= 16 &&
           std::ranges::all_of(id, [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); });
}

fs::path state_file_path(const fs::path& anchor, std::string_view id) {
    return record_files::companion_path(anchor, fmt::format("{}{}.state", record_files::kPluginState, id));
}

std::string state_argument(const fs::path& anchor, std::string_view id) {
    const fs::path file = state_file_path(anchor, id);
    return base::is_regular_file(file) ? "file:" + file.native() : std::string(protocol::kNoState);
}

Result<fs::path> state_path_for(const std::string& key, std::string_view id) {
    if (!is_filter_id(id)) return base::fail_text(kFilterNotFound);
    auto anchor = anchor_of(key);
    if (!anchor) return anchor;
    return state_file_path(*anchor, id);
}

Result<bool> copy_state_file(const fs::path& from, const fs::path& to) {
    if (from == to || !base::is_regular_file(from)) return false;
    auto state = base::read_file(from);
    Result<> copied = state ? base::write_atomic(to, *state) : base::pass(state);
    if (!copied) return base::fail("Настройки плагина не скопировались: {}", copied.error().text);
    return true;
}

Result<bool> vst_state_copy(const std::string& from_key, const std::string& from_id,
                            const std::string& to_key, const std::string& to_id) {
    auto from = state_path_for(from_key, from_id);
    if (!from) return base::pass(from);
    auto to = state_path_for(to_key, to_id);
    if (!to) return base::pass(to);
    return copy_state_file(*from, *to);
}

}  // namespace vst_host
