#include "normalize/normalize.h"

#include <algorithm>
#include <span>

#include "base/text.h"

namespace normalize {

namespace {

enum class Place {
    after,    // right after the text before it
    apart,    // with a space on both sides
    between,  // right between two words
};

struct Command {
    std::vector<std::string_view> words;
    std::u32string_view mark;
    Place place = Place::after;
};

// The first that matches wins.
const std::vector<Command> kCommands = {
    {{"с", "новой", "строки"}, U"\n"},
    {{"новая", "строка"}, U"\n"},
    {{"новый", "абзац"}, U"\n\n"},
    {{"абзац"}, U"\n\n"},
    {{"вопросительный", "знак"}, U"?"},
    {{"восклицательный", "знак"}, U"!"},
    {{"знак", "вопроса"}, U"?"},
    {{"многоточие"}, U"…"},
    {{"запятая"}, U","},
    {{"двоеточие"}, U":"},
    {{"точка", "с", "запятой"}, U";"},
    {{"тире"}, U"—", Place::apart},
    {{"дефис"}, U"-", Place::between},
    {{"точка"}, U"."},
};

// "точка зрения" is no full stop.
constexpr std::string_view kAfterPoint[] = {"росы",   "входа",   "опоры",   "зрения",  "выхода",
                                            "зрение", "отсчёта", "отсчета", "кипения", "невозврата"};

constexpr std::u32string_view kReplaceable = U"!,.:;?…";  // marks that a spoken mark takes the place of
constexpr std::u32string_view kClosing = U"!),.:;?»…";
constexpr std::u32string_view kOpening = U"(«";
constexpr std::u32string_view kSentenceEnds = U"\n!.?…";
constexpr std::u32string_view kBeforeSentence = U"(\"«";  // may stand before a sentence's first letter

bool in(std::u32string_view set, char32_t character) {
    return set.find(character) != set.npos;
}
bool is_letter(char32_t character) {
    return base::is_alphabetic(character) || base::is_numeric(character);
}

// The word as it is compared: in lower case, without marks around it.
std::string bare(std::string_view piece) {
    auto characters = base::to_utf32(piece);
    auto first = std::ranges::find_if(characters, is_letter);
    auto last = std::find_if(characters.rbegin(), characters.rend(), is_letter).base();
    return first < last ? base::lower(base::to_utf8({first, last})) : std::string();
}

const Command* command_at(std::span<const std::string> words) {
    for (const Command& command : kCommands) {
        const size_t count = command.words.size();
        if (count > words.size() || !std::ranges::equal(command.words, words.first(count))) continue;
        const bool full_stop = command.mark == U".";
        if (full_stop && words.size() > 1 &&
            std::ranges::find(kAfterPoint, words[1]) != std::end(kAfterPoint))
            continue;
        return &command;
    }
    return nullptr;
}

void drop_spaces(std::u32string& text) {
    while (text.ends_with(U' ')) text.pop_back();
}

void separate(std::u32string& text) {
    if (!text.empty() && text.back() != U' ' && text.back() != U'\n') text += U' ';
}

void append_mark(std::u32string& text, const Command& command) {
    const bool breaks_line = command.mark.front() == U'\n';
    if (command.place == Place::apart) {
        separate(text);
    } else {
        drop_spaces(text);
        if (!breaks_line && !text.empty() && in(kReplaceable, text.back())) text.pop_back();
    }
    text += command.mark;
    if (!breaks_line && command.place != Place::between) text += U' ';
}

void append_words(std::u32string& text, std::string_view piece, bool joined) {
    const std::u32string characters = base::to_utf32(base::trim(piece));
    if (characters.empty()) return;
    const size_t marks = std::min(characters.find_first_not_of(kClosing), characters.size());
    if (!joined && marks == 0) separate(text);
    text += characters.substr(0, marks);
    if (marks > 0 && marks < characters.size() && base::is_alphabetic(characters[marks])) separate(text);
    text += characters.substr(marks);
}

std::u32string join(const std::vector<std::string>& pieces, bool commands) {
    std::vector<std::string> words;
    if (commands) std::ranges::transform(pieces, std::back_inserter(words), bare);
    std::u32string text;
    bool joined = false;  // the next word belongs to the one before
    for (size_t i = 0; i < pieces.size();) {
        const Command* command = commands ? command_at(std::span(words).subspan(i)) : nullptr;
        if (command)
            append_mark(text, *command);
        else
            append_words(text, pieces[i], joined);
        joined = command && command->place == Place::between;
        i += command ? command->words.size() : 1;
    }
    return text;
}

std::u32string space(std::u32string_view text) {
    std::u32string spaced;
    for (size_t i = 0; i < text.size(); ++i) {
        const char32_t character = text[i];
        const char32_t next = i + 1 < text.size() ? text[i + 1] : U' ';
        if (character == U' ') {
            separate(spaced);
        } else if (in(kClosing, character)) {
            drop_spaces(spaced);
            // "3.5", "10:30", "mail@korvel.app"
            const bool in_word = !spaced.empty() && is_letter(spaced.back()) && is_letter(next);
            spaced += character;
            if (!base::is_white_space(next) && !in(kClosing, next) && !in_word) spaced += U' ';
        } else if (in(kOpening, character)) {
            separate(spaced);
            spaced += character;
            while (i + 1 < text.size() && text[i + 1] == U' ') ++i;
        } else {
            spaced += character;
        }
    }
    return spaced;
}

std::string capitalise_sentences(std::u32string_view text, bool starts_sentence) {
    std::string written;
    for (size_t i = 0; i < text.size(); ++i) {
        const char32_t character = text[i];
        if (starts_sentence && base::is_alphabetic(character)) {
            written += base::upper(base::to_utf8({&character, 1}));
            starts_sentence = false;
            continue;
        }
        base::append_utf8(written, character);
        const bool in_word = character != U'\n' && i + 1 < text.size() && is_letter(text[i + 1]);
        if (in(kSentenceEnds, character))
            starts_sentence = starts_sentence || !in_word;
        else if (!base::is_white_space(character) && !in(kBeforeSentence, character))
            starts_sentence = false;
    }
    return written;
}

}  // namespace

std::string apply_voice_commands(const std::vector<std::string>& pieces, bool commands, bool capitalise) {
    std::u32string text = space(join(pieces, commands));
    drop_spaces(text);
    return capitalise_sentences(text, capitalise);
}

bool begins_sentence(std::string_view before) {
    const std::u32string text = base::to_utf32(base::trim(before));
    return text.empty() || in(kSentenceEnds, text.back());
}

std::string in_mid_sentence(std::string_view text) {
    const std::u32string characters = base::to_utf32(text);
    const char32_t next = characters.size() > 1 ? characters[1] : U' ';
    const std::string second = base::to_utf8({&next, 1});
    const bool capital = base::is_alphabetic(next) && base::lower(second) != second;
    if (characters.empty() || capital || (characters[0] == U'I' && !base::is_alphabetic(next)))
        return std::string(text);
    return base::lower(base::to_utf8({characters.data(), 1})) +
           base::to_utf8(std::u32string_view(characters).substr(1));
}

}  // namespace normalize
