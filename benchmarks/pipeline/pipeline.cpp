// bench_pipeline [MINUTES]: a dialogue on its whole way to a record, against its bare parts (converter,
// recognition, speaker models). The models are the small ones that understand speech synthesis, so that our
// own share shows.

#include "pipeline/pipeline.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <cstdlib>

#include "asr_load/asr_load.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "measure.h"
#include "models/models.h"

namespace {

namespace fs = std::filesystem;
using measure::need, measure::seconds;

void forget_peak() {
    if (std::FILE* peaks = std::fopen("/proc/self/clear_refs", "w"))
        std::fputs("5", peaks), std::fclose(peaks);
}

const int kShort = measure::sized(3, 1);  // minutes: enough for the models to work at full width

double peak_mb() {
    return static_cast<double>(measure::own_figure("status", "VmHWM:")) / 1000;
}

fs::path make_dialogue(const fs::path& folder, int minutes) {
    const fs::path file = folder / fmt::format("dialogue-{}.m4a", minutes);
    const fs::path sample = fs::path(SPEECH_DATA) / "samples/5-dialogue-two.wav";
    if (base::is_regular_file(file)) return file;
    const auto made = need(base::run_process({.program = need(ffmpeg::ffmpeg_path()),
                                              .arguments = {"-v", "error", "-stream_loop", "-1", "-i", sample,
                                                            "-t", std::to_string(minutes * 60), file}}));
    if (made.status.ok()) return file;
    fmt::print(stderr, "{}\n", made.errors);
    std::exit(1);
}

// The program's own queue, waited for.
class Program {
public:
    void process(const fs::path& file) {
        done_ = false;
        if (auto queued = pipeline::enqueue_paths(state_, {file.native()}); !queued)
            fail(queued.error().text);
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return done_; });
    }

private:
    static void fail(const std::string& reason) {
        fmt::print(stderr, "{}\n", reason);
        std::exit(1);
    }
    void take(const std::string& event, const base::Json& payload) {
        if (event == "job:error") fail(base::json_string(payload, "message"));
        if (event != "job:done") return;
        std::lock_guard lock(mutex_);
        done_ = true;
        changed_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    bool done_ = false;
    pipeline::AppState& state_ = *new pipeline::AppState(
        [this](const std::string& event, const base::Json& payload) { take(event, payload); });
};

}  // namespace

int main(int count, char** arguments) {
    const int minutes = count > 1 ? std::max(std::atoi(arguments[1]), 10) : measure::sized(30, 2);
    const fs::path home = base::own_program().parent_path() / "pipeline-home";
    ::setenv("HOME", home.c_str(), 1);
    ::setenv("KORVEL_RESOURCES", SPEECH_DATA "/resources", 1);
    fs::create_directories(config::data_dir());
    fs::copy(SPEECH_DATA "/models", config::data_dir() / "models",
             fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    auto stored = config::change([](base::Json& settings) {
        config::set(settings, "model.asr_model", models::kGigaamV3Id);
        config::set(settings, "language", "ru");
        config::set(settings, "sounds.enabled", false);
    });
    if (!stored) return 1;
    const fs::path file = make_dialogue(home, minutes), short_file = make_dialogue(home, kShort);

    auto& program = *new Program;
    program.process(short_file);  // loads the models
    // What they work in is taken for a short file, too; our share is what a long one takes beyond that. How
    // much they take varies by tens of MB, hence the median.
    auto peak_of = [&](const fs::path& of) {
        forget_peak();
        program.process(of);
        return peak_mb();
    };
    std::vector<double> shares;
    for (int round = 0; round < measure::sized(9, 1); ++round) {
        const double models_at_work = peak_of(short_file);
        shares.push_back(peak_of(file) - models_at_work);
    }
    const double memory = measure::median(std::move(shares));

    auto engine = need(asr_load::load_engine(models::kGigaamV3Id, "ru", false));
    const auto speakers = need(diar::load_models(*models::diarization_files(), false));
    const std::vector<float> samples = need(ffmpeg::decode_f32_16k(file, {}));
    const base::ProcessOptions decode{.program = need(ffmpeg::ffmpeg_path()),
                                      .arguments = {"-v", "error", "-y", "-i", file, "-vn", "-ac", "1", "-ar",
                                                    "16000", "-f", "f32le", "/dev/null"},
                                      .niceness = 10};  // like ours, or a busy machine would decide
    double best = INFINITY, parts = INFINITY;
    for (int round = 0; round < measure::sized(5, 1); ++round) {  // other programs disturb some of them
        best = std::min(best, seconds([&] { program.process(file); }));
        parts = std::min(parts, seconds([&] {
                             need(base::run_process(decode));
                             need(engine->transcribe(samples));
                             need(diar::find_voices(speakers, samples));
                         }));
    }
    measure::compare(fmt::format("{} min of dialogue become a record", minutes), best, parts, "s", 1.1);
    measure::value("memory beside the models, an hour of sound", memory * 60 / (minutes - kShort), "MB", 300);
    std::_Exit(measure::all_met ? 0 : 1);  // the queue's thread waits for more
}
