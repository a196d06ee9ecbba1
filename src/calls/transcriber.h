#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

#include "base/channel.h"
#include "base/threads.h"
#include "calls/recording.h"
#include "calls/services.h"
#include "diar/diar.h"

namespace calls {

struct Side {
    const char* name;   // in lines and events
    const char* track;  // in its file's name
};
inline constexpr Side kMySide{"me", "mic"}, kFarSide{"them", "sys"};

// Turns the phrases of a recording into lines, on a thread of its own. A phrase waits as its place in the
// track's file, so that a slow processor costs neither sound nor memory.
class Transcriber {
public:
    struct Phrase {
        Side side;
        uint64_t first = 0;  // sample of the side's track
        size_t samples = 0;
        audio_in::Instant heard{};  // its end; add notes it
    };
    struct Progress {
        size_t phrases = 0;  // heard, recognised or not
        size_t lines = 0, own_lines = 0, voices = 0;
        std::string last, last_side;
    };
    struct Transcript {
        std::vector<diar::CallPhrase> lines, lost;  // the lost ones couldn't be recognised
    };

    Transcriber(Recording& recording, const Services& services);
    ~Transcriber();  // drops the phrases that wait

    base::Result<> start();
    void add(Phrase phrase);  // from any thread; it is in the file already
    Progress progress() const;
    Transcript finish();  // waits for all phrases

private:
    void work();
    void start_voices();
    std::vector<Phrase> own_parts(const Phrase& phrase) const;
    void transcribe_phrase(const Phrase& phrase);
    void keep_turns(const Phrase& phrase, const asr::Segments& words, const std::vector<float>& samples);
    void lose(const Phrase& phrase);
    base::Result<asr::Segments> recognise(const std::vector<float>& samples, const Phrase& phrase) const;
    std::vector<size_t> voice_changes(const std::vector<float>& samples, const Phrase& phrase) const;
    void keep_line(diar::CallPhrase line, std::vector<float> samples);

    Recording& recording_;
    const Services& services_;
    base::Channel<Phrase> waiting_;
    std::atomic<size_t> phrases_ = 0;
    std::vector<diar::CallPhrase> lost_;  // read after the join, as is the next
    size_t echoes_ = 0;
    const std::shared_ptr<asr::Speaker> me_ = std::make_shared<asr::Speaker>(),
                                        them_ = std::make_shared<asr::Speaker>();

    mutable std::mutex mutex_;
    std::vector<diar::CallPhrase> lines_;
    std::optional<diar::CallVoiceWorker> voices_;
    std::optional<diar::VoiceChanges> changes_;
    base::Thread thread_;
};

}  // namespace calls
