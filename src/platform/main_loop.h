#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

// The event loop of the main thread. Windows, tray and menus are touched only there.
namespace platform {

// Asks and tells of the running application; called on the main thread, must never block.
struct RunEvents {
    std::function<void()> ready;                                // once, before the first event
    std::function<void(std::vector<std::string> urls)> opened;  // paths and file: addresses to open
    std::function<void()> session_ending;  // SIGTERM, SIGINT or the end of the desktop session
    std::function<void()> screen_locked;   // also when another account takes over the display
    std::function<void()> exit;            // the last call
};

bool prepare_main_loop();             // opens the display; false when there is none. Main thread.
int run_main_loop(RunEvents events);  // the exit code

bool is_main_thread();
void post(std::function<void()> work);  // runs on the main thread later; from any thread, never waits
void post_after(int milliseconds, std::function<void()> work);
// In place on the main thread. Elsewhere waits at most 2 seconds and then returns false, though the work may
// still run later: it must own its data.
bool run_on_main_sync(std::function<void()> work);

void exit_now(int code);                     // from any thread
void restart(std::filesystem::path program,  // leaves the loop, then that one begins in our place
             std::vector<std::string> arguments);

// For whoever receives launches (see instance.h): tells RunEvents on the main thread. From any thread.
void report_opened(std::vector<std::string> urls);

}  // namespace platform
