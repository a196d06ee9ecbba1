#include <algorithm>
#include <array>

#include "base/text.h"
#include "config/config.h"
#include "llm_run/llm_run.h"

namespace llm_run {

namespace {

struct Prompt {
    std::string_view id, title, icon, color, kind, hint, body;
};

constexpr std::array kPrompts = std::to_array<Prompt>({
    {"summary", "Краткое содержание", "i-sparkle", "#63c9f5", "summary", "",
     "Перескажи разговор кратко и по делу: о чём говорили, какие проблемы назвали, какие решения предложили "
     "и к чему пришли. Отдельно отметь, что осталось нерешённым. Не выдумывай того, чего в тексте нет, и не "
     "приписывай людям задачи: если никто ничего не поручал, раздела с исполнителями быть не должно."},
    {"actions", "Задачи и договорённости", "i-check", "#6ee7b7", "both", "",
     "Выпиши только те договорённости и задачи, которые прозвучали дословно. Исполнителя и срок указывай, "
     "лишь когда их назвали вслух, — иначе оставляй пустыми. Ничего не додумывай: не превращай размышление "
     "вслух или совет в поручение. Если задач нет — так и напиши."},
    {"key", "Ключевые моменты", "i-list", "#f5c261", "summary", "",
     "Выдели главные мысли разговора списком. Одна мысль — один пункт, без воды и без повторов."},
    {"questions", "Вопросы", "i-info", "#b98af0", "chat", "",
     "Выпиши вопросы, которые прозвучали в разговоре, и ответы на них. Вопросы без ответа отметь отдельно."},
    {"paragraphs", "Разбить на абзацы", "i-message", "#f472b6", "chat", "",
     "Разбей текст на смысловые абзацы и дай каждому короткий заголовок. Текст не переписывай."},
    {"numbers", "Цифры и факты", "i-gauge", "#f5a25d", "chat", "",
     "Выпиши все числа, даты, сроки, суммы и названия, которые прозвучали, и к чему каждое относится. Только "
     "то, что сказано вслух: не пересчитывай, не переводи в другие единицы и не восстанавливай пропущенное "
     "по смыслу. Если цифр не было — так и напиши."},
    {"disagree", "Где не сошлись", "i-users", "#ff8a75", "chat", "",
     "Найди места, где собеседники не согласились друг с другом или предложили разные решения. По каждому: в "
     "чём именно разошлись и чем это закончилось — договорились, отложили или оставили как есть. Разногласий "
     "не было — так и напиши, не выдумывай спор из вежливого уточнения."},
    {"unclear", "Что осталось непонятным", "i-search", "#a78bfa", "chat", "",
     "Выпиши вопросы, которые остались без ответа, и договорённости, звучащие расплывчато: без срока, без "
     "исполнителя или без понятного признака готовности. По каждому пункту — чего конкретно не хватает. Если "
     "всё названо чётко, так и напиши."},
    {"retell", "Простыми словами", "i-message", "#6ee09e", "chat", "",
     "Перескажи разговор простыми словами, без терминов и канцелярита, как объяснил бы человеку не в теме. "
     "Ничего не добавляй от себя и не объясняй то, чего в разговоре не было."},
    {"map", "Карта разговора", "i-queue", "#4dd0e1", "chat", "",
     "Собери структуру разговора вложенным списком: крупные темы, под ними подтемы, под ними конкретные "
     "факты и решения. Только то, что прозвучало; пустых веток ради стройности не добавляй."},
    {"tone", "Как шёл разговор", "i-profile", "#fb7185", "chat", "",
     "Опиши ход разговора: где было согласие, где напряжение, где интерес, кто вёл, а кто больше слушал. "
     "Опирайся только на сказанные слова, а не на догадки о людях. Где по тексту судить нельзя — так и "
     "пиши."},
    {"fix_repeats", "Убрать повторы", "i-copy", "#8fd3a8", "edit",
     "Самоперебивы и повторённые фразы. Смысл не меняется.",
     "Убери повторы: фразы, сказанные подряд дважды, самоперебивы и незаконченные начала, которые говорящий "
     "тут же переформулировал. Оставляй последнюю, полную версию фразы. Больше ничего не меняй: смысл, "
     "порядок и остальные слова оставь как есть."},
    {"fix_punct", "Поправить пунктуацию", "i-text", "#7fb2c9", "edit",
     "Знаки и заглавные буквы. Слова и порядок не меняются.",
     "Расставь знаки препинания и заглавные буквы, исправь очевидные ошибки распознавания. Слова и порядок "
     "не меняй, ничего не сокращай и не добавляй."},
    {"fix_filler", "Убрать слова-паразиты", "i-eraser", "#9aa8b4", "edit",
     "Ну, э-э, как бы. Смысл и порядок сохраняются.",
     "Убери слова-паразиты и запинки: «ну», «э-э», «как бы», «типа», повторы одного слова подряд. Больше "
     "ничего не меняй: смысл, порядок и остальные слова оставь как есть."},
});

bool is_builtin(std::string_view id) {
    return std::ranges::any_of(kPrompts, [&](const Prompt& prompt) { return prompt.id == id; });
}

const Json& users_prompts(const Json& settings) {
    static const Json none = Json::array();
    const Json* list = config::find(settings, "ai.prompts");
    return list && list->is_array() ? *list : none;
}

// What the user made of a prompt, or null.
const Json& users_entry(const Json& settings, std::string_view id) {
    static const Json none;
    for (const Json& entry : users_prompts(settings))
        if (const Json& name = base::json_member(entry, "id"); name.is_string() && name == id) return entry;
    return none;
}

Json with_changes(const Prompt& prompt, const Json& entry) {
    Json out{{"id", prompt.id},     {"title", prompt.title}, {"icon", prompt.icon}, {"color", prompt.color},
             {"kind", prompt.kind}, {"hint", prompt.hint},   {"body", prompt.body}, {"builtin", true},
             {"edited", false},     {"hidden", false}};
    for (const char* member : {"title", "icon", "color", "body", "kind"}) {
        std::string changed = base::json_string(entry, member);
        if (base::is_blank(changed) || out[member] == changed) continue;
        out[member] = changed;
        out["edited"] = true;
    }
    return out;
}

Json own_prompt(const Json& entry) {
    std::string kind = base::json_string(entry, "kind");
    return {{"id", entry["id"]},
            {"title", base::json_string(entry, "title", "Без названия")},
            {"icon", base::json_string(entry, "icon", "i-sparkle")},
            {"color", base::json_string(entry, "color", "#63c9f5")},
            {"kind", base::is_blank(kind) ? "both" : kind},
            {"hint", base::json_string(entry, "hint")},
            {"body", entry["body"]},
            {"builtin", false},
            {"edited", true},
            {"hidden", false}};
}

Json find_prompt(const Json& settings, std::string_view id) {
    for (Json& prompt : prompt_catalogue(settings))
        if (prompt["id"] == id) return std::move(prompt);
    return nullptr;
}

}  // namespace

Json prompt_catalogue(const Json& settings) {
    Json catalogue = Json::array();
    for (const Prompt& prompt : kPrompts)
        if (const Json& entry = users_entry(settings, prompt.id); !base::json_bool(entry, "hidden"))
            catalogue.push_back(with_changes(prompt, entry));
    for (const Json& entry : users_prompts(settings)) {
        const Json& id = base::json_member(entry, "id");
        if (id.is_string() && !is_builtin(id.get_ref<const std::string&>()) &&
            !base::is_blank(base::json_string(entry, "body")))
            catalogue.push_back(own_prompt(entry));
    }
    return catalogue;
}

Json hidden_builtin_prompts(const Json& settings) {
    Json hidden = Json::array();
    for (const Prompt& prompt : kPrompts)
        if (base::json_bool(users_entry(settings, prompt.id), "hidden"))
            hidden.push_back(
                {{"id", prompt.id}, {"title", prompt.title}, {"icon", prompt.icon}, {"color", prompt.color}});
    return hidden;
}

std::string default_prompt_id(const Json& settings) {
    const Json* chosen = config::find(settings, "ai.default_prompt");
    const Json catalogue = prompt_catalogue(settings);
    for (const Json& prompt : catalogue)
        if (chosen && prompt["id"] == *chosen) return prompt["id"];
    for (const Json& prompt : catalogue)
        if (prompt["kind"] == "summary" || prompt["kind"] == "both") return prompt["id"];
    return "summary";
}

std::string prompt_body(const Json& settings, std::string_view id) {
    return base::json_string(find_prompt(settings, id), "body", kPrompts.front().body);
}

std::string prompt_title(const Json& settings, std::string_view id) {
    return base::json_string(find_prompt(settings, id), "title", "Промпт");
}

}  // namespace llm_run
