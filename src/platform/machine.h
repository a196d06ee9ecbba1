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

// Keeps an idle machine awake while it lives; the user may send it to sleep.
class Awake {
public:
    explicit Awake(const std::string& reason);

private:
    std::shared_ptr<void> session_;  // the connection by which the desktop was asked, until this ends
    base::Fd hold_;                  // the same of the system
};

// Keeps the screen saver off, the displays on and the machine awake while it lives. Not on the main thread:
// it asks the desktop.
class ScreenAwake {
public:
    explicit ScreenAwake(const std::string& reason);
    ~ScreenAwake();

private:
    struct Holds;
    const Awake machine_;
    std::unique_ptr<Holds> holds_;
};

}  // namespace platform
