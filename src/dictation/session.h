#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <span>

#include "audio_in/phrase_cutter.h"
#include "base/channel.h"
#include "dictation/services.h"

namespace dictation {

// Told apart by their addresses.
inline constexpr char kListening[] = "listening", kThinking[] = "thinking", kDone[] = "done",
                      kFailed[] = "failed";

struct State {
    const char* phase;
    std::string text{};
    std::string interim{};  // a guess at the phrase that is being said
    std::string note{};
    std::string app{};
    bool for_page = false;  // one of our pages shows the words
};

// The settings as they were at the start.
struct Options {
    double max_sec;  // 0: no limit
    double idle_stop_sec;
    bool live_insert, clipboard, commands, keep_history;
    bool from_app;
};
Options read_options(bool from_app);

// One dictation, from the opening of the microphone to the text in its place. Its time is that of the sound,
// so it decides the same however far the recognition lags behind.
class Session {
public:
    Session(const Services& services, Options options, std::function<void(const State&)> report)
        : services_(services), options_(options), report_(std::move(report)), watched_(options.from_app) {}

    base::Result<> open();
    void announce() { report({.phase = kListening}); }
    void run();  // until it is stopped, and then until all that was heard is delivered

    // From any thread, once it is open.
    void stop();
    bool stopped() const { return stopped_; }
    void watch() { watched_ = true; }  // a page shows the words as they come

private:
    using Samples = std::vector<float>;

    bool reached_limit() const;
    bool is_unplugged();
    void take(const Samples& block);
    void keep_speech(const Samples& phrase);
    void recognise_phrases();
    void guess();
    bool is_away() const;
    void insert_rest();

    void finish();
    bool recognise_whole();
    void deliver();
    void wait_for_key() const;
    bool copy() const;
    bool save() const;

    base::Result<std::string> recognise(Samples samples, std::chrono::seconds limit,
                                        std::string_view before = "");
    void report(State state);
    double speech_seconds() const { return static_cast<double>(speech_) / base::kSpeechRate; }

    const Services& services_;
    const Options options_;
    const std::function<void(const State&)> report_;
    base::Result<inject::Target> target_;
    std::atomic<bool> watched_, stopped_ = false;
    base::Channel<Samples> blocks_;
    std::mutex capture_mutex_;
    audio_in::CaptureHandle capture_;

    // Of run's thread. Times and lengths are counted in samples.
    uint64_t now_ = 0, last_speech_ = 0, last_guess_ = 0, speech_ = 0;
    std::shared_ptr<void> screen_on_;  // one that locks itself would end the dictation
    audio_in::PhraseCutter cutter_;
    std::deque<Samples> phrases_;  // cut, not yet recognised
    uint64_t first_phrase_ = 0;    // the speech up to the end of the first that was recognised
    bool keeps_all_ = !options_.live_insert;
    Samples all_speech_;
    std::string text_, interim_;
    std::string inserted_text_;      // what has been handed on of the text
    std::string recognition_error_;  // the last one
    base::Result<> inserted_;        // the first failure
};

}  // namespace dictation
