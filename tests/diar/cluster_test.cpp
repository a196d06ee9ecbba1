#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>

#include "diar/diar.h"

using diar::DiarPhrase;
using diar::Embedding;

namespace {

// Voices as models give them: a direction for each speaker and a deviation for each phrase.
class Voices {
public:
    explicit Voices(unsigned seed, size_t size = 64) : random_(seed), size_(size) {}

    Embedding direction() { return mix({}, 1); }
    DiarPhrase phrase(const Embedding& speaker, float seconds) {
        DiarPhrase phrase{.cl = mix(speaker, 0.6), .start = clock_, .end = clock_ + seconds};
        phrase.xv = phrase.cl;
        clock_ = phrase.end;
        return phrase;
    }
    float between(float low, float high) { return std::uniform_real_distribution<float>(low, high)(random_); }
    size_t below(size_t count) { return random_() % count; }

private:
    Embedding mix(const Embedding& speaker, double deviation) {
        Embedding vector(size_);
        std::normal_distribution<double> normal(0, deviation / std::sqrt(static_cast<double>(size_)));
        double squares = 0;
        for (size_t i = 0; i < size_; ++i) {
            vector[i] = static_cast<float>(normal(random_)) + (speaker.empty() ? 0 : speaker[i]);
            squares += vector[i] * vector[i];
        }
        for (float& value : vector) value = static_cast<float>(value / std::sqrt(squares));
        return vector;
    }
    std::mt19937 random_;
    size_t size_;
    float clock_ = 0;
};

// The part of the speech whose label is the one that its speaker mostly has; two speakers with one label
// count once.
double share_right(const std::vector<DiarPhrase>& phrases, const std::vector<size_t>& truth,
                   const std::vector<uint32_t>& labels) {
    std::map<uint32_t, std::map<size_t, double>> seconds;
    double all = 0;
    for (size_t i = 0; i < truth.size(); ++i) {
        seconds[labels[i]][truth[i]] += phrases[i].end - phrases[i].start;
        all += phrases[i].end - phrases[i].start;
    }
    std::map<size_t, double> best;
    for (const auto& [label, speakers] : seconds) {
        auto most = std::ranges::max_element(speakers, {}, [](const auto& entry) { return entry.second; });
        best[most->first] = std::max(best[most->first], most->second);
    }
    double right = 0;
    for (const auto& [speaker, time] : best) right += time;
    return right / all;
}

DiarPhrase phrase(Embedding cl, float start, float seconds, bool own = false) {
    return {.cl = cl, .xv = cl, .start = start, .end = start + seconds, .own = own};
}

}  // namespace

TEST(Clustering, FindsTheNumberOfSpeakers) {
    for (unsigned seed = 0; seed < 10; ++seed) {
        for (size_t speakers = 1; speakers <= 6; ++speakers) {
            Voices voices(seed);
            std::vector<Embedding> directions(speakers);
            for (Embedding& direction : directions) direction = voices.direction();
            std::vector<DiarPhrase> phrases;
            std::vector<size_t> truth;
            for (size_t i = 0; i < 120; ++i) {
                truth.push_back(i < speakers ? i : voices.below(speakers));
                phrases.push_back(voices.phrase(directions[truth.back()], voices.between(1, 5)));
            }
            auto result = diar::diarize_phrases(phrases, std::nullopt, 0.3f);
            EXPECT_EQ(result.centroids.size(), speakers) << "seed " << seed;
            EXPECT_GT(share_right(phrases, truth, result.labels), 0.99);
        }
    }
}

// Noises are like nobody. They must not take the places of speakers.
TEST(Clustering, NoiseDoesNotTakeThePlaceOfASpeaker) {
    for (unsigned seed = 0; seed < 10; ++seed) {
        Voices voices(seed);
        std::vector<Embedding> directions(3);
        for (Embedding& direction : directions) direction = voices.direction();
        std::vector<DiarPhrase> phrases;
        std::vector<size_t> truth;
        for (size_t i = 0; i < 120; ++i) {
            truth.push_back(i % 3);
            phrases.push_back(voices.phrase(directions[i % 3], voices.between(1, 5)));
        }
        for (int i = 0; i < 3; ++i) phrases.push_back(voices.phrase(voices.direction(), 1.2f));
        auto result = diar::diarize_phrases(phrases, 3, 0.3f);
        EXPECT_EQ(result.centroids.size(), 3u);
        EXPECT_GT(share_right(phrases, truth, result.labels), 0.97) << "seed " << seed;
    }
}

// In an interview one speaks nearly all the time, now near the microphone, now away from it.
TEST(Clustering, WhoSpeaksMostStaysOneSpeaker) {
    const Embedding near = {1, 0, 0}, away = {0.8f, 0.6f, 0}, second = {0, 0, 1}, third = {0, -0.866f, 0.5f};
    std::vector<DiarPhrase> phrases;
    for (int i = 0; i < 120; ++i) {
        const Embedding& other = i % 20 ? away : i % 40 ? second : third;
        phrases.push_back(phrase(i % 2 ? near : other, static_cast<float>(5 * i), 5));
    }
    const std::vector<uint32_t> labels = diar::diarize_phrases(phrases, 3, 0.3f).labels;
    EXPECT_EQ(std::vector(labels.begin(), labels.begin() + 3), (std::vector<uint32_t>{0, 1, 1}));
    EXPECT_EQ(labels[20], 2u);
}

TEST(Clustering, TheUserIsTheFirstSpeakerAndCountsAsOne) {
    const Embedding a{1, 0, 0}, b{0, 1, 0}, c{0, 0, 1};
    std::vector<DiarPhrase> phrases{phrase(b, 0, 3),   phrase(a, 3, 3, true), phrase(c, 6, 3),
                                    phrase(b, 9, 3),   phrase({}, 9.5, 1),    phrase(a, 20, 3, true),
                                    phrase(c, 25, 0.5)};
    auto free = diar::diarize_phrases(phrases, std::nullopt, 0.3f);
    EXPECT_TRUE(free.has_user);
    EXPECT_EQ(free.labels, (std::vector<uint32_t>{1, 0, 2, 1, 1, 0, 2}));
    ASSERT_EQ(free.centroids.size(), 3u);
    EXPECT_NEAR(free.centroids[0][0], 1, 1e-5);
    EXPECT_NEAR(free.centroids[2][2], 1, 1e-5);
    for (uint32_t count : {0u, 1u, 2u})
        EXPECT_EQ(diar::diarize_phrases(phrases, count, 0.3f).labels,
                  (std::vector<uint32_t>{1, 0, 1, 1, 1, 0, 1}));

    for (DiarPhrase& phrase : phrases) phrase.own = false;
    auto apart = diar::diarize_phrases(phrases, 3, 0.3f);
    EXPECT_FALSE(apart.has_user);
    EXPECT_EQ(apart.labels, (std::vector<uint32_t>{0, 1, 2, 0, 0, 1, 2}));
}

TEST(Clustering, AVoiceIsKnownByWhatIsSaidAtLengthOrOften) {
    const Embedding a{1, 0, 0}, unlike{0.6f, 0.8f, 0}, c{0, 0, 1};
    const auto thrown_in = diar::diarize_phrases(
        {phrase(a, 0, 3.5), phrase(c, 4, 5), phrase(unlike, 9, 0.6f), phrase(unlike, 10, 0.4f)}, std::nullopt,
        0.3f);
    EXPECT_EQ(thrown_in.labels, (std::vector<uint32_t>{0, 1, 0, 0}));
    EXPECT_GT(thrown_in.centroids[0][0], 0.99);

    std::vector<DiarPhrase> terse{phrase(unlike, 0, 1.1f), phrase(c, 2, 5)};
    for (int i = 0; i < 12; ++i) terse.push_back(phrase(a, 10.0f + static_cast<float>(i), 0.8f));
    EXPECT_GT(diar::diarize_phrases(terse, std::nullopt, 0.3f).centroids[0][0], 0.98);

    const std::vector lengthy{phrase({0.8f, 0.6f, 0}, 0, 30), phrase(a, 30, 5), phrase(a, 35, 5),
                              phrase(a, 40, 5)};
    EXPECT_GT(diar::diarize_phrases(lengthy, std::nullopt, 0.3f).centroids[0][0], 0.98);
}

TEST(Clustering, TakesWhatHasNoVoice) {
    EXPECT_TRUE(diar::diarize_phrases({}, 3, 0.3f).labels.empty());
    auto silent = diar::diarize_phrases({phrase({}, 0, 1), phrase({}, 1, 1)}, std::nullopt, 0.3f);
    EXPECT_EQ(silent.labels, (std::vector<uint32_t>{0, 0}));
    ASSERT_EQ(silent.centroids.size(), 1u);
    EXPECT_TRUE(silent.centroids[0].empty());
    auto alone = diar::diarize_phrases({phrase({1, 0}, 0, 1, true)}, std::nullopt, 0.3f);
    EXPECT_EQ(alone.centroids.size(), 1u);
    // Vectors of different lengths and without any, from an odd file.
    EXPECT_EQ(
        diar::diarize_phrases({phrase({1, 0}, 0, 2), phrase({0}, NAN, 2), phrase({1, 0, 3}, 0, NAN)}, 5, 0.3f)
            .labels.size(),
        3u);
    // A cut beyond all bounds, from odd settings.
    EXPECT_EQ(diar::diarize_phrases({phrase({1, 0}, 0, 2), phrase({0, 1}, 2, 4)}, {}, INFINITY).labels,
              (std::vector<uint32_t>{0, 0}));
}
