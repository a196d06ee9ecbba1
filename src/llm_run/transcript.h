#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "llm_run/llm_run.h"
#include "record_files/record_files.h"

// A record as a language model reads it.
namespace llm_run {

struct Transcript {
    std::vector<record_files::Utterance> lines;
    std::vector<std::string> names;  // by speaker number
    Json chat = Json::array();       // what was asked and answered so far
};
Result<Transcript> read_transcript(const Json& record);
Result<Transcript> load_transcript(std::string_view key);
bool has_summary(std::string_view key);

// Lines without text are left out.
std::vector<std::string> transcript_lines(const Transcript& transcript, const SummaryOpts& options);

// wish: the user's own words. Who asks for a letter in English gets no order to answer in Russian.
std::string_view language_order(const SummaryOpts& options, std::string_view wish = {});

}  // namespace llm_run
