#pragma once

#include <filesystem>
#include <string>

// The web view takes every server for a remote one: it copies a whole video to the disk and seeks slowly. So
// its players get file: addresses, of links in a private folder, and a rule keeps it from all other files.
namespace platform::native {

const std::filesystem::path& media_links_folder();  // made at the first call; empty when it can't be
std::string media_links_root();                     // its address, ending in "/"
std::string media_links_rules();                    // for the web view's content filter

// The link's name comes from the name of the file, in the same way as in the page API.
void link_media(const std::filesystem::path& name, const std::filesystem::path& target);
void remove_media_links();  // at the end: they name the user's files, deleted ones too

}  // namespace platform::native
