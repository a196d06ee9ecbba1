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
constexpr size_t kMemory = 128;       // numbers that it hands from block to block, twice
constexpr size_t kRunUp = 32;         // blocks until that memory is what a longer past would have made it
constexpr size_t kRows = 8;           // looked at side by side
constexpr size_t kShortestRow = 128;  // blocks
constexpr size_t kSection = 4096;     // blocks, 131 s
constexpr size_t kInput = kBefore + kBlock;

constexpr float kBegins = 0.5f, kGoesOn = 0.35f;  // chances
constexpr size_t kPause = 15;                     // blocks, 0.48 s; shorter ones belong to the speech
constexpr size_t kMargin = 6;                     // of the sound after it
constexpr size_t kGrid = 5;  // blocks: speech begins on a frame of every model, 4 to 8 blocks early

bool is_sound(std::span<const float> samples) {
    constexpr float kLastBit = 1.0f / 32768;
    return std::ranges::any_of(samples, [](float sample) { return std::abs(sample) > kLastBit; });
}

std::span<const float> block_at(std::span<const float> samples, size_t block) {
    const size_t begin = std::min(block * kBlock, samples.size());
    return samples.subspan(begin, std::min(kBlock, samples.size() - begin));
}

bool is_speech(float chance, bool after_speech) {
    return chance > (after_speech ? kGoesOn : kBegins);
}

float level_of(std::span<const float> block) {
    float sum = 0;
    for (float sample : block) sum += sample * sample;
    return std::sqrt(sum / static_cast<float>(block.size()));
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

float VoiceDetector::chance(std::span<const float> block, Past& past) {
    if (graph_) {
        auto answer = hear({&block, 1}, past);
        if (answer) return answer->front();
        base::log_warn("{}: {}. Паузы не пропускаю", kGraph, answer.error().text);
        graph_.reset();  // it would fail thirty times a second
    }
    return is_sound(block) ? 1.0f : 0.0f;
}

// The blocks lie in rows that the model walks along together, each after a run-up through the sound before
// it.
base::Result<std::vector<float>> VoiceDetector::ask(std::span<const float> samples, size_t first,
                                                    size_t count) const {
    const size_t rows = std::clamp<size_t>(count / kShortestRow, 1, kRows);
    const size_t length = (count + rows - 1) / rows;
    const size_t run_up = rows > 1 ? kRunUp : std::min(first, kRunUp);
    std::vector<float> chances(rows * length);
    std::vector<std::span<const float>> blocks(rows);
    Past past(rows);
    for (size_t step = 0; step < run_up + length; ++step) {
        for (size_t row = 0; row < rows; ++row) {
            const size_t block = first + row * length + step;
            if (block >= run_up) blocks[row] = block_at(samples, block - run_up);
        }
        auto heard = hear(blocks, past);
        if (!heard) return heard;
        for (size_t row = 0; step >= run_up && row < rows; ++row)
            chances[row * length + step - run_up] = (*heard)[row];
    }
    chances.resize(count);
    return chances;
}

VoiceDetector::Past::Past(size_t rows) : sound(rows * kInput), memory(rows * 2 * kMemory), loudest(rows) {}

// The model is sure of speech at usual levels only. How much louder a block has to be follows the loudest of
// the last seconds: neither a long silence nor somebody nearer to the microphone hides a voice.
base::Result<std::vector<float>> VoiceDetector::hear(std::span<const std::span<const float>> blocks,
                                                     Past& past) const {
    constexpr float kUsual = 0.1f, kMost = 30;
    constexpr float kFading = 0.989f;  // to a half in 2 s
    const size_t rows = blocks.size();
    std::vector<float> input(rows * kInput);
    for (size_t row = 0; row < rows; ++row) {
        const std::span sound = std::span(past.sound).subspan(row * kInput, kInput);
        const std::span block = sound.subspan(kBefore);
        std::ranges::copy(sound.last(kBefore), sound.begin());
        std::ranges::fill(block, 0.0f);
        std::ranges::transform(blocks[row], block.begin(),
                               [](float sample) { return std::isfinite(sample) ? sample : 0; });
        float& loudest = past.loudest[row];
        loudest = std::max(level_of(block), loudest * kFading);
        const float gain = std::clamp(kUsual / std::max(loudest, 1e-9f), 1.0f, kMost);
        std::ranges::transform(sound, input.begin() + static_cast<ptrdiff_t>(row * kInput),
                               [=](float sample) { return std::clamp(sample * gain, -1.0f, 1.0f); });
    }

    const auto height = static_cast<int64_t>(rows);
    const int64_t rate[] = {base::kSpeechRate};
    const Tensor x = Tensor::view(input, {height, kInput}), rate_tensor = Tensor::view(rate, {}),
                 state = Tensor::view(past.memory, {2, height, kMemory});
    auto outputs =
        graph_->run({{"input", &x}, {"state", &state}, {"sr", &rate_tensor}}, {"output", "stateN"});
    if (!outputs) return base::pass(outputs);
    auto chance = (*outputs)[0].floats(), next = (*outputs)[1].floats();
    if (!chance) return base::pass(chance);
    if (!next) return base::pass(next);
    if (chance->size() != rows || next->size() != past.memory.size())
        return base::fail("неожиданная форма выхода");
    std::ranges::copy(*next, past.memory.begin());
    return std::vector<float>(chance->begin(), chance->end());
}

// ---- LiveVoice

// Most of a call's far side is digital silence. Once the model has forgotten what was before, it needs to
// hear no more of that.
bool LiveVoice::speaks(std::span<const float> block) {
    silent_blocks_ = is_sound(block) ? 0 : silent_blocks_ + 1;
    if (silent_blocks_ > kRunUp) return speaks_ = false;
    if (!detector_) detector_.emplace();
    return speaks_ = is_speech(detector_->chance(block, past_), speaks_);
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
        if (is_speech(chance(block_), found && found->end == block_))
            found = {found ? found->begin : block_, block_ + 1};
        else if (found && block_ - found->end >= kPause)
            break;
    }
    if (!found) return std::nullopt;
    const size_t begin = (found->begin - std::min(found->begin, kGrid - 1)) / kGrid * kGrid;
    return Stretch{begin * kBlock, std::min((found->end + kMargin) * kBlock, samples_.size())};
}

}  // namespace asr
