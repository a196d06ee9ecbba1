#include "base/files.h"
#include "config/config.h"
#include "live_filters/live_filters.h"
#include "platform/resources.h"

namespace live_filters {

namespace {

constexpr const char* kFolder = "rnnoise";  // among the resources and in the data folder

Result<> install(const fs::path& folder, const char* name) {
    auto shipped = base::read_file(platform::resource(fmt::format("{}/{}", kFolder, name)));
    if (!shipped) return base::pass(shipped);
    if (base::read_file(folder / name).value_or("") == *shipped) return {};
    return base::write_atomic(folder / name, *shipped);
}

}  // namespace

Result<fs::path> ensure_denoise_model() {
    const fs::path folder = config::data_dir() / kFolder;
    if (auto made = base::make_private_folder(folder); !made)
        return base::fail("папка модели шумодава: {}", made.error().text);
    if (auto installed = install(folder, kDenoiseModel); !installed)
        return base::fail("модель шумодава: {}", installed.error().text);
    (void)install(folder, "COPYING");
    return folder;
}

}  // namespace live_filters
