#include "calls/recording.h"

#include "base/files.h"

namespace calls {

const char* CaptureTarget::name() const {
    constexpr const char* kNames[] = {"audio", "screen", "window", "region"};
    return kNames[kind];
}

std::string Recording::key() const {
    return base::path_text(audio_path);
}

void Recording::warn(const std::string& kind, const std::string& text) {
    {
        std::lock_guard lock(mutex_);
        warning_ = {kind, text};
    }
    on_warning({kind, text});
}

void Recording::clear_warning(std::string_view kind) {
    std::lock_guard lock(mutex_);
    if (warning_ && warning_->kind == kind) warning_.reset();
}

std::optional<Warning> Recording::warning() const {
    std::lock_guard lock(mutex_);
    return warning_;
}

void Recording::doubt(std::optional<Instant> since, bool has_hung_up) {
    std::lock_guard lock(mutex_);
    doubted_since_ = since;
    has_hung_up_ = has_hung_up;
}

std::optional<Instant> Recording::doubted_since() const {
    std::lock_guard lock(mutex_);
    return doubted_since_;
}

std::optional<Instant> Recording::hung_up_at() const {
    std::lock_guard lock(mutex_);
    return has_hung_up_ ? doubted_since_ : std::nullopt;
}

void Recording::set_ears(Ears ears) {
    std::lock_guard lock(mutex_);
    std::swap(ears_, ears);  // the old ones end outside of the lock
}

Ears Recording::ears() const {
    std::lock_guard lock(mutex_);
    return ears_;
}

void Recording::stop_at(Instant instant) {
    std::lock_guard lock(mutex_);
    if (!stopped_at_) stopped_at_ = instant;
    stop_.set();
}

std::optional<Instant> Recording::stopped_at() const {
    std::lock_guard lock(mutex_);
    return stopped_at_;
}

}  // namespace calls
