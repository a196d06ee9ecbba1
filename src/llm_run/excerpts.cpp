#include "llm_run/excerpts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <set>
#include <span>

#include "base/text.h"

namespace llm_run {

namespace {

constexpr size_t kShortestWord = 4;  // characters; numbers may be shorter
constexpr double kEverywhere = 0.2;  // the share of lines from which on a word leads nowhere
constexpr std::string_view kGap = "…";

// Beginnings of words that ask, that tell what to write, or that speak of the talk as a whole.
constexpr std::array kAsking = std::to_array<std::string_view>(
    {"какой",     "какая",    "какое", "какие",    "каких",   "каким",     "когда",    "почему",  "зачем",
     "откуда",    "куда",     "кому",  "кого",     "сколько", "этот",      "этом",     "этого",   "была",
     "было",      "были",     "быть",  "есть",     "если",    "чтобы",     "можно",    "нужно",   "говор",
     "сказа",     "расска",   "обсуд", "обсужд",   "разгов",  "запис",     "созвон",   "встреч",  "расшифр",
     "конспект",  "итог",     "кратк", "главн",    "тема",    "темы",      "суть",     "what",    "when",
     "where",     "which",    "about", "talk",     "said",    "summar",    "скаж",     "подскаж", "напиш",
     "выпиш",     "состав",   "сдела", "перечисл", "найди",   "покаж",     "подготов", "оформ",   "объясн",
     "пожалуйст", "решил",    "приня", "следующ",  "самое",   "договорил", "законч",   "прошл",   "делат",
     "дальш",     "перескаж", "речь",  "новог",    "подвед",  "резюм",     "больше",   "проанал", "придум"});
// Of what is to be written or every talk leads to: on its own such a word is about all of it ("the list of
// tasks"), beside others it is what they are about ("who gets the list").
constexpr std::array kResults = std::to_array<std::string_view>(
    {"список", "списк",  "таблиц",  "протокол", "письм",    "задач", "договоренн",
     "решен",  "вопрос", "проблем", "предлож",  "участник", "важн",  "тезис",
     "числа",  "цифр",   "даты",    "назван",   "заголов",  "выводы"});

bool begins_like(std::string_view word, std::span<const std::string_view> starts) {
    return std::ranges::any_of(starts, [&](std::string_view start) { return word.starts_with(start); });
}

// Russian words change at their end: what is left stands in all their forms.
std::string stem_of(const std::string& word) {
    const size_t length = base::char_count(word);
    const size_t ending = length > 6 ? 3 : length > 4 ? 1 : 0;
    return std::string(base::first_chars(std::string_view(word), length - ending));
}

// Short ones are alike without their endings: "цена" and "цене", "срокам" and "сроки".
std::string_view root_of(std::string_view word) {
    static constexpr std::string_view kEndings[] = {
        "ами", "ями", "ого", "ому", "ыми", "ими", "ов", "ев", "ей", "ой", "ий", "ый", "ом",
        "ем",  "ам",  "ям",  "ах",  "ях",  "ых",  "их", "ую", "ая", "яя", "ое", "ее", "ые",
        "ие",  "а",   "я",   "о",   "е",   "у",   "ю",  "ы",  "и",  "ь",  "й"};
    constexpr size_t kShortestRoot = 3;  // characters, two bytes each
    for (const std::string_view ending : kEndings)
        if (word.ends_with(ending) && word.size() >= ending.size() + 2 * kShortestRoot)
            return word.substr(0, word.size() - ending.size());
    return word;
}

std::set<std::string> wanted_words(std::string_view question) {
    std::set<std::string> wanted;
    bool is_first = true;
    for (const std::string_view written : base::split(question, " ")) {
        // "НДС", "Аня": names may be short.
        const bool is_name = !std::exchange(is_first, false) && base::lower(written) != written;
        for (const std::string& word : words_of(written)) {
            const bool is_number = word.find_first_of("0123456789") != std::string::npos;
            const size_t shortest = is_name ? 2 : kShortestWord;
            if (is_number || (!begins_like(word, kAsking) && base::char_count(word) >= shortest))
                wanted.insert(word);
        }
    }
    return wanted;
}

// How much each line has to do with the question: rare words count more.
std::vector<double> weigh(const std::vector<std::string>& lines, const std::set<std::string>& wanted) {
    std::vector<std::vector<std::string>> words;
    for (const std::string& line : lines) words.push_back(words_of(line));
    std::vector<double> weights(lines.size());
    for (const std::string& one : wanted) {
        auto is_form = [stem = stem_of(one), root = root_of(one)](const std::string& word) {
            return word.starts_with(stem) || root_of(word) == root;
        };
        std::vector<size_t> found;
        for (size_t i = 0; i < lines.size(); ++i)
            if (std::ranges::any_of(words[i], is_form)) found.push_back(i);
        const double share = static_cast<double>(found.size()) / static_cast<double>(lines.size());
        if (found.empty() || share > kEverywhere) continue;
        for (const size_t i : found) weights[i] -= std::log(share);
    }
    return weights;
}

}  // namespace

std::vector<std::string> words_of(std::string_view text) {
    std::vector<std::string> words(1);
    for (const char32_t c : base::to_utf32(base::fold(text))) {
        if (base::is_alphabetic(c) || base::is_numeric(c))
            base::append_utf8(words.back(), c);
        else if (!words.back().empty())
            words.emplace_back();
    }
    if (words.back().empty()) words.pop_back();
    return words;
}

std::optional<std::string> find_excerpts(const std::vector<std::string>& lines, std::string_view question,
                                         size_t limit) {
    const std::set<std::string> wanted = wanted_words(question);
    std::set<std::string> leading = wanted;
    std::erase_if(leading, [](const std::string& word) { return begins_like(word, kResults); });
    if (std::ranges::none_of(weigh(lines, leading), [](double weight) { return weight > 0; }))
        return std::nullopt;
    const std::vector<double> weights = weigh(lines, wanted);
    std::vector<size_t> best;
    for (size_t i = 0; i < lines.size(); ++i)
        if (weights[i] > 0) best.push_back(i);
    std::ranges::stable_sort(best, std::greater(), [&](size_t i) { return weights[i]; });

    std::set<size_t> taken;
    size_t size = 0;
    auto take = [&](size_t i) {
        const size_t more = lines[i].size() + 2 * kGap.size();
        if (taken.contains(i) || size + more > limit) return;
        taken.insert(i);
        size += more;
    };
    // First the lines themselves, then more and more of what stands around them.
    for (size_t reach = 0; reach < lines.size(); reach = reach * 2 + 1) {
        const size_t before = size;
        for (const size_t i : best)
            for (size_t near = i - std::min(i, reach); near <= std::min(i + reach, lines.size() - 1); ++near)
                take(near);
        if (reach > 0 && size == before) break;
    }
    if (taken.empty()) return std::nullopt;

    std::string text;
    size_t next = 0;
    for (const size_t i : taken) {
        if (i > next) text.append(kGap).append("\n");
        text.append(lines[i]).append("\n");
        next = i + 1;
    }
    if (next < lines.size()) text.append(kGap);
    return text;
}

}  // namespace llm_run
