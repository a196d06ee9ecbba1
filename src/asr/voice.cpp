#include "asr/voice.h"

#include <algorithm>
#include <cmath>

#include "asr/asr.h"
#include "base/log.h"
#include "base/sound.h"

namespace asr {

namespace {

constexpr const char* kGraph = "silero/vad.onnx";
constexpr size_t kBlock = VoiceDetector::kBlock;
constexpr size_t kBefore = 64;        // samples before each block that the model wants, too
constexpr int64_t kMemory = 128;      // numbers that it hands from block to block, twice
constexpr size_t kRunUp = 32;         // blocks until that memory is what a longer past would have made it
constexpr size_t kRows = 8;           // looked at side by side
constexpr size_t kShortestRow = 128;  // blocks
constexpr size_t kSection = 4096;     // blocks, 131 s

constexpr float kBegins = 0.5f, kGoesOn = 0.35f;  // chances
constexpr size_t kPause = 15;                     // blocks, 0.48 s; shorter ones belong to the speech
constexpr size_t kMargin = 6;                     // of the sound after it
constexpr size_t kGrid = 5;  // blocks: speech begins on a frame of every model, 4 to 8 blocks early

// The model is sure of speech at usual levels only: how much louder this sound has to be.
float gain_for(std::span<const float> samples) {
    constexpr float kUsual = 0.1f, kMost = 1000;
    std::vector<float> levels;
    for (size_t at = 0; at < samples.size(); at += kBlock) {
        float sum = 0;
        for (float sample : samples.subspan(at, std::min(kBlock, samples.size() - at)))
            sum += sample * sample;
        levels.push_back(std::sqrt(sum / kBlock));
    }
    auto loud = levels.begin() + static_cast<ptrdiff_t>(levels.size() * 95 / 100);
    std::ranges::nth_element(levels, loud);
    return std::clamp(kUsual / std::max(*loud, 1e-9f), 1.0f, kMost);
}

bool is_sound(std::span<const float> samples) {
    constexpr float kLastBit = 1.0f / 32768;
    return std::ranges::any_of(samples, [](float sample) { return std::abs(sample) > kLastBit; });
}

std::span<const float> block_at(std::span<const float> samples, size_t block) {
    const size_t begin = std::min(block * kBlock, samples.size());
    return samples.subspan(begin, std::min(kBlock, samples.size() - begin));
}

}  // namespace

VoiceDetector::VoiceDetector() {
    auto file = find_preprocessor(kGraph);
    auto graph = file ? make_session(*file, false, kStepThreads) : base::fail("файла нет");
    if (graph)
        graph_ = std::move(*graph);
    else
        base::log_warn("{}: {}. Паузы не пропускаю", kGraph, graph.error().text);
}

std::vector<float> VoiceDetector::chances(std::span<const float> samples, size_t first, size_t count) const {
    if (graph_) {
        auto answer = ask(samples, first, count);
        if (answer) return std::move(*answer);
        base::log_warn("{}: {}. Паузы не пропускаю", kGraph, answer.error().text);
    }
    std::vector<float> chances;
    for (size_t i = 0; i < count; ++i)
        chances.push_back(is_sound(block_at(samples, first + i)) ? 1.0f : 0.0f);
    return chances;
}

// The blocks lie in rows that the model walks along together, each after a run-up through the sound before
// it.
base::Result<std::vector<float>> VoiceDetector::ask(std::span<const float> samples, size_t first,
                                                    size_t count) const {
    constexpr size_t kInput = kBefore + kBlock;
    const size_t rows = std::clamp<size_t>(count / kShortestRow, 1, kRows);
    const size_t length = (count + rows - 1) / rows;
    const size_t run_up = rows > 1 ? kRunUp : std::min(first, kRunUp);
    const size_t begin = (first - std::min(first, run_up)) * kBlock;
    const float gain =
        gain_for(samples.subspan(begin, std::min((first + count) * kBlock, samples.size()) - begin));

    const int64_t rate[] = {base::kSpeechRate};
    const Tensor rate_tensor = Tensor::view(rate, {});
    std::vector<float> input(rows * kInput), memory(2 * rows * kMemory), chances(rows * length);
    const auto height = static_cast<int64_t>(rows);
    const Tensor x = Tensor::view(input, {height, kInput}),
                 state = Tensor::view(memory, {2, height, kMemory});
    for (size_t step = 0; step < run_up + length; ++step) {
        for (size_t row = 0; row < rows; ++row) {
            const ptrdiff_t block = static_cast<ptrdiff_t>(first + row * length + step - run_up);
            const ptrdiff_t from = block * static_cast<ptrdiff_t>(kBlock) - static_cast<ptrdiff_t>(kBefore);
            for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(kInput); ++i) {
                const bool heard = from + i >= 0 && from + i < std::ssize(samples);
                input[row * kInput + i] = heard ? std::clamp(samples[from + i] * gain, -1.0f, 1.0f) : 0.0f;
            }
        }
        auto outputs =
            graph_->run({{"input", &x}, {"state", &state}, {"sr", &rate_tensor}}, {"output", "stateN"});
        if (!outputs) return base::pass(outputs);
        auto chance = (*outputs)[0].floats(), next = (*outputs)[1].floats();
        if (!chance) return base::pass(chance);
        if (!next) return base::pass(next);
        if (chance->size() != rows || next->size() != memory.size())
            return base::fail("неожиданная форма выхода");
        std::ranges::copy(*next, memory.begin());
        for (size_t row = 0; step >= run_up && row < rows; ++row)
            chances[row * length + step - run_up] = (*chance)[row];
    }
    chances.resize(count);
    return chances;
}

// ---- SpeechFinder

float SpeechFinder::chance(size_t block) {
    if (block >= section_ + chances_.size()) {
        section_ = block;
        chances_ = detector_.chances(samples_, block, std::min(kSection, blocks_ - block));
    }
    return chances_[block - section_];
}

std::optional<Stretch> SpeechFinder::next() {
    std::optional<Stretch> found;  // in blocks
    for (; block_ < blocks_ && !cancel_.is_set(); ++block_) {
        const bool speaks = chance(block_) > (found && found->end == block_ ? kGoesOn : kBegins);
        if (speaks)
            found = {found ? found->begin : block_, block_ + 1};
        else if (found && block_ - found->end >= kPause)
            break;
    }
    if (!found) return std::nullopt;
    const size_t begin = (found->begin - std::min(found->begin, kGrid - 1)) / kGrid * kGrid;
    return Stretch{begin * kBlock, std::min((found->end + kMargin) * kBlock, samples_.size())};
}

}  // namespace asr
