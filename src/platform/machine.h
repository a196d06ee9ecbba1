#pragma once

#include <cstdint>
#include <optional>
#include <string>

// The machine and what the program may use of it. From any thread.
namespace platform {

std::optional<int> performance_cores();
std::optional<int> physical_cores();
int logical_cores();
std::string processor_name();  // "" when unknown
std::string architecture();    // "x86_64", "aarch64"
uint64_t total_memory();       // bytes
uint64_t free_memory();        // bytes that programs may still take
std::string system_name();     // "Debian GNU/Linux 12 (bookworm)"
bool has_display();
bool has_microphone();
bool has_camera();
bool can_type_into_programs();  // the display server lets us send keys

// Keeps the machine awake while it lives.
class Awake {
public:
    explicit Awake(const std::string& reason);
    ~Awake();
    Awake(const Awake&) = delete;

private:
    int fd_ = -1;
};

}  // namespace platform
