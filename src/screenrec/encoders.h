#pragma once

#include <optional>
#include <string>
#include <vector>

#include "screenrec/screenrec.h"

// The H.264 encoders of a recording: which to try, and how.
namespace screenrec {

// The hardware's first, unless an earlier recording taught better. A requested one is the only one.
Result<std::vector<std::string>> ordered_encoders(const fs::path& converter,
                                                  const std::optional<std::string>& requested);
void remember_good_encoder(const std::string& name);
void remember_failed_encoder(const std::string& name);

// From the filters to the output: an MP4 in fragments, of which a crash loses only the last.
std::vector<std::string> encoder_arguments(const std::string& encoder, int quality, const fs::path& output);

}  // namespace screenrec
