#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// The program's one log: "app.log" in a folder of its own, with one older file beside it.
// Messages are Russian and begin with an area word and a colon: "выход: …".
// Everybody logs through base/log.h or write_line; both end here.
namespace logs {

// Opens the log. Lines written before are dropped, so that nothing leaves a trace in the data folder before
// start-up has looked whether this is a first run. Called again, it moves the log.
void start(const std::filesystem::path& folder);

std::filesystem::path log_path();  // of "app.log"; empty before start

// Appends one line, "2026-03-05 07:08:09Z [INFO] message"; level is "INFO", "WARN", "ERROR" or "PANIC".
// Secrets in the message are masked. From any thread; never fails.
void write_line(std::string_view level, std::string_view message);

// The text with the values after known markers ("token=", "Bearer " …) replaced by "***".
std::string mask_secrets(std::string_view text);

std::string read_tail();  // at most the last 64,000 bytes, from a whole line on, masked

}  // namespace logs
