#pragma once

#include <chrono>
#include <memory>
#include <string>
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

// The same engine for all who ask for the same model while one of them still has it: it is in memory once.
base::Result<std::shared_ptr<asr::AsrEngine>> shared_engine(const std::string& repo,
                                                            const std::string& language, bool accelerate);

// From settings; how long its users keep a model that they don't need.
std::chrono::seconds idle_limit();

}  // namespace asr_load
