#include "capture/countdown.h"

#include <algorithm>

#include "base/threads.h"
#include "platform/web_view.h"

namespace capture {

namespace {

constexpr int64_t kLength = 3000, kPoll = 10;  // ms

}  // namespace

bool Countdown::run(const std::string& title, bool region, EscapeKey escape) {
    const int64_t deadline = clock_.millis() + kLength;
    cancelled_ = false;
    store(State{title, region, deadline});
    base::ScopeGuard over([&] { store(std::nullopt); });
    platform::emit("countdown:start", payload(), calls::kBadgeWindow);
    badge_.begin_countdown();
    while (!cancelled_ && !escape.pressed()) {
        const int64_t left = deadline - clock_.millis();
        if (left <= 0) return true;
        base::sleep_ms(std::min(left, kPoll));
    }
    return false;
}

base::Json Countdown::payload() const {
    std::lock_guard lock(mutex_);
    if (!state_) return nullptr;
    return {{"left_ms", std::max<int64_t>(0, state_->deadline - clock_.millis())},
            {"total_ms", kLength},
            {"title", state_->title},
            {"region", state_->region}};
}

void Countdown::store(std::optional<State> state) {
    std::lock_guard lock(mutex_);
    state_ = std::move(state);
}

}  // namespace capture
