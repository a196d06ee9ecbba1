#include <algorithm>

#include "base/files.h"
#include "base/media_endings.h"
#include "shell/shell.h"

namespace shell {

bool is_supported_media(const std::filesystem::path& file) {
    auto is_among = [ending = base::extension(file)](const auto& endings) {
        return std::ranges::find(endings, ending) != std::end(endings);
    };
    return is_among(base::kVideoEndings) || is_among(base::kSoundEndings);
}

}  // namespace shell
