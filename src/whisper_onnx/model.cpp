#include "whisper_onnx/model.h"

#include <chrono>
#include <thread>

namespace whisper_onnx {

using asr::Session;
using asr::Tensor;

base::Result<Scores> Scores::of(Tensor logits) {
    Scores scores;
    const std::vector<int64_t>& shape = logits.shape();
    if (shape.size() != 3 || shape[0] < 1 || shape[1] < 1 || shape[2] < 1)
        return base::fail("неожиданная форма выхода logits");
    scores.length_ = static_cast<size_t>(shape[1]);
    scores.width_ = static_cast<size_t>(shape[2]);
    if (auto values = logits.floats(scores.widened_); !values) return base::pass(values);
    scores.logits_ = std::move(logits);
    return scores;
}

std::span<const float> Scores::all() const {
    return widened_.empty() ? *logits_.floats() : std::span<const float>(widened_);
}

void Model::let_phrases_pass(const asr::RunStopper& stopper) const {
    while (phrases_ > 0 && !stopper.stopped()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

base::Result<Tensor> Model::encode(std::span<const float> window, size_t lead, const asr::Speaker* speaker,
                                   const asr::RunStopper& stopper) const {
    constexpr size_t kSecond = kWindow / 30, kFading = 4 * kSecond;  // until the silence is like any other
    constexpr size_t kWorthIt = 5 * kSecond;
    std::unique_lock lock(encoding_);
    while (!speaker && phrases_ > 0 && !stopper.stopped()) {
        lock.unlock();
        let_phrases_pass(stopper);
        lock.lock();
    }
    const size_t end = (window.size() + kFading + kSecond - 1) / kSecond * kSecond;
    if (!speaker || !speaker->hurry || !graphs_.encoder.takes_any_length() || end >= kWindow)
        return hear(window, lead, kWindow, stopper);
    if (end + kWorthIt < quiet_from_) {
        auto states = hear(window, lead, kWindow, stopper);
        if (!states) return states;
        quiet_ = Tensor::joined({&*states, 1});
        quiet_from_ = end;
        return states;
    }
    const size_t length = std::max(end, quiet_from_);
    auto states = hear(window, lead, length, stopper);
    if (!states && !states.error().cancelled()) return hear(window, lead, kWindow, stopper);
    if (!states || length == kWindow) return states;
    const int64_t count = quiet_.shape()[1], width = quiet_.shape()[2], heard = states->shape()[1];
    Tensor parts[] = {std::move(*states), quiet_.part(heard * width, {1, count - heard, width})};
    return Tensor::joined(parts, 1);
}

base::Result<Tensor> Model::hear(std::span<const float> window, size_t lead, size_t length,
                                 const asr::RunStopper& stopper) const {
    const Session& preprocessor = graphs_.preprocessor;
    if (preprocessor.outputs().empty()) return base::fail("препроцессор не вернул выход");
    std::vector<float> padded(lead);
    padded.insert(padded.end(), window.begin(), window.end());
    padded.resize(length);
    const auto samples = static_cast<int64_t>(length);
    const Tensor waves = Tensor::view(padded, {1, samples}), lengths = Tensor::view({&samples, 1}, {1});
    const std::vector<asr::Port>& ports = preprocessor.inputs();
    std::vector<Session::Input> inputs = {{ports.empty() ? "waveforms" : ports[0].name, &waves}};
    if (ports.size() > 1) inputs.push_back({ports[1].name, &lengths});
    auto features = preprocessor.run(inputs, {preprocessor.outputs()[0].name}, &stopper);
    if (!features) return base::pass(features);
    return graphs_.encoder.run(features->front(), stopper);
}

base::Result<Scores> Model::read(std::span<const int64_t> texts, const Tensor& states, Memory& memory,
                                 const asr::RunStopper& stopper) const {
    return run(graphs_.decoder, texts, states.shape().front(), &states, memory, stopper);
}

base::Result<Scores> Model::read_on(std::span<const int64_t> tokens, const Tensor& states, Memory& memory,
                                    const asr::RunStopper& stopper) const {
    return run(graphs_.decoder_with_past, tokens, std::ssize(tokens), past_takes_states_ ? &states : nullptr,
               memory, stopper);
}

base::Result<Scores> Model::run(const Session& decoder, std::span<const int64_t> texts, int64_t rows,
                                const Tensor* states, Memory& memory, const asr::RunStopper& stopper) const {
    constexpr std::string_view kPresent = "present.", kPast = "past_key_values.";
    if (memory.of_file) let_phrases_pass(stopper);
    const int64_t length = std::ssize(texts) / rows;
    const Tensor ids = Tensor::view(texts, {rows, length});
    std::vector<int64_t> positions;
    for (int64_t i = 0; i < length; ++i) positions.push_back(memory.position++);
    const Tensor position_tensor = Tensor::view(positions, {length});
    std::vector<Session::Input> inputs = {{"input_ids", &ids}};
    if (states) inputs.push_back({"encoder_hidden_states", states});
    if (decoder.input("cache_position")) inputs.push_back({"cache_position", &position_tensor});
    for (const auto& [name, tensor] : memory.cache) inputs.push_back({name, &tensor});
    std::vector<std::string> names;
    for (const asr::Port& port : decoder.outputs()) names.push_back(port.name);
    auto outputs = decoder.run(inputs, names, &stopper);
    if (!outputs) return base::pass(outputs);

    base::Result<Scores> scores = base::fail("модель не вернула logits");
    for (size_t i = 0; i < names.size(); ++i) {
        if (names[i] == "logits")
            scores = Scores::of(std::move((*outputs)[i]));
        else if (names[i].starts_with(kPresent))
            memory.cache.insert_or_assign(std::string(kPast) + names[i].substr(kPresent.size()),
                                          std::move((*outputs)[i]));
    }
    return scores;
}

}  // namespace whisper_onnx
