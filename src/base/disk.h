#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/time.h"

// Files that converters write and caches keep, and their folders.
namespace base {

// How long a disk of the user's is waited for, which may sleep or lie on the network.
inline constexpr std::chrono::seconds kToAnswer{5};     // where all goes on without it
inline constexpr std::chrono::seconds kToWakeUp{10};    // where the user waits beside it
inline constexpr std::chrono::seconds kToWrite{20};     // a short text
inline constexpr std::chrono::seconds kToComeBack{30};  // where he can call it off

// Whether the path's folder answers to a look at it. Who asks a network drive without its network, say, hangs
// with it: so that is done on a thread apart, and waited for only a moment. Until such a folder answers
// nobody waits for it again.
bool disk_answers(const std::filesystem::path& path, std::chrono::seconds patience = kToAnswer);
inline const Clock* disk_clock = &steady_clock();              // counts that moment; a test moves it
bool is_folder_in_reach(const std::filesystem::path& folder);  // it's there, and its disk answers

uint64_t size_of(const std::filesystem::path& file);           // 0 when it can't be told
void remove_quietly(const std::filesystem::path& file);        // or an empty folder
void remove_with_contents(const std::filesystem::path& path);  // as quietly; of a link only the link

// The folder itself or something below it, going by the names alone: links and ".." aren't resolved.
bool lies_in(const std::filesystem::path& path, const std::filesystem::path& folder);

std::vector<std::filesystem::path> entries_of(const std::filesystem::path& folder);  // none when unreadable
// What killed programs have left in a folder under names that begin so and go on with the program's id; this
// one's may have been theirs.
void remove_leavings(const std::filesystem::path& folder, std::string_view start);

// With "_" for each sign that memory sticks and other systems refuse in a name.
std::string portable_name(std::string_view name);
// That name where the folder's disk refuses such signs, else the wanted one.
std::string name_for(const std::filesystem::path& folder, const std::string& wanted);

// Since the last change; 0 for a time in the future, the longest of all for what isn't there.
std::chrono::nanoseconds age_of(const std::filesystem::path& path);
void touch(const std::filesystem::path& file);  // its age is 0 again

// To the disk, after a rename: memory sticks keep a file's size and place beside its name. False where the
// disk is gone, say: then the sources must stay.
bool flush_moved(const std::filesystem::path& from, const std::filesystem::path& to);
// Gives a finished part its name. Both are on the disk when this returns, so that its sources may go.
Result<> move_durably(const std::filesystem::path& part, const std::filesystem::path& target);
// A reader sees the old target or the whole new one; a failure leaves nothing behind.
Result<> copy_via_part(const std::filesystem::path& source, const std::filesystem::path& target);

}  // namespace base
