#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "asr/asr.h"
#include "asr/voice.h"
#include "asr/windows.h"
#include "base/result.h"
#include "base/threads.h"
#include "whisper_onnx/model.h"
#include "whisper_onnx/special.h"
#include "whisper_onnx/tokens.h"
#include "whisper_onnx/writer.h"

namespace whisper_onnx {

// What all who listen share.
struct Parts {
    Parts(Model::Graphs graphs, Tokens own_tokens, Special own_special)
        : model(std::move(graphs)), tokens(std::move(own_tokens)), special(std::move(own_special)) {}

    const Model model;
    const Tokens tokens;
    const Special special;
    const Writer writer{model, tokens, special};
    const asr::VoiceDetector voices;
};

// One recording or phrase becomes words.
class Listener {
public:
    Listener(const Parts& parts, asr::Speaker* speaker);

    base::Result<asr::Segments> transcribe(std::span<const float> samples, int pieces_at_once,
                                           const asr::AsrProgress& progress, const base::CancelFlag& cancel);

private:
    // What is known of windows before they are heard.
    struct Known {
        std::optional<int64_t> language{};  // for certain
        int64_t around = 0;                 // the language before them; 0: none yet
        bool left_out = false;              // the model passed over them when it heard more at once
    };
    // A part of a window that is written down by itself.
    struct Share {
        asr::Window window;
        int64_t language;
    };
    struct Heard {
        Text text;
        std::vector<Share> shares;  // when there are several languages: the text is empty then
        bool unproven = false;      // maybe nobody speaks
    };

    Known known() const;
    // Words of each window.
    base::Result<std::vector<asr::Segments>> hear(std::span<const asr::Window> windows, const Known& known,
                                                  const asr::RunStopper& stopper);
    base::Result<std::vector<Heard>> write_down(std::span<const asr::Window> windows, const Known& known,
                                                const asr::RunStopper& stopper);
    base::Result<asr::Tensor> encode(std::span<const asr::Window> windows,
                                     const asr::RunStopper& stopper) const;
    bool begins_unsurely(const Heard& heard, const asr::Window& window) const;
    base::Result<> write_again(Text& text, const asr::Window& window, const asr::RunStopper& stopper) const;
    base::Result<asr::Segments> hear_shares(std::span<const Share> shares, const asr::RunStopper& stopper);
    base::Result<asr::Segments> words_in(Heard& heard, const asr::Window& window,
                                         const asr::RunStopper& stopper);
    base::Result<asr::Segments> hear_left_out(const asr::Window& window, float start, float end,
                                              int64_t language, const asr::RunStopper& stopper);

    std::vector<float> language_chances(std::span<const float> scores) const;  // in the order of special_
    size_t choose_language(std::span<const float> chances, const asr::Window& window, const Known& known);
    base::Result<std::vector<Share>> shares_of(const asr::Window& window, const Known& known,
                                               std::span<const float> scores, const asr::Tensor& states,
                                               const asr::RunStopper& stopper);
    base::Result<std::vector<float>> chances_in(asr::Stretch stretch, const asr::Tensor& states,
                                                const asr::RunStopper& stopper) const;

    const Model& model_;
    const Tokens& tokens_;
    const Special& special_;
    const Writer& writer_;
    const asr::VoiceDetector& voices_;
    asr::Speaker* const speaker_;
    std::atomic<int64_t> spoken_ = 0;  // the speaker's language so far; 0: nobody asks for it
};

}  // namespace whisper_onnx
