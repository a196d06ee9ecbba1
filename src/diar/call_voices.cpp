#include <cmath>

#include "base/files.h"
#include "base/log.h"
#include "diar/embed.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"

namespace diar {

using base::Json;

struct CallVoiceWorker::Queue {
    base::Channel<SpokenPhrase> phrases;
    std::atomic<size_t> done = 0, speakers = 0;
};

namespace {

struct Embedders {
    asr::Session cl, xv;
};

base::Result<Embedders> open_embedders(const models::DiarizationFiles& files) {
    auto cl = open_model(files.embedder_wespeaker, false);
    if (!cl) return base::pass(cl);
    auto xv = open_model(files.embedder_3dspeaker, false);
    if (!xv) return base::pass(xv);
    return Embedders{std::move(*cl), std::move(*xv)};
}

base::Result<PhraseVoice> voice_of(const Embedders& models, const SpokenPhrase& phrase) {
    auto cl = embed(models.cl, phrase.samples, kClHearing);
    if (!cl) return base::pass(cl);
    auto xv = embed(models.xv, phrase.samples, kXvHearing);
    if (!xv) return base::pass(xv);
    return PhraseVoice{std::move(*cl), std::move(*xv), phrase.line};
}

// Clustering takes the longer the more phrases there are, so a long call is counted anew ever more seldom.
class SpeakerCount {
public:
    explicit SpeakerCount(float cut) : cut_(cut) {}

    size_t with(DiarPhrase phrase) {
        phrases_.push_back(std::move(phrase));
        if (phrases_.size() <= counted_ + counted_ / 20) return speakers_;
        counted_ = phrases_.size();
        return speakers_ = diarize_phrases(phrases_, std::nullopt, cut_).centroids.size();
    }

private:
    const float cut_;
    std::vector<DiarPhrase> phrases_;
    size_t counted_ = 0, speakers_ = 0;
};

// In four decimals, which is plenty for a direction and keeps the file short.
Json::array_t rounded(const Embedding& vector) {
    Json::array_t values;
    for (float value : vector) values.emplace_back(base::json_number(std::round(value * 10'000) / 10'000));
    return values;
}

Embedding read_vector(const Json& values) {
    Embedding vector;
    for (const Json& value : values) {
        if (!value.is_number()) return {};
        vector.push_back(value.get<float>());
    }
    return vector;
}

}  // namespace

base::Result<CallVoiceWorker> CallVoiceWorker::start(const models::DiarizationFiles& files, float cut) {
    CallVoiceWorker worker;
    worker.queue_ = std::make_shared<Queue>();
    auto work = [files, cut, queue = worker.queue_] {
        std::vector<PhraseVoice> voices;
        SpeakerCount count(cut);
        auto models = open_embedders(files);
        if (!models) base::log_error("созвон без голосов: {}", models.error().text);
        while (auto phrase = queue->phrases.receive()) {
            if (models) {
                auto voice = voice_of(*models, *phrase);
                if (!voice) {
                    base::log_warn("созвон: голос реплики не посчитан: {}", voice.error().text);
                } else if (!voice->cl.empty()) {
                    queue->speakers =
                        count.with({voice->cl, voice->xv, phrase->start, phrase->end, phrase->own});
                    voices.push_back(std::move(*voice));
                }
            }
            ++queue->done;
        }
        return voices;
    };
    auto started = base::Worker<std::vector<PhraseVoice>>::start("kv-call-voices", work);
    if (!started) return base::pass(started);
    worker.worker_ = std::move(*started);
    return worker;
}

CallVoiceWorker::~CallVoiceWorker() {
    if (queue_) queue_->phrases.close();
}

void CallVoiceWorker::add(SpokenPhrase phrase) const {
    queue_->phrases.send(std::move(phrase));
}

size_t CallVoiceWorker::done() const {
    return queue_->done;
}

size_t CallVoiceWorker::speakers() const {
    return queue_->speakers;
}

std::vector<PhraseVoice> CallVoiceWorker::finish() {
    queue_->phrases.close();
    return worker_.take().value_or(std::vector<PhraseVoice>{});
}

std::filesystem::path call_voices_path(const std::filesystem::path& recording) {
    return record_files::companion_path(recording, record_files::kVoices);
}

std::optional<CallVoices> read_call_voices(const std::filesystem::path& recording) {
    auto document = record_files::read_json_or_none(call_voices_path(recording));
    if (!document || !base::json_member(*document, "phrases").is_array()) return std::nullopt;
    auto number = [](const Json& object, const char* key) {
        return static_cast<float>(base::json_double(object, key));
    };
    CallVoices voices{.version = static_cast<int>(base::json_int(*document, "version", 1)),
                      .duration_sec = number(*document, "duration_sec")};
    for (const Json& phrase : (*document)["phrases"])
        voices.phrases.push_back({base::json_string(phrase, "side"), number(phrase, "start"),
                                  number(phrase, "end"), base::json_string(phrase, "text"),
                                  read_vector(base::json_member(phrase, "cl")),
                                  read_vector(base::json_member(phrase, "xv"))});
    for (const Json& place : base::json_member(*document, "lost"))
        voices.lost.push_back(
            {base::json_string(place, "side"), number(place, "start"), number(place, "end"), {}, {}, {}});
    return voices;
}

base::Result<> write_call_voices(const std::filesystem::path& recording, const CallVoices& voices) {
    base::OrderedJson phrases = base::OrderedJson::array();
    for (const CallPhrase& phrase : voices.phrases) {
        base::OrderedJson entry{{"side", phrase.side},
                                {"start", base::json_number(phrase.start)},
                                {"end", base::json_number(phrase.end)},
                                {"text", phrase.text}};
        if (!phrase.cl.empty()) entry["cl"] = rounded(phrase.cl);
        if (!phrase.xv.empty()) entry["xv"] = rounded(phrase.xv);
        phrases.push_back(std::move(entry));
    }
    base::OrderedJson document{{"version", voices.version},
                               {"duration_sec", base::json_number(voices.duration_sec)},
                               {"phrases", std::move(phrases)}};
    for (const CallPhrase& place : voices.lost)
        document["lost"].push_back({{"side", place.side},
                                    {"start", base::json_number(place.start)},
                                    {"end", base::json_number(place.end)}});
    return base::write_atomic(call_voices_path(recording), base::json_text(document));
}

std::vector<PhraseVoice> phrase_voices(const CallVoices& voices) {
    std::vector<PhraseVoice> known;
    for (size_t i = 0; i < voices.phrases.size(); ++i)
        if (const CallPhrase& phrase = voices.phrases[i]; !phrase.cl.empty())
            known.push_back({phrase.cl, phrase.xv, i});
    return known;
}

}  // namespace diar
