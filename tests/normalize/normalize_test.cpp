#include "normalize/normalize.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace {

struct Case {
    std::string spoken;  // pieces, parted by "|"
    std::string written;
    bool commands = true;
    std::string before = "";
};

TEST(Normalize, SpokenWordsBecomeWrittenText) {
    const Case cases[] = {
        {"привет|запятая|как|дела|вопросительный|знак", "Привет, как дела?"},
        {"да|запятая|точка", "Да."},  // a new mark replaces the one before it
        {"Точка|зрения", "Точка зрения"},
        {"наша|точка|роста|точка", "Наша точка роста."},
        {"торговая|точка|закрыта|точка", "Торговая точка закрыта."},
        {"жду|точка|доступа|нет", "Жду. Доступа нет"},
        {"исправь|второй|абзац", "Исправь второй абзац"},
        {"он|второй,|абзац|я|третий", "Он второй\n\nЯ третий"},
        {"точка", "."},
        {"точка|с|запятой", ";"},
        {"первая|новая|строка|вторая", "Первая\nВторая"},
        {"раз|С,|новой|строки.|два", "Раз\nДва"},
        {"абзац|точка", "\n\n."},
        // people pause before these: the model's comma goes, theirs stays
        {"раз,|новая|строка,|два,|тире,|три,|запятая|абзац|да", "Раз\nДва — три,\n\nДа"},
        {"да|тире|нет", "Да — нет"},
        {"что|дефис|то", "Что-то"},
        {"привет|запятая", "Привет запятая", false},
        {"привет|,|мир", "Привет, мир"},
        {"так . Вот|(  он )|« дом »", "Так. Вот (он) «дом»"},
        {"раз|точка|iPhone|и|два|точка|три", "Раз. iPhone и два. Три"},
        // a spoken mark takes the place of marks only, never of a bracket or a quotation mark
        {"(пример)|точка", "(Пример)."},
        {"«дом»|запятая|сад", "«Дом», сад"},
        // what was said before a pause
        {"Анной.", "Встреча с Анной.", true, "Встреча с"},
        {"запятая|да", "Вот, да", true, "Вот."},
        {"раз", "Да. Раз", true, "Да."},
        {"раз", "Он крикнул: «Стой!» Раз", true, "Он крикнул: «Стой!»"},
        {"раз", "Это «Дом» раз", true, "Это «Дом»"},
        {"раз", "Список\nРаз", true, "Список\n"},
        {"ßa", "SSa"},
        {"  |", ""},
        {"", ""},
    };
    for (const Case& c : cases) {
        std::vector<std::string> pieces;
        for (std::string_view piece : base::split(c.spoken, "|")) pieces.emplace_back(piece);
        EXPECT_EQ(normalize::apply_voice_commands(pieces, c.commands, c.before), c.written) << c.spoken;
    }
}

// As a whole and word by word, as models give it.
TEST(Normalize, WhatIsRightStaysAsItIs) {
    for (const std::string text : {
             "Перешли с Java на .NET и Node.js.",
             "Это 5 тыс. рублей, т. е. 500 руб./мес., и т.д. и т.п.",
             "Было в 2024 г. в Москве, см. рис. 5 на стр. 10.",
             "А. С. Пушкин и Л.Н. Толстой, XIX в. до н.э.",
             "Версия 3.5.1 в 10:30, счёт 2:1, 18:00–19:00.",
             "Пиши на support@korvel.app, открой http://a.b/c?d=1&e=(f) или C:\\dir\\main.cpp.",
             "http://a.b — это ссылка.",
             "iPhone дороже.",
             "Ну... не знаю… наверное. …И он ушёл?!",
             "Привет :) Как дела ;) Хорошо )))",
             "«Да!» — сказал он. Ушёл (совсем). «Дом»-музей, человек(а), -5 °C.",
             "We met at 5 p.m. in St. Petersburg, e.g. at Yahoo! or so.",
             "Если a != b, то f(x) = 0,5.",
             "Раз.\nДва — «три».\n\n— Четыре?",
         }) {
        EXPECT_EQ(normalize::apply_voice_commands({text}, false), text);
        std::vector<std::string> words;
        for (std::string_view word : base::split(text, " ")) words.emplace_back(word);
        EXPECT_EQ(normalize::apply_voice_commands(words, true), text);
    }
}

}  // namespace
