#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "platform/linux/cast_stream.h"

namespace platform::native {

// A screen or a window that the desktop lets us see, until this goes or the user ends it there.
class Cast {
public:
    struct Wish {
        bool window = false;         // else a screen
        bool draws_pointer = false;  // into the pictures; else it is told apart from them
        std::string token{};         // of the same source's last cast: spares the user the question
        // The desktop may ask its user, and he takes his time. Such a question closes the last one.
        bool may_ask = false;
    };
    // Waits for the desktop's leave. Never on the main thread.
    static base::Result<std::shared_ptr<Cast>> ask(const Wish& wish);
    // Waits for the first picture. is_there: the monitor, which also ends it by being unplugged.
    base::Result<> start(std::function<bool()> is_there);
    ~Cast();
    Cast(const Cast&) = delete;

    CastStream& stream() const { return *stream_; }
    bool was_stopped();                                  // by the user, on the desktop
    const std::string& token() const { return token_; }  // for the next time; "" when there is none
    Point corner() const { return corner_; }             // of a screen, as the desktop counts
    bool pointer_is_drawn() const { return pointer_is_drawn_; }

private:
    Cast() = default;
    void on_end(bool closed);

    std::string session_, token_;
    Point corner_;
    uint32_t node_ = 0;
    bool pointer_is_drawn_ = false;
    std::mutex closing_;
    bool stopped_ = false;
    std::function<bool()> is_there_;
    std::unique_ptr<CastStream> stream_;

    friend struct Asking;
};

}  // namespace platform::native
