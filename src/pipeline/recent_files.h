#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace pipeline {

// What the program still knows of the files it worked on last, by their path. From any thread.
template <class Value, size_t kMost = 32>
class RecentFiles {
public:
    using Ptr = std::shared_ptr<const Value>;

    void put(const std::string& path, Value value) {
        auto stored = std::make_shared<const Value>(std::move(value));
        std::lock_guard lock(mutex_);
        if (!files_.contains(path) && files_.size() >= kMost) files_.erase(oldest());
        files_[path] = {++stamp_, std::move(stored)};
    }
    Ptr get(const std::string& path) const {  // null when unknown
        std::lock_guard lock(mutex_);
        auto found = files_.find(path);
        return found == files_.end() ? nullptr : found->second.value;
    }
    Ptr take(const std::string& path) {
        std::lock_guard lock(mutex_);
        auto found = files_.extract(path);
        return found ? found.mapped().value : nullptr;
    }
    void move(const std::string& from, const std::string& to) {
        std::lock_guard lock(mutex_);
        auto found = files_.extract(from);
        if (!found) return;
        found.key() = to;
        files_.erase(to);
        files_.insert(std::move(found));
    }
    std::map<std::string, Ptr> all() const {
        std::lock_guard lock(mutex_);
        std::map<std::string, Ptr> values;
        for (const auto& [path, entry] : files_) values[path] = entry.value;
        return values;
    }

private:
    struct Entry {
        uint64_t stamp = 0;
        Ptr value;
    };
    auto oldest() const {
        return std::ranges::min_element(files_, {}, [](const auto& file) { return file.second.stamp; });
    }

    mutable std::mutex mutex_;
    std::map<std::string, Entry> files_;
    uint64_t stamp_ = 0;
};

}  // namespace pipeline
