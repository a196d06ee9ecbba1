#include "calls/lost_phrases.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "audio_in/audio_in.h"
#include "audio_in/phrase_cutter.h"
#include "audio_in/wav.h"
#include "base/disk.h"
#include "calls/transcriber.h"
#include "pipeline/call_speakers.h"

namespace calls {

using audio_in::seconds_of;

namespace {

Transcriber::Phrase phrase_at(const diar::CallPhrase& place) {
    auto sample = [](float seconds) {
        return static_cast<uint64_t>(std::llround(static_cast<double>(seconds) * base::kSpeechRate));
    };
    const uint64_t first = sample(place.start);
    return {place.side == kMySide.name ? kMySide : kFarSide, first, sample(place.end) - first};
}

// Cut as they were during the call.
std::vector<diar::CallPhrase> phrases_of(Side side, const audio_in::WavReader& track,
                                         const base::CancelFlag& cancel) {
    std::vector<diar::CallPhrase> phrases;
    audio_in::PhraseCutter cutter;
    std::vector<float> block(audio_in::kBlockFrames);
    uint64_t read = 0;
    auto add = [&](const std::optional<audio_in::PhraseCutter::Phrase>& phrase) {
        if (!phrase) return;
        const uint64_t end = read - cutter.collected().size();
        phrases.push_back({side.name, seconds_of(end - phrase->size()), seconds_of(end), {}, {}, {}});
    };
    while (read < track.samples() && !cancel.is_set()) {
        block.resize(std::min<uint64_t>(block.size(), track.samples() - read));
        if (!track.read(read, block)) break;
        read += block.size();
        add(cutter.split_phrase(block));
    }
    add(cutter.flush());
    return phrases;
}

}  // namespace

std::optional<diar::CallVoices> find_phrases(const std::filesystem::path& recording,
                                             const base::CancelFlag& cancel) {
    diar::CallVoices call{.duration_sec = audio_in::wav_seconds(recording).value_or(0)};
    for (Side side : {kMySide, kFarSide}) {
        auto track = audio_in::WavReader::open(audio_in::wav_track_path(recording, side.track));
        if (track)
            std::ranges::move(phrases_of(side, *track, cancel), std::back_inserter(call.lost));
        else if (side.name == std::string_view(kMySide.name))
            return std::nullopt;
    }
    std::ranges::stable_sort(call.lost, {}, &diar::CallPhrase::start);
    return call;
}

// As during the call, but without a hurry.
void hear_lost_phrases(const std::filesystem::path& recording, diar::CallVoices& call,
                       const pipeline::HearPhrase& hear, const pipeline::TellLine& tell) {
    const Services services{.emit = [&](const std::string&, const base::Json& line) { tell(line); },
                            .recognise = hear};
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
    pipeline::drop_far_side_scraps(call);
}

}  // namespace calls
