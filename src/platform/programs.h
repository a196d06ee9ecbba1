#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Installed programs as the user knows them. Their icons: program_icon in desktop.h. From any thread.
namespace platform {

struct Program {
    std::string id;    // lower case: the well-known one of a call program ("us.zoom.xos"), else the desktop's
    std::string name;  // in the user's language
    bool browser = false;   // calls take place in its pages
    bool terminal = false;  // takes typed text, but not the keys that paste elsewhere
};

// Settings and histories know call programs by these ids on every system.
struct CallProgram {
    std::string_view id, name;
    std::string_view desktop_ids;  // names of its .desktop files, lower case, with blanks between them
};
std::span<const CallProgram> call_programs();

// The program that a process belongs to: its own, else that of the nearest of three ancestors, since helpers
// of browsers and call programs own the windows and the sound. Nothing when the desktop knows none of them.
// The kind of a window tells apart the programs that one process can be.
std::optional<Program> program_of(int process, const std::string& window_kind = {});
// Of an executable or a .desktop file.
std::optional<Program> program_of_file(const std::filesystem::path& file,
                                       const std::string& window_kind = {});
// The name of the .desktop file, without its ending, of the installed program with this id; else the id
// itself.
std::string desktop_id(const std::string& id);

// True for the process itself and everything that it started.
bool is_part_of(int process, int ancestor);

// Also processes that work for each other without one having started the other.
bool are_one_program(int process, int other);

// Programs in a sandbox count their processes anew: the real number of the one that calls itself so.
int process_by_own_number(int number, const std::string& executable);

}  // namespace platform
