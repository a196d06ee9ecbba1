#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "diar/diar.h"

namespace diar {

namespace {

constexpr float kSeedSeconds = 1;   // shorter phrases say little about a voice
constexpr float kHeardSeconds = 5;  // of a longer phrase, by its vector
constexpr float kFarthest = 2;      // two voices can be apart
constexpr size_t kMostSeeds = 2'000;
// A main voice speaks so long, or for this part of a short recording.
constexpr float kMainVoiceSeconds = 10;
constexpr float kMainVoiceShare = 0.1f;

float seconds_of(const DiarPhrase& phrase) {
    return std::max(0.001f, phrase.end - phrase.start);
}

// Vectors of equal length in one block, filled up with zeros.
class Rows {
public:
    explicit Rows(size_t width) : width_((width + kLanes - 1) / kLanes * kLanes) {}

    void add(const Embedding& vector) {
        values_.resize(values_.size() + width_);
        std::copy_n(vector.begin(), std::min(width_, vector.size()),
                    values_.end() - static_cast<std::ptrdiff_t>(width_));
    }
    size_t count() const { return values_.size() / width_; }
    void add_to(size_t row, const Rows& other, size_t other_row) {
        for (size_t i = 0; i < width_; ++i)
            values_[row * width_ + i] += other.values_[other_row * width_ + i];
    }
    static float product(const Rows& a, size_t row_a, const Rows& b, size_t row_b) {
        const float* x = &a.values_[row_a * a.width_];
        const float* y = &b.values_[row_b * b.width_];
        std::array<float, kLanes> sums{};
        for (size_t i = 0; i < a.width_; i += kLanes)
            for (size_t lane = 0; lane < kLanes; ++lane) sums[lane] += x[i + lane] * y[i + lane];
        float sum = 0;
        for (float lane : sums) sum += lane;
        return sum;
    }

private:
    static constexpr size_t kLanes = 8;  // sums side by side: the compiler makes vector instructions of them
    size_t width_;
    std::vector<float> values_;
};

// Joins voices by the angle between the sums of their vectors. The products of all sums with each other are
// kept: those of a joined pair are the sums of the two rows, so that no vector is looked at again.
class Clusters {
public:
    // weighed: joining two long voices costs more than adding a scrap. So scraps take no speaker's place.
    // Beyond a main voice's length only the likeness counts, or who speaks most would be cut in two and
    // others joined.
    Clusters(const Rows& vectors, std::vector<float> seconds, bool weighed)
        : count_(vectors.count()),
          weighed_(weighed),
          products_(count_ * count_),
          scale_(count_),
          seconds_(std::move(seconds)),
          nearest_(count_) {
        for (size_t a = 0; a < count_; ++a) {
            for (size_t b = 0; b <= a; ++b)
                product(a, b) = product(b, a) = Rows::product(vectors, a, vectors, b);
            members_.push_back({a});
            alive_.push_back(a);
            rescale(a);
        }
        for (size_t a : alive_) find_nearest(a);
    }

    void join_nearest(size_t wanted, float cut) {
        while (alive_.size() > wanted) {
            size_t a = *std::ranges::min_element(alive_, {}, [&](size_t i) { return nearest_[i].cost; });
            if (!(nearest_[a].cost <= cut)) return;
            join(std::min(a, nearest_[a].other), std::max(a, nearest_[a].other));
        }
    }

    // Short voices that are like a main one after all.
    void join_short_with_main(float cut) {
        float all = 0;
        for (size_t a : alive_) all += seconds_[a];
        const float main = std::min(kMainVoiceSeconds, kMainVoiceShare * all);
        for (;;) {
            Neighbour best;
            size_t chosen = 0;
            for (size_t a : alive_) {
                if (seconds_[a] >= main) continue;
                for (size_t b : alive_)
                    if (seconds_[b] >= main && distance(a, b) < best.cost) {
                        best = {b, distance(a, b)};
                        chosen = a;
                    }
            }
            if (!(best.cost <= cut)) return;
            join(std::min(chosen, best.other), std::max(chosen, best.other));
        }
    }

    std::vector<std::vector<size_t>> members() const {
        std::vector<std::vector<size_t>> members;
        for (size_t a : alive_) members.push_back(members_[a]);
        return members;
    }

private:
    struct Neighbour {
        size_t other = 0;
        float cost = std::numeric_limits<float>::infinity();
    };

    float& product(size_t a, size_t b) { return products_[a * count_ + b]; }
    float distance(size_t a, size_t b) const { return 1 - products_[a * count_ + b] * scale_[a] * scale_[b]; }
    float cost(size_t a, size_t b) const {
        const float weight = seconds_[a] * seconds_[b] / (seconds_[a] + seconds_[b]);
        return distance(a, b) * (weighed_ ? std::min(weight, kMainVoiceSeconds) : 1);
    }
    void rescale(size_t a) { scale_[a] = product(a, a) > 0 ? 1 / std::sqrt(product(a, a)) : 0; }

    void find_nearest(size_t a) {
        nearest_[a] = {};
        for (size_t b : alive_)
            if (float between = b == a ? INFINITY : cost(a, b); between < nearest_[a].cost)
                nearest_[a] = {b, between};
    }

    void join(size_t a, size_t b) {
        std::erase(alive_, b);
        product(a, a) += 2 * product(a, b) + product(b, b);
        for (size_t other : alive_)
            if (other != a) product(other, a) = product(a, other) += product(b, other);
        rescale(a);
        seconds_[a] += seconds_[b];
        members_[a].insert(members_[a].end(), members_[b].begin(), members_[b].end());
        find_nearest(a);
        for (size_t other : alive_) {
            if (other == a) continue;
            if (nearest_[other].other == a || nearest_[other].other == b)
                find_nearest(other);
            else if (float between = cost(other, a); between < nearest_[other].cost)
                nearest_[other] = {a, between};
        }
    }

    size_t count_;
    bool weighed_;
    std::vector<float> products_;
    std::vector<float> scale_;  // one by the length of the sum
    std::vector<float> seconds_;
    std::vector<Neighbour> nearest_;
    std::vector<std::vector<size_t>> members_;
    std::vector<size_t> alive_;  // ascending
};

using Indices = std::vector<size_t>;

// The phrases by which the voices are found.
Indices choose_seeds(const std::vector<DiarPhrase>& phrases, const Indices& usable, size_t least) {
    auto length = [&](size_t i) { return seconds_of(phrases[i]); };
    Indices seeds;
    std::ranges::copy_if(usable, std::back_inserter(seeds),
                         [&](size_t i) { return length(i) >= kSeedSeconds; });
    if (seeds.size() < least) seeds = usable;
    if (seeds.size() > kMostSeeds) {
        std::ranges::stable_sort(seeds, std::greater(), length);
        seeds.resize(kMostSeeds);
        std::ranges::sort(seeds);
    }
    return seeds;
}

// Groups of phrases, each one voice; the phrases are those with a vector.
std::vector<Indices> group(const std::vector<DiarPhrase>& phrases, const Indices& usable,
                           std::optional<uint32_t> wanted, float cut) {
    const Indices seeds = choose_seeds(phrases, usable, std::max(2u, wanted.value_or(0)));
    const size_t width = phrases[seeds.front()].cl.size();
    Rows vectors(width);
    std::vector<float> seconds;
    for (size_t seed : seeds) {
        vectors.add(phrases[seed].cl);
        seconds.push_back(seconds_of(phrases[seed]));
    }
    Clusters clusters(vectors, std::move(seconds), wanted.has_value());
    clusters.join_nearest(wanted.value_or(1), wanted ? INFINITY : cut);
    if (!wanted) clusters.join_short_with_main(2 * cut);

    std::vector<Indices> groups = clusters.members();
    Rows sums(width);
    std::vector<float> lengths;
    for (Indices& members : groups) {
        sums.add({});
        for (size_t& member : members) {
            sums.add_to(sums.count() - 1, vectors, member);
            member = seeds[member];
        }
        lengths.push_back(std::sqrt(Rows::product(sums, lengths.size(), sums, lengths.size())) + 1e-9f);
    }
    Indices left_over;
    std::ranges::set_difference(usable, seeds, std::back_inserter(left_over));
    for (size_t phrase : left_over) {
        Rows vector(width);
        vector.add(phrases[phrase].cl);
        std::vector<float> likeness;
        for (size_t i = 0; i < groups.size(); ++i)
            likeness.push_back(Rows::product(vector, 0, sums, i) / lengths[i]);
        groups[static_cast<size_t>(std::ranges::max_element(likeness) - likeness.begin())].push_back(phrase);
    }
    return groups;
}

// Speakers of the chosen phrases, numbered by first appearance.
std::vector<uint32_t> speakers_of(const std::vector<DiarPhrase>& phrases, const Indices& chosen,
                                  std::optional<uint32_t> wanted, float cut) {
    Indices usable;
    std::ranges::copy_if(chosen, std::back_inserter(usable),
                         [&](size_t i) { return !phrases[i].cl.empty(); });
    if (usable.empty()) return std::vector<uint32_t>(chosen.size(), 0);

    std::vector<size_t> group_of(phrases.size());
    const std::vector<Indices> groups = group(phrases, usable, wanted, cut);
    for (size_t i = 0; i < groups.size(); ++i)
        for (size_t phrase : groups[i]) group_of[phrase] = i;

    std::vector<std::optional<uint32_t>> numbers(groups.size());
    uint32_t next = 0;
    std::vector<uint32_t> speakers;
    for (size_t i : chosen) {
        auto away = [&](size_t other) { return std::abs(phrases[other].start - phrases[i].start); };
        size_t known = phrases[i].cl.empty() ? *std::ranges::min_element(usable, {}, away) : i;
        std::optional<uint32_t>& number = numbers[group_of[known]];
        if (!number) number = next++;
        speakers.push_back(*number);
    }
    return speakers;
}

}  // namespace

DiarResult diarize_phrases(const std::vector<DiarPhrase>& phrases, std::optional<uint32_t> fixed_count,
                           float cut) {
    if (phrases.empty()) return {};
    cut = std::min(cut, kFarthest);  // an infinite one would join even what has no neighbour
    Indices others;
    for (size_t i = 0; i < phrases.size(); ++i)
        if (!phrases[i].own) others.push_back(i);
    DiarResult result{.labels = std::vector<uint32_t>(phrases.size()),
                      .has_user = others.size() < phrases.size()};
    const uint32_t first = result.has_user ? 1 : 0;
    if (fixed_count) fixed_count = std::max(first + 1, *fixed_count) - first;

    const std::vector<uint32_t> speakers = speakers_of(phrases, others, fixed_count, cut);
    for (size_t i = 0; i < others.size(); ++i) result.labels[others[i]] = first + speakers[i];

    // A short phrase says little about a voice and may be another's; many tell it all the same.
    std::vector<Embedding> weighed(phrases.size());
    std::vector<std::vector<const Embedding*>> vectors(std::ranges::max(result.labels) + 1);
    for (size_t i = 0; i < phrases.size(); ++i) {
        const float heard = std::min(seconds_of(phrases[i]), kHeardSeconds);
        for (float value : phrases[i].xv) weighed[i].push_back(value * heard * heard);
        vectors[result.labels[i]].push_back(&weighed[i]);
    }
    std::ranges::transform(vectors, std::back_inserter(result.centroids), sum_vectors);
    return result;
}

}  // namespace diar
