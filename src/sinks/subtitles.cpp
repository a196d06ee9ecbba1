#include <algorithm>
#include <limits>
#include <span>
#include <tuple>

#include "base/numbers.h"
#include "base/text.h"
#include "sinks/formats.h"

namespace sinks {

namespace {

using record_files::Utterance;

constexpr size_t kRow = 42;                   // letters; a subtitle has two rows
constexpr float kShortest = 1, kLongest = 7;  // seconds

struct Word {
    std::string text;
    float start = 0;
    float end = 0;
    double cut = 0;  // what it costs to part the text after it
    size_t letters = base::char_count(text);
};
using Words = std::span<const Word>;

double cost_of_cut(const Word& word, const Word& next) {
    constexpr size_t kSmallWord = 3;  // belongs to what follows: "в", "не", "the"
    constexpr float kPause = 0.2f;    // tells as much as a comma, which some models don't write
    const base::Ending ending = base::ending_of(word.text, next.text);
    if (ending == base::Ending::sentence) return 0;
    if (ending == base::Ending::clause || next.start - word.end > kPause) return 1;
    return word.letters > kSmallWord ? 3 : 5;
}

// By the letters of the words.
void share_time(std::span<Word> words, float start, float end) {
    size_t letters = 0, before = 0;
    for (const Word& word : words) letters += word.letters;
    auto moment = [&] {
        return start + std::max(end - start, 0.0f) * static_cast<float>(before) / static_cast<float>(letters);
    };
    for (Word& word : words) {
        word.start = moment();
        before += word.letters;
        word.end = moment();
    }
}

// The times at which the words were heard; what the user has corrected lies between those that he left.
void take_times(std::span<Word> words, std::span<const Utterance> heard, float start, float end) {
    if (words.size() == heard.size()) {
        for (size_t i = 0; i < words.size(); ++i) {
            words[i].start = heard[i].start;
            words[i].end = std::max(heard[i].start, heard[i].end);
        }
        return;
    }
    size_t first = 0, first_heard = 0, count = 0;  // of the longest run that is the same
    for (size_t i = 0; i < words.size(); ++i)
        for (size_t k = 0; k < heard.size(); ++k) {
            size_t same = 0;
            while (i + same < words.size() && k + same < heard.size() &&
                   words[i + same].text == heard[k + same].text)
                ++same;
            // A translation may share but a name or a year, on one side of which nearly all would crowd.
            const bool fits = i <= k + same && words.size() - i <= heard.size() - k + same;
            if (same > count && fits) std::tie(first, first_heard, count) = std::tuple(i, k, same);
        }
    if (count == 0) return share_time(words, heard.empty() ? start : heard.front().start, end);
    const auto run = heard.subspan(first_heard, count);
    take_times(words.first(first), heard.first(first_heard), start, run.front().start);
    take_times(words.subspan(first, count), run, start, end);
    take_times(words.subspan(first + count), heard.subspan(first_heard + count), run.back().end, end);
}

std::vector<Word> words_of(const Utterance& line, const std::string& speaker,
                           std::span<const Utterance> heard) {
    constexpr double kNever = 100;  // between a name and what is said
    std::vector<Word> words;
    auto add = [&](const std::string& text, bool is_name) {
        for (std::string_view rest : base::split(text, " "))
            while (!rest.empty()) {
                // Some languages have no blanks.
                const std::string_view piece = base::first_chars(rest, kRow);
                words.push_back({std::string(piece), line.start, line.start, is_name ? kNever : 0});
                rest.remove_prefix(piece.size());
            }
    };
    add(speaker, true);
    const size_t names = words.size();
    add(one_line(line.text), false);
    const std::span spoken = std::span(words).subspan(names);
    take_times(spoken, heard, line.start, line.end);
    for (Word& word : spoken) word.end = std::min(word.end, line.end);  // it may have been cut within one
    for (size_t i = 0; i + 1 < spoken.size(); ++i) spoken[i].cut = cost_of_cut(spoken[i], spoken[i + 1]);
    return words;
}

// How many words stand in the first row, all of them where they fit; 0 when two rows are too short for them.
size_t first_row(Words words) {
    size_t letters = words.size() - 1;  // the blanks
    for (const Word& word : words) letters += word.letters;
    if (letters <= kRow) return words.size();
    size_t best = 0, above = 0;
    double least = std::numeric_limits<double>::max();
    for (size_t i = 0; i + 1 < words.size(); ++i) {
        above += words[i].letters + (i > 0);
        const size_t below = letters - above - 1;
        if (above > kRow || below > kRow) continue;
        const size_t uneven = std::max(above, below) - std::min(above, below);
        const double cost = static_cast<double>(uneven) + 5 * words[i].cut;
        if (cost < least) {
            least = cost;
            best = i + 1;
        }
    }
    return best;
}

struct Subtitle {
    float start = 0;
    float end = 0;
    std::string text;
};

Subtitle subtitle_of(Words words) {
    Subtitle subtitle{words.front().start, words.back().end, ""};
    const size_t above = first_row(words);
    for (size_t i = 0; i < words.size(); ++i) {
        if (i > 0) subtitle.text += i == above ? '\n' : ' ';
        subtitle.text += words[i].text;
    }
    return subtitle;
}

// As few subtitles as will do, each ending where the speech does.
void add_subtitles(std::vector<Subtitle>& subtitles, Words words) {
    constexpr double kEach = 1, kTooShort = 3, kTorn = 2;
    constexpr float kReadable = 1.5f;  // seconds
    struct Way {
        double cost = std::numeric_limits<double>::max();
        size_t first = 0;  // word of the last subtitle
    };
    std::vector<Way> ways(words.size() + 1);  // by the number of words
    ways[0].cost = 0;
    auto ends_sentence = [&](size_t end) {
        return end == 0 || end == words.size() || words[end - 1].cut == 0;
    };
    for (size_t end = 1; end <= words.size(); ++end) {
        bool several = false;  // sentences or parts of them
        for (size_t first = end; first-- > 0;) {
            const Words part = words.subspan(first, end - first);
            const float seconds = part.back().end - part.front().start;
            if (part.size() > 1 && (seconds > kLongest || first_row(part) == 0)) break;
            double cost = ways[first].cost + kEach;
            if (end < words.size()) cost += part.back().cut;
            if (seconds < kReadable) cost += kTooShort;
            if (several && !(ends_sentence(first) && ends_sentence(end))) cost += kTorn;
            if (cost < ways[end].cost) ways[end] = {cost, first};
            several |= ends_sentence(first);
        }
    }
    std::vector<Subtitle> backwards;
    for (size_t end = words.size(); end > 0; end = ways[end].first)
        backwards.push_back(subtitle_of(words.subspan(ways[end].first, end - ways[end].first)));
    subtitles.insert(subtitles.end(), backwards.rbegin(), backwards.rend());
}

std::string srt_time(float seconds) {
    const auto ms = base::saturate<int64_t>(std::max(0.0f, 1000 * seconds));
    return fmt::format("{:02}:{:02}:{:02},{:03}", ms / 3'600'000, ms / 60'000 % 60, ms / 1000 % 60,
                       ms % 1000);
}

}  // namespace

std::string render_srt(const Transcript& transcript) {
    std::vector<Subtitle> subtitles;
    const auto lines = by_start(transcript);
    for (size_t i = 0; i < lines.size(); ++i) {
        const Utterance& line = lines[i];
        const float until =
            i + 1 < lines.size() ? lines[i + 1].get().start : std::numeric_limits<float>::max();
        const auto first = std::ranges::lower_bound(transcript.words, line.start, {}, &Utterance::start);
        const auto last = std::ranges::lower_bound(transcript.words, until, {}, &Utterance::start);
        add_subtitles(subtitles,
                      words_of(line, name_before(transcript, line), {first, std::max(first, last)}));
    }
    std::ranges::stable_sort(subtitles, {}, &Subtitle::start);
    // The picture of a call that begins with its first word comes some seconds later.
    std::erase_if(subtitles,
                  [&](const Subtitle& subtitle) { return subtitle.end < transcript.video_start_sec; });
    for (Subtitle& subtitle : subtitles)
        for (float* moment : {&subtitle.start, &subtitle.end})
            *moment = std::max(0.0f, *moment - transcript.video_start_sec);

    std::string text;
    for (size_t i = 0; i < subtitles.size(); ++i) {
        const auto& [start, spoken_until, rows] = subtitles[i];
        // At least a second, but not into a later one. Who speaks at the same time is shown together.
        float end = std::clamp(spoken_until, start + kShortest, start + kLongest);
        const float least = std::min(spoken_until, start + kShortest);
        auto next = std::find_if(subtitles.begin() + i, subtitles.end(), [&](const Subtitle& other) {
            return other.start > start && other.start >= least;
        });
        if (next != subtitles.end()) end = std::min(end, next->start);
        text += fmt::format("{}\n{} --> {}\n{}\n\n", i + 1, srt_time(start), srt_time(end), rows);
    }
    return text;
}

}  // namespace sinks
