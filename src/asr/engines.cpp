#include "asr/engines.h"

#include <algorithm>

#include "asr/pieces.h"
#include "base/sound.h"

namespace asr {

namespace {

constexpr int kSymbolsPerFrame = 10;
constexpr int64_t kJointRows = 8;
constexpr size_t kShortestRnnt = 400;  // samples
constexpr float kGigaamStride = 0.04f, kNemoStride = 0.08f;

// A model that lacks what its family must have.
std::unexpected<base::Error> unfit_model(std::string_view output) {
    return base::fail("модель не подходит: неожиданная форма выхода {}", output);
}

// 0 when there is no such dimension.
int64_t dimension(const Tensor& tensor, size_t index) {
    return index < tensor.shape().size() ? tensor.shape()[index] : 0;
}

// The first element of a tensor that holds lengths.
base::Result<int64_t> first_length(const Tensor& tensor, std::string_view name) {
    auto values = tensor.integers();
    if (!values) return base::pass(values);
    if (values->empty()) return unfit_model(name);
    return values->front();
}

// Whether there are frames with values, as in [1, T, D].
bool holds_window(const Tensor& output) {
    return output.shape().size() >= 3 && output.shape()[0] > 0;
}

// An output that is fed back, in the shape the model wants it in. Looks at the output's values.
base::Result<Tensor> fed_back(const Tensor& output, std::string_view name, std::vector<int64_t> shape) {
    auto values = output.floats();
    if (!values) return base::pass(values);
    int64_t count = 1;
    for (int64_t size : shape) count *= size;
    if (std::ssize(*values) != count) return unfit_model(name);
    return Tensor::view(*values, std::move(shape));
}

}  // namespace

// ---- What the three share

WindowedEngine::WindowedEngine(Session preprocessor, Vocab vocab, float frame_stride)
    : vocab_(std::move(vocab)), preprocessor_(std::move(preprocessor)), frame_stride_(frame_stride) {
    // One run doesn't keep all cores busy, four nearly do; each takes memory of its own.
    pieces_at_once = std::clamp(cpu_threads() / 2, 1, 4);
}

base::Result<Segments> WindowedEngine::transcribe_with_progress(std::span<const float> samples,
                                                                const AsrProgress& progress,
                                                                const base::CancelFlag& cancel, Speaker*) {
    auto recognise = [&](std::span<const Window> windows,
                         const RunStopper& stopper) -> base::Result<std::vector<Segments>> {
        std::vector<Segments> words;
        for (const Window& window : windows) {
            auto spoken = decode_window(window.samples, stopper);
            if (!spoken) return base::pass(spoken);
            words.push_back(tokens_to_words(vocab_, spoken->tokens, spoken->frames, frame_stride_));
        }
        return words;
    };
    return recognise_speech(samples, voices_, {.longest = kWindow, .at_once = pieces_at_once}, recognise,
                            progress, cancel);
}

base::Result<WindowedEngine::Features> WindowedEngine::features(std::span<const float> samples,
                                                                const RunStopper& stopper) const {
    const int64_t count[] = {static_cast<int64_t>(samples.size())};
    const Tensor waves = Tensor::view(samples, {1, count[0]}), length = Tensor::view(count, {1});
    auto outputs = preprocessor_.run({{"waveforms", &waves}, {"waveforms_lens", &length}},
                                     {"features", "features_lens"}, &stopper);
    if (!outputs) return base::pass(outputs);
    auto frames = first_length((*outputs)[1], "features_lens");
    if (!frames) return base::pass(frames);
    return Features{std::move((*outputs)[0]), *frames};
}

base::Result<WindowedEngine::Encoded> WindowedEngine::encode(const Session& encoder,
                                                             const EncoderNames& names,
                                                             std::span<const float> samples,
                                                             const RunStopper& stopper) const {
    auto input = features(samples, stopper);
    if (!input) return base::pass(input);
    const int64_t length[] = {input->length};
    const Tensor lengths = Tensor::view(length, {1});
    std::vector<std::string> wanted = {names.states};
    if (names.frames) wanted.emplace_back(names.frames);
    auto outputs =
        encoder.run({{names.features, &input->values}, {names.length, &lengths}}, wanted, &stopper);
    if (!outputs) return base::pass(outputs);
    auto values = outputs->front().floats();
    if (!values) return base::pass(values);
    auto frames = names.frames ? first_length(outputs->back(), names.frames) : input->length;
    if (!frames) return base::pass(frames);
    if (!holds_window(outputs->front())) return unfit_model(names.states);
    return Encoded{std::move(outputs->front()), *values, *frames};
}

// ---- GigaAM CTC

GigaamCtcEngine::GigaamCtcEngine(Session preprocessor, Session model, Vocab vocab)
    : WindowedEngine(std::move(preprocessor), std::move(vocab), kGigaamStride), model_(std::move(model)) {}

base::Result<WindowedEngine::Spoken> GigaamCtcEngine::decode_window(std::span<const float> samples,
                                                                    const RunStopper& stopper) const {
    auto scores = encode(model_, {"features", "feature_lengths", "log_probs"}, samples, stopper);
    if (!scores) return base::pass(scores);
    const int64_t width = dimension(scores->states, 2);
    const int64_t frames = std::min(dimension(scores->states, 1), (scores->frames - 1) / 4 + 1);
    Spoken spoken;
    int64_t previous = vocab_.blank;
    for (int64_t t = 0; t < frames; ++t) {
        const int64_t token = best_of(scores->values.subspan(t * width, width));
        if (token != previous && token != vocab_.blank) spoken.add(token, t);
        previous = token;
    }
    return spoken;
}

// ---- GigaAM RNN-T

GigaamRnntEngine::GigaamRnntEngine(Session preprocessor, Session encoder, Session decoder, Session joint,
                                   Vocab vocab, int64_t hidden)
    : WindowedEngine(std::move(preprocessor), std::move(vocab), kGigaamStride),
      encoder_(std::move(encoder)),
      decoder_(std::move(decoder)),
      joint_(std::move(joint)),
      hidden_(hidden) {}

base::Result<GigaamRnntEngine::Prediction> GigaamRnntEngine::rnnt_decoder_step(
    int64_t label, const Tensor& h, const Tensor& c, const RunStopper& stopper) const {
    const int64_t labels[] = {label};
    const Tensor x = Tensor::view(labels, {1, 1});
    auto outputs = decoder_.run({{"x", &x}, {"h", &h}, {"c", &c}}, {"pred", "ho", "co"}, &stopper);
    if (!outputs) return base::pass(outputs);
    auto prediction = (*outputs)[0].floats();
    if (!prediction) return base::pass(prediction);
    auto pred = fed_back((*outputs)[0], "pred", {1, std::ssize(*prediction)});
    auto next_h = fed_back((*outputs)[1], "ho", {1, 1, hidden_});
    auto next_c = fed_back((*outputs)[2], "co", {1, 1, hidden_});
    for (auto* tensor : {&pred, &next_h, &next_c})
        if (!*tensor) return base::pass(*tensor);
    return Prediction{std::move(*outputs), std::move(*pred), std::move(*next_h), std::move(*next_c)};
}

base::Result<WindowedEngine::Spoken> GigaamRnntEngine::decode_window(std::span<const float> samples,
                                                                     const RunStopper& stopper) const {
    Spoken spoken;
    if (samples.size() < kShortestRnnt) return spoken;
    auto encoded = encode(encoder_, {"features", "feature_lengths", "enc", "enc_lengths"}, samples, stopper);
    if (!encoded) return base::pass(encoded);
    const int64_t all = dimension(encoded->states, 1), width = dimension(encoded->states, 2);
    const int64_t frames = std::min(all, encoded->frames);

    const std::vector<float> zeros(hidden_);
    const Tensor start = Tensor::view(zeros, {1, 1, hidden_});
    auto prediction = rnnt_decoder_step(vocab_.blank, start, start, stopper);
    if (!prediction) return base::pass(prediction);

    std::vector<float> last_rows(kJointRows * width);
    int said_here = 0;
    for (int64_t t = 0; t < frames;) {
        auto rows = encoded->values.subspan(t * width, std::min(kJointRows, all - t) * width);
        if (rows.size() < last_rows.size()) {  // the joint wants eight frames: the last one is repeated
            auto end = std::ranges::copy(rows, last_rows.begin()).out;
            for (; end != last_rows.end(); end += width) std::copy(rows.end() - width, rows.end(), end);
            rows = last_rows;
        }
        const Tensor joint_frames = Tensor::view(rows, {kJointRows, width});
        auto joined = joint_.run({{"enc", &joint_frames}, {"pred", &prediction->pred}}, {"labels"}, &stopper);
        if (!joined) return base::pass(joined);
        auto labels = joined->front().integers();
        if (!labels) return base::pass(labels);
        const int64_t looked_at = std::min(kJointRows, frames - t);
        if (std::ssize(*labels) < looked_at) return unfit_model("labels");

        auto candidates = labels->first(looked_at);
        auto said = std::ranges::find_if(candidates, [&](int64_t label) { return label != vocab_.blank; });
        const int64_t skipped = said - candidates.begin();
        t += skipped;
        if (skipped > 0) said_here = 0;
        if (said == candidates.end()) continue;

        spoken.add(*said, t);
        prediction = rnnt_decoder_step(*said, prediction->h, prediction->c, stopper);
        if (!prediction) return base::pass(prediction);
        if (++said_here == kSymbolsPerFrame) {
            said_here = 0;
            ++t;
        }
    }
    return spoken;
}

// ---- NeMo TDT

NemoTdtEngine::NemoTdtEngine(Session preprocessor, Session encoder, Session decoder_joint, Vocab vocab,
                             std::array<StateShape, 2> states)
    : WindowedEngine(std::move(preprocessor), std::move(vocab), kNemoStride),
      encoder_(std::move(encoder)),
      decoder_joint_(std::move(decoder_joint)),
      states_(states) {}

base::Result<WindowedEngine::Spoken> NemoTdtEngine::decode_window(std::span<const float> samples,
                                                                  const RunStopper& stopper) const {
    auto encoded =
        encode(encoder_, {"audio_signal", "length", "outputs", "encoded_lengths"}, samples, stopper);
    if (!encoded) return base::pass(encoded);
    const int64_t width = dimension(encoded->states, 1), all = dimension(encoded->states, 2);
    const int64_t frames = std::min(all, encoded->frames);

    const std::vector<int64_t> shape1 = {states_[0].layers, 1, states_[0].size};
    const std::vector<int64_t> shape2 = {states_[1].layers, 1, states_[1].size};
    const std::vector<float> zeros1(shape1[0] * shape1[2]), zeros2(shape2[0] * shape2[2]);
    std::vector<Tensor> kept;  // what the states look at
    Tensor state1 = Tensor::view(zeros1, shape1), state2 = Tensor::view(zeros2, shape2);
    const size_t tokens = vocab_.texts.size();
    const int32_t one[] = {1};
    const Tensor target_length = Tensor::view(one, {1});
    int32_t last[] = {static_cast<int32_t>(vocab_.blank)};
    const Tensor target = Tensor::view(last, {1, 1});
    std::vector<float> frame(width);
    const Tensor frame_tensor = Tensor::view(frame, {1, width, 1});

    Spoken spoken;
    int said_here = 0;
    for (int64_t t = 0; t < frames;) {
        for (int64_t d = 0; d < width; ++d) frame[d] = encoded->values[d * all + t];
        auto outputs = decoder_joint_.run({{"encoder_outputs", &frame_tensor},
                                           {"targets", &target},
                                           {"target_length", &target_length},
                                           {"input_states_1", &state1},
                                           {"input_states_2", &state2}},
                                          {"outputs", "output_states_1", "output_states_2"}, &stopper);
        if (!outputs) return base::pass(outputs);
        auto scores = outputs->front().floats();
        if (!scores) return base::pass(scores);
        if (scores->size() < tokens) return unfit_model("outputs");

        const int64_t token = best_of(scores->first(tokens)), duration = best_of(scores->subspan(tokens));
        if (token != vocab_.blank) {
            spoken.add(token, t);
            auto next1 = fed_back((*outputs)[1], "output_states_1", shape1);
            if (!next1) return base::pass(next1);
            auto next2 = fed_back((*outputs)[2], "output_states_2", shape2);
            if (!next2) return base::pass(next2);
            state1 = std::move(*next1);
            state2 = std::move(*next2);
            kept = std::move(*outputs);
            last[0] = static_cast<int32_t>(token);
            ++said_here;
        }
        const bool stays = duration == 0 && token != vocab_.blank && said_here < kSymbolsPerFrame;
        if (stays) continue;
        said_here = 0;
        t += std::max<int64_t>(duration, 1);
    }
    return spoken;
}

}  // namespace asr
