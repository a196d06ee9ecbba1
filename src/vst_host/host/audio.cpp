#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <functional>
#include <optional>
#include <span>

#include "base/time.h"
#include "vst_host/host/modes.h"
#include "vst_host/protocol.h"

namespace vst_host::host {

namespace {

struct Frame {
    float left, right;
};
using Frames = std::span<const Frame>;

constexpr size_t kFileBufferFrames = 16 * kBlockFrames;  // stays in the processor's cache on its way through
constexpr int64_t kProgressEveryMs = 400;

float clean(float sample) {
    return std::isfinite(sample) ? sample : 0;
}

// Takes a plug-in's delay out: drops what comes before the sound, and draws its end out with silence.
class AlignedPlugin {
public:
    explicit AlignedPlugin(Plugin& plugin) : plugin_(plugin) {}

    // The frames that are ready; they last until the next call.
    Result<Frames> process(Frames input) {
        ready_.resize(input.size());
        size_t count = 0;
        for (size_t at = 0; at < input.size(); at += kBlockFrames) {
            const Frames block = input.subspan(at, std::min(kBlockFrames, input.size() - at));
            if (auto processed = process_block(block); !processed) return base::pass(processed);
            const size_t skipped = std::min(*to_skip_, block.size());
            *to_skip_ -= skipped;
            for (size_t i = skipped; i < block.size(); ++i)
                ready_[count++] = {clean(block_.left[i]), clean(block_.right[i])};
        }
        return Frames(ready_.data(), count);
    }

    // After the last input, until nothing is owed.
    bool owes_frames() const { return to_drain_ > 0; }
    Result<Frames> drain() {
        static constexpr Frame kSilence[kBlockFrames]{};
        const size_t frames = std::min(to_drain_, kBlockFrames);
        to_drain_ -= frames;
        return process({kSilence, frames});
    }

private:
    Result<> process_block(Frames input) {
        for (size_t i = 0; i < input.size(); ++i) {
            block_.left[i] = input[i].left;
            block_.right[i] = input[i].right;
        }
        auto processed = plugin_.process(block_, input.size());
        if (!to_skip_) to_skip_ = to_drain_ = plugin_.latency();
        return processed;
    }

    Plugin& plugin_;
    StereoBlock block_;
    std::vector<Frame> ready_;
    std::optional<size_t> to_skip_;
    size_t to_drain_ = 0;
};

// Whole frames, as many as have come; none at the end, where a broken frame is dropped.
Result<Frames> read_frames(int fd, std::span<Frame> buffer) {
    char* const bytes = reinterpret_cast<char*>(buffer.data());
    size_t held = 0;
    while (held == 0 || held % sizeof(Frame) != 0) {
        const ssize_t count = ::read(fd, bytes + held, buffer.size_bytes() - held);
        if (count == 0) break;
        if (count < 0 && errno != EINTR) return base::fail_text(base::system_error_text(errno));
        held += static_cast<size_t>(std::max<ssize_t>(count, 0));
    }
    return buffer.first(held / sizeof(Frame));
}

Result<> write_frames(int fd, Frames frames) {
    return base::write_all(fd, {reinterpret_cast<const char*>(frames.data()), frames.size_bytes()});
}

// read gives no frames at the end of the input.
Result<> pump(Plugin& plugin, const std::function<Result<Frames>()>& read,
              const std::function<Result<>(Frames)>& write) {
    AlignedPlugin aligned(plugin);
    for (bool ended = false; !ended || aligned.owes_frames();) {
        auto input = ended ? Frames() : read();
        if (!input) return base::pass(input);
        ended = input->empty();
        auto output = ended ? aligned.drain() : aligned.process(*input);
        if (!output) return base::pass(output);
        if (auto written = write(*output); !written) return written;
    }
    return {};
}

auto unreadable(std::string_view why) {
    return base::fail("Звук для плагина не читается: {}", why);
}

auto unwritable(std::string_view why) {
    return base::fail("Звук после плагина не пишется: {}", why);
}

}  // namespace

Result<> render_file(Plugin& plugin, const fs::path& from, const fs::path& to, const Parent& parent) {
    const base::Fd input(::open(from.c_str(), O_RDONLY | O_CLOEXEC));
    if (!input) return unreadable(base::system_error_text(errno));
    const base::Fd output(::open(to.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!output) return unwritable(base::system_error_text(errno));

    const uint64_t total =
        std::max<uint64_t>(base::file_stamp(from).value_or(base::FileStamp{}).size / sizeof(Frame), 1);
    std::vector<Frame> buffer(kFileBufferFrames);
    uint64_t written = 0;
    int64_t told_at = base::steady_millis();
    auto read = [&]() -> Result<Frames> {
        auto frames = read_frames(input.get(), buffer);
        return frames ? frames : unreadable(frames.error().text);
    };
    auto write = [&](Frames frames) -> Result<> {
        if (auto done = write_frames(output.get(), frames); !done) return unwritable(done.error().text);
        written += frames.size();
        if (base::steady_millis() - told_at <= kProgressEveryMs) return {};
        parent.say(protocol::kProgress,
                   fmt::format("{:.4f}", static_cast<double>(written) / static_cast<double>(total)));
        told_at = base::steady_millis();
        return {};
    };
    auto rendered = pump(plugin, read, write);
    if (rendered) parent.say(protocol::kDone);
    return rendered;
}

Result<> stream_audio(Plugin& plugin, const Parent& parent) {
    std::vector<Frame> buffer(kBlockFrames);
    bool reader_left = false;
    auto streamed = pump(
        plugin, [&] { return read_frames(parent.input.get(), buffer).value_or(Frames()); },
        [&](Frames frames) {
            auto written = write_frames(parent.output.get(), frames);
            reader_left = !written;
            return written;
        });
    return reader_left ? Result<>() : streamed;
}

}  // namespace vst_host::host
