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

// "точка зрения" is no full stop, and nor is the one in "торговая точка"; "второй абзац" ends none.
constexpr std::string_view kAfterPoint[] = {
    "росы",           "входа",      "опоры",       "зрения",     "выхода",     "зрение",
    "отсчёта",        "отсчета",    "кипения",     "невозврата", "роста",      "сбора",
    "доступа",        "продаж",     "старта",      "выдачи",     "самовывоза", "пересечения",
    "безубыточности", "назначения", "отправления", "равновесия", "касания",    "восстановления"};
constexpr std::string_view kBeforePoint[] = {"торговая", "отправная", "опорная", "болевая"};
constexpr std::string_view kBeforeParagraph[] = {"первый",    "второй",     "третий",    "четвёртый",
                                                 "четвертый", "пятый",      "последний", "предпоследний",
                                                 "следующий", "предыдущий", "этот",      "каждый"};

constexpr std::u32string_view kReplaceable = U"!,.:;?…";  // marks that a spoken mark takes the place of
constexpr std::u32string_view kClosing = U"!),.:;?»…";
constexpr std::u32string_view kOpening = U"(«";
constexpr std::u32string_view kBeforeSentence = U"(\"«";  // may stand before a sentence's first letter

bool in(std::u32string_view set, char32_t character) {
    return set.find(character) != set.npos;
}

// Whether what follows this text does.
bool begins_sentence(std::string_view before) {
    return base::is_blank(before) || before.ends_with('\n') ||
           base::ending_of(base::trim(before), "") == base::Ending::sentence;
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

bool is_one_of(std::span<const std::string_view> known, std::string_view word) {
    return std::ranges::find(known, word) != known.end();
}

// before: the word to which the first of these belongs, "" after a mark.
const Command* command_at(std::span<const std::string> words, std::string_view before) {
    for (const Command& command : kCommands) {
        const size_t count = command.words.size();
        if (count > words.size() || !std::ranges::equal(command.words, words.first(count))) continue;
        const bool ends_sentence = words.size() > 2 && words[2] == "нет";  // "… точка доступа нет"
        if (command.mark == U"." &&
            (is_one_of(kBeforePoint, before) ||
             (words.size() > 1 && is_one_of(kAfterPoint, words[1]) && !ends_sentence)))
            continue;
        if (count == 1 && command.mark == U"\n\n" && is_one_of(kBeforeParagraph, before)) continue;
        return &command;
    }
    return nullptr;
}

// ":)" and "))"
bool is_smile(std::u32string_view word) {
    return word == U":)" || word == U";)" || word.ends_with(U"))");
}

// "iPhone", "main.cpp", "http://a.b", "me@korvel.app": written so wherever it stands.
bool has_own_spelling(std::u32string_view word) {
    for (size_t i = 1; i < word.size(); ++i) {
        const std::string character = base::to_utf8(word.substr(i, 1));
        if (base::lower(character) != character) return true;
        const std::u32string_view rest = word.substr(i + 1);
        if (!rest.empty() && in(U"@:_", word[i])) return true;
        if (word[i] == U'.' && rest.size() > 1 && is_letter(rest[0]) && is_letter(rest[1])) return true;
    }
    return false;
}

// Puts words and spoken marks one after another. What a model wrote within a word, and its small letters
// after a full stop ("5 тыс. рублей"), are left as they are.
class Text {
public:
    explicit Text(std::string_view before)
        : text_(base::to_utf32(before)), begins_sentence_(begins_sentence(before)) {}

    void add(const Command& command) {
        const bool breaks_line = command.mark.front() == U'\n';
        const bool is_mark = !breaks_line && command.place != Place::apart;
        if (is_mark ? !text_.empty() && in(kReplaceable, text_.back()) : heard_pause_) text_.pop_back();
        if (command.place == Place::apart) separate();
        text_ += command.mark;
        heard_pause_ = false;
        joined_ = command.place == Place::between;
        begins_sentence_ = begins_sentence(base::to_utf8(command.mark));
    }

    void add(std::u32string_view word) {
        const bool only_marks = word.find_first_not_of(kClosing) == word.npos && !is_smile(word);
        if (!joined_ && !only_marks) separate();
        joined_ = word.find_first_not_of(kOpening) == word.npos;
        const size_t first = word.find_first_not_of(kBeforeSentence);
        if (begins_sentence_ && !only_marks && first != word.npos) {
            begins_sentence_ = false;
            if (base::is_alphabetic(word[first]) && !has_own_spelling(word.substr(first))) {
                text_ += word.substr(0, first);
                text_ += base::to_utf32(base::upper(base::to_utf8(word.substr(first, 1))));
                word.remove_prefix(first + 1);
            }
        }
        text_ += word;
        heard_pause_ = word.ends_with(U',');
    }

    std::string written() const { return base::to_utf8(text_); }

private:
    void separate() {
        if (!text_.empty() && text_.back() != U'\n') text_ += U' ';
    }

    std::u32string text_;
    bool begins_sentence_;      // the next word does
    bool joined_ = false;       // the next word belongs to the one before
    bool heard_pause_ = false;  // the text ends with a comma that nobody has said
};

}  // namespace

std::string apply_voice_commands(const std::vector<std::string>& pieces, bool commands,
                                 std::string_view before) {
    std::vector<std::string> words;
    if (commands) std::ranges::transform(pieces, std::back_inserter(words), bare);
    Text text(before);
    for (size_t i = 0; i < pieces.size();) {
        const bool goes_on = commands && i > 0 && base::lower(pieces[i - 1]).ends_with(words[i - 1]);
        const Command* command =
            commands ? command_at(std::span(words).subspan(i), goes_on ? words[i - 1] : "") : nullptr;
        if (command)
            text.add(*command);
        else
            for (std::string_view word : base::split(pieces[i], " "))
                if (!word.empty()) text.add(base::to_utf32(word));
        i += command ? command->words.size() : 1;
    }
    return text.written();
}

}  // namespace normalize
