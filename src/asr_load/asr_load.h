#pragma once

#include <memory>
#include <string_view>

#include "asr/asr.h"

// From a model's id to its engine. Which models and families there are stands in models/speech_models.cpp.
//
//   auto engine = asr_load::load_engine(models::active_asr_repo(), language, accelerate);
//   auto words = (*engine)->transcribe_with_progress(samples, on_progress, cancel);
namespace asr_load {

// Checks the model's files and loads them. The kind of engine follows from the id; the language ("ru",
// "auto") matters to Whisper only. Errors are for the user.
base::Result<std::unique_ptr<asr::AsrEngine>> load_engine(std::string_view repo, std::string_view language,
                                                          bool accelerate);

}  // namespace asr_load
