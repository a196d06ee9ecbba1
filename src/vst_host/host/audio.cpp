#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <span>
#include <utility>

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

constexpr size_t kFileBatches = 3, kFileBatchBlocks = 64;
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

// The count of whole frames, as many as have come; 0 at the end, where a broken frame is dropped.
Result<size_t> read_frames(int fd, std::span<Frame> buffer) {
    char* const bytes = reinterpret_cast<char*>(buffer.data());
    size_t held = 0;
    while (held == 0 || held % sizeof(Frame) != 0) {
        const ssize_t count = ::read(fd, bytes + held, buffer.size_bytes() - held);
        if (count == 0) break;
        if (count < 0 && errno != EINTR) return base::system_failure();
        held += static_cast<size_t>(std::max<ssize_t>(count, 0));
    }
    return held / sizeof(Frame);
}

// Whole blocks of sound on their way from the input through the plug-in to the output.
class Batch {
public:
    explicit Batch(size_t block_count) : blocks(block_count), frames_(block_count * kBlockFrames) {}

    // Stays empty at the end of the input, and after an error.
    Result<> read(int fd) {
        auto count = read_frames(fd, frames_);
        first = 0;
        end = count.value_or(0);
        for (size_t at = 0; at < end; at += kBlockFrames) split(&frames_[at], blocks[at / kBlockFrames]);
        return count ? Result<>() : base::pass(count);
    }

    Result<> write(int fd) {
        for (size_t at = 0; at < end; at += kBlockFrames)
            join_cleaned(blocks[at / kBlockFrames], &frames_[at]);
        return base::write_all(
            fd, {reinterpret_cast<const char*>(frames_.data() + first), (end - first) * sizeof(Frame)});
    }

    std::vector<StereoBlock> blocks;
    size_t first = 0, end = 0;  // the frames that count

private:
    std::vector<Frame> frames_;
};

// Takes a plug-in's delay out: drops what comes before the sound, and draws its end out with silence.
class AlignedPlugin {
public:
    explicit AlignedPlugin(Plugin& plugin) : plugin_(plugin) {}

    Result<> process(Batch& batch) {
        for (size_t at = 0; at < batch.end; at += kBlockFrames) {
            auto processed =
                plugin_.process(batch.blocks[at / kBlockFrames], std::min(kBlockFrames, batch.end - at));
            if (!processed) return processed;
            if (!std::exchange(begun_, true)) latency_ = to_skip_ = plugin_.latency();
        }
        batch.first = std::min(to_skip_, batch.end);
        to_skip_ -= batch.first;
        return {};
    }

    // To be processed after the last input: it brings out what the plug-in still holds.
    Batch silence() const {
        Batch batch(latency_ / kBlockFrames + 1);
        batch.end = latency_;
        return batch;
    }

private:
    Plugin& plugin_;
    bool begun_ = false;
    size_t latency_ = 0, to_skip_ = 0;
};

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

    // Writes each batch that is done and fills it anew.
    Result<> exchange(base::Channel<Batch>& done, base::Channel<Batch>& filled) {
        const base::ScopeGuard at_last([&] { filled.close(); });
        while (auto batch = done.receive()) {
            if (auto wrote = batch->write(output.get()); !wrote) return unwritable(wrote.error().text);
            count(batch->end - batch->first);
            if (auto read = batch->read(input.get()); !read) return unreadable(read.error().text);
            if (batch->end == 0) filled.close();
            filled.send(std::move(*batch));
        }
        return {};
    }

    void count(size_t frames) {
        written += frames;
        if (written == 0 || base::steady_millis() - told_at <= kProgressEveryMs) return;
        parent.say(protocol::kProgress,
                   fmt::format("{:.4f}", static_cast<double>(written) / static_cast<double>(total_frames)));
        told_at = base::steady_millis();
    }
};

Result<> process_batches(AlignedPlugin& plugin, base::Channel<Batch>& filled, base::Channel<Batch>& done) {
    const base::ScopeGuard at_last([&] { done.close(); });
    for (size_t n = 0; n < kFileBatches; ++n) done.send(Batch(kFileBatchBlocks));
    for (bool ended = false; !ended;) {
        auto batch = filled.receive();
        if ((ended = !batch)) batch = plugin.silence();
        if (auto processed = plugin.process(*batch); !processed) return processed;
        done.send(std::move(*batch));
    }
    return {};
}

// This thread does nothing but the plug-in's work, another one all the rest: most effects are hardly slower
// than the files.
Result<> render_frames(AlignedPlugin& plugin, RenderFiles& files) {
    base::Channel<Batch> filled, done;
    Result<> exchanged = unwritable("внутренняя ошибка");
    auto thread = base::spawn("kv-plugin-files", [&] { exchanged = files.exchange(done, filled); });
    if (!thread) return base::pass(thread);
    auto processed = process_batches(plugin, filled, done);
    thread->join();
    return processed ? exchanged : processed;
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
    Batch batch(1);
    for (bool ended = false; !ended;) {
        (void)batch.read(parent.input.get());
        if ((ended = batch.end == 0)) batch = aligned.silence();
        if (auto processed = aligned.process(batch); !processed) return processed;
        if (!batch.write(parent.output.get())) break;  // the reader has left
    }
    return {};
}

}  // namespace vst_host::host
