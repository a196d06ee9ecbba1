#include "inject/inject.h"

#include <unistd.h>

#include <algorithm>

#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "inject/last_text.h"
#include "normalize/normalize.h"
#include "platform/programs.h"
#include "platform/typing.h"

namespace inject {

namespace {

// ms
constexpr int kKeysWait = 600;     // until the user lets go of a modifier, or another program of the keyboard
constexpr int kReadWait = 10'000;  // for a busy program to come for the pasted text
constexpr int kTurn = 40;
constexpr int kDesktopReads = 150;
constexpr int kQuietTurns = 10;

constexpr std::string_view kMarks = ".,:;!?";
constexpr const char* kFocusGone = "фокус ушёл в другое окно";
constexpr const char* kKeyboardTaken = "экран заблокирован или открыто меню";

template <class Condition>
bool wait_until(Condition holds, int limit) {
    for (int64_t end = base::steady_millis() + limit; !holds(); base::sleep_ms(5))
        if (base::steady_millis() >= end) return false;
    return true;
}

// Chromium can miss the answer to its question for the text until something else reaches it.
void let_reader_go_on() {
    platform::wake_front_program();
    base::sleep_ms(kTurn);
}

// Most programs ask several times, a busy one with long pauses: only turns that it gets through count.
void wait_until_nobody_asks() {
    const int64_t end = base::steady_millis() + kReadWait;
    for (int quiet = 0; quiet < kQuietTurns && base::steady_millis() < end;) {
        uint64_t questions = platform::clipboard_questions();
        let_reader_go_on();
        quiet = platform::clipboard_questions() == questions ? quiet + 1 : 0;
    }
}

// A program's other windows aren't meant either: a Return may bring one up.
base::Result<> check_keys_reach(const Target& target) {
    if (!wait_until(platform::keyboard_is_free, kKeysWait)) return base::fail_text(kKeyboardTaken);
    auto window = platform::front_window();
    if (window && window->pid == target.pid && window->id == target.window) return {};
    return base::fail_text(kFocusGone);
}

bool front_takes_keys() {
    auto window = platform::front_window();
    return !window || window->takes_keys;
}

// A typed Return runs a command in a terminal and sends half the message in a chat; a pasted one doesn't.
bool would_send(std::string_view text, const Target& target) {
    return text.contains('\n') && (target.pastes || target.terminal);
}

base::Result<> type(std::string_view text, const Target& target) {
    return platform::type_text(text, [&] { return check_keys_reach(target); });
}

// Managers of the clipboard read whatever is written to it. Some then hold it themselves, and nobody can tell
// any more who reads.
bool was_taken_by(const Target& target) {
    std::vector<int> readers = platform::clipboard_readers();
    return (!platform::clipboard_is_ours() && !readers.empty()) ||
           std::ranges::any_of(readers,
                               [&](int reader) { return platform::are_one_program(reader, target.pid); });
}

bool is_behind_word(std::string_view text) {
    std::u32string before = base::to_utf32(text);
    while (before.ends_with('"') || before.ends_with('\'')) before.pop_back();  // they also open
    return !before.empty() && base::ends_word(before.back());
}

bool begins_word(std::string_view text) {
    const std::u32string after = base::to_utf32(text);
    return !after.empty() && (base::is_alphabetic(after[0]) || base::is_numeric(after[0]) ||
                              after[0] == U'(' || after[0] == U'«');
}

bool ends_in_word(std::string_view text) {
    const std::u32string characters = base::to_utf32(text);
    return !characters.empty() &&
           (base::is_alphabetic(characters.back()) || base::is_numeric(characters.back()));
}

// A mark that was said for itself, not ".NET" or ":)".
bool begins_with_mark(std::string_view text) {
    return !text.empty() && kMarks.contains(text[0]) &&
           (text.size() == 1 || text[1] == ' ' || text[1] == '\n');
}

// Maybe behind a space; another line has its own sentences.
bool begins_small(std::string_view text) {
    const std::u32string letter = base::to_utf32(text.substr(text.starts_with(' '))).substr(0, 1);
    return !letter.empty() && base::upper(base::to_utf8(letter)) != base::to_utf8(letter);
}

// The model writes whatever is said as a sentence, also what goes into the middle of one. A word that is said
// anew keeps its capital: it may be a name.
std::string fit_into_sentence(std::string_view text, const platform::TextAround& around) {
    const bool goes_on =
        (!around.after.empty() && kMarks.contains(around.after[0])) || begins_small(around.after);
    const bool has_end = text.size() > 1 && (text.ends_with('.') || text.ends_with('!'));
    if (goes_on && has_end && !text.ends_with("..")) text.remove_suffix(1);
    const bool is_small = around.selected.empty() ? goes_on : begins_small(around.selected);
    if (!is_small || normalize::begins_sentence(around.before)) return std::string(text);
    const size_t start = text.starts_with(' ');  // of live text
    return std::string(text.substr(0, start)) + normalize::in_mid_sentence(text.substr(start));
}

// Where only the selected text is known, as in browsers, it shows by its ends what it is a part of.
platform::TextAround around_selected(const std::string& selected) {
    platform::TextAround around{.selected = selected};
    if (selected.starts_with(' ') || begins_with_mark(selected))
        around.before = ",";
    else if (begins_small(selected))
        around.before = ", ";
    if (selected.ends_with(' '))
        around.after = "а";
    else if (ends_in_word(selected))
        around.after = ",";
    return around;
}

// With the spaces that part it from what stands around it.
std::string spaced(std::string_view text, const platform::TextAround& around) {
    const bool is_apart =
        text.empty() || text.starts_with("…") || std::string_view(" \n.,!?:;)").contains(text.front());
    std::string piece = fmt::format("{}{}", is_behind_word(around.before) && !is_apart ? " " : "", text);
    if (begins_word(around.after) && !piece.ends_with('\n')) piece += ' ';
    return piece;
}

// A word processor that begins no paragraph by the last line break of what is pasted.
bool drops_last_break(const platform::FrontWindow& window) {
    return base::lower_ascii(window.kind) == "libreoffice-writer";
}

base::Result<> paste(const Target& target, bool of_selection = false) {
    if (auto reached = check_keys_reach(target); !reached) return reached;
    // For a Wayland program the desktop reads, which does so for itself as soon as something is copied.
    const bool takes_keys = front_takes_keys();
    if (!takes_keys) base::sleep_ms(kDesktopReads);
    const size_t readers = platform::clipboard_readers().size();
    auto was_taken = [&] {
        return takes_keys ? was_taken_by(target) : platform::clipboard_readers().size() > readers;
    };
    if (auto pressed = platform::press_paste(of_selection); !pressed) return pressed;
    for (int64_t end = base::steady_millis() + kReadWait;
         !was_taken() && platform::clipboard_is_ours() && base::steady_millis() < end;)
        let_reader_go_on();
    if (!was_taken()) return base::fail("программа не приняла текст");
    return {};
}

// Without a way to give the clipboard back the text stays there.
base::Result<> paste_text(std::string_view text, const std::function<void()>& give_back,
                          const Target& target) {
    if (auto written = give_back ? platform::lend_clipboard(text) : platform::write_clipboard(text); !written)
        return written;
    // Terminals have keys of their own for the clipboard, but all paste what is selected by the same ones. So
    // do some editors, and programs that nobody knows. The others would forget what the user has selected for
    // the text to replace.
    const bool of_selection = !target.pastes || target.pid == 0;
    std::optional<std::string> selected;
    if (of_selection) selected = platform::lend_selection(text);
    auto pasted = paste(target, of_selection);
    if (of_selection) {
        if (pasted) wait_until_nobody_asks();
        platform::restore_selection(std::move(selected));
    }
    if (pasted) wait_until_nobody_asks();
    if (give_back) give_back();
    return pasted;
}

}  // namespace

bool replaces_mark(std::string_view before, std::string_view text) {
    return !before.empty() && kMarks.contains(before.back()) && begins_with_mark(text);
}

base::Result<Target> front_target() {
    auto window = platform::front_window();
    if (!window) return base::fail("Не нашёл активное окно");
    auto program = platform::program_of(window->pid, window->kind)
                       .value_or(platform::Program{.id = base::lower(window->kind), .name = window->kind});
    const bool terminal = program.terminal || window->terminal;
    return Target{.pid = window->pid,
                  .window = window->id,
                  .name = program.name.empty() ? "активное окно" : program.name,
                  .id = program.id,
                  .terminal = terminal,
                  .pastes = window->pastes && !terminal};
}

base::Result<> insert_text(std::string_view text, const Target& target) {
    if (text.empty()) return base::fail("пустой текст");
    if (auto reached = check_keys_reach(target); !reached) return reached;
    wait_until([] { return !platform::modifiers_held(); }, kKeysWait);
    // A page of ours takes letters one by one and slowly, and their spaces would press a button that has the
    // focus.
    const bool is_ours = target.pid == getpid();
    const bool may_type = front_takes_keys() && !is_ours && !would_send(text, target);
    if (!target.pastes && may_type) return type(text, target);
    const platform::Clipboard clipboard = platform::read_clipboard();
    if (!clipboard.only_text && may_type) return type(text, target);
    const bool plain = clipboard.only_text && !clipboard.formatted;
    if (plain && !clipboard.text) return paste_text(text, {}, target);
    platform::ClipboardContents contents;
    if (!plain) contents = platform::read_whole_clipboard();
    auto give_back = [&] {
        if (!contents.empty())
            platform::restore_clipboard(contents);
        else if (clipboard.text)
            platform::restore_clipboard(*clipboard.text);
    };
    return paste_text(text, give_back, target);
}

base::Result<> insert_dictation(std::string_view text, const Target& target) {
    const auto window = platform::front_window();
    const bool takes_keys = window && window->takes_keys;
    static LastText last_unseen;
    std::string watched;
    if (takes_keys)
        watched = platform::text_before_cursor(window->id, window->pid);
    else if (window)
        watched = last_unseen.before_cursor(window->id, base::steady_millis());
    // Nobody sees where a click leaves the cursor, nor what the user does in a Wayland window; but many
    // programs tell what stands there, once they are through with the last keys.
    platform::wake_front_program();
    const auto told = window ? platform::text_around_cursor(3) : std::nullopt;
    platform::TextAround around = told.value_or(platform::TextAround());
    if (!told && takes_keys && !target.terminal)
        around = around_selected(platform::selected_text(window->pid));
    if (!told && around.selected.empty()) around.before = watched;
    // Live text brings its space along, but the user may have corrected what stands before it.
    const bool is_apart = around.before.ends_with(' ') || around.before.ends_with('\n');
    if (is_apart && text.starts_with(' ')) text.remove_prefix(1);
    std::string taken_back;
    if (around.selected.empty() && begins_with_mark(text)) {
        std::string_view end = around.before;
        // It belongs to the last word, also behind its space.
        if (end.ends_with(' ') && is_behind_word(end.substr(0, end.size() - 1))) {
            end.remove_suffix(1);
            taken_back = "\b";
        }
        if (end.ends_with(text[0]))
            text.remove_prefix(1);
        else if (replaces_mark(end, text))
            taken_back += '\b';
        if (text.empty()) return {};
        if (!taken_back.empty()) {
            if (auto reached = check_keys_reach(target); !reached) return reached;
            if (auto pressed = platform::take_back(taken_back.size()); !pressed) return pressed;
        }
    }
    const std::string piece = spaced(fit_into_sentence(text, around), around);
    const bool needs_break = window && piece.ends_with('\n') && drops_last_break(*window);
    auto inserted = insert_text(needs_break ? piece + '\n' : piece, target);
    if (inserted && takes_keys)
        platform::watch_cursor(window->id, taken_back + piece, target.terminal);
    else if (inserted && window)
        last_unseen.put(window->id, piece, base::steady_millis());
    return inserted;
}

}  // namespace inject
