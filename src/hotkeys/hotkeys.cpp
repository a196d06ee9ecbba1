#include "hotkeys/hotkeys.h"

#include <algorithm>
#include <memory>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
#include "platform/main_loop.h"

namespace hotkeys {

namespace {

struct ActionRow {
    Action action;
    const char* name;
    const char* setting;
    const char* otherwise;  // "" is no combination
    const char* title;
};
constexpr ActionRow kActions[] = {
    {Action::dictate, "dictate", "dictation.hotkey", "ctrl+shift+space", "Диктовка"},
    {Action::capture, "capture", "hotkeys.capture", "", "Захват видео"},
    {Action::record_sound, "record_sound", "hotkeys.record_sound", "", "Записать только звук"},
    {Action::rec_pause, "rec_pause", "hotkeys.rec_pause", "", "Пауза"},
    {Action::rec_stop, "rec_stop", "hotkeys.rec_stop", "", "Остановить запись"},
};

const ActionRow& row_of(Action action) {
    return kActions[static_cast<size_t>(action)];
}

std::string default_of(const ActionRow& row) {
    const bool is_dead =
        row.action == Action::dictate && platform::switch_the_layout(platform::kControl | platform::kShift);
    return is_dead ? "ctrl+alt+space" : row.otherwise;
}

std::string combination_of(const base::Json& settings, const ActionRow& row) {
    return config::get_str(settings, row.setting, default_of(row));
}

bool is_function_key(std::string_view name) {
    if (!name.starts_with('f')) return false;
    auto number = base::parse_int<int>(name.substr(1));
    return number && *number >= 1 && *number <= 24;
}

// Plain letters, also with Shift, would be lost to every other program.
bool leaves_typing_alone(std::string_view combination) {
    constexpr std::string_view kModifiers[] = {"ctrl", "alt", "super", "meta", "win", "command", "cmd"};
    constexpr std::string_view kLoneKeys[] = {"end",    "home",     "pause",      "insert",
                                              "pageup", "pagedown", "scrolllock", "printscreen"};
    std::string last;
    for (std::string_view part : base::split(combination, "+")) {
        last = base::lower_ascii(base::trim(part));
        if (std::ranges::count(kModifiers, last) > 0) return true;
    }
    return std::ranges::count(kLoneKeys, last) > 0 || is_function_key(last);
}

// Nothing: the action has no keys just now.
std::optional<base::Result<platform::Shortcut>> wanted_shortcut(const base::Json& settings,
                                                                const ActionRow& row) {
    if (row.action == Action::dictate && !config::is_on(settings, "dictation.enabled")) return std::nullopt;
    std::string combination = combination_of(settings, row);
    std::string plain = base::lower_ascii(combination);
    if (plain.empty() || plain == "none") return std::nullopt;
    if (plain == "fn")
        return row.action == Action::dictate
                   ? base::fail("в Linux клавишу Fn не видно — назначьте другую комбинацию")
                   : base::fail("Fn назначается только диктовке");
    if (!leaves_typing_alone(combination))
        return base::fail("«{}» не годится: нужен Ctrl, Alt или Super либо клавиша F-ряда", combination);
    auto shortcut = parse_shortcut(combination);
    if (!shortcut) return base::fail("непонятная комбинация «{}» ({})", combination, shortcut.error().text);
    return shortcut;
}

std::string listing(const ActionTexts& texts) {
    std::vector<std::string> parts;
    for (const auto& [name, text] : texts) parts.push_back(fmt::format("\"{}\": \"{}\"", name, text));
    return "{" + base::join(parts, ", ") + "}";
}

}  // namespace

Registrar system_registrar() {
    return {
        .release_all =
            [] {
                platform::prepare_shortcuts();
                platform::run_on_main_sync(platform::unregister_all_shortcuts);
            },
        .hold = [](const platform::Shortcut& shortcut, const std::string& title) -> base::Result<> {
            auto answer = std::make_shared<base::Result<>>();
            // A busy main thread takes the keys later, so they are ours all the same.
            bool asked =
                platform::run_on_main_sync([=] { *answer = platform::register_shortcut(shortcut, title); });
            return asked ? *answer : base::Result<>{};
        },
        .remark = platform::shortcut_remark,
    };
}

ActionTexts HotkeyState::register_all() {
    std::lock_guard run(run_mutex_);
    registrar_.release_all();
    base::Json settings = config::load();
    std::map<platform::Shortcut, Action> registered;
    ActionTexts failures;
    bool wizard_due = config::is_first_run(settings);
    for (const ActionRow& row : kActions) {
        auto wanted = wizard_due ? std::nullopt : wanted_shortcut(settings, row);
        if (!wanted) continue;
        if (!*wanted) {
            failures[row.name] = wanted->error().text;
            continue;
        }
        const platform::Shortcut& shortcut = **wanted;
        std::string combination = combination_of(settings, row);
        if (auto earlier = registered.find(shortcut); earlier != registered.end()) {
            failures[row.name] =
                fmt::format("«{}» уже стоит на «{}»", combination, row_of(earlier->second).title);
        } else if (auto held = registrar_.hold(shortcut, row.title); !held) {
            const char* text =
                held.error().busy() ? "«{}» занята другой программой ({})" : "«{}» не сработает: {}";
            failures[row.name] = fmt::format(fmt::runtime(text), combination, held.error().text);
        } else {
            registered[shortcut] = row.action;
        }
    }
    if (!failures.empty()) base::log_warn("горячие клавиши: {}", listing(failures));
    std::lock_guard lock(mutex_);
    registered_ = std::move(registered);
    failures_ = failures;
    return failures;
}

void HotkeyState::release_all() {
    std::lock_guard run(run_mutex_);
    registrar_.release_all();
    std::lock_guard lock(mutex_);
    registered_.clear();
}

ActionTexts HotkeyState::failures() const {
    std::lock_guard lock(mutex_);
    return failures_;
}

ActionTexts HotkeyState::remarks() const {
    std::lock_guard lock(mutex_);
    ActionTexts remarks;
    for (const auto& [shortcut, action] : registered_)
        if (std::string remark = registrar_.remark ? registrar_.remark(shortcut) : ""; !remark.empty())
            remarks[row_of(action).name] = std::move(remark);
    return remarks;
}

void HotkeyState::on_shortcut(const platform::Shortcut& shortcut, bool pressed, int ago) const {
    Action action;
    {
        std::lock_guard lock(mutex_);
        auto found = registered_.find(shortcut);
        if (found == registered_.end()) return;
        action = found->second;
    }
    if (handler_ && (pressed || action == Action::dictate)) handler_(action, pressed, ago);
}

ActionTexts current_map(const base::Json& settings) {
    ActionTexts map;
    for (const ActionRow& row : kActions) {
        std::string combination = combination_of(settings, row);
        map[row.name] = base::lower_ascii(combination) == "none" ? "" : combination;
    }
    return map;
}

ActionTexts default_map() {
    ActionTexts map;
    for (const ActionRow& row : kActions) map[row.name] = default_of(row);
    return map;
}

base::Result<> store(const std::string& action, std::string_view combination) {
    auto row = std::ranges::find(kActions, action, &ActionRow::name);
    if (row == std::end(kActions)) return base::fail("неизвестная горячая клавиша: {}", action);
    return config::change([&](base::Json& document) {
        config::set(document, row->setting, std::string(base::trim(combination)));
    });
}

}  // namespace hotkeys
