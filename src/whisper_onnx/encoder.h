#pragma once

#include <string>
#include <vector>

#include "asr/session.h"

namespace whisper_onnx {

namespace fs = std::filesystem;

// The graph that hears. As its file has it, it works through 30 s of sound, however short the phrase; only
// the table of its positions ties it to that. Opened here it takes any length, if the table is found.
class Encoder {
public:
    static base::Result<Encoder> open(const fs::path& file, bool accelerate);

    // Features [1, bins, frames] become states [1, frames / 2, width].
    base::Result<asr::Tensor> run(const asr::Tensor& features, const asr::RunStopper& stopper) const;
    bool takes_any_length() const { return !positions_.values.empty(); }

private:
    struct Positions {
        std::string name{};
        std::vector<float> values{};  // a row for each state
    };
    Encoder(asr::Session session, Positions positions)
        : session_(std::move(session)), positions_(std::move(positions)) {}
    static Positions untie(std::span<char> graph);

    asr::Session session_;
    Positions positions_;
};

}  // namespace whisper_onnx
