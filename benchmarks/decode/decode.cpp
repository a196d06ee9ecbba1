#include <algorithm>
#include <cmath>
#include <vector>

#include "base/files.h"
#include "base/process.h"
#include "ffmpeg/ffmpeg.h"
#include "measure.h"

// How long a media file takes to become samples: ours against the bare converter that throws its output away.
// bench_decode [FILE]: without a file it makes 30 minutes of sound, once packed and once plain.
namespace {

const int kRounds = measure::sized(9, 1), kSeconds = measure::sized(1800, 10);

void run_converter(std::vector<std::string> arguments) {
    base::ProcessOptions options{.program = *ffmpeg::ffmpeg_path(), .arguments = std::move(arguments)};
    options.niceness = 10;  // like ours, or a busy machine would decide
    auto child = base::Process::start(options);
    if (!child || !child->wait().ok()) {
        std::fprintf(stderr, "the converter failed\n");
        std::exit(1);
    }
}

void measure_file(const std::filesystem::path& file) {
    double bare = INFINITY, ours = INFINITY;  // the best round: what other programs do only ever adds
    size_t samples = 0;
    for (int round = 0; round < kRounds; ++round) {  // in turn, so that both see the same machine
        bare = std::min(bare, measure::seconds([&] {
                            run_converter({"-v", "error", "-i", file, "-vn", "-ac", "1", "-ar", "16000", "-f",
                                           "f32le", "pipe:1"});
                        }));
        ours = std::min(ours, measure::seconds(
                                  [&] { samples = measure::need(ffmpeg::decode_f32_16k(file, {})).size(); }));
    }
    measure::compare(fmt::format("{:.0f} min of {} become samples", static_cast<double>(samples) / 16000 / 60,
                                 file.extension().native().substr(1)),
                     ours, bare, "s", 1.1);
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1) {
        measure_file(arguments[1]);
        return 0;
    }
    auto folder = *base::user_temp_dir();
    for (const char* name : {"decode.m4a", "decode.wav"}) {
        auto file = folder / name;
        run_converter({"-v", "error", "-y", "-f", "lavfi", "-i",
                       fmt::format("anoisesrc=color=pink:duration={}:sample_rate=48000", kSeconds), "-ac",
                       "2", file});
        measure_file(file);
        std::filesystem::remove(file);
    }
    return measure::all_met ? 0 : 1;
}
