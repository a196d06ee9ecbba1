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
        auto text = recognise(phrases_.front(), 60s, text_);
        if (!text) text = recognise(phrases_.front(), 300s, text_);  // it may only have been too slow
        interim_.clear();
        if (!text) {
            base::log_warn("фраза не распозналась даже повторно: {}", text.error().text);
            recognition_error_ = text.error().text;
            continue;
        }
        if (text_.empty() && recognition_error_.empty()) first_phrase_ = speech_;
        text_ = *text;
        if (options_.live_insert && !is_away() && (stopped_ || !services_.must_wait())) insert_rest();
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

// Who looks something up in another window while he speaks finds what he said meanwhile when he is back.
bool Session::is_away() const {
    if (!target_) return false;
    auto front = services_.front_target();
    return !front || front->pid != target_->pid || front->window != target_->window;
}

// A mark that was said after a pause may have taken the place of the model's, which the program has: only
// what differs is new.
void Session::insert_rest() {
    const std::string_view rest(std::ranges::mismatch(text_, inserted_text_).in1, text_.end());
    inserted_text_ = text_;
    if (rest.empty()) return;
    auto inserted = target_ ? services_.insert(rest, *target_) : base::pass(target_);
    if (inserted) return;
    base::log_warn("{}: {}", options_.live_insert ? "живой ввод не удался" : "вставка не удалась",
                   inserted.error().text);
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
    State end{.phase = kDone, .text = text_};
    if (!recognition_error_.empty()) {
        end.phase = kFailed;
        end.note = "Распозналось не всё: " + recognition_error_;
    }
    if (options_.from_app) return report(end);
    const bool is_worth_keeping = has_words(text_);
    bool copied = options_.clipboard && is_worth_keeping && copy();
    wait_for_key();
    insert_rest();
    if (inserted_) report(end);  // the disk may be slow
    const bool kept = options_.keep_history && is_worth_keeping && save();
    if (inserted_) return;
    if (!copied && !kept && is_worth_keeping) copied = copy();  // else it would be nowhere
    const char* place = copied ? ". Текст в буфере обмена" : kept ? ". Текст в Истории" : "";
    report({.phase = kFailed,
            .text = text_,
            .note = (target_ ? "Не вставилось: " : "") + inserted_.error().text + place});
}

// Who goes on at once holds it again before this text is there.
void Session::wait_for_key() const {
    constexpr int kLook = 20, kLooks = 30'000;  // ms; 10 minutes
    for (int i = 0; i < kLooks && services_.next_is_held(); ++i) base::sleep_ms(kLook);
}

bool Session::copy() const {
    auto copied = services_.copy(text_);
    if (!copied) base::log_warn("буфер обмена: {}", copied.error().text);
    return copied.has_value();
}

bool Session::save() const {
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
        {"inserted", inserted_.has_value()},
    });
    if (saved) {
        services_.emit("history:added", std::move(*saved));
        return true;
    }
    base::log_error("надиктовка не попала в историю: {}", saved.error().text);
    services_.emit("history:error",
                   {{"message", "Надиктовка не сохранилась в истории: " + saved.error().text}});
    return false;
}

// Gives all of the text, with what stood before.
base::Result<std::string> Session::recognise(Samples samples, std::chrono::seconds limit,
                                             std::string_view before) {
    auto segments = services_.recogniser.recognise(std::move(samples), limit);
    if (!segments) return base::pass(segments);
    std::vector<std::string> words;
    for (auto& segment : *segments) words.push_back(std::move(segment.text));
    return normalize::apply_voice_commands(words, options_.commands, before);
}

void Session::report(State state) {
    if (target_) state.app = target_->name;
    state.for_page = watched_;
    report_(state);
}

}  // namespace dictation
