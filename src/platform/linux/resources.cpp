#include "platform/resources.h"

#include <cstdlib>

#include "base/files.h"

namespace platform {

std::filesystem::path resource(std::string_view name) {
    std::error_code error;
#ifdef KORVEL_TEST_BUILD
    if (const char* folder = std::getenv("KORVEL_RESOURCES"))
        if (auto file = std::filesystem::path(folder) / name; std::filesystem::exists(file, error))
            return file;
#endif
    std::filesystem::path beside = base::own_program().parent_path();
    std::filesystem::path folder = beside;
    for (int level = 0; level < 5; ++level, folder = folder.parent_path()) {
        for (const char* place : {"resources", "share/korvel"})
            if (auto file = folder / place / name; std::filesystem::exists(file, error)) return file;
    }
    return beside / "resources" / name;
}

}  // namespace platform
