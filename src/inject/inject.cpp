#include "inject/inject.h"

#include <unistd.h>

#include <algorithm>

#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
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

// A mark or a new line, which may be said for themselves, doesn't.
bool begins_word(std::string_view text) {
    return !text.empty() && !text.starts_with("…") && !std::string_view("\n.,!?:;)").contains(text[0]);
}

// Live text brings its space along, but the user may have begun a line.
std::string set_off(std::string_view text, char32_t before) {
    if (text.starts_with(' ')) return std::string(text.substr(base::is_white_space(before)));
    return fmt::format("{}{}", begins_word(text) && base::ends_word(before) ? " " : "", text);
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

// The clipboard gets back what it held before; on an empty one the text stays.
base::Result<> paste_text(std::string_view text, const platform::ClipboardContents& before,
                          const Target& target) {
    auto written = before.empty() ? platform::write_clipboard(text) : platform::lend_clipboard(text);
    if (!written) return written;
    // Terminals have keys of their own for the clipboard, but all paste what is selected by the same ones. So
    // do some editors, and programs that nobody knows. The others would forget what the user has selected for
    // the text to replace.
    const bool of_selection = !target.pastes || target.pid == 0;
    std::optional<std::string> selected;
    if (of_selection) selected = platform::lend_selection(text);
    auto pasted = paste(target, of_selection);
    if (pasted) wait_until_nobody_asks();
    if (of_selection) platform::restore_selection(std::move(selected));
    platform::restore_clipboard(before);
    return pasted;
}

}  // namespace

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
    const bool would_paste = !may_type || (target.pastes && platform::clipboard_has_only_text());
    const auto clipboard = would_paste ? platform::read_clipboard(!may_type) : std::nullopt;
    if (!clipboard) return type(text, target);
    return paste_text(text, *clipboard, target);
}

base::Result<> insert_dictation(std::string_view text, const Target& target) {
    auto window = platform::front_window();
    if (window) window->terminal = target.terminal;  // its name may not tell
    std::string piece = set_off(text, window ? platform::sign_before_cursor(*window) : 0);
    if (window && piece.ends_with('\n') && drops_last_break(*window)) piece += '\n';
    auto inserted = insert_text(piece, target);
    if (inserted && window) platform::remember_end(*window, text);
    return inserted;
}

}  // namespace inject
