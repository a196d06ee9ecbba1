#include "calls/transcriber.h"

#include <algorithm>

#include "audio_in/wav.h"
#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "models/models.h"
#include "normalize/normalize.h"
#include "pipeline/speakers.h"

namespace calls {

using audio_in::seconds_of;

namespace {

constexpr size_t kVoiceSamples = 5 * base::kSpeechRate;  // plenty to know a voice by

std::vector<float> middle_of(std::vector<float> samples) {
    if (samples.size() <= kVoiceSamples) return samples;
    const float* first = samples.data() + samples.size() / 2 - kVoiceSamples / 2;
    return {first, first + kVoiceSamples};
}

base::Result<std::vector<float>> read_phrase(const fs::path& recording, const Transcriber::Phrase& phrase) {
    auto track = audio_in::WavReader::open(audio_in::wav_track_path(recording, phrase.side.track));
    if (!track) return base::pass(track);
    std::vector<float> samples(phrase.samples);
    if (auto read = track->read(phrase.first, samples); !read) return base::pass(read);
    return samples;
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

Transcriber::Transcriber(const Recording& recording, const Services& services)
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
    ++phrases_;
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
    Transcript transcript{lines_, model_missing_ || (lost_phrases_ && lines_.empty())};
    if (!voices_) return transcript;
    for (diar::PhraseVoice& voice : voices_->finish()) {
        transcript.lines[voice.line].cl = std::move(voice.cl);
        transcript.lines[voice.line].xv = std::move(voice.xv);
    }
    return transcript;
}

void Transcriber::work() {
    base::run_guarded("kv-call-lines", [this] { start_voices(); });
    while (auto phrase = waiting_.receive())
        if (!base::run_guarded("kv-call-lines", [&] { transcribe_phrase(*phrase); })) lost_phrases_ = true;
}

void Transcriber::start_voices() {
    if (auto files = checked_voice_models()) {
        if (auto worker = diar::CallVoiceWorker::start(*files, pipeline::speaker_cut(config::load()))) {
            std::lock_guard lock(mutex_);
            voices_.emplace(std::move(*worker));
            return;
        }
    }
    base::log_warn("созвон: модели голосов не скачаны — запись останется «Вы / Собеседник»");
}

void Transcriber::transcribe_phrase(const Phrase& phrase) {
    auto samples = read_phrase(recording_.audio_path, phrase);
    auto text = samples ? recognise(*samples) : base::Result<std::string>(base::pass(samples));
    if (!text) {
        base::log_warn("созвон: фраза не распозналась даже повторно: {}", text.error().text);
        lost_phrases_ = true;
        model_missing_ = model_missing_ || !models::is_model_installed(models::active_asr_repo());
    } else if (!base::is_blank(*text)) {
        keep_line({phrase.side.name,
                   seconds_of(phrase.first),
                   seconds_of(phrase.first + phrase.samples),
                   *text,
                   {},
                   {}},
                  std::move(*samples));
    }
}

base::Result<std::string> Transcriber::recognise(const std::vector<float>& samples) const {
    auto words = services_.recognise(samples);
    if (!words) {
        base::log_warn("созвон: фраза не распозналась, пробую ещё раз: {}", words.error().text);
        words = services_.recognise(samples);
    }
    if (!words) return base::pass(words);
    std::vector<std::string> pieces;
    for (auto& word : *words) pieces.push_back(std::move(word.text));
    return normalize::apply_voice_commands(pieces, false, true);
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
