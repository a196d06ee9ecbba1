#include "vst_host/host/library.h"

#include <dlfcn.h>

#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/text.h"

namespace vst_host::host {

Result<Library> Library::load(const fs::path& file) {
    // Absolute, so that the loader doesn't search its own folders for a bare name.
    std::error_code ignored;
    if (void* handle = ::dlopen(fs::absolute(file, ignored).c_str(), RTLD_NOW | RTLD_LOCAL))
        return Library(handle);
    return base::fail("Плагин не загрузился: нет версии для этого компьютера или он повреждён.");
}

Result<Library> Library::load_from_bundle(const fs::path& bundle, const fs::path& folder) {
    const fs::path named = folder / (bundle.stem() += ".so");
    std::vector<fs::path> libraries = base::entries_of(folder);
    std::erase_if(libraries, [](const fs::path& file) { return base::extension(file) != "so"; });
    return load(libraries.size() == 1 ? libraries.front() : named);
}

void* Library::address_of(const char* name) const {
    return ::dlsym(handle_, name);
}

std::string text_of(std::span<const char> field) {
    const std::string text = base::repair_utf8({field.begin(), std::ranges::find(field, '\0')});
    return std::string(base::trim(text));
}

Ports::Ports(size_t count) : channels_(count), pointers_(count) {}

// Anew for each block: some plug-ins move the pointers on as they work.
float** Ports::pointers() {
    std::ranges::transform(channels_, pointers_.begin(), [](Channel& channel) { return channel.data(); });
    return pointers_.data();
}

void Ports::silence(size_t frames) {
    for (Channel& channel : channels_) std::fill_n(channel.begin(), frames, 0.0f);
}

void Ports::take(const StereoBlock& block, const Channel& other, size_t frames) {
    if (count() == 1) {
        for (size_t i = 0; i < frames; ++i) channels_[0][i] = (block.left[i] + block.right[i]) * 0.5f;
        return;
    }
    std::copy_n(block.left.begin(), frames, channels_[0].begin());
    std::copy_n(block.right.begin(), frames, channels_[1].begin());
    for (size_t port = 2; port < count(); ++port) std::copy_n(other.begin(), frames, channels_[port].begin());
}

void Ports::give(StereoBlock& block, size_t frames) const {
    std::copy_n(channels_[0].begin(), frames, block.left.begin());
    std::copy_n(channels_[count() > 1 ? 1 : 0].begin(), frames, block.right.begin());
}

}  // namespace vst_host::host
