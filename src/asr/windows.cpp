#include "asr/windows.h"

#include <algorithm>

#include "base/sound.h"

namespace asr {

void Window::add(std::span<const float> recording, Stretch stretch) {
    parts.push_back({samples.size(), stretch.begin});
    auto added = recording.subspan(stretch.begin, stretch.size());
    samples.insert(samples.end(), added.begin(), added.end());
}

Window Window::part(Stretch stretch) const {
    Window part;
    for (size_t i = 0; i < parts.size(); ++i) {
        const size_t begin = std::max(parts[i].at, stretch.begin);
        const size_t end = std::min(i + 1 < parts.size() ? parts[i + 1].at : samples.size(), stretch.end);
        if (begin < end) part.add(samples, {begin, end});
    }
    return part;
}

std::vector<Window> Window::halves() const {
    const size_t length = samples.size();
    size_t cut = base::quietest_place(std::span(samples).first(length * 3 / 4));  // in its last third
    for (const Part& part : parts)
        if (part.at > length / 4 && part.at < length * 3 / 4) cut = part.at;
    return {part({0, cut}), part({cut, length})};
}

Segments Window::in_recording(Segments words) const {
    constexpr double kRate = base::kSpeechRate;
    float earliest = 0;
    for (AsrSegment& word : words) {
        const double middle = (word.start + word.end) / 2 * kRate;
        auto after = std::ranges::upper_bound(parts, std::max(middle, 0.0), {}, &Part::at);
        const Part& part = *(after - 1);
        const size_t last = after == parts.end() ? samples.size() : after->at;
        auto moved = [&](double seconds) {
            const double at = std::clamp(seconds * kRate, double(part.at), double(last));
            return static_cast<float>((at - double(part.at) + double(part.begin)) / kRate);
        };
        word.start = std::max(moved(word.start), earliest);
        word.end = std::max(moved(word.end), word.start);
        earliest = word.start;
    }
    return words;
}

std::optional<Window> WindowCutter::next() {
    Window window;
    while (ahead_ && window.samples.size() + ahead_->size() <= longest_) {
        window.add(samples_, *ahead_);
        ahead_ = speech_.next();
    }
    if (!window.parts.empty()) return window;
    if (!ahead_) return std::nullopt;
    const size_t length = base::quietest_place(samples_.subspan(ahead_->begin, longest_));
    window.add(samples_, {ahead_->begin, ahead_->begin + length});
    ahead_->begin += length;
    return window;
}

}  // namespace asr
