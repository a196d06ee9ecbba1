#include "asr/pieces.h"

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <iterator>

namespace asr {

namespace {

using Windows = std::vector<Window>;
using PieceWorker = base::Worker<base::Result<Segments>>;

struct Running {
    PieceWorker worker;
    size_t end;  // in the recording
};

Windows next_piece(WindowCutter& cutter, size_t count) {
    Windows piece;
    while (piece.size() < count) {
        auto window = cutter.next();
        if (!window) break;
        piece.push_back(std::move(*window));
    }
    return piece;
}

base::Result<Segments> recognise_piece(const RecogniseWindows& recognise, const Windows& piece,
                                       const RunStopper& stopper) {
    auto found = recognise(piece, stopper);
    if (!found) return base::pass(found);
    Segments words;
    for (size_t i = 0; i < piece.size(); ++i)
        std::ranges::move(piece[i].in_recording(std::move((*found)[i])), std::back_inserter(words));
    return words;
}

// Waits for the piece; a flag that is set meanwhile stops all runs.
base::Result<Segments> collect(PieceWorker& worker, const RunStopper& stopper,
                               const base::CancelFlag& cancel) {
    while (!worker.wait_for(std::chrono::milliseconds(50)))
        if (cancel.is_set()) stopper.stop();
    auto words = worker.take();
    if (cancel.is_set()) return base::fail_cancelled();
    if (!words) return base::fail("распознавание оборвалось");
    return std::move(*words);
}

}  // namespace

AsrEngine::~AsrEngine() {
    malloc_trim(0);  // the model is gone: let the system have its memory
}

base::Result<Segments> recognise_speech(std::span<const float> samples, const VoiceDetector& detector,
                                        Portions portions, const RecogniseWindows& recognise,
                                        const AsrProgress& progress, const base::CancelFlag& cancel) {
    const size_t at_once = static_cast<size_t>(std::max(portions.at_once, 1));
    const size_t longest_piece = portions.longest * portions.together;
    const bool long_recording = samples.size() > longest_piece;
    RunStopper stopper;
    std::deque<Running> running;
    base::ScopeGuard end_all([&] {
        if (!running.empty()) stopper.stop();
        for (Running& piece : running) piece.worker.take();
    });

    Segments words;
    WindowCutter cutter(samples, portions.longest, detector, cancel);
    Windows next = next_piece(cutter, 1);  // the first words come soon
    while (!next.empty() || !running.empty()) {
        while (!next.empty() && running.size() < at_once) {
            auto piece = std::make_shared<const Windows>(std::move(next));
            const size_t end = cutter.at_end() ? samples.size() : piece->back().end();
            const bool last = long_recording && end + (at_once - 1) * longest_piece >= samples.size();
            auto worker = PieceWorker::start(
                "kv-asr-piece", [&recognise, piece, own = last ? stopper.for_last_runs() : stopper] {
                    return recognise_piece(recognise, *piece, own);
                });
            if (!worker) return base::pass(worker);
            running.push_back({std::move(*worker), end});
            next = next_piece(cutter, portions.together);  // found while the others are recognised
        }
        auto found = collect(running.front().worker, stopper, cancel);
        const size_t end = running.front().end;
        running.pop_front();
        if (!found) return base::pass(found);
        std::ranges::move(*found, std::back_inserter(words));
        if (!progress(words, static_cast<float>(end) / static_cast<float>(samples.size())))
            return base::fail_cancelled();
    }
    if (cancel.is_set()) return base::fail_cancelled();
    if (long_recording) malloc_trim(0);
    return words;
}

}  // namespace asr
