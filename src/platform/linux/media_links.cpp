#include "platform/linux/media_links.h"

#include <unistd.h>

#include "base/disk.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"

namespace platform::native {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kFolderStart = "links-";  // and the pid

// FNV-1a.
std::string link_name(std::string_view path) {
    uint64_t hash = 0xcbf29ce484222325;
    for (unsigned char byte : path) hash = (hash ^ byte) * 0x100000001b3;
    return fmt::format("{:x}", hash);
}

}  // namespace

const fs::path& media_links_folder() {
    static const auto* folder = new fs::path([] {
        auto parent = base::user_temp_dir();
        if (!parent) return fs::path();
        base::remove_leavings(*parent, kFolderStart);  // those files may no longer be played
        fs::path made = *parent / fmt::format("{}{}", kFolderStart, ::getpid());
        return base::make_private_folder(made) ? made : fs::path();
    }());
    return *folder;
}

std::string media_links_root() {
    return "file://" + base::percent_encode(media_links_folder().native(), "-._~/") + "/";
}

std::string media_links_rules() {
    std::string link = "^" + base::replace_all(media_links_root(), ".", "\\.") + "[0-9a-f]+([?#].*)?$";
    return fmt::format(R"([
        {{"trigger": {{"url-filter": "^file:"}}, "action": {{"type": "block"}}}},
        {{"trigger": {{"url-filter": {}, "url-filter-is-case-sensitive": true, "resource-type": ["media"]}},
          "action": {{"type": "ignore-previous-rules"}}}}])",
                       base::json_text(base::Json(link)));
}

void link_media(const fs::path& name, const fs::path& target) {
    const fs::path& folder = media_links_folder();
    // The system clears old temporary folders, also under a program that runs for weeks.
    auto parent = base::user_temp_dir();
    if (!parent || *parent != folder.parent_path() || !base::make_private_folder(folder)) return;
    std::error_code error;
    fs::path fresh = folder / base::unique_temp_name();
    fs::create_symlink(target, fresh, error);
    if (!error) fs::rename(fresh, folder / link_name(name.native()), error);
    if (error) base::log_warn("файл не открыт для проигрывания: {}", base::system_error_text(error.value()));
}

void remove_media_links() {
    if (!media_links_folder().empty()) base::remove_with_contents(media_links_folder());
}

}  // namespace platform::native
