#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <new>
#include <numbers>
#include <numeric>
#include <span>
#include <utility>

#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/sound.h"
#include "base/text.h"
#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/graph.h"
#include "ffmpeg/outputs.h"
#include "platform/machine.h"

namespace ffmpeg {

namespace {

static_assert(std::endian::native == std::endian::little, "the converter's samples are taken as they come");

// Puts samples together from pieces of any length.
class SampleStream {
public:
    SampleStream() {
        try {
            samples_.reserve(kReserved);
            // Large pages: taking memory costs as much as writing the samples.
            auto begin = reinterpret_cast<uintptr_t>(samples_.data()) / kPage * kPage;
            ::madvise(reinterpret_cast<void*>(begin), kReserved * sizeof(float), MADV_HUGEPAGE);
        } catch (const std::bad_alloc&) {  // then it grows step by step
        }
    }
    void add(std::string_view bytes) {
        while (!carry_.empty() && !bytes.empty()) {
            carry_ += bytes.front();
            bytes.remove_prefix(1);
            if (carry_.size() == sizeof(float)) append(std::exchange(carry_, {}));
        }
        size_t whole = bytes.size() / sizeof(float) * sizeof(float);
        append(bytes.substr(0, whole));
        carry_ += bytes.substr(whole);
    }
    bool complete() const { return carry_.empty(); }
    double seconds() const { return static_cast<double>(samples_.size()) / base::kSpeechRate; }
    std::vector<float> take() { return std::move(samples_); }

private:
    static constexpr uintptr_t kPage = 4096;
    // Addresses for 12 hours: memory is taken only as samples come, and nothing is copied as they grow.
    static constexpr size_t kReserved = size_t{12} * 3600 * base::kSpeechRate;

    // The system hands out more memory than it has, and ends the program when it runs out.
    static void look_for_memory(uint64_t bytes) {
        constexpr uint64_t kReserve = uint64_t{256} << 20;
        if (platform::free_memory() < bytes + kReserve) throw std::bad_alloc();
    }

    void append(std::string_view bytes) {
        constexpr size_t kLookEvery = size_t{600} * base::kSpeechRate;
        size_t before = samples_.size(), after = before + bytes.size() / sizeof(float);
        bool is_copied = after > samples_.capacity();
        if (is_copied || after / kLookEvery > before / kLookEvery)
            look_for_memory(is_copied ? before * sizeof(float) : 0);
        samples_.resize(after);
        std::ranges::copy(bytes, reinterpret_cast<char*>(samples_.data() + before));
    }

    std::vector<float> samples_;
    std::string carry_;  // the beginning of a sample
};

// Makes one channel of the converter's two, as loud as its own would be.
class StereoStream {
public:
    explicit StereoStream(SampleStream& samples) : samples_(samples) {}

    void add(std::string_view bytes) {
        carry_ += bytes;
        size_t at = 0;
        for (; carry_.size() - at >= kPiece * sizeof(Frame); at += kPiece * sizeof(Frame)) mix(at, kPiece);
        carry_.erase(0, at);
    }
    void finish() {
        const size_t frames = carry_.size() / sizeof(Frame);
        mix(0, frames);
        samples_.add(std::string_view(carry_).substr(frames * sizeof(Frame)));
    }

private:
    using Frame = base::Downmix::Frame;
    static constexpr size_t kPiece = base::kSpeechRate / 20;

    void mix(size_t at, size_t count) {
        std::array<Frame, kPiece> frames;
        std::memcpy(frames.data(), carry_.data() + at, count * sizeof(Frame));
        mono_.clear();
        downmix_.add(std::span(frames).first(count), mono_);
        samples_.add({reinterpret_cast<const char*>(mono_.data()), count * sizeof(float)});
    }

    SampleStream& samples_;
    base::Downmix downmix_{std::numbers::sqrt2_v<float> / 2};
    std::string carry_;  // frames that aren't a whole piece yet
    std::vector<float> mono_;
};

// Where the file has no sound silence stands in, so that each word keeps its time.
Arguments sound_filters(const SoundTracks& tracks) {
    auto filters = [&](size_t track) {
        return "aresample=16000:async=1:first_pts=0" + mix_of_unnamed(tracks, track);
    };
    const std::vector<size_t>& heard = tracks.heard;
    if (heard.empty()) return {"-af", filters(0)};
    if (heard.size() == 1)
        return {"-map", fmt::format("0:a:{}", heard.front()), "-af", filters(heard.front())};
    std::string graph;
    for (size_t track : heard) graph += fmt::format("[0:a:{}]{}[a{}];", track, filters(track), track);
    for (size_t track : heard) graph += fmt::format("[a{}]", track);
    return {"-filter_complex", graph + fmt::format("amix=inputs={}", heard.size())};
}

base::ProcessOptions converter_to_samples(const fs::path& converter, Arguments input,
                                          const SoundTracks& tracks) {
    base::ProcessOptions options{.program = converter, .arguments = std::move(input)};
    append(options.arguments, sound_filters(tracks));
    append(options.arguments, {"-v", "error", "-vn", "-ac", tracks.mono ? "1" : "2", "-ar", "16000",
                               // Written in blocks of 32 KB, not in crumbs.
                               "-flush_packets", "0", "-f", "f32le", "pipe:1"});
    options.output = options.errors = base::Stream::pipe;
    options.niceness = kNiceness;
    return options;
}

// The converter's status when it couldn't decode two thirds of the packets. What it could has come all the
// same.
constexpr int kMostlyUnreadable = 69;

bool may_lack_packets(const SoundTracks& tracks, double seconds) {
    return seconds > 0 && (tracks.has_silent_packets || tracks.breaks_off_at(seconds));
}

// The reader opens the file: it is the child itself, or hands it the sound.
base::Result<std::vector<float>> take_samples(base::Process& child, base::Process& reader,
                                              const fs::path& media, const SoundTracks& tracks,
                                              const base::CancelFlag& cancel) {
    SampleStream samples;
    StereoStream stereo(samples);
    Head errors;
    Outputs outputs(
        child, [&](std::string_view bytes) { tracks.mono ? samples.add(bytes) : stereo.add(bytes); },
        [&](std::string_view bytes) { errors.add(bytes); }, reader);
    std::optional<base::ExitStatus> status;
    try {
        while (!status && !cancel.is_set()) status = outputs.step();
        if (cancel.is_set()) return base::fail_cancelled();
        if (status->ok()) status = reader.wait();
        stereo.finish();
        const bool has_ended =
            status->ok() || (status->code == kMostlyUnreadable &&
                             may_lack_packets(tracks, samples.seconds()) && !is_protected(media));
        if (has_ended && samples.complete() && !was_pulled_out(media, errors.text(), cancel))
            return samples.take();
        base::log_warn("FFmpeg не прочитал {} ({}): {}", base::path_text(media), status->text(),
                       errors.text());
        if (status->ok() || status->signal != 0)
            return base::fail("FFmpeg неожиданно остановился — попробуйте ещё раз");
        // Nobody should throw away what only another account may read.
        if (errors.text().contains("Permission denied")) return base::system_failure(EACCES);
        if (is_protected(media)) return base::fail("файл защищён от копирования");
        return base::fail("файл повреждён или это не аудио и не видео");
    } catch (const std::bad_alloc&) {
        return base::fail("недостаточно памяти для декодирования аудио");
    }
}

}  // namespace

// Neighbours go to different sides: one may be the other's inverse.
std::string mix_of_unnamed(const SoundTracks& tracks, size_t track) {
    const auto unnamed = tracks.unnamed.find(track);
    if (unnamed == tracks.unnamed.end()) return "";
    const double gain = 2 / std::sqrt(unnamed->second);  // many at once are hardly louder than a few
    std::array<std::string, 2> sides;
    for (int64_t i = 0; i < unnamed->second; ++i) sides[i % 2] += fmt::format("+{:.3f}*c{}", gain, i);
    return fmt::format(",pan=stereo|c0={}|c1={}", sides[0], sides[1]);
}

bool was_pulled_out(const fs::path& media, std::string_view errors, const base::CancelFlag& cancel) {
    if (!source_broke_off(errors)) return false;
    // Its folder goes a little later than its files can't be read any more.
    for (int step = 0; step < 30 && base::is_regular_file(media); ++step)
        cancel.wait_for(std::chrono::milliseconds(100));
    return !base::is_regular_file(media);
}

std::string sound_digest(const fs::path& media, const base::CancelFlag& cancel) {
    auto converter = ffmpeg_path();
    if (!converter) return "";
    base::ProcessOptions options{
        .program = *converter, .arguments = media_input(media), .niceness = kNiceness};
    append(options.arguments,
           {"-v", "error", "-map", "0:a:0", "-c", "copy", "-f", "hash", "-hash", "murmur3", "pipe:1"});
    auto result = base::run_process(options, {}, {.cancel = &cancel});
    const bool is_whole = result && result->status.ok() && !source_broke_off(result->errors);
    return is_whole ? std::string(base::trim(result->output)) : "";
}

base::Result<std::vector<float>> decode_f32_16k(const fs::path& media, const base::CancelFlag& cancel) {
    return decode_f32_16k(media, find_sound_tracks(media, cancel), cancel);
}

base::Result<std::vector<float>> decode_f32_16k(const fs::path& media, const SoundTracks& tracks,
                                                const base::CancelFlag& cancel) {
    auto converter = ffmpeg_path();
    if (!converter) return base::pass(converter);
    // The children are killed and reaped however this function ends.
    Arguments input = only(Part::sound);
    append(input, kOneForm);
    append(input, media_input(media));
    auto child = base::Process::start(converter_to_samples(*converter, std::move(input), tracks));
    if (!child) return base::pass(child);
    auto samples = take_samples(*child, *child, media, tracks, cancel);
    if (samples || samples.error().cancelled()) return samples;
    const auto ended = child->wait_for({});  // it still runs when the memory didn't suffice
    if (!ended || ended->code <= 0 || ended->code == kMostlyUnreadable) return samples;

    base::ProcessOptions reading{.program = *converter, .arguments = only(Part::sound)};
    append(reading.arguments, media_input(media));
    append(reading.arguments, in_one_form(tracks.heard, base::kSpeechRate));
    append(reading.arguments, {"-v", "error", "-flush_packets", "0", "pipe:1"});
    reading.output = reading.errors = base::Stream::pipe;
    reading.niceness = kNiceness;
    auto reader = base::Process::start(reading);
    if (!reader) return base::pass(reader);
    SoundTracks even = tracks;
    even.mono = false;
    even.unnamed.clear();
    std::iota(even.heard.begin(), even.heard.end(), 0);
    input = kOneFormInput;
    append(input, {"-i", "pipe:0"});
    auto filling = converter_to_samples(*converter, std::move(input), even);
    filling.input_from = &*reader;
    filling.errors = base::Stream::null;
    child = base::Process::start(filling);
    if (!child) return base::pass(child);
    return take_samples(*child, *reader, media, even, cancel);
}

}  // namespace ffmpeg
