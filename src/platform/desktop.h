#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Small services of the desktop.
namespace platform {

// Native dialogs. Asynchronous; done runs on the main thread, with nothing when the user gave up.
struct FileFilter {
    std::string name;
    std::vector<std::string> extensions;  // without the stop
};
struct FileDialog {
    std::string title;
    std::string window;              // label of the parent
    std::filesystem::path proposed;  // folder, or folder and name
    std::vector<FileFilter> filters;
    bool several = false;
    bool folders = false;
    bool save = false;  // adds the filter's extension before it asks about an existing file
};
void choose_files(const FileDialog& dialog, std::function<void(std::vector<std::filesystem::path>)> done);

// For a program that can't go on: blocks until the user has read it. Before the main loop runs.
void show_failure(const std::string& text);

// A small window with what the program is doing before it can show one of its own; the part that is done
// grows from 0 to 1. Main thread.
void show_work(const std::string& text, double part);
void end_work();

// A short message in the desktop's corner, where it has such. From any thread, never waits.
void notify(const std::string& title, const std::string& text);

// What the desktop's settings name for this address: "http://host:port" or "socks5://…", "" for none,
// nothing when that can't be told, as without the script that decides it. From any thread; may ask the
// network.
std::optional<std::string> proxy_for(const std::string& address);

// Started and let go; children are reaped. From any thread.
base::Result<> open_address(
    std::string_view address);  // http, https, mailto, tel; else "Not allowed to open url …"
base::Result<> open_path(const std::filesystem::path& path);
base::Result<> show_in_folder(const std::filesystem::path& path);
base::Result<> move_to_trash(const std::filesystem::path& path);

// Start at login: an entry of the desktop's autostart folder that names this executable.
bool login_entry_exists();
bool login_entry_works();  // what it names is there
base::Result<> write_login_entry(const std::vector<std::string>& arguments);
base::Result<> remove_login_entry();
std::filesystem::path login_entry_file();

// The desktop takes a program's name and icon, and "Open with", from its entry. Where none is installed among
// the system's, this copy writes its own, for this user; before its first window, which is known by it.
base::Result<> write_menu_entry();

// Short interface sounds (WAV in memory). A sound that still plays starts anew. From any thread, never waits.
void play_sound(std::string_view name, std::string_view wav);

// Icon of an installed program (its .desktop id, executable or path) as a PNG, nothing when there is none.
std::optional<std::string> program_icon(const std::string& program, int size);

}  // namespace platform
