#pragma once

#include <array>
#include <memory>

#include "asr/asr.h"
#include "asr/session.h"
#include "asr/voice.h"
#include "asr/words.h"

// The three families that hear speech in windows of 28 s, each of which stands for itself.
namespace asr {

constexpr size_t kWindow = 448000;  // samples

class WindowedEngine : public AsrEngine {
public:
    base::Result<Segments> transcribe_with_progress(std::span<const float> samples,
                                                    const AsrProgress& progress,
                                                    const base::CancelFlag& cancel = {},
                                                    Speaker* speaker = nullptr) final;

protected:
    // Tokens and the frames they were said at; called from several threads.
    struct Spoken {
        std::vector<int64_t> tokens, frames;
        void add(int64_t token, int64_t frame) {
            tokens.push_back(token);
            frames.push_back(frame);
        }
    };
    virtual base::Result<Spoken> decode_window(std::span<const float> samples,
                                               const RunStopper& stopper) const = 0;

    WindowedEngine(Session preprocessor, Vocab vocab, float frame_stride);

    // How a model calls what its encoder takes and gives.
    struct EncoderNames {
        const char *features, *length, *states;
        const char* frames = nullptr;  // without it they are as many as those of the features
    };
    struct Encoded {
        Tensor states;
        std::span<const float> values;  // of the states
        int64_t frames;                 // that hold speech; the states may be padded
    };
    base::Result<Encoded> encode(const Session& encoder, const EncoderNames& names,
                                 std::span<const float> samples, const RunStopper& stopper) const;

    const Vocab vocab_;

private:
    struct Features {
        Tensor values;
        int64_t length;  // frames
    };
    base::Result<Features> features(std::span<const float> samples, const RunStopper& stopper) const;

    const VoiceDetector voices_;
    const Session preprocessor_;
    const float frame_stride_;
};

// One graph with the scores of every frame.
class GigaamCtcEngine final : public WindowedEngine {
public:
    GigaamCtcEngine(Session preprocessor, Session model, Vocab vocab);

private:
    base::Result<Spoken> decode_window(std::span<const float> samples,
                                       const RunStopper& stopper) const override;
    const Session model_;
};

// Encoder, prediction network with a memory, and a joint graph that names the best label of eight frames.
class GigaamRnntEngine final : public WindowedEngine {
public:
    GigaamRnntEngine(Session preprocessor, Session encoder, Session decoder, Session joint, Vocab vocab,
                     int64_t hidden);

private:
    struct Prediction {
        std::vector<Tensor> outputs;  // what the three look at
        Tensor pred, h, c;
    };
    base::Result<Spoken> decode_window(std::span<const float> samples,
                                       const RunStopper& stopper) const override;
    base::Result<Prediction> rnnt_decoder_step(int64_t label, const Tensor& h, const Tensor& c,
                                               const RunStopper& stopper) const;
    const Session encoder_, decoder_, joint_;
    const int64_t hidden_;
};

// Encoder and a joint decoder that names a token and how many frames to move on.
class NemoTdtEngine final : public WindowedEngine {
public:
    struct StateShape {
        int64_t layers, size;
    };
    NemoTdtEngine(Session preprocessor, Session encoder, Session decoder_joint, Vocab vocab,
                  std::array<StateShape, 2> states);

private:
    base::Result<Spoken> decode_window(std::span<const float> samples,
                                       const RunStopper& stopper) const override;
    const Session encoder_, decoder_joint_;
    const std::array<StateShape, 2> states_;
};

}  // namespace asr
