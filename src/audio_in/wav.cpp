#include "audio_in/wav.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cmath>

#include "audio_in/audio_in.h"
#include "base/files.h"
#include "base/threads.h"
#include "config/config.h"

namespace audio_in {

namespace {

static_assert(std::endian::native == std::endian::little,
              "samples and sizes are written as they lie in memory");

constexpr size_t kBufferSamples = 4096;
constexpr float kFullScale = 32'767;
constexpr float kHeadroom = 0.8f;  // two sides that speak at once seldom clip

struct Chunk {
    char name[4];
    uint32_t size;
    bool is(std::string_view other) const { return std::string_view(name, 4) == other; }
};
struct Format {
    uint16_t coding = 1, channels = 1;
    uint32_t rate = base::kSpeechRate, bytes_a_second = 2 * base::kSpeechRate;
    uint16_t frame_bytes = 2, bits = 16;
    bool operator==(const Format&) const = default;
};
struct Header {
    Chunk riff{{'R', 'I', 'F', 'F'}, 0};
    char wave[4] = {'W', 'A', 'V', 'E'};
    Chunk format_chunk{{'f', 'm', 't', ' '}, sizeof(Format)};
    Format format;
    Chunk data{{'d', 'a', 't', 'a'}, 0};
};
static_assert(sizeof(Header) == 44);

// By position, so that what failed half-way can be written again.
base::Result<> write_at(int fd, uint64_t offset, std::span<const std::byte> bytes) {
    while (!bytes.empty()) {
        ssize_t count = ::pwrite(fd, bytes.data(), bytes.size(), static_cast<off_t>(offset));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return base::system_failure();
        offset += static_cast<size_t>(count);
        bytes = bytes.subspan(static_cast<size_t>(count));
    }
    return {};
}

// Answers how many bytes there were.
base::Result<size_t> read_at(int fd, uint64_t offset, std::span<std::byte> bytes) {
    size_t done = 0;
    while (done < bytes.size()) {
        ssize_t count =
            ::pread(fd, bytes.data() + done, bytes.size() - done, static_cast<off_t>(offset + done));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return base::system_failure();
        if (count == 0) break;
        done += static_cast<size_t>(count);
    }
    return done;
}

template <class T>
bool read_value(int fd, uint64_t offset, T& value) {
    return read_at(fd, offset, std::as_writable_bytes(std::span(&value, 1))).value_or(0) == sizeof(T);
}

std::optional<uint64_t> find_samples(int fd) {
    Chunk chunk{};
    if (!read_value(fd, 0, chunk) || !chunk.is("RIFF")) return std::nullopt;
    bool ours = false;
    for (uint64_t offset = 12; read_value(fd, offset, chunk);
         offset += uint64_t{chunk.size} + chunk.size % 2) {
        offset += sizeof(Chunk);
        if (chunk.is("data")) return ours ? std::optional(offset) : std::nullopt;
        if (Format format; chunk.is("fmt ")) ours = read_value(fd, offset, format) && format == Format{};
    }
    return std::nullopt;
}

std::unexpected<base::Error> unreadable(const fs::path& file, std::string_view reason) {
    return base::fail("не прочитать {}: {}", base::path_text(file), reason);
}

base::Result<> mix(const std::vector<MixInput>& inputs, WavWriter& output) {
    constexpr uint64_t kStep = 1 << 15;
    std::vector<WavReader> readers;
    uint64_t length = 0;
    for (const MixInput& input : inputs) {
        auto reader = WavReader::open(input.file);
        if (!reader) return base::pass(reader);
        length = std::max(length, input.samples.value_or(reader->samples()));
        readers.push_back(std::move(*reader));
    }
    std::vector<float> sum, part;
    for (uint64_t first = 0; first < length; first += kStep) {
        sum.assign(std::min(kStep, length - first), 0);
        part.resize(sum.size());
        for (size_t i = 0; i < inputs.size(); ++i) {
            if (auto read = readers[i].read(first + inputs[i].delay, part); !read) return read;
            for (size_t n = 0; n < sum.size(); ++n) sum[n] += inputs[i].gain * part[n] * kHeadroom;
        }
        if (auto written = output.write(sum); !written) return written;
    }
    return output.finalize();
}

}  // namespace

int16_t to_pcm16(float sample) {
    return std::isnan(sample) ? int16_t{0}
                              : static_cast<int16_t>(std::clamp(sample, -1.0f, 1.0f) * kFullScale);
}

float seconds_of(uint64_t samples) {
    return static_cast<float>(static_cast<double>(samples) / base::kSpeechRate);
}

fs::path wav_track_path(const fs::path& recording, std::string_view name) {
    std::string stem = recording.stem().native();
    return recording.parent_path() / fmt::format("{}.{}.wav", stem.empty() ? "call" : stem, name);
}

base::Result<WavWriter> WavWriter::create(const fs::path& file) {
    WavWriter writer;
    writer.fd_.reset(::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    base::Result<> begun = writer.fd_ ? writer.checkpoint() : base::Result<>(base::system_failure());
    if (!begun) return base::fail_to_write("не создать", file, begun.error());
    return writer;
}

base::Result<> WavWriter::write(std::span<const float> samples) {
    size_t old_size = buffer_.size();
    buffer_.resize(old_size + samples.size());
    std::ranges::transform(samples, buffer_.data() + old_size, to_pcm16);
    return buffer_.size() >= kBufferSamples ? flush() : base::Result<>{};
}

base::Result<> WavWriter::flush() {
    auto written = write_at(fd_.get(), sizeof(Header) + 2 * written_, std::as_bytes(std::span(buffer_)));
    if (!written) return written;
    written_ += buffer_.size();
    buffer_.clear();
    return {};
}

base::Result<> WavWriter::checkpoint() {
    auto flushed = flush();  // on a full disk the header still tells what is there
    Header header;
    header.data.size =
        static_cast<uint32_t>(std::min<uint64_t>(2 * written_, UINT32_MAX - sizeof(Header) - 1));
    header.riff.size = static_cast<uint32_t>(header.data.size + sizeof(Header) - sizeof(Chunk));
    auto written = write_at(fd_.get(), 0, std::as_bytes(std::span(&header, 1)));
    return flushed ? written : flushed;
}

base::Result<> WavWriter::finalize() {
    if (auto written = checkpoint(); !written) return written;
    if (::fdatasync(fd_.get()) != 0 && errno != EINVAL) return base::system_failure();
    return {};
}

base::Result<WavReader> WavReader::open(const fs::path& file) {
    WavReader reader;
    reader.file_ = file;
    reader.fd_ = base::open_file(file);
    if (!reader.fd_) return unreadable(file, base::system_error_text(errno));
    auto offset = find_samples(reader.fd_.get());
    struct stat status {};
    if (!offset || ::fstat(reader.fd_.get(), &status) != 0) return unreadable(file, "это не запись WAV");
    reader.data_offset_ = *offset;
    reader.samples_ = (static_cast<uint64_t>(status.st_size) - *offset) / 2;
    return reader;
}

base::Result<> WavReader::read(uint64_t first, std::span<float> samples) const {
    std::vector<int16_t> stored(samples.size());
    auto count = read_at(fd_.get(), data_offset_ + 2 * first, std::as_writable_bytes(std::span(stored)));
    if (!count) return unreadable(file_, count.error().text);
    std::ranges::transform(stored, samples.begin(), [](int16_t sample) { return sample / kFullScale; });
    return {};
}

std::optional<float> wav_seconds(const fs::path& file) {
    auto reader = WavReader::open(file);
    if (!reader) return std::nullopt;
    return seconds_of(reader->samples());
}

double mixer_gain(const base::Json& settings, std::string_view key) {
    const double percent = config::get_num(settings, key, 100);
    return std::isfinite(percent) ? std::clamp(percent, 0.0, 200.0) / 100 : 1;
}

base::Result<float> pcm_to_wav(const std::vector<MixInput>& inputs, const fs::path& output) {
    fs::path part = output.native() + ".part";
    std::error_code error;
    base::ScopeGuard tidy([&] { fs::remove(part, error); });
    auto writer = WavWriter::create(part);
    if (!writer) return base::pass(writer);
    if (auto mixed = mix(inputs, *writer); !mixed) return base::pass(mixed);
    fs::rename(part, output, error);
    if (error) return base::fail_to_write("не создать", output, base::system_failure(error.value()).error());
    return seconds_of(writer->samples());
}

}  // namespace audio_in
