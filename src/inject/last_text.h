#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace inject {

// Of Wayland windows that tell nothing, browsers above all, nobody knows what the user does there. Who
// dictates again soon mostly goes on behind the last text.
class LastText {
public:
    void put(uint64_t window, std::string_view text, int64_t now) {
        window_ = window;
        end_ = text.ends_with('\n') ? "\n" : "a";  // a mark isn't taken back on a guess
        until_ = now + kSoon;
    }
    std::string before_cursor(uint64_t window, int64_t now) const {
        return window == window_ && now < until_ ? end_ : "";
    }

private:
    static constexpr int64_t kSoon = 120'000;  // ms, with what is being said meanwhile

    uint64_t window_ = 0;
    std::string end_;
    int64_t until_ = 0;
};

}  // namespace inject
