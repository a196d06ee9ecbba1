#include "calls/transcriber.h"

#include <algorithm>

#include "audio_in/wav.h"
#include "base/log.h"
#include "base/text.h"
#include "calls/echo.h"
#include "config/config.h"
#include "models/models.h"
#include "normalize/normalize.h"
#include "pipeline/speakers.h"

namespace calls {

using audio_in::seconds_of;

namespace {

constexpr size_t kVoiceSamples = 5 * base::kSpeechRate;  // plenty to know a voice by
constexpr size_t kRoomSamples = 12 * base::kSpeechRate;  // and to know how a room echoes
constexpr float kAudible = 0.003f;
constexpr auto kPatience = std::chrono::seconds(10);  // with a slow processor, when the program ends

bool is_mine(const Transcriber::Phrase& phrase) {
    return std::string_view(phrase.side.name) == kMySide.name;
}

diar::CallPhrase line_of(const Transcriber::Phrase& phrase, std::string text) {
    return {phrase.side.name,
            seconds_of(phrase.first),
            seconds_of(phrase.first + phrase.samples),
            std::move(text),
            {},
            {}};
}

std::vector<float> middle_of(std::vector<float> samples) {
    if (samples.size() <= kVoiceSamples) return samples;
    const float* first = samples.data() + samples.size() / 2 - kVoiceSamples / 2;
    return {first, first + kVoiceSamples};
}

// How many words are said before another voice takes over. Their times are rough, and a sentence has one
// voice.
size_t words_before(float change, const asr::Segments& words) {
    constexpr float kRough = 0.5f;
    size_t best = words.size();
    float distance = kRough;
    for (size_t i = 1; i < words.size(); ++i) {
        const float off = std::abs((words[i - 1].end + words[i].start) / 2 - change);
        if (off > distance || base::ending_of(words[i - 1].text, words[i].text) != base::Ending::sentence)
            continue;
        best = i;
        distance = off;
    }
    if (best < words.size()) return best;
    auto after = [&](const asr::AsrSegment& word) { return (word.start + word.end) / 2 >= change; };
    return static_cast<size_t>(std::ranges::find_if(words, after) - words.begin());
}

base::Result<std::vector<float>> read_side(const fs::path& recording, Side side, uint64_t first,
                                           size_t samples) {
    auto track = audio_in::WavReader::open(audio_in::wav_track_path(recording, side.track));
    if (!track) return base::pass(track);
    std::vector<float> sound(samples);
    if (auto read = track->read(first, sound); !read) return base::pass(read);
    return sound;
}

// The other side is written by another thread, in pieces of a quarter of a second. Answers how much there is.
uint64_t await_far_side(const fs::path& recording, uint64_t samples) {
    uint64_t written = 0;
    for (int turn = 0; turn < 20; ++turn, base::sleep_ms(50)) {
        auto track = audio_in::WavReader::open(audio_in::wav_track_path(recording, kFarSide.track));
        written = track ? track->samples() : 0;
        if (!track || written + base::kSpeechRate / 4 >= samples) break;
    }
    return written;
}

std::optional<models::DiarizationFiles> checked_voice_models() {
    auto files = models::diarization_files();
    if (!files) return std::nullopt;
    for (const fs::path& file : {files->segmentation, files->embedder_3dspeaker, files->embedder_wespeaker}) {
        if (auto checked = models::verify_model_file(file); !checked) {
            base::log_error("созвон без голосов: {}", checked.error().text);
            return std::nullopt;
        }
    }
    return files;
}

}  // namespace

Transcriber::Transcriber(Recording& recording, const Services& services)
    : recording_(recording), services_(services) {}

Transcriber::~Transcriber() {
    waiting_.close();
    waiting_.drain();
}

base::Result<> Transcriber::start() {
    auto thread = base::spawn("kv-call-lines", [this] { work(); });
    if (!thread) return base::pass(thread);
    thread_ = std::move(*thread);
    return {};
}

void Transcriber::add(Phrase phrase) {
    phrase.heard = services_.now();
    ++phrases_;
    if (is_mine(phrase)) recording_.user_spoke = phrase.heard;
    waiting_.send(phrase);
}

Transcriber::Progress Transcriber::progress() const {
    std::lock_guard lock(mutex_);
    return {
        .phrases = phrases_,
        .lines = lines_.size(),
        .own_lines = static_cast<size_t>(std::ranges::count(lines_, kMySide.name, &diar::CallPhrase::side)),
        .voices = voices_ ? voices_->speakers() : 0,
        .last = lines_.empty() ? "" : lines_.back().text,
        .last_side = lines_.empty() ? "" : lines_.back().side,
    };
}

Transcriber::Transcript Transcriber::finish() {
    waiting_.close();
    thread_.join();
    if (echoes_ > 0) base::log_info("созвон: {} фраз микрофона — только эхо собеседника", echoes_);
    Transcript transcript{lines_, std::move(lost_)};
    if (!voices_) return transcript;
    for (diar::PhraseVoice& voice : voices_->finish()) {
        transcript.lines[voice.line].cl = std::move(voice.cl);
        transcript.lines[voice.line].xv = std::move(voice.xv);
    }
    return transcript;
}

void Transcriber::work() {
    base::run_guarded("kv-call-lines", [this] { start_voices(); });
    while (auto phrase = waiting_.receive()) {
        // After the stop nobody follows the lines any more.
        constexpr auto kLate = std::chrono::seconds(2);
        const bool late = services_.now() - phrase->heard > kLate && !recording_.stopped_at();
        (is_mine(*phrase) ? me_ : them_)->hurry = late;
        if (services_.program_ends.is_set() && services_.now() - phrase->heard > kPatience) {
            lose(*phrase);
            continue;
        }
        auto transcribe = [&] {
            const auto parts = own_parts(*phrase);
            if (parts.empty()) ++echoes_;
            for (const Phrase& part : parts) transcribe_phrase(part);
        };
        if (!base::run_guarded("kv-call-lines", transcribe)) lose(*phrase);
    }
}

void Transcriber::start_voices() {
    if (auto files = checked_voice_models()) {
        if (auto worker = diar::CallVoiceWorker::start(*files, pipeline::speaker_cut(config::load()))) {
            if (auto changes = diar::VoiceChanges::open(*files)) changes_.emplace(std::move(*changes));
            std::lock_guard lock(mutex_);
            voices_.emplace(std::move(*worker));
            return;
        }
    }
    base::log_warn("созвон: модели голосов не скачаны — запись останется «Вы / Собеседник»");
}

// An own phrase without what is only the other side, heard through the loudspeakers.
std::vector<Transcriber::Phrase> Transcriber::own_parts(const Phrase& phrase) const {
    if (recording_.only_my_side || !is_mine(phrase)) return {phrase};
    const uint64_t end = phrase.first + phrase.samples;
    const uint64_t known = std::min(end, await_far_side(recording_.audio_path, end));
    if (known <= phrase.first) return {phrase};
    const size_t length = known - phrase.first;
    const size_t before = std::min(phrase.first, std::max(kRoomSamples, length + base::kSpeechRate) - length);
    auto read = [&](Side side) {
        return read_side(recording_.audio_path, side, phrase.first - before, before + length);
    };
    auto played = read(kFarSide), heard = read(kMySide);
    if (!played || !heard || audio_in::peak(std::span(*played).subspan(before)) < kAudible) return {phrase};
    std::vector<Phrase> parts;
    for (auto [first, last] : without_echo(*heard, *played, before)) {
        const uint64_t start = phrase.first + first - before;
        parts.push_back({phrase.side, start, last == heard->size() ? end - start : last - first});
    }
    return parts;
}

void Transcriber::transcribe_phrase(const Phrase& phrase) {
    auto samples = read_side(recording_.audio_path, phrase.side, phrase.first, phrase.samples);
    auto words = samples ? recognise(*samples, phrase) : base::Result<asr::Segments>(base::pass(samples));
    if (!words) {
        base::log_warn("созвон: фраза не распозналась даже повторно: {}", words.error().text);
        lose(phrase);
        if (words.error().cancelled()) waiting_.drain();  // nobody wants the rest either
    } else if (!words->empty()) {
        keep_turns(phrase, *words, *samples);
    }
}

// A line for each who speaks in the phrase.
void Transcriber::keep_turns(const Phrase& phrase, const asr::Segments& words,
                             const std::vector<float>& samples) {
    std::vector<size_t> ends = voice_changes(samples, phrase);
    ends.push_back(samples.size());
    size_t said = 0;  // words
    for (size_t first = 0; size_t end : ends) {
        const size_t until = end == samples.size() ? words.size() : words_before(seconds_of(end), words);
        std::vector<std::string> pieces;
        for (; said < until; ++said) pieces.push_back(words[said].text);
        const Phrase turn{phrase.side, phrase.first + first, end - first};
        std::string text = normalize::apply_voice_commands(pieces, false);
        if (!base::is_blank(text))
            keep_line(line_of(turn, std::move(text)), {samples.begin() + first, samples.begin() + end});
        first = end;
    }
}

// The user's microphone hears him alone, as far as is known.
std::vector<size_t> Transcriber::voice_changes(const std::vector<float>& samples,
                                               const Phrase& phrase) const {
    if (!changes_ || is_mine(phrase)) return {};
    auto found = changes_->in(samples);
    if (!found) base::log_warn("созвон: смена голосов не найдена: {}", found.error().text);
    return found.value_or(std::vector<size_t>{});
}

void Transcriber::lose(const Phrase& phrase) {
    lost_.push_back(line_of(phrase, ""));
}

base::Result<asr::Segments> Transcriber::recognise(const std::vector<float>& samples,
                                                   const Phrase& phrase) const {
    const auto& speaker = is_mine(phrase) ? me_ : them_;
    auto words = services_.recognise(samples, speaker);
    if (words) return words;
    base::log_warn("созвон: фраза не распозналась, пробую ещё раз: {}", words.error().text);
    return services_.recognise(samples, speaker);
}

void Transcriber::keep_line(diar::CallPhrase line, std::vector<float> samples) {
    base::Json news = {{"side", line.side},
                       {"text", line.text},
                       {"at", base::json_number(line.start)},
                       {"end", base::json_number(line.end)}};
    {
        std::lock_guard lock(mutex_);
        if (voices_)
            voices_->add({middle_of(std::move(samples)), lines_.size(), line.start, line.end,
                          line.side == kMySide.name});
        lines_.push_back(std::move(line));
    }
    // The badge of the next recording must not show the late lines of this one.
    if (!recording_.replaced) services_.emit("call:line", std::move(news));
}

}  // namespace calls
