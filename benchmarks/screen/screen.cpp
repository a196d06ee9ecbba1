// A 1080p recording of ten minutes (or of the seconds given), with a pause, a killed converter and a busy
// machine at its end: what it costs, and whether the sound stays with the picture.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>

#include "base/channel.h"
#include "base/process.h"
#include "measure.h"
#include "platform/machine.h"
#include "screen/scene.h"
#include "screenrec/encoders.h"
#include "screenrec/filming.h"
#include "screenrec/joining.h"
#include "screenrec/recorder.h"
#include "support/child_that_writes.h"

using namespace std::chrono_literals;
using namespace screenrec;
using measure::need;

namespace {

const auto kPhase = measure::sized(8s, 2s);
constexpr size_t kRow = scene::kCells;
const QualityPreset& kPreset = kQualityPresets[1];

std::atomic<int> frame_allocations = 0;  // of any size, by the threads that capture and write the frames

bool carries_frames() {
    char name[16] = {};
    ::prctl(PR_GET_NAME, name);
    return std::string_view(name).starts_with("kv-screen");
}

base::Process start_display() {
    auto server =
        need(base::Process::start({.program = "Xvfb",
                                   .arguments = {"-displayfd", "1", "-noreset", "-screen", "0",
                                                 fmt::format("{}x{}x24", scene::kWidth, scene::kHeight)},
                                   .output = base::Stream::pipe}));
    ::setenv("DISPLAY", (":" + base::LineReader(server.output_fd(), 20).next().text).c_str(), 1);
    // No child of ours: their sound doesn't count as the computer's.
    need(
        base::Process::start({.program = "setsid",
                              .arguments = {"-f", base::own_program().replace_filename("bench_screen_scene")},
                              .lifetime = base::Lifetime::own}))
        .wait();
    base::sleep_ms(1000);
    return server;
}

std::string convert(Arguments arguments, std::vector<std::pair<std::string, std::string>> variables = {}) {
    arguments.insert(arguments.begin(), {"-y", "-v", "error"});
    auto run = need(base::run_process({.program = "ffmpeg", .arguments = arguments, .variables = variables},
                                      {}, {.output = 1 << 30}));
    if (!run.status.ok()) need<void>(base::fail_text(run.errors));
    return run.output;
}

double processor_seconds(const std::function<void()>& work) {
    auto used = [] {
        double sum = 0;
        for (auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
            rusage usage{};
            ::getrusage(who, &usage);
            for (const timeval& time : {usage.ru_utime, usage.ru_stime})
                sum += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
        }
        return sum;
    };
    const double before = used();
    work();
    return used() - before;
}

struct Take {
    explicit Take(const fs::path& folder, bool sound) {
        fs::create_directories(folder);
        plan = {.base = folder / "r.wav",
                .target = folder / "r.mp4",
                .source = DisplaySource{display_labels().at(0).id},
                .preset = kPreset,
                .mic = sound,
                .system_sound = sound};
        recorder = need(VideoRecorder::start(
            plan,
            {.origin = origin,
             .pauses = pauses,
             .warn = [](const std::string&, const std::string& text) { fmt::print(stderr, "{}\n", text); },
             .clear_warning = [](const std::string&) {},
             .picture_runs = [this] { pictures.send(0); },
             .hears_all_sound = [] {},
             .low_disk = [](Volume, double) {},
             .recorded_bytes = [](uint64_t) {}}));
        await_picture();
    }

    // After each start of the converter, which takes long on a busy machine.
    void await_picture() { pictures.receive_for(60s); }

    // Answers the part of the recording, in its seconds.
    std::pair<double, double> film(Instant::duration time) const {
        auto position = [&] { return static_cast<double>(timeline_ms(*pauses, origin, now())) / 1000; };
        const double from = position();
        std::this_thread::sleep_for(time);
        return {from, position()};
    }

    VideoPlan plan;
    const Instant origin = now();
    const std::shared_ptr<audio_in::PauseList> pauses = std::make_shared<audio_in::PauseList>();
    base::Channel<int> pictures;
    std::unique_ptr<VideoRecorder> recorder;
};

// What the converter films by itself.
void grab_bare(const fs::path& video, std::chrono::seconds time) {
    Arguments grab = {"-f",          "x11grab",
                      "-draw_mouse", "0",
                      "-framerate",  "30",
                      "-t",          std::to_string(time.count()),
                      "-i",          std::getenv("DISPLAY"),
                      "-pix_fmt",    "nv12"};
    append(grab, encoder_arguments(need(ordered_encoders("ffmpeg", {})).front(), kPreset.quality, video));
    convert(grab, converter_variables());
}

void compare_processor_time(const fs::path& folder, std::chrono::seconds time) {
    warm_up(false);
    const double ours = processor_seconds([&] {
        Take take(folder, false);
        take.film(time);
        take.recorder->end(now());
    });
    const double bare = processor_seconds([&] { grab_bare(folder / "bare.mp4", time); });
    measure::compare(fmt::format("screen: processor time of {} s at 1080p30", time.count()), ours, bare, "s",
                     0.9);
}

void kill_converter(const fs::path& segment) {
    const int pid = child_that_writes(segment);
    if (pid == 0) need<void>(base::fail("nobody writes {}", segment.native()));
    ::kill(pid, SIGKILL);
}

std::vector<base::Thread> occupy_all_cores(int times = 1) {
    std::vector<base::Thread> threads;
    for (int i = 0; i < times * platform::logical_cores(); ++i)
        threads.push_back(need(base::spawn("busy", [](const base::CancelFlag& stop) {
            while (!stop.is_set()) continue;
        })));
    return threads;
}

// Seconds of the video; the repeats are all moments at which it shows an old frame.
struct Seen {
    std::vector<double> flashes, beeps, repeats;
};

// The top row of each frame.
std::string cells_of(const fs::path& video) {
    std::string cells =
        convert({"-i", video, "-an", "-fps_mode", "passthrough", "-vf",
                 fmt::format("crop={}:{}:0:0,scale={}:1:flags=area", kRow * scene::kCell, scene::kCell, kRow),
                 "-pix_fmt", "gray", "-f", "rawvideo", "-"});
    for (char& cell : cells) cell = static_cast<uint8_t>(cell) > 128;
    return cells;
}

// With four times the work that the machine can do.
void compare_lost_frames(const fs::path& folder) {
    const auto kTime = measure::sized(20s, 1s);
    auto lost = [&](const fs::path& video) {
        const std::string cells = cells_of(video);
        double fresh = 1;
        for (size_t at = kRow; at + kRow <= cells.size(); at += kRow)
            fresh += cells.compare(at, kRow, cells, at - kRow, kRow) != 0;
        return 100 - 100 * fresh / static_cast<double>(platform::kFrameRate * kTime.count());
    };
    warm_up(false);
    auto busy = occupy_all_cores(4);
    Take take(folder, false);
    take.film(kTime);
    const fs::path ours = take.recorder->end(now()).value().segments.at(0).file;
    grab_bare(folder / "bare.mp4", kTime);
    busy.clear();
    measure::compare("screen: frames lost while the machine has no time", lost(ours),
                     lost(folder / "bare.mp4"), "%", 1.2);
}

Seen look_at(const fs::path& video) {
    Seen seen;
    const std::string cells = cells_of(video);
    const std::string packets =
        need(base::run_process({.program = "ffprobe",
                                .arguments = {"-v", "error", "-select_streams", "v", "-show_entries",
                                              "packet=pts_time", "-of", "csv=p=0", video}}))
            .output;
    const auto times = base::split_lines(packets);
    for (size_t at = kRow; at + kRow <= cells.size(); at += kRow) {
        auto time_of = [&](size_t n) { return std::atof(std::string(times.at(n)).c_str()); };
        const double time = time_of(at / kRow), tick = 1. / platform::kFrameRate;
        for (double gap = time_of(at / kRow - 1) + tick; gap < time - tick / 2; gap += tick)
            seen.repeats.push_back(gap);
        if (cells.compare(at, kRow, cells, at - kRow, kRow) == 0) seen.repeats.push_back(time);
        if (cells[at + kRow - 1] && !cells[at - 1]) seen.flashes.push_back(time);
    }
    const std::string sound =
        convert({"-i", video, "-map", "0:a:0", "-ac", "1", "-ar", "8000", "-f", "u8", "-"});
    for (size_t i = 0; i < sound.size(); ++i)
        if (const double time = static_cast<double>(i) / 8000;
            static_cast<uint8_t>(sound[i]) > 148 && (seen.beeps.empty() || time > seen.beeps.back() + 0.5))
            seen.beeps.push_back(time);
    return seen;
}

// The median over the part; without a flash in it there is no figure that could pass.
double distance_ms(const Seen& seen, double from, double to) {
    std::vector<double> distances;
    for (double flash : seen.flashes)
        if (flash >= from && flash < to && !seen.beeps.empty())
            distances.push_back(flash - std::ranges::min(seen.beeps, {}, [&](double beep) {
                                    return std::abs(beep - flash);
                                }));
    return distances.empty() ? INFINITY : std::abs(measure::median(distances)) * 1000;
}

// One run of the converter that makes the same video: no checks, no companions, nothing flushed.
double bare_assembly_seconds(const RecordingAssembly& recording, const fs::path& folder) {
    const JoinedSegments screen(recording.segments, folder / "list.txt");
    const std::string graph = fmt::format(
        "[1:a]{0}asplit[m1][sys];[2:a]{0}asplit[m2][mic];[m2]aresample,aformat=channel_layouts=stereo[x2];"
        "[m1][x2]amix=inputs=2:normalize=0,alimiter=limit=0.95:latency=1[mix]",
        lead_filter(*recording.sys));
    Arguments arguments = need(screen.input());
    for (const Arguments& more : {track_input(*recording.sys), track_input(*recording.mic), screen.output()})
        append(arguments, more);
    append(arguments, {"-filter_complex", graph, "-map", "[mix]", "-map", "[sys]", "-map", "[mic]"});
    append(arguments, {"-c:a", "aac", "-b:a", "160k", folder / "bare.mp4"});
    return measure::seconds([&] { convert(arguments); });
}

void record_long(const fs::path& folder, std::chrono::seconds time) {
    auto memory_mb = [] { return static_cast<double>(measure::own_figure("status", "VmRSS:")) / 1024; };
    std::vector<std::pair<std::string, std::pair<double, double>>> parts;
    Take take(folder, true);
    parts.emplace_back("at the start", take.film(kPhase));
    const double memory_before = memory_mb();
    const int allocations_before = frame_allocations;
    take.film(time - 2 * kPhase);
    parts.emplace_back(fmt::format("after {} s", time.count()), take.film(kPhase));
    // The start has some: without any, the threads have other names now and nothing was counted.
    const double allocations = allocations_before > 0 ? frame_allocations - allocations_before : HUGE_VAL;
    const double growth = memory_mb() - memory_before, calm_until = parts.back().second.second;
    take.pauses->set_paused(true, now());
    take.film(2s);
    take.pauses->set_paused(false, now());
    take.await_picture();
    parts.emplace_back("after a pause", take.film(kPhase));
    kill_converter(video_segment_path(take.plan.base, 2));
    take.await_picture();
    parts.emplace_back("after a killed converter", take.film(kPhase));
    auto busy = occupy_all_cores();
    parts.emplace_back("all cores busy", take.film(kPhase));
    busy.clear();

    RecordingAssembly recording;
    fs::path video;
    double ours = measure::seconds([&] { recording = take.recorder->end(now()).value(); });
    const double bare = bare_assembly_seconds(recording, folder);
    ours += measure::seconds([&] { video = need(assemble_recording(recording)); });

    const Seen seen = look_at(video);
    const double lead = -static_cast<double>(recording.sys->delay_ms) / 1000;
    const auto dropped =
        std::ranges::count_if(seen.repeats, [&](double at) { return at > 1 && at < calm_until - lead - 1; });
    measure::value("screen: frames dropped", static_cast<double>(dropped), "", 0);
    measure::value("screen: allocations on the frames' way", allocations, "", 0);
    measure::value("screen: growth of memory", std::max(growth, 0.0), "MB", 2);
    for (const auto& [name, part] : parts)
        measure::value("screen: sound to picture, " + name,
                       distance_ms(seen, part.first - lead, part.second - lead), "ms", 45);
    measure::compare("screen: from the stop to the video", ours, bare, "s", 1.2);
}

}  // namespace

[[gnu::noinline]] void* operator new(size_t size) {
    if (carries_frames()) ++frame_allocations;
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}

int main(int count, char** arguments) {
    const std::chrono::seconds time = measure::sized(
        std::chrono::seconds(std::max(count > 1 ? std::atoi(arguments[1]) : 600, 20)), 2 * kPhase);
    const base::Process display = start_display();
    const fs::path folder = need(base::user_temp_dir());
    compare_processor_time(folder / "short", std::min<std::chrono::seconds>(time / 2, 30s));
    compare_lost_frames(folder / "busy");
    record_long(folder / "long", time);
    return measure::all_met ? 0 : 1;
}
