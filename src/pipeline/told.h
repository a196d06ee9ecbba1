#pragma once

#include <algorithm>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"

namespace pipeline {

// What the pages were last told of the files in work: a window that opens meanwhile is told the same. From
// any thread.
class Told {
public:
    void note(const std::string& event, const base::Json& payload) {
        const std::string key = base::json_string(payload, "key");
        std::lock_guard lock(mutex_);
        const auto file = files_.find(key);
        const auto forget = [&](const char* earlier) {
            std::erase_if(file->second, [&](const auto& each) { return each.first == earlier; });
        };
        if (event == "job:start") {
            files_[key] = {{event, payload}};
        } else if (file == files_.end()) {
            return;
        } else if (event == "job:mode" || event == "job:stage" || event == "job:words" ||
                   event == "job:speakers" || event == "job:cancel-requested") {
            forget(event.c_str());
            file->second.emplace_back(event, payload);
        } else if (event == "job:saved") {  // the record has the text now, with what is corrected in it
            forget("job:words");
            forget("job:speakers");
        } else if (event != "job:log" && event.starts_with("job:")) {  // its end
            files_.erase(file);
        }
    }
    // [[event, payload] …]
    base::Json all() const {
        std::lock_guard lock(mutex_);
        base::Json events = base::Json::array();
        for (const auto& [key, told] : files_)
            for (const auto& [event, payload] : told) events.push_back({event, payload});
        return events;
    }

private:
    mutable std::mutex mutex_;
    std::map<std::string, std::vector<std::pair<std::string, base::Json>>> files_;
};

}  // namespace pipeline
