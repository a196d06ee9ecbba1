#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "pipeline/queue.h"

namespace pipeline {

struct AppState;

// Files that came and didn't go into the queue, until the page has dealt with them: it may not
// be there yet when they come. From any thread.
class HeldFiles {
public:
    struct File {
        std::optional<std::string> action;
        std::string refusal;  // for the user; empty: he is asked whether his corrections may go
        Chosen chosen{};
        bool has_failed = false;  // its job: another file with the name may be whole
    };

    void put(const std::string& path, File file) {
        std::lock_guard lock(mutex_);
        files_.insert_or_assign(path, std::move(file));
    }
    std::optional<File> take(const std::string& path) {
        std::lock_guard lock(mutex_);
        auto found = files_.extract(path);
        return found ? std::optional(std::move(found.mapped())) : std::nullopt;
    }
    // The file is tried again.
    void drop_refusal(const std::string& path) {
        std::lock_guard lock(mutex_);
        if (auto file = files_.find(path); file != files_.end() && !file->second.refusal.empty())
            files_.erase(file);
    }
    bool contains(const std::string& path) const {
        std::lock_guard lock(mutex_);
        return files_.contains(path);
    }
    std::map<std::string, File> all() const {
        std::lock_guard lock(mutex_);
        return files_;
    }

private:
    mutable std::mutex mutex_;
    std::map<std::string, File> files_;
};

void hold(AppState& state, const std::string& key, HeldFiles::File file);  // and tells the page

}  // namespace pipeline
