#include "audio_in/monitors.h"

#include <algorithm>

namespace audio_in {

namespace {

constexpr size_t kReportSamples = base::kSpeechRate / 10;

}  // namespace

LevelMonitor::LevelMonitor(CaptureSource source, std::string event, platform::Emit emit)
    : source_(source), event_(std::move(event)), emit_(std::move(emit)) {}

base::Result<> LevelMonitor::start() {
    uint64_t change = close();
    auto report = [this, loudest = 0.0f, heard = size_t{0}](std::span<const float> block) mutable {
        loudest = std::max(loudest, peak(block));
        heard += block.size();
        if (heard < kReportSamples) return;
        heard -= kReportSamples;
        emit_(event_, {{"level", std::exchange(loudest, 0.0f)}});
    };
    auto capture = start_capture({.source = source_}, report);
    if (!capture) return base::pass(capture);
    std::lock_guard lock(mutex_);
    if (change == changes_) capture_ = std::move(*capture);
    return {};
}

void LevelMonitor::stop() {
    close();
}

uint64_t LevelMonitor::close() {
    CaptureHandle running;  // ends after the lock is free
    std::lock_guard lock(mutex_);
    running = std::move(capture_);
    return ++changes_;
}

Monitors::Monitors(const platform::Emit& emit)
    : microphone({CaptureSource::microphone}, "mic:level", emit),
      system({CaptureSource::system}, "sys:level", emit) {}

void Monitors::stop() {
    microphone.stop();
    system.stop();
}

}  // namespace audio_in
