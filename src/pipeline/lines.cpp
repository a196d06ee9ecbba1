#include "pipeline/lines.h"

#include <algorithm>
#include <set>
#include <span>

#include "base/text.h"

namespace pipeline {

namespace {

// The page builds the lines of a running recognition by the same numbers, so that the text doesn't jump.
constexpr float kPause = 1.2f;
constexpr float kTouching = 0.01f;
constexpr float kLongestLine = 12;

// Finds the speaker of a moment without walking through all turns of a long recording.
class TurnIndex {
public:
    explicit TurnIndex(const std::vector<SpeakerTurn>& turns) : turns_(turns) {
        for (size_t i = 0; i < turns.size(); ++i)
            last_to_end_.push_back(
                i > 0 && turns[last_to_end_[i - 1]].end >= turns[i].end ? last_to_end_[i - 1] : i);
    }

    std::optional<uint32_t> speaker_at(float moment, std::optional<uint32_t> previous) const {
        if (turns_.empty()) return std::nullopt;
        auto after = std::ranges::upper_bound(turns_, moment, {}, &SpeakerTurn::start) - turns_.begin();
        std::optional<uint32_t> earliest;
        for (auto i = after; i-- > 0 && turns_[last_to_end_[i]].end >= moment;) {
            if (turns_[i].end < moment) continue;
            if (turns_[i].speaker == previous) return previous;
            earliest = turns_[i].speaker;
        }
        return earliest ? earliest : nearest(moment, after);
    }

private:
    uint32_t nearest(float moment, std::ptrdiff_t after) const {
        if (after == 0) return turns_.front().speaker;
        const SpeakerTurn& before = turns_[last_to_end_[after - 1]];
        bool next_is_nearer =
            after < std::ssize(turns_) && turns_[after].start - moment < moment - before.end;
        return next_is_nearer ? turns_[after].speaker : before.speaker;
    }

    const std::vector<SpeakerTurn>& turns_;
    std::vector<size_t> last_to_end_;  // of the turns up to this one
};

// How many words a line keeps that the last one would make too long: up to the end of a sentence in it, else
// of a clause. Some models write no marks: then up to the longest pause.
size_t whole_part(std::span<const asr::AsrSegment> words) {
    size_t clause = 0, pause = words.size() - 1;
    float longest = kTouching;
    for (size_t count = words.size() - 1; count > 0; --count) {
        const asr::AsrSegment &word = words[count - 1], &next = words[count];
        const base::Ending ending = base::ending_of(word.text, next.text);
        if (ending == base::Ending::sentence) return count;
        if (ending == base::Ending::clause && clause == 0) clause = count;
        if (next.start - word.end > longest) {
            longest = next.start - word.end;
            pause = count;
        }
    }
    return clause > 0 ? clause : pause;
}

std::set<std::string, std::less<>> words_in(std::string_view list) {
    std::set<std::string, std::less<>> words;
    for (std::string_view word : base::split(list, " ")) words.emplace(word);
    return words;
}

std::string bare_word(const std::string& text) {
    std::string bare;
    for (char32_t c : base::to_utf32(base::lower(text)))
        if (base::is_alphabetic(c)) base::append_utf8(bare, c);
    return bare;
}

}  // namespace

Lines lines_of(const asr::Segments& words, const std::vector<SpeakerTurn>& turns) {
    TurnIndex index(turns);
    Lines lines;
    std::optional<uint32_t> speaker;
    size_t first = 0;  // word of the line
    auto end_line = [&](size_t end) {
        record_files::Utterance line{words[first].start, 0, "", speaker};
        for (; first < end; ++first) {
            if (!line.text.empty()) line.text += ' ';
            line.text += words[first].text;
            line.end = std::max(line.end, words[first].end);
        }
        lines.push_back(std::move(line));
    };
    for (size_t i = 0; i < words.size(); ++i) {
        const asr::AsrSegment &word = words[i], &previous = words[i > 0 ? i - 1 : 0];
        const auto speaks = index.speaker_at((word.start + word.end) / 2, speaker);
        // Whisper stretches few words over a whole window: words that touch have no pause between them.
        const bool pause = word.start - previous.start > kPause && word.start - previous.end > kTouching;
        if (i > first && (speaks != speaker || pause)) end_line(i);
        speaker = speaks;
        while (i > first && word.start - words[first].start > kLongestLine)
            end_line(first + whole_part(std::span(words).subspan(first, i - first + 1)));
    }
    if (!words.empty()) end_line(words.size());
    return lines;
}

asr::Segments words_of(const Lines& lines) {
    asr::Segments words;
    for (const record_files::Utterance& line : lines) {
        const float letter = (line.end - line.start) / static_cast<float>(line.text.size() + 1);
        float start = line.start;
        for (std::string_view word : base::split(line.text, " ")) {
            const float end = start + letter * static_cast<float>(word.size() + 1);
            if (!word.empty()) words.push_back({std::string(word), start, end});
            start = end;
        }
    }
    return words;
}

std::string detect_language(const asr::Segments& words) {
    constexpr size_t kEnough = 50;
    constexpr double kLeastShare = 0.05;
    static const auto russian = words_in("и в не на я что он с а то это как у мы но так да по вы ну");
    static const auto english =
        words_in("the and to a of i you it is that in we so for on but this have do be");
    if (words.size() < kEnough) return "";
    double ru = 0, en = 0;
    for (const asr::AsrSegment& word : words) {
        std::string bare = bare_word(word.text);
        ru += russian.contains(bare);
        en += english.contains(bare);
    }
    if (std::max(ru, en) < kLeastShare * static_cast<double>(words.size())) return "other";
    return ru >= en ? "ru" : "en";
}

}  // namespace pipeline
