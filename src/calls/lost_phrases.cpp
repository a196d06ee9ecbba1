#include "calls/lost_phrases.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "audio_in/wav.h"
#include "base/disk.h"
#include "calls/transcriber.h"
#include "pipeline/call_speakers.h"

namespace calls {

namespace {

Transcriber::Phrase phrase_at(const diar::CallPhrase& place) {
    auto sample = [](float seconds) {
        return static_cast<uint64_t>(std::llround(static_cast<double>(seconds) * base::kSpeechRate));
    };
    const uint64_t first = sample(place.start);
    return {place.side == kMySide.name ? kMySide : kFarSide, first, sample(place.end) - first};
}

}  // namespace

// As during the call, but without a hurry.
void hear_lost_phrases(const std::filesystem::path& recording, diar::CallVoices& call,
                       const pipeline::HearPhrase& hear) {
    const Services services{.emit = [](const std::string&, const base::Json&) {}, .recognise = hear};
    Recording ended;
    ended.audio_path = recording;
    ended.only_my_side = !base::is_regular_file(audio_in::wav_track_path(recording, kFarSide.track));
    ended.stop_at(services.now());

    Transcriber transcriber(ended, services);
    if (!transcriber.start()) return;
    for (const diar::CallPhrase& place : call.lost) transcriber.add(phrase_at(place));
    auto found = transcriber.finish();
    call.lost = std::move(found.lost);
    std::ranges::move(found.lines, std::back_inserter(call.phrases));
    std::ranges::stable_sort(call.phrases, {}, &diar::CallPhrase::start);
    if (call.lost.empty()) pipeline::drop_far_side_scraps(call.phrases);
}

}  // namespace calls
