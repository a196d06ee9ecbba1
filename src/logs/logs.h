#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// The program's one log: "app.log" in a folder of its own, with one older file beside it. Everybody writes to
// it through base/log.h, in Russian and with an area word first: "выход: …".
namespace logs {

// From now on there is one line for each message, "2026-03-05 07:08:09Z [INFO] message", with its secrets
// masked. Called again, it moves the log.
void start(const std::filesystem::path& folder);

std::filesystem::path log_path();  // of "app.log"; empty before start

// The text with the values after known markers ("token=", "Bearer " …) replaced by "***", and so every key
// that was noted.
std::string mask_secrets(std::string_view text);
void note_secret(std::string_view key);  // before it is sent: servers repeat keys in their refusals

std::string read_tail();  // at most the last 64,000 bytes, from a whole line on, masked

}  // namespace logs
