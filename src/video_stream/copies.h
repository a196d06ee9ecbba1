#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "base/threads.h"
#include "platform/emit.h"

namespace video_stream {

// Makes playback copies, each on a thread of its own and none twice. From any thread.
class CopyBuilder {
public:
    explicit CopyBuilder(platform::Emit emit) : emit_(std::move(emit)) {}

    // The events name the file as the page did.
    base::Result<> start(const std::string& file, const std::filesystem::path& source,
                         const std::filesystem::path& copy);
    void stop(const std::filesystem::path& source);    // whatever is made of it; it may have gone
    std::vector<std::filesystem::path> parts() const;  // that are being written

private:
    void build(const std::string& file, const std::filesystem::path& source,
               const std::filesystem::path& copy, const base::CancelFlag& stop);

    const platform::Emit emit_;
    mutable std::mutex mutex_;
    std::set<std::filesystem::path> unfinished_;  // copies
    std::map<std::filesystem::path, base::Thread> threads_;
};

}  // namespace video_stream
