#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/time.h"

namespace video_export {

// The payload of "video:export".
base::Json export_event(uint64_t id, const std::string& key, const char* state, double pct = 0);

// Tells how a running export stands: a new state at once, a mere step at most every 300 ms. Used by one
// thread at a time.
class Progress {
public:
    using Tell = std::function<void(base::Json payload)>;
    Progress(uint64_t id, std::string key, Tell tell, const base::Clock& clock = base::steady_clock())
        : id_(id), key_(std::move(key)), tell_(std::move(tell)), clock_(clock) {}

    void reach(double fraction);                              // it never goes back
    void wait_for(const std::optional<std::string>& reason);  // nothing: it goes on

    base::Json event(const char* state) const { return export_event(id_, key_, state, pct_); }

private:
    void tell();

    const uint64_t id_;
    const std::string key_;
    const Tell tell_;
    const base::Clock& clock_;
    double pct_ = 0;
    std::optional<std::string> reason_;
    int64_t worked_ms_ = 0;  // until the last change of the reason; waiting says nothing about what is left
    int64_t changed_at_ = clock_.millis();
    std::optional<int64_t> told_at_;
};

}  // namespace video_export
