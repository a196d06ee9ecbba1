#include "normalize/normalize.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace {

struct Case {
    std::string spoken;  // pieces, parted by "|"
    std::string written;
    bool commands = true;
    bool capitalise = true;
};

TEST(Normalize, SpokenWordsBecomeWrittenText) {
    const Case cases[] = {
        {"привет|запятая|как|дела|вопросительный|знак", "Привет, как дела?"},
        {"да|запятая|точка", "Да."},  // a new mark replaces the one before it
        {"Точка|зрения", "Точка зрения"},
        {"точка", "."},
        {"точка|с|запятой", ";"},
        {"первая|новая|строка|вторая", "Первая\nВторая"},
        {"раз|С,|новой|строки.|два", "Раз\nДва"},
        {"абзац|точка", "\n\n."},
        {"да|тире|нет", "Да — нет"},
        {"что|дефис|то", "Что-то"},
        {"привет|запятая", "Привет запятая", false},
        {"привет|,|мир", "Привет, мир"},
        {"так . вот|(  он )|« дом »", "Так. Вот (он) «дом»"},
        {"раз.|два!|«три»", "раз. Два! «Три»", true, false},
        // numbers, times and names stay whole
        {"в|10:30|и|3.5", "В 10:30 и 3.5"},
        {"node.js|и|support@korvel.app.|ждём", "Node.js и support@korvel.app. Ждём"},
        {"раз|,два|3|.5", "Раз, два 3.5"},
        {"раздел|3.|5|шагов", "Раздел 3. 5 шагов"},
        // a spoken mark takes the place of marks only, never of a bracket or a quotation mark
        {"(пример)|точка", "(пример).", true, false},
        {"«дом»|запятая|сад", "«дом», сад", true, false},
        {"ßa", "SSa"},
        {"  |", ""},
        {"", ""},
    };
    for (const Case& c : cases) {
        std::vector<std::string> pieces;
        for (std::string_view piece : base::split(c.spoken, "|")) pieces.emplace_back(piece);
        EXPECT_EQ(normalize::apply_voice_commands(pieces, c.commands, c.capitalise), c.written) << c.spoken;
    }
}

TEST(Normalize, APieceGoesOnWithTheSentence) {
    for (auto [text, written] : {std::pair("Потом. Он", "потом. Он"),
                                 {"Я тут", "я тут"},
                                 {"США", "США"},
                                 {"I'm here", "I'm here"},
                                 {"It is", "it is"},
                                 {"", ""}})
        EXPECT_EQ(normalize::in_mid_sentence(text), written);
}

}  // namespace
