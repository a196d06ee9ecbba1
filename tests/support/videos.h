#pragma once

#include <array>
#include <cmath>
#include <complex>
#include <cstring>
#include <numbers>

#include "base/process.h"
#include "base/text.h"
#include "ffmpeg/graph.h"
#include "record_files/record_files.h"
#include "support/temp_home.h"

// Videos whose frames carry their number, and reading back what a file really holds.
namespace videos {

namespace fs = std::filesystem;
using ffmpeg::Arguments;

inline std::string run(const char* program, Arguments arguments) {
    arguments.insert(arguments.begin(), {"-v", "error"});
    auto ran = base::run_process({.program = program, .arguments = arguments}, {}, {.output = 1 << 30});
    EXPECT_TRUE(ran && ran->status.ok()) << base::join(arguments, " ") << "\n" << (ran ? ran->errors : "");
    return ran ? ran->output : "";
}

struct Colour {
    int r, g, b;
    bool is_near(const Colour& other, int tolerance = 10) const {
        return std::max({std::abs(r - other.r), std::abs(g - other.g), std::abs(b - other.b)}) <= tolerance;
    }
    friend std::ostream& operator<<(std::ostream& out, const Colour& c) {
        return out << c.r << "," << c.g << "," << c.b;
    }
};
MATCHER_P(Shows, colour, "") {
    return arg.is_near(colour);
}

// 192 × 96: the left half red, the right half blue, the number as 12 squares of 16 pixels along the top.
inline constexpr int kWidth = 192, kHeight = 96, kBits = 12;
inline constexpr Colour kRed{200, 40, 40}, kBlue{40, 60, 200};

inline fs::path make_numbered(const fs::path& file, double seconds, const Arguments& more = {}) {
    std::string graph = fmt::format(
        "color=0xC82828:s=96x96:r=30:d={},format=rgb24,pad=192:96:color=0x283CC8,scale=out_color_matrix="
        "bt709,"
        "format=yuv420p,drawbox=h=16:c=black:t=fill",
        seconds);
    for (int bit = 0; bit < kBits; ++bit)
        graph += fmt::format(",drawbox=x={}:w=16:h=16:c=white:t=fill:enable='mod(floor(n/{}),2)'", 16 * bit,
                             1 << bit);
    Arguments arguments = {"-y", "-f", "lavfi", "-i", graph};
    ffmpeg::append(arguments, more);
    ffmpeg::append(arguments, {"-colorspace", "bt709", "-g", "45", "-threads", "1", "file:" + file.native()});
    fs::create_directories(file.parent_path());
    run("ffmpeg", arguments);
    return file;
}

// The sound of a recording: the mix, the computer's side and the microphone, which is mono. All at 0.25.
inline constexpr double kMixHz = 400, kSysHz = 1000, kMicHz = 2000;
inline Arguments three_tracks(double seconds) {
    Arguments arguments;
    for (auto [hz, layout] : {std::pair{kMixHz, "stereo"}, {kSysHz, "stereo"}, {kMicHz, "mono"}})
        ffmpeg::append(arguments,
                       {"-f", "lavfi", "-i",
                        fmt::format("aevalsrc=0.25*sin(2*PI*{}*t):c={}:s=48000:d={}", hz, layout, seconds)});
    ffmpeg::append(arguments, {"-map", "0", "-map", "1", "-map", "2", "-map", "3"});
    return arguments;
}

// One colour, as the page sends its pictures; the filters may draw more.
inline std::string png(int w, int h, const char* colour, const char* filters = "null") {
    return base::base64_encode(run(
        "ffmpeg", {"-f", "lavfi", "-i", fmt::format("color={}:s={}x{},format=rgba,{}", colour, w, h, filters),
                   "-frames:v", "1", "-c:v", "png", "-f", "image2pipe", "-"}));
}

// The converter reads no animated WebP.
inline std::string webp_frames(const fs::path& file) {
    const char* script =
        "import sys\nfrom PIL import Image, ImageSequence\n"
        "for frame in ImageSequence.Iterator(Image.open(sys.argv[1])):\n"
        "    sys.stdout.buffer.write(frame.convert('RGB').tobytes())\n";
    auto ran = base::run_process({.program = "/usr/bin/python3", .arguments = {"-c", script, file.native()}},
                                 {}, {.output = 1 << 30});
    EXPECT_TRUE(ran && ran->status.ok()) << file;
    return ran ? ran->output : "";
}

class Frames {
public:
    explicit Frames(const fs::path& file, int width = kWidth, int height = kHeight)
        : width_(width),
          height_(height),
          bytes_(file.extension() == ".webp"
                     ? webp_frames(file)
                     : run("ffmpeg",
                           {"-i", "file:" + file.native(), "-fps_mode", "passthrough", "-sws_flags",
                            "accurate_rnd+full_chroma_int", "-pix_fmt", "rgb24", "-f", "rawvideo", "-"})) {}

    int count() const { return static_cast<int>(bytes_.size() / (3 * width_ * height_)); }
    Colour at(int frame, int x, int y) const {
        const size_t offset = 3 * ((static_cast<size_t>(frame) * height_ + y) * width_ + x);
        auto byte = [&](size_t i) { return static_cast<uint8_t>(bytes_.at(offset + i)); };
        return {byte(0), byte(1), byte(2)};
    }
    // What the eye sees there: the few colours of an animation are mixed pixel by pixel.
    Colour around(int frame, int x, int y) const {
        constexpr int kSide = 8;
        Colour sum{0, 0, 0};
        for (int i = 0; i < kSide * kSide; ++i) {
            const Colour one = at(frame, x + i % kSide, y + i / kSide);
            sum = {sum.r + one.r, sum.g + one.g, sum.b + one.b};
        }
        return {sum.r / (kSide * kSide), sum.g / (kSide * kSide), sum.b / (kSide * kSide)};
    }
    // Of a numbered video that lies at this place, at its own size.
    int number(int frame, int x = 0, int y = 0) const {
        int number = 0;
        for (int bit = 0; bit < kBits; ++bit) number |= (at(frame, x + 16 * bit + 8, y + 8).g > 128) << bit;
        return number;
    }
    std::vector<int> numbers() const {
        std::vector<int> all;
        for (int frame = 0; frame < count(); ++frame) all.push_back(number(frame));
        return all;
    }

private:
    int width_, height_;
    std::string bytes_;
};

// The left channel.
class Sound {
public:
    explicit Sound(const fs::path& file) {
        const std::string bytes =
            run("ffmpeg", {"-i", "file:" + file.native(), "-af", "pan=mono|c0=c0", "-f", "f32le", "-"});
        samples_.resize(bytes.size() / sizeof(float));
        std::memcpy(samples_.data(), bytes.data(), bytes.size());
    }
    // The height of one tone during the 100 ms from that time on.
    double level(double hz, int from_ms) const {
        constexpr int kSamples = 4800;
        std::complex<double> sum;
        for (int i = 0; i < kSamples; ++i)
            sum += std::polar(1.0, 2 * std::numbers::pi * hz * i / 48000) *
                   double{samples_.at(48 * from_ms + i)};
        return 2 * std::abs(sum) / kSamples;
    }

private:
    std::vector<float> samples_;
};

// A screen recording in the history, whose video the test makes. As in life, it lies apart from the anchor.
class Recording : public TempHome {
protected:
    Recording() {
        write(key, "");
        fs::create_directories(video.parent_path());
        EXPECT_TRUE(
            record_files::upsert_history_entry({{"key", key}, {"kind", "call"}, {"video", video.native()}}));
    }
    // The answer is the key.
    static std::string import(const fs::path& file) {
        EXPECT_TRUE(record_files::upsert_history_entry({{"key", file.native()}, {"kind", "file"}}));
        return file;
    }
    fs::path beside_anchor(const std::string& suffix) const {
        return fs::path(key).replace_extension("." + suffix);
    }

    const std::string key = data / "Созвоны/rec-1.wav";
    const fs::path video = home / "Видео/Урок 100%.mp4";
};

}  // namespace videos
