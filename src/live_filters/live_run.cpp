#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cmath>
#include <csignal>
#include <cstring>
#include <fstream>
#include <mutex>

#include "base/channel.h"
#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "ffmpeg/graph.h"
#include "live_filters/live_filters.h"
#include "live_filters/sound_format.h"
#include "record_files/side_files.h"
#include "vst_host/vst_host.h"

namespace live_filters {

namespace {

using namespace std::chrono_literals;
using Block = std::vector<float>;

constexpr size_t kQueuedBlocks = 6000;
constexpr uint64_t kLongestLag = 3 * kSampleRate;  // frames
constexpr int64_t kStartLimitMs = 20'000;
constexpr int64_t kCatchUpLimitMs = 3'000;
constexpr int64_t kTailLimitMs = 20'000;

constexpr const char* kNotTaking = "цепочка перестала принимать звук";
constexpr const char* kFellSilent = "цепочка замолчала посреди записи";
constexpr const char* kNoTail = "цепочка не дописала хвост";
constexpr const char* kNotStarted = "цепочка фильтров не запустилась";
constexpr const char* kTooSlow = "фильтры микрофона не успевают за записью";

struct ChainChild {
    std::string filter_id;
    std::string name;  // for the user
    base::Process process;
};

base::ProcessOptions plugin_step(const AudioFilter& filter) {
    const std::string state = vst_host::state_argument(record_files::defaults_anchor_path(), filter.id);
    return vst_host::host_command({"stream", filter.plugin()->path, filter.plugin()->cid, state});
}

base::ProcessOptions converter_step(FilterStep step, const fs::path& converter,
                                    const fs::path& model_folder) {
    // No probing and no buffering: sound must come out as it goes in.
    std::vector<std::string> arguments{"-hide_banner", "-loglevel",        "error", "-probesize",
                                       "32",           "-analyzeduration", "0"};
    ffmpeg::append(arguments, raw_options());
    ffmpeg::append(arguments, {"-i", "pipe:0", "-filter_complex", "[0:a]anull[src];" + ffmpeg_graph(step),
                               "-map", "[o]", "-flush_packets", "1", "-f", "f32le", "pipe:1"});
    return {.program = converter, .arguments = std::move(arguments), .folder = model_folder};
}

// Each reads what the one before writes.
Result<std::vector<ChainChild>> start_children(const FilterChain& chain) {
    const auto steps = split_runs(chain);
    if (steps.empty()) return base::fail("цепочка пустая");
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::fail("FFmpeg: {}", converter.error().text);
    const fs::path model_folder = ensure_denoise_model().value_or(fs::path());

    std::vector<ChainChild> children;
    for (const FilterChain& step : steps) {
        const Plugin* plugin = step.front().plugin();
        auto options = plugin ? plugin_step(step.front()) : converter_step(step, *converter, model_folder);
        options.output = base::Stream::pipe;
        if (children.empty())
            options.input = base::Stream::pipe;
        else
            options.input_from = &children.back().process;
        auto process = base::Process::start(options);
        if (!process) return base::fail("цепочка не запустилась: {}", process.error().text);
        children.push_back({step.front().id,
                            plugin ? fmt::format("Плагин «{}»", plugin->name) : "Фильтры звука",
                            std::move(*process)});
    }
    return children;
}

// Those before a crashed child fail too, on their broken pipes, and those after it end well: so unless a
// signal tells, it is the last that failed. Its end may lag a little behind that of its pipes.
const ChainChild* find_crashed(std::vector<ChainChild>& children) {
    const ChainChild* crashed = nullptr;
    for (int look = 0; look < 10; ++look) {
        base::sleep_ms(30);
        for (ChainChild& child : children) {
            const auto status = child.process.wait_for(0ms);
            if (status && status->signal != 0 && status->signal != SIGPIPE) return &child;
            if (status && !status->ok()) crashed = &child;
        }
    }
    return crashed;
}

Block to_stereo(Block samples, unsigned channels) {
    if (channels == 2) return samples;
    Block stereo(2 * samples.size());
    for (size_t i = 0; i < samples.size(); ++i) stereo[2 * i] = stereo[2 * i + 1] = samples[i];
    return stereo;
}

void to_track_samples(std::span<const float> stereo, unsigned channels, Block& samples) {
    samples.resize(stereo.size() / 2 * channels);
    for (size_t i = 0; i < samples.size(); ++i) {
        const float sample = channels == 2 ? stereo[i] : (stereo[2 * i] + stereo[2 * i + 1]) * 0.5f;
        samples[i] = std::isfinite(sample) ? sample : 0;
    }
}

// Gives the track the clean copy's length, and the clean sound where it has none.
Result<> complete_from_clean(const fs::path& track, uint64_t track_size) {
    const fs::path copy = clean_copy_path(track);
    std::error_code error;
    const uint64_t clean_size = fs::file_size(copy, error);
    if (!error && clean_size < track_size) fs::resize_file(track, clean_size, error);
    if (error) return base::system_failure(error.value());
    if (clean_size <= track_size) return {};
    std::ifstream from(copy, std::ios::binary);
    std::ofstream to(track, std::ios::binary | std::ios::app);
    if (from.seekg(static_cast<std::streamoff>(track_size)) && to << from.rdbuf() << std::flush) return {};
    return base::system_failure();
}

class Run final : public LiveFilterRun {
public:
    Run(base::Json stored, std::vector<ChainChild> children, LiveTrack track, const base::Clock& clock)
        : track_(std::move(track)), clock_(clock), children_(std::move(children)) {
        result_.chain = std::move(stored);
    }
    ~Run() override { finish(); }

    Result<> start_threads() {
        auto input = base::spawn("kv-live-mic-in", [this] { feed_chain_input(); });
        if (!input) input_ended_.set();
        auto output = base::spawn("kv-live-mic-out", [this] { read_chain_output(); });
        if (!output) output_ended_.set();
        if (input) input_thread_ = std::move(*input);
        if (output) output_thread_ = std::move(*output);
        if (input && output) return {};
        give_up(kNotStarted);
        return base::pass(input ? output : input);
    }

    void feed(std::span<const float> samples) override {
        if (ending_) return;
        track_.clean(samples);
        if (given_up_.is_set()) return;
        if (const char* reason = lateness()) return give_up(reason);
        if (!queue_.try_send(Block(samples.begin(), samples.end()))) return give_up(kTooSlow);
        fed_frames_ += samples.size() / track_.channels;
    }

    bool gave_up() const override { return given_up_.is_set(); }

    LiveTrackResult finish() override {
        if (ending_.exchange(true)) return result_;
        track_.clean = nullptr;
        queue_.close();
        wait_for_tail();
        track_.filtered = nullptr;
        children_.clear();
        complete_track();
        return result_;
    }

private:
    // What piled up while the chain was starting, or while a busy sound server held it back, comes at once:
    // that has to be worked off first and isn't lagging yet.
    const char* lateness() {
        const uint64_t produced = produced_frames_;
        if (produced > 0 && fed_frames_ <= produced + kLongestLag) {
            kept_up_ = true;
            in_time_ms_ = clock_.millis();
            return nullptr;
        }
        const int64_t limit = kept_up_ ? kCatchUpLimitMs : kStartLimitMs;
        if (clock_.millis() - in_time_ms_ <= limit) return nullptr;
        return produced > 0 ? kTooSlow : kNotStarted;
    }

    // Never waits, so the capture's thread may call it. The first reason stays.
    void give_up(const char* reason) {
        const char* none = nullptr;
        reason_.compare_exchange_strong(none, reason);
        given_up_.set();
        queue_.close();
    }

    // The slow half of giving up, done by whichever thread comes to it first.
    void clear_up_if_given_up() {
        if (!given_up_.is_set()) return;
        std::call_once(cleared_up_, [this] {
            const ChainChild* crashed = find_crashed(children_);
            result_.reason = crashed ? crashed->name + " упал" : reason_.load();
            result_.filter_id = (crashed ? *crashed : children_.front()).filter_id;
            base::log_warn("живые фильтры: {} — дальше чистый микрофон", result_.reason);
            for (ChainChild& child : children_) child.process.kill();
        });
    }

    void feed_chain_input() {
        const base::ScopeGuard ended([this] { input_ended_.set(); });
        base::Process& first = children_.front().process;
        for (std::optional<Block> block; !given_up_.is_set() && (block = queue_.receive());) {
            const Block stereo = to_stereo(std::move(*block), track_.channels);
            const std::string_view bytes(reinterpret_cast<const char*>(stereo.data()),
                                         stereo.size() * sizeof(float));
            if (!first.write(bytes, {.cancel = &given_up_})) give_up(kNotTaking);
        }
        clear_up_if_given_up();
        first.close_input();
    }

    void read_chain_output() {
        const base::ScopeGuard ended([this] { output_ended_.set(); });
        Block stereo(2048), samples;
        char* const bytes = reinterpret_cast<char*>(stereo.data());
        size_t held = 0;  // of a frame that isn't whole yet
        while (size_t count = read_output(bytes + held, stereo.size() * sizeof(float) - held)) {
            const size_t frames = (held + count) / kFrameBytes;
            held = (held + count) % kFrameBytes;
            to_track_samples({stereo.data(), 2 * frames}, track_.channels, samples);
            track_.filtered(samples);
            produced_frames_ += frames;
            std::memmove(bytes, bytes + frames * kFrameBytes, held);
        }
        if (!ending_) give_up(kFellSilent);
        clear_up_if_given_up();
    }

    // 0 at the end of the output, and once the chain is given up.
    size_t read_output(char* into, size_t size) {
        pollfd output{children_.back().process.output_fd(), POLLIN, 0};
        while (!given_up_.is_set()) {
            if (::poll(&output, 1, 100) <= 0) continue;
            const ssize_t count = ::read(output.fd, into, size);
            if (count >= 0 || errno != EINTR) return static_cast<size_t>(std::max<ssize_t>(count, 0));
        }
        return 0;
    }

    // One limit over both threads: a child that stops reading holds the input's as long as it likes.
    void wait_for_tail() {
        const int64_t since = clock_.millis();
        while (!input_ended_.wait_for(20ms) || !output_ended_.wait_for(20ms))
            if (clock_.millis() - since > kTailLimitMs) give_up(kNoTail);
        input_thread_.join();
        output_thread_.join();
        if (produced_frames_ < fed_frames_ && !given_up_.is_set() && find_crashed(children_))
            give_up(kNoTail);
        clear_up_if_given_up();
    }

    void complete_track() {
        auto millis = [&](uint64_t bytes) {
            return bytes / (sizeof(int16_t) * track_.channels) * 1000 / kSampleRate;
        };
        const uint64_t filtered = base::size_of(track_.path);
        if (auto completed = complete_from_clean(track_.path, filtered); !completed)
            base::log_warn("живые фильтры: дорожка не выровнялась по чистой: {}", completed.error().text);
        base::log_info("живые фильтры: обработано {} мс из {} мс", millis(filtered),
                       millis(base::size_of(clean_copy_path(track_.path))));
        if (given_up_.is_set()) result_.fallback_ms = millis(filtered);
    }

    LiveTrack track_;
    const base::Clock& clock_;
    int64_t in_time_ms_ = clock_.millis();  // the start, then when the chain kept up last
    std::vector<ChainChild> children_;
    LiveTrackResult result_;

    base::Channel<Block> queue_{kQueuedBlocks};
    uint64_t fed_frames_ = 0;
    std::atomic<uint64_t> produced_frames_ = 0;
    bool kept_up_ = false;

    std::atomic<bool> ending_ = false;
    std::atomic<const char*> reason_ = nullptr;
    base::CancelFlag given_up_, input_ended_, output_ended_;
    std::once_flag cleared_up_;
    base::Thread input_thread_, output_thread_;
};

}  // namespace

Result<std::unique_ptr<LiveFilterRun>> LiveFilterRun::start(LiveChain chain, LiveTrack track,
                                                            const base::Clock& clock) {
    auto children = start_children(chain.filters);
    if (!children) return base::pass(children);
    auto run = std::make_unique<Run>(std::move(chain.stored), std::move(*children), std::move(track), clock);
    if (auto started = run->start_threads(); !started) return base::pass(started);
    return run;
}

}  // namespace live_filters
