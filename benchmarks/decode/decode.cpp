#include <sys/resource.h>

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

struct Cost {
    double wall = 1e9, processor = 1e9;  // seconds
};

double processor_seconds() {
    double sum = 0;
    for (auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        rusage usage{};
        ::getrusage(who, &usage);
        for (const timeval& time : {usage.ru_utime, usage.ru_stime})
            sum += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    }
    return sum;
}

// Keeps the best of all rounds: what the neighbours on this machine do only ever adds.
template <class Work>
void add_round(Cost& best, Work work) {
    double processor = processor_seconds();
    int64_t start = base::steady_millis();
    work();
    best.wall = std::min(best.wall, static_cast<double>(base::steady_millis() - start) / 1000);
    best.processor = std::min(best.processor, processor_seconds() - processor);
}

void measure(const std::filesystem::path& file) {
    Cost bare, ours, memory;
    size_t samples = 0;
    for (int round = 0; round < kRounds; ++round) {  // in turn, so that both see the same machine
        add_round(bare, [&] {
            run_converter(
                {"-v", "error", "-i", file, "-vn", "-ac", "1", "-ar", "16000", "-f", "f32le", "pipe:1"});
        });
        add_round(ours, [&] { samples = ffmpeg::decode_f32_16k(file, {}).value().size(); });
        add_round(memory, [&] { std::vector<float> taken(samples, 1.0f); });
    }
    std::printf("decode %s, %.1f min of sound: bare %.3f s, ours %.3f s, ratio %.3f (limit 1.1)\n",
                file.filename().c_str(), static_cast<double>(samples) / 16000 / 60, bare.wall, ours.wall,
                ours.wall / bare.wall);
    std::printf("  processor time: bare %.3f s, ours %.3f s; memory for the samples alone %.3f s\n",
                bare.processor, ours.processor, memory.processor);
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
        run_converter({"-v", "error", "-y", "-f", "lavfi", "-i",
                       "anoisesrc=color=pink:duration=1800:sample_rate=48000", "-ac", "2", file});
        measure(file);
        std::filesystem::remove(file);
    }
}
