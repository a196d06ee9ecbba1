#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/files.h"

// The machine and what the program may use of it. From any thread.
namespace platform {

std::optional<int> performance_cores();
std::optional<int> physical_cores();
int logical_cores();
std::string processor_name();  // "" when unknown
std::string architecture();    // "x86_64", "aarch64"
uint64_t total_memory();       // bytes
uint64_t free_memory();        // bytes that programs may still take

// Keeps the machine awake while it lives.
class Awake {
public:
    explicit Awake(const std::string& reason);

private:
    base::Fd hold_;  // the system waits for its end
};

// Keeps the screen saver off and the displays on while it lives. Not on the main thread: it asks the desktop.
class ScreenAwake {
public:
    explicit ScreenAwake(const std::string& reason);
    ~ScreenAwake();

private:
    struct Holds;
    std::unique_ptr<Holds> holds_;
};

}  // namespace platform
