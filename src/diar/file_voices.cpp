#include <malloc.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <compare>

#include "base/sound.h"
#include "diar/embed.h"

namespace diar {

namespace {

using base::kSpeechRate;
constexpr size_t kWindow = 10 * kSpeechRate;          // the segmentation model hears so much at once
constexpr size_t kLongestGap = 3 * kSpeechRate / 10;  // a speaker's pause that doesn't end his turn
constexpr size_t kShortestTurn = 2 * kSpeechRate / 10;
constexpr size_t kEnoughAlone = kSpeechRate / 2;

// Who of the window's three speakers is heard in each of the model's classes, one bit each.
constexpr std::array<uint8_t, 7> kClasses = {0b000, 0b001, 0b010, 0b100, 0b011, 0b101, 0b110};

// Ten seconds of the recording, cut into the frames that the model answers for.
struct Window {
    std::span<const float> samples;   // fewer in the last one
    size_t frames = 0;                // in ten seconds
    std::vector<uint8_t> speakers{};  // of each frame within the sound

    size_t sample_at(size_t frame) const { return std::min(frame * kWindow / frames, samples.size()); }
    std::strong_ordering compare(size_t frame_count, size_t sample_count) const {
        return frame_count * kWindow <=> sample_count * frames;
    }
};

struct Run {  // frames, the end not included
    size_t first = 0;
    size_t end = 0;
};

base::Result<Window> segment(const asr::Session& model, std::span<const float> samples) {
    std::vector<float> whole(samples.begin(), samples.end());
    whole.resize(kWindow);
    asr::Tensor input = asr::Tensor::view(std::span<const float>(whole), {1, 1, kWindow});
    auto outputs = model.run({{model.inputs().front().name, &input}}, {model.outputs().front().name});
    if (!outputs) return base::pass(outputs);
    std::vector<float> widened;
    auto scores = outputs->front().floats(widened);
    if (!scores) return base::pass(scores);
    if (scores->size() < kClasses.size() || scores->size() % kClasses.size() != 0)
        return base::fail("модель разделения голосов ответила неожиданно");

    Window window{samples, scores->size() / kClasses.size()};
    for (size_t frame = 0; frame < window.frames; ++frame) {
        if ((2 * frame + 1) * kWindow >= 2 * window.frames * samples.size())
            break;  // its middle is past the end
        auto row = scores->subspan(frame * kClasses.size(), kClasses.size());
        window.speakers.push_back(kClasses[std::ranges::max_element(row) - row.begin()]);
    }
    return window;
}

std::vector<Run> runs_of(const Window& window, uint8_t bit) {
    std::vector<Run> runs;
    for (size_t frame = 0; frame < window.speakers.size(); ++frame) {
        if (!(window.speakers[frame] & bit)) continue;
        bool goes_on = !runs.empty() && window.compare(frame - runs.back().end, kLongestGap) <= 0;
        if (goes_on)
            runs.back().end = frame + 1;
        else
            runs.push_back({frame, frame + 1});
    }
    std::erase_if(runs, [&](Run run) { return window.compare(run.end - run.first, kShortestTurn) < 0; });
    return runs;
}

// Who only throws in a word takes nothing over.
std::vector<size_t> changes_in(const Window& window) {
    struct Turn {
        Run run;
        uint8_t bit;
    };
    std::vector<Turn> turns;
    for (uint8_t bit : {0b001, 0b010, 0b100})
        for (Run run : runs_of(window, bit))
            if (window.compare(run.end - run.first, kEnoughAlone) >= 0) turns.push_back({run, bit});
    std::ranges::stable_sort(turns, {}, [](const Turn& turn) { return turn.run.first; });
    std::vector<size_t> changes;
    const Turn* last = nullptr;
    for (const Turn& turn : turns) {
        if (last && turn.run.end <= last->run.end) continue;
        if (last && turn.bit != last->bit)
            changes.push_back(window.sample_at((last->run.end + turn.run.first) / 2));
        last = &turn;
    }
    return changes;
}

struct Speaker {
    uint8_t bit = 0;
    std::vector<Run> runs;
};

// In the order in which they are heard: the numbers that the user sees follow from it.
std::vector<Speaker> speakers_of(const Window& window) {
    std::vector<Speaker> speakers;
    for (uint8_t bit : {0b001, 0b010, 0b100})
        if (auto runs = runs_of(window, bit); !runs.empty()) speakers.push_back({bit, std::move(runs)});
    std::ranges::stable_sort(speakers, {}, [](const Speaker& speaker) { return speaker.runs.front().first; });
    return speakers;
}

// Where he speaks alone, if that is enough.
std::vector<float> sound_of(const Window& window, const Speaker& speaker) {
    std::vector<float> alone, all;
    for (Run run : speaker.runs) {
        for (size_t frame = run.first; frame < run.end; ++frame) {
            auto from = window.samples.begin() + static_cast<std::ptrdiff_t>(window.sample_at(frame));
            auto to = window.samples.begin() + static_cast<std::ptrdiff_t>(window.sample_at(frame + 1));
            all.insert(all.end(), from, to);
            if (window.speakers[frame] == speaker.bit) alone.insert(alone.end(), from, to);
        }
    }
    return alone.size() < kEnoughAlone ? all : alone;
}

base::Result<FileVoices> voices_of_window(const SpeakerModels& models, std::span<const float> samples,
                                          size_t offset, const base::CancelFlag& cancel) {
    if (cancel.is_set()) return base::fail_cancelled();
    auto window = segment(models.segmentation, samples);
    if (!window) return base::pass(window);
    auto seconds = [&](size_t frame) {
        return static_cast<float>(static_cast<double>(offset + window->sample_at(frame)) / kSpeechRate);
    };
    FileVoices found;
    for (const Speaker& speaker : speakers_of(*window)) {
        const std::vector<float> sound = sound_of(*window, speaker);
        DiarPhrase voice{.start = seconds(speaker.runs.front().first)};
        voice.end = voice.start;
        for (Run run : speaker.runs) {
            voice.end += seconds(run.end) - seconds(run.first);
            found.turns.push_back(
                {seconds(run.first), seconds(run.end), static_cast<uint32_t>(found.voices.size())});
        }
        for (auto [model, hearing, embedding] :
             {std::tuple{&models.cl, kClHearing, &voice.cl}, std::tuple{&models.xv, kXvHearing, &voice.xv}}) {
            if (cancel.is_set()) return base::fail_cancelled();
            auto computed = embed(*model, sound, hearing);
            if (!computed) return base::pass(computed);
            *embedding = std::move(*computed);
        }
        found.voices.push_back(std::move(voice));
    }
    return found;
}

// The first failure ends it. Only the caller's thread reports the progress.
base::Result<> work_off(size_t count, const std::function<base::Result<>(size_t)>& work,
                        const std::function<void(float)>& on_progress) {
    constexpr size_t kMostThreads = 4;  // each needs some 60 MB for the models' work
    std::atomic<size_t> done = 0;
    std::atomic<bool> failed = false;
    base::Result<> result;
    const auto caller = std::this_thread::get_id();
    const size_t threads = std::min(kMostThreads, static_cast<size_t>(asr::cpu_threads()));
    base::side_by_side("kv-voices", threads, count, [&](size_t piece) {
        if (failed) return;
        if (auto ended = work(piece); !ended) {
            if (!failed.exchange(true)) result = std::move(ended);
            return;
        }
        ++done;
        if (on_progress && std::this_thread::get_id() == caller)
            on_progress(static_cast<float>(done) / static_cast<float>(count));
    });
    if (result && done < count) return base::fail_text(base::kInternalError);
    if (result && on_progress) on_progress(1);
    return result;
}

}  // namespace

base::Result<VoiceChanges> VoiceChanges::open(const models::DiarizationFiles& files) {
    auto model = open_model(files.segmentation, false);
    if (!model) return base::pass(model);
    return VoiceChanges(std::move(*model));
}

base::Result<std::vector<size_t>> VoiceChanges::in(std::span<const float> phrase) const {
    std::vector<size_t> changes;
    for (size_t first = 0;;) {
        auto window = segment(segmentation_, phrase.subspan(first, std::min(kWindow, phrase.size() - first)));
        if (!window) return base::pass(window);
        for (size_t change : changes_in(*window))  // the voice before may still be heard in its beginning
            if (first == 0 || change >= kEnoughAlone) changes.push_back(first + change);
        if (first + kWindow >= phrase.size()) return changes;
        // Windows don't know each other's voices: the next one begins with that which speaks at the end.
        first = std::max(changes.empty() ? 0 : changes.back(), first + kWindow / 2);
    }
}

base::Result<FileVoices> find_voices(const SpeakerModels& models, std::span<const float> samples,
                                     const base::CancelFlag& cancel,
                                     const std::function<void(float)>& on_progress) {
    std::vector<FileVoices> windows((samples.size() + kWindow - 1) / kWindow);
    auto work = [&](size_t i) -> base::Result<> {
        const size_t offset = i * kWindow;
        auto found = voices_of_window(
            models, samples.subspan(offset, std::min(kWindow, samples.size() - offset)), offset, cancel);
        if (!found) return base::pass(found);
        windows[i] = std::move(*found);
        return {};
    };
    base::ScopeGuard trim([] { malloc_trim(0); });  // what the models worked in goes back to the system
    if (auto done = work_off(windows.size(), work, on_progress); !done) return base::pass(done);

    FileVoices all;
    for (FileVoices& window : windows) {
        for (VoiceTurn turn : window.turns) {
            turn.voice += static_cast<uint32_t>(all.voices.size());
            all.turns.push_back(turn);
        }
        std::ranges::move(window.voices, std::back_inserter(all.voices));
    }
    std::ranges::stable_sort(all.turns, {}, &VoiceTurn::start);
    return all;
}

}  // namespace diar
