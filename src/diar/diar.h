#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "asr/session.h"
#include "base/result.h"
#include "base/threads.h"
#include "diar/voice_base.h"
#include "models/models.h"

// Who speaks when. Sound is mono, 16,000 samples a second; times are seconds from its start.
//
//   auto models = diar::load_models(*models::diarization_files(), accelerate);
//   auto voices = diar::find_voices(*models, samples, cancel, on_progress);
//   auto speakers = diar::diarize_phrases(voices->voices, fixed_count, cut);
//   // The turn voices->turns[i] is spoken by speakers.labels[voices->turns[i].voice].
namespace diar {

// A voice as a direction: of length 1, or empty when there was too little sound.
using Embedding = std::vector<float>;

struct SpeakerModels {
    asr::Session segmentation;  // who speaks within ten seconds
    asr::Session cl;            // tells voices apart: for the clustering
    asr::Session xv;            // the space of centroids and saved voices
};
// Checks the files before it opens them.
base::Result<SpeakerModels> load_models(const models::DiarizationFiles& files, bool accelerate);

// One voice in a piece of the recording.
struct DiarPhrase {
    Embedding cl, xv;
    float start = 0;
    float end = 0;
    bool own = false;  // surely the user: his microphone heard it
};

// ---- A file

struct VoiceTurn {
    float start = 0;
    float end = 0;
    uint32_t voice = 0;  // index into the voices
};
struct FileVoices {
    std::vector<DiarPhrase> voices;
    std::vector<VoiceTurn> turns;  // by start; they may overlap
};
// Ends with the cancelled error soon after the flag is set. Progress (0 to 1) comes on the caller's thread.
base::Result<FileVoices> find_voices(const SpeakerModels& models, std::span<const float> samples,
                                     const base::CancelFlag& cancel = {},
                                     const std::function<void(float done)>& on_progress = {});

// ---- Voices become speakers

struct DiarResult {
    std::vector<uint32_t> labels;      // the speaker of each phrase
    std::vector<Embedding> centroids;  // of each speaker, from xv; empty when none of his phrases has one
    bool has_user = false;             // speaker 0 is the user: there were phrases of his own
};
// A fixed count is that of all speakers, the user among them. Without one, voices join while they are no
// farther apart than the cut.
DiarResult diarize_phrases(const std::vector<DiarPhrase>& phrases, std::optional<uint32_t> fixed_count,
                           float cut);

// The common direction of those vectors that aren't empty; an empty one when all are.
Embedding sum_vectors(const std::vector<const Embedding*>& vectors);

// ---- A call: its phrases come one by one

// Without a pause between them, several people speak in one phrase: the samples at which another takes over.
class VoiceChanges {
public:
    static base::Result<VoiceChanges> open(
        const models::DiarizationFiles& files);  // which the caller has checked
    base::Result<std::vector<size_t>> in(std::span<const float> phrase) const;

private:
    explicit VoiceChanges(asr::Session model) : segmentation_(std::move(model)) {}
    asr::Session segmentation_;
};

struct SpokenPhrase {  // by one voice
    std::vector<float> samples;
    size_t line = 0;  // index of the recognised line
    float start = 0;
    float end = 0;
    bool own = false;
};
struct PhraseVoice {
    Embedding cl, xv;
    size_t line = 0;
};

// Computes on the thread "kv-call-voices" while the call goes on.
class CallVoiceWorker {
public:
    // The caller has checked the files. Models that can't be opened cost the voices and leave an ERROR line.
    static base::Result<CallVoiceWorker> start(const models::DiarizationFiles& files, float cut);
    CallVoiceWorker(CallVoiceWorker&&) = default;
    CallVoiceWorker& operator=(CallVoiceWorker&&) = delete;
    ~CallVoiceWorker();
    void add(SpokenPhrase phrase) const;  // from any thread; returns at once
    size_t done() const;                  // phrases worked off so far
    size_t speakers() const;              // told apart so far, by the cut
    std::vector<PhraseVoice> finish();    // takes no more phrases and waits for those it has

private:
    CallVoiceWorker() = default;
    struct Queue;
    std::shared_ptr<Queue> queue_;
    base::Worker<std::vector<PhraseVoice>> worker_;
};

// The file beside a call's recording from which its speakers can be told apart anew without the sound.
struct CallPhrase {
    std::string side;  // "me" for the user's microphone
    float start = 0;
    float end = 0;
    std::string text;
    Embedding cl, xv;
};
struct CallVoices {
    int version = 1;
    float duration_sec = 0;
    std::vector<CallPhrase> phrases;
    std::vector<CallPhrase> lost;  // not recognised yet, so without a text
};
std::filesystem::path call_voices_path(const std::filesystem::path& recording);
std::optional<CallVoices> read_call_voices(const std::filesystem::path& recording);
base::Result<> write_call_voices(const std::filesystem::path& recording, const CallVoices& voices);
std::vector<PhraseVoice> phrase_voices(const CallVoices& voices);  // of the phrases that have a cl

}  // namespace diar
