#include "screenrec/frames.h"

#include <fcntl.h>

#include <algorithm>
#include <ranges>

#include "base/disk.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "ffmpeg/graph.h"

namespace screenrec {

using namespace std::chrono_literals;

namespace {

// A source that has been still for so long gets its last frame repeated, so that the file keeps growing.
constexpr auto kStill = 130ms;
constexpr int64_t kUnderWay = 2;  // ticks that such a repeat leaves to a frame that is being captured
constexpr int kPipeBytes = 1 << 20;
constexpr size_t kLongestLine = 200;

// The frames travel as IVF, the plainest container that has times: little-endian numbers before raw bytes.
void put(char* place, uint64_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) place[i] = static_cast<char>(value >> (8 * i));
}

std::string stream_header(FrameSize size) {
    std::string header = "DKIF" + std::string(28, '\0');
    put(&header[6], header.size(), 2);
    header.replace(8, 4, "NV12");
    put(&header[12], static_cast<uint64_t>(size.width), 2);
    put(&header[14], static_cast<uint64_t>(size.height), 2);
    put(&header[16], platform::kFrameRate, 4);
    put(&header[20], 1, 4);
    return header;
}

bool has_time_stamp(std::string_view line) {
    return std::ranges::any_of(base::split(line, " "), [](std::string_view word) {
        const double number = base::parse_number(word).value_or(0);
        return number > 1e15 && number < 1e17;
    });
}

}  // namespace

void FrameSlot::publish(const platform::Picture& picture) {
    if (FrameSize{picture.width, picture.height} != size_) return;
    spare_.bytes.assign(picture.bytes.begin(), picture.bytes.end());
    spare_.time = picture.time;
    std::lock_guard lock(mutex_);
    std::swap(spare_, waiting_[generation_++ % kWaiting]);
    changed_.notify_all();
}

void FrameSlot::lose(base::Error reason) {
    std::lock_guard lock(mutex_);
    error_ = std::move(reason);
    changed_.notify_all();
}

bool FrameSlot::wait_first(std::chrono::milliseconds time) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, time, [&] { return generation_ > 0 || error_; });
    return generation_ > 0;
}

const Frame& FrameSlot::take(std::chrono::milliseconds time) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, time, [&] { return generation_ != generation_taken_; });
    return take_of_last(kWaiting);
}

const Frame& FrameSlot::take_newest() {
    std::lock_guard lock(mutex_);
    return take_of_last(1);
}

const Frame& FrameSlot::take_of_last(size_t count) {
    if (generation_ - generation_taken_ > count) generation_taken_ = generation_ - count;
    if (generation_taken_ < generation_) std::swap(taken_, waiting_[generation_taken_++ % kWaiting]);
    return taken_;
}

uint64_t FrameSlot::generation() const {
    std::lock_guard lock(mutex_);
    return generation_;
}

std::optional<base::Error> FrameSlot::error() const {
    std::lock_guard lock(mutex_);
    return error_;
}

// Else the converter gets new pages from the system for each frame, which takes as long as encoding it.
std::vector<std::pair<std::string, std::string>> converter_variables() {
    return {{"MALLOC_MMAP_THRESHOLD_", "33554432"}, {"MALLOC_TRIM_THRESHOLD_", "268435456"}};
}

Result<std::unique_ptr<FrameConverter>> FrameConverter::start(const fs::path& converter,
                                                              const std::vector<std::string>& outputs,
                                                              fs::path output,
                                                              std::shared_ptr<FrameSlot> slot) {
    ffmpeg::Arguments arguments = {
        "-y", "-hide_banner", "-loglevel", "error", "-probesize", "32", "-analyzeduration",
        "0",  "-f",           "ivf",       "-i",    "pipe:0"};
    ffmpeg::append(arguments, outputs);
    auto process = base::Process::start({.program = converter,
                                         .arguments = std::move(arguments),
                                         .variables = converter_variables(),
                                         .input = base::Stream::pipe,
                                         .errors_file = converter_log_path(output),
                                         .lifetime = base::Lifetime::until_input_ends});
    if (!process) return base::fail("не удалось запустить FFmpeg: {}", process.error().text);
    ::fcntl(process->input_fd(), F_SETPIPE_SZ, kPipeBytes);  // a frame in three pieces instead of fifty

    std::unique_ptr<FrameConverter> self(
        new FrameConverter(std::move(*process), std::move(output), std::move(slot)));
    auto writer = base::spawn("kv-screen-writer",
                              [raw = self.get()](const base::CancelFlag& stop) { raw->write_frames(stop); });
    if (!writer) {
        self->kill();
        self->writer_ended_.set();
        return base::fail("поток записи кадров: {}", writer.error().text);
    }
    self->writer_ = std::move(*writer);
    return self;
}

// The ticks start with a frame of the source, so that its next ones fall on them, too.
FrameConverter::FrameConverter(base::Process process, fs::path output, std::shared_ptr<FrameSlot> slot)
    : process_(std::move(process)),
      output_(std::move(output)),
      slot_(std::move(slot)),
      first_(slot_->take_newest()),
      started_(now() - first_.time < kStill ? first_.time : now()) {}

FrameConverter::~FrameConverter() {
    writer_.stop();
    if (!wait_while_it_writes([&] { return writer_ended_.wait_for(100ms); })) {
        base::log_warn("запись экрана: FFmpeg не читает кадры — остановлен");
        process_.kill();
    }
    writer_.join();
    if (!wait_while_it_writes([&] { return process_.wait_for(10ms).has_value(); }))
        base::log_warn("запись экрана: FFmpeg не закрылся сам — остановлен");
    base::remove_quietly(converter_log_path(output_));
}

// On a busy machine it has seconds to catch up with, and a kill would lose them.
bool FrameConverter::wait_while_it_writes(const std::function<bool()>& done) const {
    auto stamp = base::file_stamp(output_);
    for (Instant changed = now(); !done();) {
        if (const auto before = std::exchange(stamp, base::file_stamp(output_)); before != stamp)
            changed = now();
        if (millis(now() - changed) >= kNoGrowth) return false;
    }
    return true;
}

// A frame is shown from half a tick before it was captured until half a tick after.
Instant FrameConverter::started() const {
    return started_ - std::chrono::duration_cast<Instant::duration>(platform::FrameTicks(1)) / 2;
}

std::optional<std::string> FrameConverter::failure() {
    auto status = process_.wait_for(0ms);
    if (!status) return std::nullopt;
    return ffmpeg_log_last_line(converter_log_path(output_)).value_or(status->text());
}

int64_t FrameConverter::tick_at(Instant instant) const {
    return std::chrono::round<platform::FrameTicks>(instant - started_).count();
}

// A tick without a frame shows the one before it. Copies would have to be encoded, too: on a busy machine
// they take the time of the frames that are still to come, which makes for more copies.
void FrameConverter::write_frames(const base::CancelFlag& stop) {
    base::ScopeGuard end([&] {
        process_.close_input();
        writer_ended_.set();
    });
    const Frame* frame = &first_;
    if (!process_.write(stream_header(slot_->size())) || !write_frame(*frame, 0)) return;
    int64_t written = 0;
    while (!stop.is_set()) {
        const Instant before = frame->time;
        frame = &slot_->take(kStill);
        const int64_t tick = frame->time != before ? tick_at(frame->time) : tick_at(now()) - kUnderWay;
        if (tick <= written) continue;
        if (!write_frame(*frame, tick)) return;
        written = tick;
    }
    // The file lasts to the end.
    if (const int64_t tick = tick_at(now()); tick > written) write_frame(slot_->take_newest(), tick);
}

bool FrameConverter::write_frame(const Frame& frame, int64_t tick) {
    char header[12];
    put(header, frame.bytes.size(), 4);
    put(header + 4, static_cast<uint64_t>(tick), 8);
    return process_.write({header, sizeof header}) &&
           process_.write({reinterpret_cast<const char*>(frame.bytes.data()), frame.bytes.size()});
}

std::optional<std::string> ffmpeg_log_last_line(const fs::path& log) {
    const std::string text = base::repair_utf8(base::read_file(log).value_or(""));
    for (std::string_view line : base::split_lines(text) | std::views::reverse) {
        line = base::trim(line);
        if (line.empty() || has_time_stamp(line)) continue;
        while (line.starts_with('[') && line.contains("] "))
            line = base::trim(line.substr(line.find("] ") + 2));
        return std::string(base::first_chars(line, kLongestLine));
    }
    return std::nullopt;
}

}  // namespace screenrec
