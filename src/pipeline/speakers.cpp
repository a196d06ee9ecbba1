#include "pipeline/speakers.h"

#include <algorithm>

#include "config/config.h"

namespace pipeline {

namespace {

constexpr double kCut = 0.3;
constexpr double kMatchThreshold = 0.75;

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
        if (place[k] == speaker && !centroids[k].empty()) voices.push_back(&centroids[k]);
    return voices.empty() ? diar::Embedding() : diar::sum_vectors(voices);
}

}  // namespace

float speaker_cut(const base::Json& settings) {
    return static_cast<float>(config::get_num(settings, "diarization.fast_threshold", kCut));
}

std::string default_speaker_name(size_t index) {
    return fmt::format("Спикер {}", index + 1);
}

std::optional<std::string> saved_name(AppState& state, const base::Json& settings,
                                      const diar::Embedding& centroid) {
    if (centroid.empty() || !config::is_on(settings, "speakers.recognize_saved", true)) return std::nullopt;
    auto threshold =
        static_cast<float>(config::get_num(settings, "speakers.match_threshold", kMatchThreshold));
    std::lock_guard lock(state.voices.mutex);
    auto known = diar::match_saved_voice(state.voices.base().db, centroid, threshold);
    return known ? std::optional(known->name) : std::nullopt;
}

Speakers tell_speakers_apart(AppState& state, const base::Json& settings, const diar::FileVoices& voices,
                             std::optional<uint32_t> fixed_count) {
    diar::DiarResult found = diar::diarize_phrases(voices.voices, fixed_count, speaker_cut(settings));
    std::vector<std::optional<std::string>> names;
    for (const diar::Embedding& centroid : found.centroids)
        names.push_back(saved_name(state, settings, centroid));
    std::vector<uint32_t> place = join_same_names(names, !fixed_count);

    Speakers speakers;
    for (size_t k = 0; k < place.size(); ++k) {
        if (place[k] < speakers.names.size()) continue;
        speakers.names.push_back(names[k].value_or(default_speaker_name(place[k])));
        speakers.centroids.push_back(common_voice(found.centroids, place, place[k]));
    }
    for (const diar::VoiceTurn& turn : voices.turns)
        speakers.turns.push_back({turn.start, turn.end, place[found.labels[turn.voice]]});
    return speakers;
}

}  // namespace pipeline
