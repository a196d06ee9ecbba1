#include "asr/pieces.h"

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <iterator>

namespace asr {

namespace {

using PieceWorker = base::Worker<base::Result<Segments>>;

// Waits for the piece; a flag that is set meanwhile stops all runs.
base::Result<Segments> collect(PieceWorker& worker, const RunStopper& stopper,
                               const base::CancelFlag& cancel) {
    while (!worker.wait_for(std::chrono::milliseconds(50)))
        if (cancel.is_set()) stopper.stop();
    auto words = worker.take();
    if (!words) return base::fail("распознавание оборвалось");
    return std::move(*words);
}

}  // namespace

AsrEngine::~AsrEngine() {
    malloc_trim(0);  // the model is gone: let the system have its memory
}

base::Result<Segments> recognise_pieces(std::span<const float> samples, size_t length, int at_once,
                                        const RecognisePiece& recognise, const AsrProgress& progress,
                                        const base::CancelFlag& cancel) {
    at_once = std::max(at_once, 1);
    const bool long_recording = samples.size() > length;
    RunStopper stopper;
    std::deque<PieceWorker> running;
    base::ScopeGuard end_all([&] {
        if (!running.empty()) stopper.stop();
        for (PieceWorker& worker : running) worker.take();
    });

    Segments words;
    size_t started = 0;
    for (size_t begin = 0; begin < samples.size();) {
        while (started < samples.size() && running.size() < static_cast<size_t>(at_once)) {
            auto piece = samples.subspan(started, std::min(length, samples.size() - started));
            const bool last = long_recording && started + length * at_once >= samples.size();
            auto worker = PieceWorker::start(
                "kv-asr-piece", [&recognise, own = last ? stopper.for_last_runs() : stopper, piece, started] {
                    return recognise(piece, started, own);
                });
            if (!worker) return base::pass(worker);
            running.push_back(std::move(*worker));
            started += piece.size();
        }
        auto found = collect(running.front(), stopper, cancel);
        running.pop_front();
        if (cancel.is_set()) return base::fail_cancelled();
        if (!found) return base::pass(found);
        std::ranges::move(*found, std::back_inserter(words));

        begin = std::min(begin + length, samples.size());
        if (!progress(words, static_cast<float>(begin) / static_cast<float>(samples.size())))
            return base::fail_cancelled();
    }
    if (long_recording) malloc_trim(0);
    return words;
}

}  // namespace asr
