#include "video_export/progress.h"

#include <cmath>

namespace video_export {

namespace {

constexpr int64_t kTellEveryMs = 300;
// Before these an estimate is a guess.
constexpr double kLeastDone = 0.02;
constexpr int64_t kLeastWorkedMs = 2000;

}  // namespace

base::Json export_event(uint64_t id, const std::string& key, const char* state, double pct) {
    return {{"id", id},
            {"key", key},
            {"state", state},
            {"pct", std::round(pct * 1000) / 1000},
            {"eta_sec", nullptr}};
}

void Progress::reach(double fraction) {
    pct_ = std::fmax(pct_, fraction);
    if (!told_at_ || clock_.millis() - *told_at_ >= kTellEveryMs) tell();
}

void Progress::wait_for(const std::optional<std::string>& reason) {
    if (reason == reason_) return;
    const int64_t now = clock_.millis();
    if (!reason_) worked_ms_ += now - changed_at_;
    changed_at_ = now;
    reason_ = reason;
    tell();
}

void Progress::tell() {
    told_at_ = clock_.millis();
    base::Json payload = event(reason_ ? "waiting" : "running");
    const int64_t worked_ms = worked_ms_ + *told_at_ - changed_at_;
    if (reason_)
        payload["reason"] = *reason_;
    else if (pct_ >= kLeastDone && worked_ms >= kLeastWorkedMs)
        payload["eta_sec"] = std::llround(worked_ms / 1000.0 * (1 - pct_) / pct_);
    tell_(std::move(payload));
}

}  // namespace video_export
