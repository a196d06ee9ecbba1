#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <optional>
#include <span>

#include "base/disk.h"
#include "base/threads.h"
#include "base/time.h"
#include "vst_host/host/modes.h"
#include "vst_host/protocol.h"

namespace vst_host::host {

namespace {

struct Frame {
    float left, right;
};
using Frames = std::span<const Frame>;

constexpr size_t kFileBufferFrames = 128 * kBlockFrames;  // 1 MiB
constexpr int64_t kProgressEveryMs = 400;

// These two work on whole blocks, however few frames count: loops of a fixed length become vector code.
void split(const Frame* __restrict frames, StereoBlock& __restrict block) {
    for (size_t i = 0; i < kBlockFrames; ++i) {
        block.left[i] = frames[i].left;
        block.right[i] = frames[i].right;
    }
}

void join_cleaned(const StereoBlock& __restrict block, Frame* __restrict frames) {
    auto cleaned = [](float sample) {  // NaN and infinity have all bits of the exponent set
        constexpr uint32_t kExponent = 0x7F800000;
        const auto bits = std::bit_cast<uint32_t>(sample);
        return std::bit_cast<float>((bits & kExponent) == kExponent ? 0 : bits);
    };
    for (size_t i = 0; i < kBlockFrames; ++i) {
        frames[i].left = cleaned(block.left[i]);
        frames[i].right = cleaned(block.right[i]);
    }
}

// Takes a plug-in's delay out: drops what comes before the sound, and draws its end out with silence.
class AlignedPlugin {
public:
    explicit AlignedPlugin(Plugin& plugin) : plugin_(plugin) {}

    // Works on so many frames of a buffer of whole blocks, in place. The answer is those that are ready.
    Result<Frames> process(std::span<Frame> buffer, size_t frames) {
        for (size_t at = 0; at < frames; at += kBlockFrames) {
            split(&buffer[at], block_);
            if (auto processed = plugin_.process(block_, std::min(kBlockFrames, frames - at)); !processed)
                return base::pass(processed);
            join_cleaned(block_, &buffer[at]);
            if (!latency_) latency_ = to_skip_ = plugin_.latency();
        }
        const size_t skipped = std::min(to_skip_, frames);
        to_skip_ -= skipped;
        return buffer.subspan(skipped, frames - skipped);
    }

    // After the last input: what the plug-in still holds. The frames last as long as this object.
    Result<Frames> drain() {
        const size_t frames = latency_.value_or(0);
        tail_.resize(frames + kBlockFrames);
        return process(tail_, frames);
    }

private:
    Plugin& plugin_;
    StereoBlock block_;
    std::vector<Frame> tail_;
    std::optional<size_t> latency_;
    size_t to_skip_ = 0;
};

// The count of whole frames, as many as have come; 0 at the end, where a broken frame is dropped.
Result<size_t> read_frames(int fd, std::span<Frame> buffer) {
    char* const bytes = reinterpret_cast<char*>(buffer.data());
    size_t held = 0;
    while (held == 0 || held % sizeof(Frame) != 0) {
        const ssize_t count = ::read(fd, bytes + held, buffer.size_bytes() - held);
        if (count == 0) break;
        if (count < 0 && errno != EINTR) return base::fail_text(base::system_error_text(errno));
        held += static_cast<size_t>(std::max<ssize_t>(count, 0));
    }
    return held / sizeof(Frame);
}

Result<> write_frames(int fd, Frames frames) {
    return base::write_all(fd, {reinterpret_cast<const char*>(frames.data()), frames.size_bytes()});
}

auto unreadable(std::string_view why) {
    return base::fail("Звук для плагина не читается: {}", why);
}

auto unwritable(std::string_view why) {
    return base::fail("Звук после плагина не пишется: {}", why);
}

// The two files of a rendering, and its progress.
struct RenderFiles {
    base::Fd input, output;
    uint64_t total_frames;
    const Parent& parent;
    uint64_t written = 0;
    int64_t told_at = base::steady_millis();

    Result<size_t> read(std::span<Frame> buffer) const {
        auto count = read_frames(input.get(), buffer);
        return count ? count : unreadable(count.error().text);
    }

    Result<> write(Frames frames) {
        if (auto done = write_frames(output.get(), frames); !done) return unwritable(done.error().text);
        written += frames.size();
        if (written == 0 || base::steady_millis() - told_at <= kProgressEveryMs) return {};
        parent.say(protocol::kProgress,
                   fmt::format("{:.4f}", static_cast<double>(written) / static_cast<double>(total_frames)));
        told_at = base::steady_millis();
        return {};
    }
};

// While the plug-in works on one buffer, the other is written out and filled anew: most effects are hardly
// slower than the files.
Result<> render_frames(AlignedPlugin& plugin, RenderFiles& files) {
    std::vector<Frame> current(kFileBufferFrames), other(kFileBufferFrames);
    Frames ready;  // in the other
    auto count = files.read(current);
    while (count.value_or(0) > 0) {
        const size_t frames = *count;
        auto exchange = base::spawn("kv-plugin-files", [&] {
            auto written = files.write(ready);
            count = written ? files.read(other) : base::pass(written);
        });
        if (!exchange) return base::pass(exchange);
        auto processed = plugin.process(current, frames);
        exchange->join();
        if (!processed) return base::pass(processed);
        ready = *processed;
        current.swap(other);
    }
    if (!count) return base::pass(count);
    if (auto written = files.write(ready); !written) return written;
    auto tail = plugin.drain();
    return tail ? files.write(*tail) : base::pass(tail);
}

}  // namespace

Result<> render_file(Plugin& plugin, const fs::path& from, const fs::path& to, const Parent& parent) {
    base::Fd input(::open(from.c_str(), O_RDONLY | O_CLOEXEC));
    if (!input) return unreadable(base::system_error_text(errno));
    base::Fd output(::open(to.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!output) return unwritable(base::system_error_text(errno));
    RenderFiles files{std::move(input), std::move(output), base::size_of(from) / sizeof(Frame), parent};
    AlignedPlugin aligned(plugin);
    auto rendered = render_frames(aligned, files);
    if (rendered) parent.say(protocol::kDone);
    return rendered;
}

Result<> stream_audio(Plugin& plugin, const Parent& parent) {
    AlignedPlugin aligned(plugin);
    std::vector<Frame> buffer(kBlockFrames);
    for (;;) {
        const size_t count = read_frames(parent.input.get(), buffer).value_or(0);
        auto ready = count > 0 ? aligned.process(buffer, count) : aligned.drain();
        if (!ready) return base::pass(ready);
        const bool reader_left = !write_frames(parent.output.get(), *ready);
        if (reader_left || count == 0) return {};
    }
}

}  // namespace vst_host::host
