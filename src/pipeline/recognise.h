#pragma once

#include <span>
#include <string>

#include "base/time.h"
#include "pipeline/events.h"

namespace pipeline {

// Sends all words so far, the longer the list the more seldom.
class WordReporter {
public:
    explicit WordReporter(const Events& events) : events_(events) {}
    void report(const asr::Segments& words, float done);
    void send(const asr::Segments& words, float done);

private:
    const Events& events_;
    int64_t sent_at_ = base::steady_millis();
};

// The speech model, loaded unless it is.
base::Result<LoadedPipeline*> loaded_pipeline(std::optional<LoadedPipeline>& loaded, asr::ModelChoice choice,
                                              const Events& events);
base::Result<const diar::SpeakerModels*> loaded_speaker_models(LoadedPipeline& pipeline);

// Who speaks in the sound: with the loaded models when no job uses them, else with some of its own.
base::Result<diar::FileVoices> find_voices_beside_jobs(PipelineSlot& slot, std::span<const float> samples,
                                                       const base::CancelFlag& cancel = {},
                                                       const std::function<void(float)>& on_progress = {});

struct Recognition {
    asr::Segments words;
    std::string model;     // that made the text
    std::string language;  // "ru" or "en" when it was found out
};
// With the automatic language another installed model takes over what the chosen one doesn't speak. Of a long
// recording, what is heard is kept in "heard.json" until the job ends: a run that the program's end broke off
// goes on from there.
base::Result<Recognition> recognise(LoadedPipeline& pipeline, std::span<const float> samples,
                                    const Events& events, const base::CancelFlag& cancel);
void forget_heard();

}  // namespace pipeline
