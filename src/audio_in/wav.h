#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "base/result.h"

// The WAV files of a recording: mono, 16,000 samples a second, 16 bits.
namespace audio_in {

namespace fs = std::filesystem;

int16_t to_pcm16(float sample);  // held in range; NaN gives 0
float seconds_of(uint64_t samples);

// "<stem>.<name>.wav" beside the recording; the names are "mic", "sys" and "mic.clean".
fs::path wav_track_path(const fs::path& recording, std::string_view name);

class WavWriter {
public:
    static base::Result<WavWriter> create(const fs::path& file);

    base::Result<> write(std::span<const float> samples);
    base::Result<> flush();       // readers see all that was written
    base::Result<> checkpoint();  // and so does the header
    base::Result<> finalize();    // and it is on the disk
    uint64_t samples() const { return written_ + buffer_.size(); }

private:
    base::Fd fd_;
    std::vector<int16_t> buffer_;
    uint64_t written_ = 0;
};

// Reads up to the end of the file whatever the header says: after a crash that is behind.
class WavReader {
public:
    static base::Result<WavReader> open(const fs::path& file);

    uint64_t samples() const { return samples_; }  // when it was opened
    // What lies behind the file's end is silence.
    base::Result<> read(uint64_t first, std::span<float> samples) const;

private:
    fs::path file_;
    base::Fd fd_;
    uint64_t data_offset_ = 0, samples_ = 0;
};

std::optional<float> wav_seconds(const fs::path& file);  // nothing when it isn't such a file

// How loud the user wants a side in a mix, 0 to 2; the keys are "mixer.mic" and "mixer.sys".
double mixer_gain(const base::Json& settings, std::string_view key);

struct MixInput {
    fs::path file;
    float gain = 1;
    uint64_t delay = 0;                 // samples that a filter put in front
    std::optional<uint64_t> samples{};  // the length before that filter
};
// Mixes the inputs into a file as long as the longest, which appears only when it is whole. Answers its
// seconds.
base::Result<float> pcm_to_wav(const std::vector<MixInput>& inputs, const fs::path& output);

}  // namespace audio_in
