#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "asr/asr.h"
#include "asr/session.h"
#include "whisper_onnx/encoder.h"

namespace whisper_onnx {

constexpr size_t kWindow = 480000;  // samples that the model hears at once
constexpr size_t kLead = 4800;      // of them are silence: it misses words that begin with the sound
constexpr size_t kLongest = kWindow - kLead;

// The scores of all tokens to come next, for each row of texts after each of its tokens.
class Scores {
public:
    static base::Result<Scores> of(asr::Tensor logits);
    std::span<const float> after(size_t row, size_t position) const {
        return all().subspan((row * length_ + position) * width_, width_);
    }
    std::span<const float> last(size_t row) const { return after(row, length_ - 1); }

private:
    std::span<const float> all() const;
    asr::Tensor logits_;
    std::vector<float> widened_;  // when the model calculates in half precision
    size_t length_ = 0, width_ = 0;
};

// What the decoder remembers of the texts it has read: keys and values by the input's name.
struct Memory {
    std::map<std::string, asr::Tensor> cache{};
    int64_t position = 0;  // tokens of each row
    bool of_file = false;  // then live phrases go first
};

// The graphs of a model. Several threads may use them at once.
class Model {
public:
    struct Graphs {
        asr::Session preprocessor;
        Encoder encoder;
        asr::Session decoder, decoder_with_past;
    };
    explicit Model(Graphs graphs)
        : graphs_(std::move(graphs)),
          past_takes_states_(graphs_.decoder_with_past.input("encoder_hidden_states") != nullptr) {}

    // While this lives, a speaker's phrase has the processor to itself and the windows of files wait: on a
    // slow computer the text of a call would else come later and later.
    auto turn_of(const asr::Speaker* speaker) const {
        const int phrases = speaker ? 1 : 0;
        phrases_ += phrases;
        return base::ScopeGuard([this, phrases] { phrases_ -= phrases; });
    }

    // What the model hears in a window after so much silence: [1, states, width], always those of 30 s. In a
    // hurry the model hears what is silent after it only once, and keeps its states; a few more words are
    // wrong then.
    base::Result<asr::Tensor> encode(std::span<const float> window, size_t lead, const asr::Speaker* speaker,
                                     const asr::RunStopper& stopper) const;

    // Rows of equally long texts, each over its own row of states.
    base::Result<Scores> read(std::span<const int64_t> texts, const asr::Tensor& states, Memory& memory,
                              const asr::RunStopper& stopper) const;
    // The next token of each row.
    base::Result<Scores> read_on(std::span<const int64_t> tokens, const asr::Tensor& states, Memory& memory,
                                 const asr::RunStopper& stopper) const;

private:
    base::Result<asr::Tensor> hear(std::span<const float> window, size_t lead, size_t length,
                                   const asr::RunStopper& stopper) const;
    void let_phrases_pass(const asr::RunStopper& stopper) const;
    base::Result<Scores> run(const asr::Session& decoder, std::span<const int64_t> texts, int64_t rows,
                             const asr::Tensor* states, Memory& memory, const asr::RunStopper& stopper) const;

    const Graphs graphs_;
    const bool past_takes_states_;
    mutable std::mutex encoding_;  // one at a time: it keeps all cores busy and takes the most memory
    mutable std::atomic<int> phrases_ = 0;
    mutable asr::Tensor quiet_;  // states of a window that was silent from there on
    mutable size_t quiet_from_ = kWindow;
};

}  // namespace whisper_onnx
