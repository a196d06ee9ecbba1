#pragma once

#include <filesystem>
#include <optional>
#include <vector>

namespace vst_host {

// By its name alone: "Name.so" or "Name.vst". Everything else is taken for VST3.
bool is_vst2(const std::filesystem::path& plugin);

// A "….vst3", a bundle "….vst" or a file "….so".
bool looks_like_plugin(const std::filesystem::path& path);

// The plug-in folders, for those who judge many paths.
class TrustedFolders {
public:
    TrustedFolders();
    std::optional<std::filesystem::path> resolve(const std::filesystem::path& plugin) const;

private:
    std::vector<std::filesystem::path> all_, vst2_;
};

}  // namespace vst_host
