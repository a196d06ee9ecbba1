#include "pipeline/speakers.h"

#include <algorithm>

#include "base/files.h"
#include "base/sound.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "pipeline/file_match.h"
#include "pipeline/job_record.h"
#include "pipeline/recognise.h"

namespace pipeline {

namespace {

// Where the speakers go when those whom the program knows as one person become one.
std::vector<uint32_t> join_same_names(const std::vector<std::optional<std::string>>& names, bool may_join) {
    std::vector<uint32_t> place;
    uint32_t count = 0;
    for (size_t k = 0; k < names.size(); ++k) {
        auto same = std::find(names.begin(), names.begin() + static_cast<std::ptrdiff_t>(k), names[k]) -
                    names.begin();
        bool joins = may_join && names[k] && same < static_cast<std::ptrdiff_t>(k);
        place.push_back(joins ? place[static_cast<size_t>(same)] : count++);
    }
    return place;
}

diar::Embedding common_voice(const std::vector<diar::Embedding>& centroids,
                             const std::vector<uint32_t>& place, uint32_t speaker) {
    std::vector<const diar::Embedding*> voices;
    for (size_t k = 0; k < centroids.size(); ++k)
        if (place[k] == speaker) voices.push_back(&centroids[k]);
    return diar::sum_vectors(voices);
}

// A line of the recording, with what is around it, in a stretch of its own.
struct Excerpt {
    uint32_t speaker = 0;
    float start = 0, end = 0;  // of the line, among the excerpts
};
struct Excerpts {
    std::vector<Excerpt> list;
    std::vector<float> samples;
};

// The longest lines of each speaker tell enough of his voice.
Excerpts excerpts_of(const Lines& lines, size_t speakers, const std::vector<float>& samples) {
    constexpr float kStretch = 10, kAround = 0.5f;  // seconds
    constexpr size_t kEnough = 4;
    const auto at = [&](float second) {
        return std::min(static_cast<size_t>(std::max(second, 0.f) * double{base::kSpeechRate}),
                        samples.size());
    };
    Lines sorted = lines;
    std::ranges::stable_sort(sorted, std::greater(), [](const auto& line) { return line.end - line.start; });
    std::vector<size_t> taken(speakers);
    Excerpts found;
    for (const record_files::Utterance& line : sorted) {
        if (!line.speaker || *line.speaker >= speakers || taken[*line.speaker]++ >= kEnough) continue;
        const float from = std::max(line.start - kAround, 0.f),
                    to = std::min(line.end + kAround, from + kStretch);
        const float place = static_cast<float>(found.list.size()) * kStretch;
        found.list.push_back(
            {*line.speaker, place + line.start - from, place + std::min(line.end, to) - from});
        found.samples.insert(found.samples.end(), samples.begin() + static_cast<ptrdiff_t>(at(from)),
                             samples.begin() + static_cast<ptrdiff_t>(std::max(at(from), at(to))));
        found.samples.resize(found.list.size() * static_cast<size_t>(kStretch) * base::kSpeechRate);
    }
    return found;
}

// The voice that is heard most while the line is spoken; nothing when there is none.
const diar::DiarPhrase* voice_in(const Excerpt& line, const diar::FileVoices& found) {
    std::vector<float> heard(found.voices.size());
    for (const diar::VoiceTurn& turn : found.turns)
        heard[turn.voice] += std::max(std::min(turn.end, line.end) - std::max(turn.start, line.start), 0.f);
    const auto most = std::ranges::max_element(heard);
    return most == heard.end() || *most <= 0 ? nullptr
                                             : &found.voices[static_cast<size_t>(most - heard.begin())];
}

// Whose line the phrase became. Both sides may talk at once: it is the line whose time is most like its own.
std::optional<uint32_t> speaker_of(const Lines& lines, const diar::CallPhrase& phrase) {
    std::optional<uint32_t> speaker;
    float most = 0;
    for (const record_files::Utterance& line : lines) {
        const float common = std::min(line.end, phrase.end) - std::max(line.start, phrase.start),
                    whole = std::max(line.end, phrase.end) - std::min(line.start, phrase.start);
        if (common <= most * whole) continue;
        most = common / whole;
        speaker = line.speaker;
    }
    return speaker;
}

}  // namespace

base::Result<std::vector<diar::Embedding>> hear_speakers(AppState& state, const base::Json& record) {
    const std::string file = base::json_string(record, "file");
    const Lines lines = lines_in(record).value_or(Lines());
    std::vector<std::vector<const diar::Embedding*>> heard(names_in(record).size());
    const auto call = diar::read_call_voices(file);
    base::Result<diar::FileVoices> found;
    if (call) {
        for (const diar::CallPhrase& phrase : call->phrases)
            if (auto speaker = speaker_of(lines, phrase); speaker && *speaker < heard.size())
                heard[*speaker].push_back(&phrase.xv);
    } else {
        if (is_source_replaced(record)) return base::fail("под именем исходного файла теперь другой");
        auto samples = ffmpeg::decode_f32_16k(present_file(file), {});
        if (!samples)
            return base::fail("{}",
                              base::is_regular_file(file) ? samples.error().text : why_source_is_gone(file));
        const Excerpts excerpts = excerpts_of(lines, heard.size(), *samples);
        found = find_voices_beside_jobs(state.models, excerpts.samples);
        if (!found) return base::pass(found);
        for (const Excerpt& line : excerpts.list)
            if (const diar::DiarPhrase* voice = voice_in(line, *found))
                heard[line.speaker].push_back(&voice->xv);
    }
    std::vector<diar::Embedding> voices;
    std::ranges::transform(heard, std::back_inserter(voices), diar::sum_vectors);
    return voices;
}

float speaker_cut(const base::Json& settings) {
    return static_cast<float>(config::get_num(settings, "diarization.fast_threshold", config::kSpeakerCut));
}

std::string default_speaker_name(size_t index) {
    return fmt::format("Спикер {}", index + 1);
}

std::vector<std::optional<std::string>> saved_names(AppState& state, const base::Json& settings,
                                                    const std::vector<diar::Embedding>& centroids,
                                                    bool count_is_told) {
    std::vector<std::optional<std::string>> names(centroids.size());
    if (!config::is_on(settings, "speakers.recognize_saved", true)) return names;
    auto threshold =
        static_cast<float>(config::get_num(settings, "speakers.match_threshold", config::kMatchThreshold));
    std::vector<std::optional<diar::KnownVoice>> known(centroids.size());
    {
        const auto lock = state.voices.lock();
        for (size_t k = 0; k < centroids.size(); ++k)
            known[k] = diar::match_saved_voice(state.voices.base(lock).db, centroids[k], threshold);
    }
    for (size_t k = 0; k < centroids.size(); ++k) {
        const auto is_nearer = [&](const auto& other) {
            return other && other->name == known[k]->name && other->similarity > known[k]->similarity;
        };
        if (known[k] && !(count_is_told && std::ranges::any_of(known, is_nearer))) names[k] = known[k]->name;
    }
    return names;
}

Speakers tell_speakers_apart(AppState& state, const base::Json& settings, const asr::Segments& words,
                             const diar::FileVoices& voices, std::optional<uint32_t> fixed_count) {
    diar::DiarResult found = diar::diarize_phrases(voices.voices, fixed_count, speaker_cut(settings));
    auto names = saved_names(state, settings, found.centroids, fixed_count.has_value());
    std::vector<uint32_t> place = join_same_names(names, !fixed_count);
    std::vector<SpeakerTurn> turns;
    for (const diar::VoiceTurn& turn : voices.turns)
        turns.push_back({turn.start, turn.end, place[found.labels[turn.voice]]});

    Speakers speakers{lines_of(words, turns), {}, {}};
    std::vector<std::optional<uint32_t>> number(place.size());  // of those who say something
    for (size_t k = 0; k < place.size(); ++k) {
        auto& own = number[place[k]];
        const auto is_his = [&](const auto& line) { return line.speaker == place[k]; };
        if (own || std::ranges::none_of(speakers.lines, is_his)) continue;
        own = static_cast<uint32_t>(speakers.names.size());
        speakers.names.push_back(names[k].value_or(default_speaker_name(*own)));
        speakers.centroids.push_back(common_voice(found.centroids, place, place[k]));
    }
    for (record_files::Utterance& line : speakers.lines)
        if (line.speaker) line.speaker = number[*line.speaker];
    return speakers;
}

bool keep_names(const base::Json& before, const Lines& lines, std::vector<std::string>& names) {
    const std::vector<std::string> known = names_in(before);
    std::vector<std::vector<float>> seconds(names.size(), std::vector<float>(known.size()));
    for (const record_files::Utterance& old : lines_in(before).value_or(Lines()))
        for (const record_files::Utterance& line : lines)
            if (old.speaker && *old.speaker < known.size() && line.speaker && *line.speaker < names.size())
                seconds[*line.speaker][*old.speaker] +=
                    std::max(std::min(old.end, line.end) - std::max(old.start, line.start), 0.f);
    bool any = false;
    for (size_t j = 0; j < known.size(); ++j) {
        if (diar::is_anybody(known[j]) || std::ranges::find(names, known[j]) != names.end()) continue;
        const auto his = std::ranges::max_element(seconds, {}, [&](const auto& shares) { return shares[j]; });
        if (his == seconds.end() || (*his)[j] <= 0 || std::ranges::max(*his) > (*his)[j]) continue;
        std::string& name = names[static_cast<size_t>(his - seconds.begin())];
        if (!diar::is_anybody(name)) continue;
        name = known[j];
        any = true;
    }
    return any;
}

}  // namespace pipeline
