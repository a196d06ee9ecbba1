#include "vst_host/folders.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "base/disk.h"
#include "base/files.h"
#include "platform/desktop.h"
#include "vst_host/vst_host.h"

namespace vst_host {

namespace {

using Paths = std::vector<fs::path>;

Paths library_folders() {
#ifdef KORVEL_TEST_BUILD
    // So that a test needn't wait for the scan of everything that is installed.
    if (const char* folder = std::getenv("KORVEL_PLUGIN_LIBRARY")) return {folder};
#endif
    return {"/usr/lib", "/usr/local/lib"};
}

// The system's folders, then the user's.
Paths folders_named(std::initializer_list<const char*> names, const char* in_home) {
    Paths folders;
    for (const fs::path& library : library_folders())
        for (const char* name : names) folders.push_back(library / name);
    if (const char* home = std::getenv("HOME")) folders.push_back(fs::path(home) / in_home);
    return folders;
}

Paths vst3_folders() {
    return folders_named({"vst3"}, ".vst3");
}

Paths vst2_folders() {
    return folders_named({"vst", "lxvst"}, ".vst");
}

std::optional<fs::path> canonical_form(const fs::path& path) {
    std::error_code error;
    fs::path resolved = fs::canonical(path, error);
    return error ? std::nullopt : std::optional(std::move(resolved));
}

// As they are written, and with their links resolved.
Paths both_forms(Paths folders) {
    for (size_t n = folders.size(); n-- > 0;)
        if (auto resolved = canonical_form(folders[n])) folders.push_back(std::move(*resolved));
    return folders;
}

// A folder may be called like a bundle, but hold a whole collection.
bool is_bundle(const fs::path& folder) {
    if (!base::is_folder(folder)) return false;
    if (base::is_regular_file(folder / folder.stem().concat(".so"))) return true;
    std::error_code error;
    return std::ranges::count_if(fs::directory_iterator(folder, error),
                                 [](const fs::path& file) { return base::extension(file) == "so"; }) < 2;
}

}  // namespace

bool is_vst2(const fs::path& plugin) {
    const std::string extension = base::extension(plugin);
    return extension == "so" || extension == "vst";
}

bool looks_like_plugin(const fs::path& path) {
    const std::string extension = base::extension(path);
    return extension == "vst3" || (extension == "vst" && is_bundle(path)) ||
           (extension == "so" && base::is_regular_file(path));
}

TrustedFolders::TrustedFolders() : all_(both_forms(plugin_folders())), vst2_(both_forms(vst2_folders())) {}

std::optional<fs::path> TrustedFolders::resolve(const fs::path& plugin) const {
    auto resolved = looks_like_plugin(plugin) ? canonical_form(plugin) : std::nullopt;
    if (!resolved) return std::nullopt;
    // Bundles say what they are wherever they lie; a bare library only by its folder.
    const Paths& folders = base::extension(plugin) == "so" ? vst2_ : all_;
    auto lies_inside = [&](const fs::path& path) {
        return std::ranges::any_of(
            folders, [&](const fs::path& folder) { return path != folder && base::lies_in(path, folder); });
    };
    // Links in the folders are followed: whoever can put one there can put a plug-in there.
    if (std::ranges::find(plugin, "..") == plugin.end() && lies_inside(plugin)) return plugin;
    return lies_inside(*resolved) ? resolved : std::nullopt;
}

Paths plugin_folders() {
    Paths folders;
    std::set<fs::path> seen;
    for (const Paths& of_format : {vst3_folders(), vst2_folders()})
        for (const fs::path& folder : of_format)
            if (seen.insert(canonical_form(folder).value_or(folder)).second) folders.push_back(folder);
    return folders;
}

fs::path user_folder() {
    return vst3_folders().back();
}

Result<fs::path> resolve_plugin_path(const fs::path& path) {
    if (auto resolved = TrustedFolders().resolve(path)) return std::move(*resolved);
    return base::fail("Плагин не найден в папке плагинов — выберите его заново.");
}

Result<std::string> vst_open_folder() {
    const fs::path folder = user_folder();
    std::error_code error;
    fs::create_directories(folder, error);
    if (error)
        return base::fail("Папка {} не создалась: {}", base::path_text(folder),
                          base::system_error_text(error.value()));
    if (auto opened = platform::open_path(folder); !opened)
        return base::fail("Папка не открылась: {}", opened.error().text);
    return base::path_text(folder);
}

}  // namespace vst_host
