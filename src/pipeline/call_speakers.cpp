#include "pipeline/call_speakers.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "pipeline/speakers.h"

namespace pipeline {

namespace {

using Indices = std::vector<size_t>;

struct Labelled {
    std::vector<uint32_t> labels;
    std::vector<diar::Embedding> centroids;
    bool has_user = false;  // speaker 0 is the user
};

bool is_own(const diar::CallPhrase& phrase) {
    return phrase.side == "me";
}

Indices with_voice(const CallPhrases& phrases, bool own) {
    Indices indices;
    for (size_t i = 0; i < phrases.size(); ++i)
        if (is_own(phrases[i]) == own && !phrases[i].cl.empty()) indices.push_back(i);
    return indices;
}

diar::DiarResult cluster(const CallPhrases& phrases, const Indices& chosen, bool mark_own,
                         std::optional<uint32_t> fixed_count, float cut) {
    std::vector<diar::DiarPhrase> input;
    for (size_t i : chosen)
        input.push_back(
            {phrases[i].cl, phrases[i].xv, phrases[i].start, phrases[i].end, mark_own && is_own(phrases[i])});
    return diar::diarize_phrases(input, fixed_count, cut);
}

// The candidate that begins nearest to the phrase, the earlier one of two; nothing without candidates.
std::optional<size_t> nearest(const CallPhrases& phrases, size_t phrase, const auto& is_candidate) {
    std::optional<size_t> best;
    auto distance = [&](size_t i) { return std::abs(phrases[i].start - phrases[phrase].start); };
    for (size_t i = 0; i < phrases.size(); ++i)
        if (i != phrase && is_candidate(i) && (!best || distance(i) < distance(*best))) best = i;
    return best;
}

// The other side's voices are told apart; the user is one.
Labelled separate_far_side(const CallPhrases& phrases, Indices chosen, const Indices& far, bool has_me,
                           std::optional<uint32_t> fixed_count, float cut) {
    chosen.insert(chosen.end(), far.begin(), far.end());
    diar::DiarResult found = cluster(phrases, chosen, true, fixed_count, cut);
    bool silent_user = has_me && !found.has_user;  // he spoke, but no phrase of his has voice data
    if (silent_user) found.centroids.insert(found.centroids.begin(), diar::Embedding());

    std::vector<std::optional<uint32_t>> labels(phrases.size());
    for (size_t k = 0; k < chosen.size(); ++k) labels[chosen[k]] = found.labels[k] + silent_user;
    for (size_t i = 0; i < phrases.size(); ++i) {
        if (labels[i]) continue;
        auto near = nearest(phrases, i, [&](size_t j) {
            return !is_own(phrases[j]) && labels[j] && !(has_me && *labels[j] == 0);
        });
        if (is_own(phrases[i]))
            labels[i] = 0;
        else
            labels[i] = near ? *labels[*near] : has_me;
    }
    Labelled result{{}, std::move(found.centroids), has_me};
    for (const auto& label : labels) result.labels.push_back(*label);
    return result;
}

// Several people sat at the user's microphone. Nothing when they all sound the same.
std::optional<Labelled> split_own_side(const CallPhrases& phrases, const Indices& own, uint32_t count,
                                       float cut) {
    auto free = cluster(phrases, own, false, std::nullopt, cut);
    if (std::ranges::all_of(free.labels, [](uint32_t label) { return label == 0; })) return std::nullopt;
    diar::DiarResult found = cluster(phrases, own, false, count, cut);
    std::vector<std::optional<uint32_t>> known(phrases.size());
    for (size_t k = 0; k < own.size(); ++k) known[own[k]] = found.labels[k];
    Labelled result{{}, std::move(found.centroids), false};
    for (size_t i = 0; i < phrases.size(); ++i)
        result.labels.push_back(
            known[i] ? *known[i]
                     : *known[*nearest(phrases, i, [&](size_t j) { return known[j].has_value(); })]);
    return result;
}

diar::Embedding voice_of(const CallPhrases& phrases, const Indices& chosen) {
    std::vector<const diar::Embedding*> voices;
    for (size_t i : chosen) voices.push_back(&phrases[i].xv);
    return diar::sum_vectors(voices);
}

Labelled one_for_each_side(const CallPhrases& phrases, const Indices& own, const Indices& far, bool has_me) {
    Labelled result{{}, {}, has_me};
    if (has_me) result.centroids.push_back(voice_of(phrases, own));
    if (!std::ranges::all_of(phrases, is_own)) result.centroids.push_back(voice_of(phrases, far));
    for (const diar::CallPhrase& phrase : phrases) result.labels.push_back(has_me && !is_own(phrase));
    return result;
}

Labelled label(const CallPhrases& phrases, std::optional<uint32_t> fixed_count, float cut) {
    Indices own = with_voice(phrases, true), far = with_voice(phrases, false);
    bool has_me = std::ranges::any_of(phrases, is_own);
    if (far.size() >= 2) return separate_far_side(phrases, own, far, has_me, fixed_count, cut);
    if (fixed_count.value_or(0) >= 2 && own.size() >= 2)
        if (auto split = split_own_side(phrases, own, *fixed_count, cut)) return std::move(*split);
    return one_for_each_side(phrases, own, far, has_me);
}

}  // namespace

CallSpeakers label_speakers(AppState& state, const base::Json& settings, const CallPhrases& phrases,
                            std::optional<uint32_t> fixed_count) {
    if (phrases.empty()) return {};
    Labelled found = label(phrases, fixed_count, speaker_cut(settings));
    CallSpeakers speakers{std::move(found.labels), {}, std::move(found.centroids)};
    auto known = saved_names(state, settings, speakers.centroids, fixed_count.has_value());
    if (found.has_user && known.front()) {
        // Nobody is on both sides: one of them only resembles the other.
        const std::optional<std::string> own = known.front();
        const auto nearest = saved_names(state, settings, speakers.centroids, true);
        const bool is_far = std::find(nearest.begin() + 1, nearest.end(), own) != nearest.end();
        for (size_t k = 0; k < known.size(); ++k)
            if (known[k] == own && is_far == (k == 0)) known[k].reset();
    }
    bool one_other = speakers.centroids.size() == (found.has_user ? 2 : 1);
    for (size_t k = 0; k < speakers.centroids.size(); ++k) {
        std::string name = k == 0 && found.has_user ? "Вы"
                           : one_other              ? "Собеседник"
                                                    : default_speaker_name(k);
        speakers.names.push_back(known[k].value_or(name));
    }
    base::log_info("созвон: спикеров {}", speakers.names.size());
    return speakers;
}

bool is_one_room(const CallPhrases& phrases) {
    float far = 0;
    for (const diar::CallPhrase& phrase : phrases)
        if (!is_own(phrase)) far += std::max(phrase.end - phrase.start, 0.0f);
    return far < 2 && std::ranges::any_of(phrases, is_own);
}

void drop_far_side_scraps(diar::CallVoices& call) {
    if (!call.lost.empty() || !is_one_room(call.phrases)) return;
    const size_t dropped =
        std::erase_if(call.phrases, [](const diar::CallPhrase& phrase) { return !is_own(phrase); });
    if (dropped > 0)
        base::log_info("созвон: собеседника не слышно — {} обрывок дальней стороны выброшен", dropped);
}

Lines call_lines(const CallPhrases& phrases, const std::vector<uint32_t>& labels) {
    Lines lines;
    for (size_t i = 0; i < phrases.size(); ++i)
        lines.push_back(
            {phrases[i].start, std::max(phrases[i].start, phrases[i].end), phrases[i].text, labels[i]});
    return lines;
}

}  // namespace pipeline
