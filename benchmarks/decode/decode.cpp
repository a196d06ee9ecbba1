#include <algorithm>
#include <cstdio>
#include <vector>

#include "base/files.h"
#include "base/process.h"
#include "base/time.h"
#include "ffmpeg/ffmpeg.h"

// How long a media file takes to become samples: ours against the bare converter that throws its output away.
// bench_decode [FILE]: without a file it makes 30 minutes of sound, once packed and once plain.
namespace {

constexpr int kRounds = 9;

void run_converter(std::vector<std::string> arguments) {
    base::ProcessOptions options{.program = *ffmpeg::ffmpeg_path(), .arguments = std::move(arguments)};
    options.niceness = 10;  // like ours, or a busy machine would decide
    auto child = base::Process::start(options);
    if (!child || !child->wait().ok()) {
        std::fprintf(stderr, "the converter failed\n");
        std::exit(1);
    }
}

template <class Work>
double seconds(Work work) {
    int64_t start = base::steady_millis();
    work();
    return static_cast<double>(base::steady_millis() - start) / 1000;
}

// The best of all rounds: what the neighbours on this machine do only ever adds.
double best(const std::vector<double>& values) { return *std::min_element(values.begin(), values.end()); }

void measure(const std::filesystem::path& file) {
    std::vector<double> bare, ours;
    size_t samples = 0;
    for (int round = 0; round < kRounds; ++round) {  // in turn, so that both see the same machine
        bare.push_back(seconds([&] {
            run_converter({"-v", "error", "-i", file, "-vn", "-ac", "1", "-ar", "16000", "-f", "f32le", "pipe:1"});
        }));
        ours.push_back(seconds([&] { samples = ffmpeg::decode_f32_16k(file, {}).value().size(); }));
    }
    std::printf("decode %-12s %.1f min of sound: bare %.3f s, ours %.3f s, ratio %.3f (limit 1.1)\n",
                file.filename().c_str(), static_cast<double>(samples) / 16000 / 60, best(bare), best(ours),
                best(ours) / best(bare));
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1) {
        measure(arguments[1]);
        return 0;
    }
    auto folder = *base::user_temp_dir();
    for (const char* name : {"decode.m4a", "decode.wav"}) {
        auto file = folder / name;
        run_converter({"-v", "error", "-y", "-f", "lavfi", "-i", "anoisesrc=color=pink:duration=1800:sample_rate=48000",
                       "-ac", "2", file});
        measure(file);
        std::filesystem::remove(file);
    }
}
