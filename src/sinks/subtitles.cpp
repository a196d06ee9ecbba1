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
constexpr float kTouching = 0.3f;             // by which two who speak in turn may overlap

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

std::vector<Word> split_words(std::string_view text) {
    std::vector<Word> words;
    for (std::string_view rest : base::split(text, " "))
        while (!rest.empty()) {
            // Some languages have no blanks.
            const std::string_view piece = base::first_chars(rest, kRow);
            words.push_back({std::string(piece)});
            rest.remove_prefix(piece.size());
        }
    return words;
}

std::vector<Word> words_of(const Utterance& line, std::span<const Utterance> heard) {
    const std::string text = one_line(line.text);
    std::vector<Word> words = split_words(text);
    take_times(words, heard, line.start, line.end);
    for (Word& word : words) word.end = std::min(word.end, line.end);      // it may have been cut within one
    if (line.speaker && !words.empty()) words.front().start = line.start;  // his name may come first
    for (size_t i = 0; i + 1 < words.size(); ++i) words[i].cut = cost_of_cut(words[i], words[i + 1]);
    return words;
}

std::vector<Word> name_words(const Transcript& transcript, const Utterance& line) {
    constexpr double kNever = 100;  // within a name, and between it and what is said
    if (!line.speaker) return {};
    std::string name = speaker_name(transcript, *line.speaker);
    if (base::char_count(name) >= kRow) name = fmt::format("{}…", base::first_chars(name, kRow - 2));
    std::vector<Word> words = split_words(name + ':');
    for (Word& word : words) word.cut = kNever;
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

std::string rows_of(Words words) {
    std::string text;
    const size_t above = first_row(words);
    for (size_t i = 0; i < words.size(); ++i) {
        if (i > 0) text += i == above ? '\n' : ' ';
        text += words[i].text;
    }
    return text;
}

struct Subtitle {
    float start = 0;
    float end = 0;
    std::optional<uint32_t> speaker;
    std::string text;
};

using Lines = std::vector<std::reference_wrapper<const Utterance>>;

struct Spoken {
    const Utterance& line;
    const Lines& about;  // that are said at the same time
    std::vector<Word> words, name;

    // With the speaker's name where the line begins, and where another one has spoken since the subtitle
    // before.
    std::vector<Word> shown(size_t before, size_t first, size_t end) const {
        const float since = words[before].start;
        const float until = std::max(words[first].start, words[end - 1].end - kTouching);
        const bool is_named = first == 0 || std::ranges::any_of(about, [&](const Utterance& other) {
                                  return other.speaker != line.speaker && other.start <= until &&
                                         (other.start > since || other.end > since + kTouching);
                              });
        std::vector<Word> all = is_named ? name : std::vector<Word>();
        all.insert(all.end(), words.begin() + first, words.begin() + end);
        return all;
    }
};

// As few subtitles as will do, each ending where the speech does.
void add_subtitles(std::vector<Subtitle>& subtitles, const Spoken& spoken) {
    const Words words = spoken.words;
    constexpr double kEach = 1, kTooShort = 3, kTorn = 2;
    constexpr float kReadable = 1.5f;  // seconds
    struct Way {
        double cost = std::numeric_limits<double>::max();
        size_t first = 0;  // word of the last subtitle
    };
    std::vector<Way> ways(words.size() + 1);  // by the number of words
    ways[0].cost = 0;
    auto shown = [&](size_t first, size_t end) { return spoken.shown(ways[first].first, first, end); };
    auto ends_sentence = [&](size_t end) {
        return end == 0 || end == words.size() || words[end - 1].cut == 0;
    };
    for (size_t end = 1; end <= words.size(); ++end) {
        bool several = false;  // sentences or parts of them
        for (size_t first = end; first-- > 0;) {
            const Words part = words.subspan(first, end - first);
            const float seconds = part.back().end - part.front().start;
            if (part.size() > 1 && (seconds > kLongest || first_row(shown(first, end)) == 0)) break;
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
        backwards.push_back({words[ways[end].first].start, words[end - 1].end, spoken.line.speaker,
                             rows_of(shown(ways[end].first, end))});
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
    const Lines lines = by_start(transcript);
    Lines about;
    for (size_t i = 0, known = 0; i < lines.size(); ++i) {
        const Utterance& line = lines[i];
        std::erase_if(about, [&](const Utterance& other) { return other.end < line.start; });
        while (known < lines.size() && lines[known].get().start <= line.end) about.push_back(lines[known++]);
        const float until =
            i + 1 < lines.size() ? lines[i + 1].get().start : std::numeric_limits<float>::max();
        const auto first = std::ranges::lower_bound(transcript.words, line.start, {}, &Utterance::start);
        const auto last = std::ranges::lower_bound(transcript.words, until, {}, &Utterance::start);
        add_subtitles(subtitles, {line, about, words_of(line, {first, std::max(first, last)}),
                                  name_words(transcript, line)});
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
        const auto& [start, spoken_until, speaker, rows] = subtitles[i];
        // At least a second, but not into a later one. Who speaks at the same time is shown together.
        float end = std::clamp(spoken_until, start + kShortest, start + kLongest);
        const float least = std::min(spoken_until, start + kShortest);
        auto next = std::find_if(subtitles.begin() + i, subtitles.end(), [&](const Subtitle& other) {
            const bool interrupts = other.speaker != speaker && other.start < spoken_until - kTouching;
            return other.start > start && other.start >= least && !interrupts;
        });
        if (next != subtitles.end()) end = std::min(end, next->start);
        text += fmt::format("{}\n{} --> {}\n{}\n\n", i + 1, srt_time(start), srt_time(end), rows);
    }
    return text;
}

}  // namespace sinks
