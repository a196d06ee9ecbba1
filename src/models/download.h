#pragma once

#include <string>
#include <string_view>

#include "models/models.h"

namespace models {

// A file of the model host, with a warning when its digest isn't known.
Fetched<> fetch_model_file(std::string_view repo, std::string_view file, const fs::path& destination,
                           const PieceCallback& on_piece);

uint64_t model_file_size(std::string_view repo,
                         std::string_view file);  // asks the host; 0 when it doesn't tell

bool is_http_404(const DownloadError& error);

// A failure on the way of a download that isn't the network's.
inline std::unexpected<DownloadError> final_error(std::string text) {
    return std::unexpected(DownloadError{std::move(text)});
}

}  // namespace models
