#pragma once

// Names under which the desktop knows the program. Stored secrets and desktop entries rely on them.
namespace platform {

inline constexpr const char* kApplicationId = "app.korvel.Korvel";
inline constexpr const char* kApplicationName = "Korvel";
extern const char* const kVersion;  // as the project's CMakeLists.txt names it

}  // namespace platform
