#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// The program's one log: "app.log" in a folder of its own, with one older file beside it. Everybody writes to
// it through base/log.h, in Russian and with an area word first: "выход: …".
namespace logs {

// From now on there is one line for each message, "2026-03-05 07:08:09Z [INFO] message", without secrets and
// names of the user's files. Called again, it moves the log.
void start(const std::filesystem::path& folder);

std::filesystem::path log_path();  // of "app.log"; empty before start

// The text with the values after known markers ("token=", "Bearer " …) replaced by "***", and so every key
// that was noted.
std::string mask_secrets(std::string_view text);
void note_secret(std::string_view key);  // before it is sent: servers repeat keys in their refusals

// People send the log along with their reports, and files are named after whom and what they are about. In
// place of a file's path stands "‹3f2a›.mp4", the same in each line, and of a link only its host.
std::string hide_files(std::string_view text, const std::filesystem::path& data_folder);

std::string read_tail();  // at most the last 64,000 bytes, from a whole line on, without all that

}  // namespace logs
