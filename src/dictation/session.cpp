#include "dictation/session.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "config/config.h"
#include "dictation/level_meter.h"
#include "normalize/normalize.h"
#include "record_files/record_files.h"

namespace dictation {

namespace {

using namespace std::chrono_literals;
using base::kSpeechRate;

// In samples.
constexpr size_t kShortestSpeech = 5'600, kLongestKept = 300 * kSpeechRate;
constexpr size_t kGuessEvery = 11'200, kShortestGuess = 8'000, kLongestGuess = 12 * kSpeechRate;

constexpr uint64_t kKeepsScreenAfter = 30 * kSpeechRate;  // no screen locks itself sooner
constexpr double kLongestUnplugged = 5;  // seconds; a headset that changes its profile is away for less
constexpr double kLongestWholePass = 8;  // seconds that the user is asked to wait for it
constexpr const char* kNothingHeard = "Ничего не услышал";

// A mark or a new line may be said after a pause, and so come as a phrase of its own.
bool needs_space(std::string_view before, std::string_view piece) {
    return !before.empty() && !before.ends_with('\n') && !piece.starts_with("…") &&
           !std::string_view(".,!?:;)\n").contains(piece.front());
}

void append(std::string& text, const std::string& addition) {
    if (inject::replaces_mark(text, addition)) text.pop_back();
    text += addition;
}

// False of "точка, новая строка", which only goes on with what the user has dictated before.
bool has_words(std::string_view text) {
    return std::ranges::any_of(base::to_utf32(text), [](char32_t character) {
        return base::is_alphabetic(character) || base::is_numeric(character);
    });
}

int count_words(std::string_view text) {
    int words = 0;
    bool in_word = false;
    for (char32_t character : base::to_utf32(text)) {
        words += !in_word && !base::is_white_space(character);
        in_word = !base::is_white_space(character);
    }
    return words;
}

// For a record's key: one that waited for another dictation may end in the same millisecond.
int64_t unique_millis() {
    static int64_t last = 0;
    return last = std::max(last + 1, base::unix_millis());
}

}  // namespace

Options read_options(bool from_app) {
    const base::Json settings = config::load();
    return {
        .max_sec = std::clamp(config::get_num(settings, "dictation.max_sec"), 0.0, 86'400.0),
        .idle_stop_sec = std::clamp(config::get_num(settings, "dictation.idle_stop_sec", 300), 30.0, 3600.0),
        .live_insert = !from_app && config::is_on(settings, "dictation.live_insert"),
        .clipboard = config::is_on(settings, "dictation.clipboard", true),
        .commands = config::is_on(settings, "dictation.commands", true),
        .keep_history = config::is_on(settings, "dictation.keep_history", true),
        .from_app = from_app,
    };
}

// The level is measured on the capture's thread: the orb moves on while a phrase is recognised.
base::Result<> Session::open() {
    auto capture =
        services_.open_sound({}, [this, meter = LevelMeter()](std::span<const float> block) mutable {
            if (auto level = meter.push_block(block)) services_.emit("dictation:level", std::move(*level));
            blocks_.send(Samples(block.begin(), block.end()));
        });
    if (!capture) return base::pass(capture);
    capture_ = std::move(*capture);
    if (!options_.from_app) target_ = services_.front_target();  // after the microphone, which mustn't wait
    return {};
}

void Session::stop() {
    stopped_ = true;
    std::lock_guard lock(capture_mutex_);
    if (!capture_) return;
    if (auto ended = capture_->stop_and_join(); !ended)
        base::log_warn("диктовка: захват завершился с ошибкой: {}", ended.error().text);
    capture_.reset();
    blocks_.close();
}

void Session::run() {
    while (auto block = blocks_.receive()) {
        take(*block);
        if (reached_limit()) break;
        if (!stopped_ && is_unplugged()) stop();  // what is still waiting was heard before
        if (stopped_) continue;                   // the final pass may make these phrases needless
        if (phrases_.empty())
            guess();
        else
            recognise_phrases();
    }
    stop();
    screen_on_.reset();
    finish();
}

// ---- While the user speaks

bool Session::reached_limit() const {
    if (options_.max_sec > 0 && static_cast<double>(now_) > options_.max_sec * kSpeechRate) {
        base::log_warn("диктовка: достигнут потолок длительности из настроек");
        return true;
    }
    if (static_cast<double>(now_ - last_speech_) < options_.idle_stop_sec * kSpeechRate) return false;
    base::log_info("диктовка: закрыл сессию после {:.0f} с тишины", options_.idle_stop_sec);
    return true;
}

bool Session::is_unplugged() {
    std::lock_guard lock(capture_mutex_);
    if (!capture_ || capture_->seconds_unplugged() < kLongestUnplugged) return false;
    base::log_warn("диктовка: микрофон отключён — заканчиваю");
    return true;
}

void Session::take(const Samples& block) {
    now_ += block.size();
    if (!screen_on_ && now_ > kKeepsScreenAfter) screen_on_ = services_.keep_screen_on();
    bool was_speech = cutter_.collecting();
    auto phrase = cutter_.split_phrase(block);
    if (!was_speech && !cutter_.collecting()) return;
    speech_ += block.size();
    keep_speech(phrase && !cutter_.collecting() ? *phrase : cutter_.collected());
    last_speech_ = now_;
    if (phrase) phrases_.push_back(std::move(*phrase));
}

// Of the phrase, which goes up to now, what is new: two phrases may share the silence between them.
void Session::keep_speech(const Samples& phrase) {
    keeps_all_ = keeps_all_ && speech_ <= kLongestKept;
    auto news = static_cast<ptrdiff_t>(std::min<uint64_t>(now_ - last_speech_, phrase.size()));
    if (keeps_all_)
        all_speech_.insert(all_speech_.end(), phrase.end() - news, phrase.end());
    else
        all_speech_ = Samples();
}

void Session::recognise_phrases() {
    for (; !phrases_.empty(); phrases_.pop_front()) {
        auto piece = recognise(phrases_.front(), 60s);
        if (!piece) piece = recognise(phrases_.front(), 300s);  // it may only have been too slow
        interim_.clear();
        if (!piece) {
            base::log_warn("фраза не распозналась даже повторно: {}", piece.error().text);
            recognition_error_ = piece.error().text;
            continue;
        }
        if (text_.empty() && recognition_error_.empty()) first_phrase_ = speech_;
        add(normalize::begins_sentence(text_) ? *piece : normalize::in_mid_sentence(*piece));
        if (!stopped_) report({.phase = kListening, .text = text_});
    }
}

// The final pass would have to wait for a guess: none is made that nobody sees, but for the one that brings
// the model into memory while the user still speaks.
void Session::guess() {
    const Samples& said = cutter_.collected();
    if (now_ - last_guess_ < kGuessEvery || said.size() < kShortestGuess) return;
    const Recogniser& recogniser = services_.recogniser;
    if (blocks_.size() * audio_in::kBlockFrames >= kGuessEvery) return;  // it would be out of date
    last_guess_ = now_;
    if (recogniser.busy() || !recogniser.fast_enough_to_guess() || (!watched_ && recogniser.loaded())) return;
    auto words =
        recognise({said.end() - std::min<ptrdiff_t>(std::ssize(said), kLongestGuess), said.end()}, 20s);
    if (!words) return;
    interim_ = *words;
    report({.phase = kListening, .text = text_, .interim = interim_});
}

void Session::add(const std::string& piece) {
    if (piece.empty()) return;
    std::string addition = needs_space(text_, piece) ? " " + piece : piece;
    append(text_, addition);
    if (!options_.live_insert) return;
    append(waiting_, addition);
    if (!is_away() && (stopped_ || !services_.must_wait())) insert_waiting();
}

// Who looks something up in another window while he speaks finds what he said meanwhile when he is back.
bool Session::is_away() const {
    if (!target_) return false;
    auto front = services_.front_target();
    return !front || front->pid != target_->pid || front->window != target_->window;
}

void Session::insert_waiting() {
    if (waiting_.empty()) return;
    auto inserted = insert(std::exchange(waiting_, {}));
    if (!inserted) base::log_warn("живой ввод не удался: {}", inserted.error().text);
    if (inserted_) inserted_ = inserted;
}

// ---- The end

void Session::finish() {
    if (speech_ < kShortestSpeech) return report({.phase = kDone, .note = kNothingHeard});
    if (auto tail = cutter_.flush()) phrases_.push_back(std::move(*tail));
    report({.phase = kThinking, .text = text_, .interim = interim_});
    if (!recognise_whole()) recognise_phrases();
    if (!text_.empty()) return deliver();
    if (recognition_error_.empty()) return report({.phase = kDone, .note = kNothingHeard});
    report({.phase = kFailed, .note = "Не распозналось: " + recognition_error_});
}

// Heard as a whole, the words get better marks than phrase by phrase. False: the phrases have to do.
bool Session::recognise_whole() {
    bool was_one_phrase = speech_ == first_phrase_;
    float factor = services_.recogniser.real_time_factor();
    double expected = speech_seconds() * (factor > 0 ? factor : 0.05);
    if (!keeps_all_ || was_one_phrase || expected > kLongestWholePass) return false;
    auto whole = recognise(std::move(all_speech_), 120s);
    if (!whole) base::log_warn("финальный прогон не удался: {}", whole.error().text);
    if (!whole || whole->empty()) return false;
    // What stood on the screen isn't taken back: a model may lose sentences that it had heard one by one.
    if (count_words(*whole) * 5 < count_words(text_) * 4) return false;
    text_ = *whole;
    recognition_error_.clear();
    return true;
}

void Session::deliver() {
    const bool lacks_phrase = !recognition_error_.empty();
    const State end{.phase = lacks_phrase ? kFailed : kDone,
                    .text = text_,
                    .note = lacks_phrase ? "Распозналось не всё: " + recognition_error_ : ""};
    if (options_.from_app) return report(end);
    const bool is_worth_keeping = has_words(text_);
    const char* place = options_.keep_history && is_worth_keeping ? ". Текст в Истории" : "";
    auto copy = [&] {
        if (!is_worth_keeping) return;
        if (auto copied = services_.copy(text_); !copied)
            base::log_warn("буфер обмена: {}", copied.error().text);
        else
            place = ". Текст в буфере обмена";
    };
    if (options_.clipboard) copy();
    wait_for_key();
    insert_waiting();
    if (!options_.live_insert) {
        inserted_ = insert(text_);
        if (!inserted_) base::log_warn("вставка не удалась: {}", inserted_.error().text);
    }
    if (!inserted_ && !options_.clipboard && !options_.keep_history) copy();  // else it would be nowhere
    if (inserted_)
        report(end);
    else
        report({.phase = kFailed,
                .text = text_,
                .note = (target_ ? "Не вставилось: " : "") + inserted_.error().text + place});
    if (options_.keep_history && is_worth_keeping) save(inserted_.has_value());
}

// Who goes on at once holds it again before this text is there.
void Session::wait_for_key() const {
    constexpr int kLook = 20, kLooks = 30'000;  // ms; 10 minutes
    for (int i = 0; i < kLooks && services_.next_is_held(); ++i) base::sleep_ms(kLook);
}

base::Result<> Session::insert(const std::string& text) {
    if (!target_) return base::pass(target_);
    return services_.insert(text, *target_);
}

void Session::save(bool inserted) {
    const inject::Target target = target_.value_or(inject::Target());
    const int words = count_words(text_);
    const double seconds = speech_seconds();
    auto saved = record_files::upsert_history_entry({
        {"kind", "dictation"},
        {"key", fmt::format("dict:{}", unique_millis())},
        {"file", ""},
        {"created_at", base::unix_seconds()},
        {"text", text_},
        {"target_app", target.name},
        {"target_exe", target.id},
        {"duration_sec", seconds},
        {"words", words},
        {"wpm", seconds > 1 ? std::lround(words * 60 / seconds) : 0},
        {"inserted", inserted},
    });
    if (saved) return services_.emit("history:added", std::move(*saved));
    base::log_error("надиктовка не попала в историю: {}", saved.error().text);
    services_.emit("history:error",
                   {{"message", "Надиктовка не сохранилась в истории: " + saved.error().text}});
}

base::Result<std::string> Session::recognise(Samples samples, std::chrono::seconds limit) {
    auto segments = services_.recogniser.recognise(std::move(samples), limit);
    if (!segments) return base::pass(segments);
    std::vector<std::string> words;
    for (auto& segment : *segments) words.push_back(std::move(segment.text));
    return normalize::apply_voice_commands(words, options_.commands, true);
}

void Session::report(State state) {
    if (target_) state.app = target_->name;
    state.for_page = watched_;
    report_(state);
}

}  // namespace dictation
