#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>

#include "config/config.h"
#include "platform/desktop.h"
#include "shell/shell.h"

namespace shell {

namespace {

constexpr int kRate = 44100;

struct Note {
    double at, seconds, hertz, volume;
};
struct Melody {
    const char* name;
    size_t frames;
    std::span<const Note> notes;
};

constexpr Note kStart[] = {{0.00, 0.22, 587.33, 0.30}, {0.09, 0.31, 880.00, 0.34}};
constexpr Note kStop[] = {{0.00, 0.24, 880.00, 0.30}, {0.10, 0.36, 587.33, 0.34}};
constexpr Note kDone[] = {{0.00, 0.90, 523.25, 0.22}, {0.12, 1.00, 659.25, 0.22}, {0.24, 1.30, 783.99, 0.26}};

constexpr Melody kMelodies[] = {{"Start", 17534, kStart}, {"Stop", 20215, kStop}, {"Done", 68117, kDone}};

// Two soft partials that swell in 5 ms and fade to nothing at the note's end.
double tone(const Note& note, double time) {
    double t = time - note.at;
    if (t < 0 || t >= note.seconds) return 0;
    double phase = 2 * std::numbers::pi * note.hertz * t;
    double fade = 1 - t / note.seconds;
    return note.volume * std::min(1.0, t / 0.005) * fade * fade *
           (std::sin(phase) + 0.25 * std::sin(2 * phase));
}

void append_number(std::string& bytes, uint32_t value, int size) {
    for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> (8 * i));
}

std::string wav_of(const Melody& melody) {
    auto data_size = static_cast<uint32_t>(melody.frames * 2);
    std::string wav = "RIFF";
    append_number(wav, 36 + data_size, 4);
    wav += "WAVEfmt ";
    append_number(wav, 16, 4);
    append_number(wav, 1, 2);  // PCM
    append_number(wav, 1, 2);  // mono
    append_number(wav, kRate, 4);
    append_number(wav, kRate * 2, 4);
    append_number(wav, 2, 2);
    append_number(wav, 16, 2);
    wav += "data";
    append_number(wav, data_size, 4);
    for (size_t frame = 0; frame < melody.frames; ++frame) {
        double sample = 0;
        for (const Note& note : melody.notes) sample += tone(note, double(frame) / kRate);
        append_number(wav, static_cast<uint16_t>(static_cast<int16_t>(std::clamp(sample, -1.0, 1.0) * 32767)),
                      2);
    }
    return wav;
}

}  // namespace

void play_ui_sound(UiSound sound) {
    // Never freed: a job may end while the program does.
    static const auto& wavs =
        *new auto(std::to_array({wav_of(kMelodies[0]), wav_of(kMelodies[1]), wav_of(kMelodies[2])}));
    auto index = static_cast<size_t>(sound);
    platform::play_sound(kMelodies[index].name, wavs[index]);
}

void play_ui_sound_if_on(UiSound sound) {
    if (config::is_on(config::load(), "sounds.enabled", true)) play_ui_sound(sound);
}

}  // namespace shell
