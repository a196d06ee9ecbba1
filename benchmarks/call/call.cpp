// bench_call [BADGE_MS]: what recording a call costs, how soon its lines and its record come, and
// whether its two sides stay in step. Runs inside tools/session. BADGE_MS is the way from a line's event to
// the painted badge, which call.mjs measures.

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "audio_in/phrase_cutter.h"
#include "audio_in/wav.h"
#include "base/numbers.h"
#include "base/process.h"
#include "calls/calls.h"
#include "calls/detector.h"
#include "calls/mix.h"
#include "config/config.h"
#include "ffmpeg/ffmpeg.h"
#include "live_asr/live_asr.h"
#include "live_filters/live_filters.h"
#include "measure.h"
#include "models/models.h"
#include "pipeline/pipeline.h"

namespace {

namespace fs = std::filesystem;
using audio_in::kBlockFrames, base::kSpeechRate;
using measure::need, measure::seconds;

const fs::path kDialogue = fs::path(SPEECH_DATA) / "samples/5-dialogue-two.wav";
const int kWarmUp = measure::sized(
    3000, 300);  // ms in which the voice models load; a real call spends them on its first phrase
const double kShare = measure::sized(1.0, 0.01);
std::optional<double> badge_ms;

void set(const char* key, base::Json value) {
    need(config::change([&](base::Json& settings) { config::set(settings, key, value); }));
}

std::string shell(const std::string& command) {
    return need(base::run_process({.program = "sh", .arguments = {"-c", command}})).output;
}

std::vector<float> samples_of(const fs::path& file) {
    auto reader = need(audio_in::WavReader::open(file));
    std::vector<float> samples(reader.samples());
    need(reader.read(0, samples));
    return samples;
}

double processor_ms(int pid) {
    clockid_t clock{};
    timespec time{};
    ::clock_getcpuclockid(pid, &clock);
    ::clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

// Processor time of the processes (0 is this one) while this thread sleeps.
double processor_ms_in(double time, const std::vector<int>& pids) {
    double sum = 0;
    for (int pid : pids) sum -= processor_ms(pid);
    base::sleep_ms(std::lround(time * 1000));
    for (int pid : pids) sum += processor_ms(pid);
    return sum;
}

// Plays a source of the converter, as a program that this one didn't start.
class Playing {
public:
    explicit Playing(const std::string& source)
        : pid_(std::stoi(shell(
              fmt::format("ffmpeg -v quiet -f lavfi -i \"{}\" -ar 48000 -ac 1 -f s16le - 2>/dev/null | "
                          "pacat --rate=48000 --channels=1 --latency-msec=300 >/dev/null 2>&1 & echo $!",
                          source)))) {
        for (int i = 0; i < 600 && shell("pactl list short sink-inputs").empty(); ++i) base::sleep_ms(100);
    }
    ~Playing() { ::kill(pid_, SIGKILL); }  // a SIGTERM is withheld from our children

private:
    int pid_;
};

// A recorder on the sound server, or on sound that is fed to it as fast as it takes it.
class Rig : base::Clock {
public:
    using Recognise = decltype(calls::Services::recognise);
    explicit Rig(
        bool simulated, Recognise recognise = [](auto, auto&) { return asr::Segments{}; })
        : calls(jobs, services(simulated, std::move(recognise))) {}

    void feed(std::span<const float> block, bool both) {
        static constexpr float kSilence[kBlockFrames] = {};
        now_ += 32;
        sinks_[0](block);
        sinks_[1](both ? block : kSilence);
    }
    void feed_minutes(const std::vector<float>& sound, double minutes) {
        size_t blocks = sound.size() / kBlockFrames;
        for (size_t n = 0; static_cast<double>(n) < minutes * 60 * kSpeechRate / kBlockFrames; ++n)
            feed(std::span(sound).subspan(n % blocks * kBlockFrames, kBlockFrames), true);
    }
    fs::path start() {
        need(calls.start({}));
        return calls.recording()->audio_path;
    }
    void finish() {
        calls.stop();
        while (calls.is_active()) base::sleep_ms(2);
    }

    base::Channel<int> lines;
    pipeline::AppState jobs{[this](const std::string& event, const base::Json&) {
        if (event == "call:line") lines.send(0);
    }};

    calls::Calls calls;

private:
    int64_t millis() const override { return now_; }
    calls::Services services(bool simulated, Recognise recognise) {
        calls::Services made{.emit = jobs.emit, .recognise = std::move(recognise)};
        if (!simulated) return made;
        made.clock = this;
        made.open_sound = [this](const audio_in::CaptureConfig& config, audio_in::CaptureSink sink) {
            struct Fed : audio_in::Capture {
                audio_in::Instant started() const override { return {}; }
                base::Result<> stop_and_join() override { return {}; }
            };
            sinks_[config.source.kind] = std::move(sink);
            return base::Result<audio_in::CaptureHandle>(std::make_unique<Fed>());
        };
        return made;
    }

    std::atomic<int64_t> now_ = 0;
    audio_in::CaptureSink sinks_[2];
};

void line_delay(const std::vector<float>& dialogue) {
    live_asr::LiveAsr engine;
    Rig rig(true, [&](std::vector<float> phrase, auto&) { return engine.transcribe(std::move(phrase)); });
    need(engine.transcribe(dialogue));  // loads the model
    rig.start();
    base::sleep_ms(kWarmUp);
    audio_in::PhraseCutter cutter;
    std::vector<double> over;
    for (size_t at = 0; at + kBlockFrames <= dialogue.size(); at += kBlockFrames) {
        auto block = std::span(dialogue).subspan(at, kBlockFrames);
        auto phrase = cutter.split_phrase(block);
        double bare = phrase ? seconds([&] { need(engine.transcribe(*phrase)); }) : 0;
        double ours = seconds([&] {
            rig.feed(block, false);
            if (phrase) rig.lines.receive_for(std::chrono::seconds(30));
        });
        if (phrase) over.push_back((ours - bare) * 1000);
    }
    rig.finish();
    measure::value("a line's event comes after its bare recognition by", std::ranges::max(over), "ms", 100);
    if (badge_ms)
        measure::value("and the line on the badge by", std::ranges::max(over) + *badge_ms, "ms", 100);
}

void recording_cost() {
    double time = std::max(1.0, 30 * kShare), bare = 0;
    {
        auto listen = [](const char* device) {
            return need(base::Process::start(
                {.program = "parec",
                 .arguments = {"--rate=16000", "--channels=1", "--latency-msec=20", "-d", device}}));
        };
        base::Process mine = listen("microphone"), theirs = listen("speaker.monitor");
        base::sleep_ms(1000);
        bare = processor_ms_in(time, {mine.id(), theirs.id()});
    }
    Rig rig(false);
    rig.start();
    base::sleep_ms(kWarmUp);
    double silent = processor_ms_in(time, {0});
    measure::compare("both sides recorded, processor; parec at 20 ms", silent, bare, "ms", 2);
    Playing noise("anoisesrc=a=0.1");
    base::sleep_ms(1000);
    measure::value("telling that a side's noise is no speech, of one core",
                   (processor_ms_in(time, {0}) - silent) / time / 10, "%", 1);
    rig.finish();
}

void detector_cost() {
    double time = std::max(1.0, 30 * kShare);
    Playing music("sine");
    set("calls.enabled", true);
    Rig rig(false);
    calls::Detector detector(rig.calls);
    detector.check();
    detector.start();
    measure::value("waiting with the detector on, of one core", processor_ms_in(time, {0}) / time / 10, "%",
                   0.5);
}

void memory_growth(const std::vector<float>& dialogue) {
    auto megabytes = [] { return static_cast<double>(measure::own_figure("status", "VmRSS:")) / 1000; };
    base::CancelFlag done;
    Rig rig(true, [&](auto, auto&) {  // the worst case: not one phrase gets through
        done.wait_for(std::chrono::hours(1));
        return asr::Segments{};
    });
    rig.start();
    rig.feed_minutes(dialogue, measure::sized(10, 1));  // by then the buffers have held their longest phrase
    base::sleep_ms(kWarmUp);
    double before = megabytes();
    rig.feed_minutes(dialogue, 170 * kShare);
    measure::value("memory grows in a three-hour call by", megabytes() - before, "MB", 5);
    done.set();
    rig.finish();
}

void finishing_time(const std::vector<float>& dialogue) {
    set("calls.clean_mic", true);
    Rig rig(true);
    fs::path raw = audio_in::wav_track_path(rig.start(), "mic");
    rig.feed_minutes(dialogue, 60 * kShare);
    ::sync();  // a real call has had its hour for that
    double ours = seconds([&] { rig.finish(); });
    double bare = seconds([&] {
        need(base::run_process({.program = need(ffmpeg::ffmpeg_path()),
                                .arguments = calls::denoise_arguments(raw, raw.parent_path() / "bare.wav"),
                                .folder = need(live_filters::ensure_denoise_model())}));
    });
    measure::compare("an hour's call becomes a record; bare denoising", ours, bare, "s", 1.1);
    set("calls.clean_mic", false);
}

std::vector<double> beeps_in(const fs::path& track) {
    std::vector<double> times;
    std::vector<float> samples = samples_of(track);
    for (size_t n = kSpeechRate, quiet = 0; n < samples.size(); ++n) {
        if (std::abs(samples[n]) > 0.1f && quiet > kSpeechRate / 2)
            times.push_back(static_cast<double>(n) / 16);
        quiet = std::abs(samples[n]) > 0.1f ? 0 : quiet + 1;
    }
    return times;
}

// The microphone hears the speaker, so every beep is on both sides. In the second half all cores are busy.
void sides_in_step() {
    shell("pactl load-module module-remap-source master=speaker.monitor source_name=echo");
    set("audio.mic_device_id", "echo");
    Playing beeps("aevalsrc='0.5*sin(2*PI*1000*t)*lt(mod(t,2),0.1)'");
    Rig rig(false);
    fs::path file = rig.start();
    int64_t half = std::lround(std::max(4.0, 300 * kShare) * 1000);
    base::sleep_ms(half);
    {
        std::vector<std::jthread> load;
        for (unsigned core = 0; core < std::thread::hardware_concurrency(); ++core)
            load.emplace_back([](std::stop_token stop) {
                while (!stop.stop_requested()) {
                }
            });
        base::sleep_ms(half);
    }
    rig.finish();
    auto mine = beeps_in(audio_in::wav_track_path(file, "mic")),
         theirs = beeps_in(audio_in::wav_track_path(file, "sys"));
    double apart = mine.size() > 1 && !theirs.empty() ? 0 : INFINITY;
    for (size_t i = 0; i + 1 < mine.size(); ++i) {  // the stop may fall between the last one's two sides
        double nearest = INFINITY;
        for (double time : theirs) nearest = std::min(nearest, std::abs(time - mine[i]));
        apart = std::max(apart, nearest);
    }
    measure::value("the two sides are apart in ten minutes by at most", apart, "ms", 30);
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1) badge_ms = base::parse_number(arguments[1]);
    const fs::path home = base::own_program().parent_path() / "call-home";
    fs::remove_all(home);
    ::setenv("HOME", home.c_str(), 1);
    ::setenv("KORVEL_RESOURCES", SPEECH_DATA "/resources", 1);
    need(base::make_private_folder(config::data_dir()));
    fs::copy(SPEECH_DATA "/models", config::data_dir() / "models", fs::copy_options::recursive);
    set("onboarding.completed", true);
    set("ui.notes_seen", measure::own_notes());
    set("model.asr_model", models::kGigaamV3Id);
    set("sounds.enabled", false);
    set("calls.clean_mic", false);

    std::vector<float> dialogue = samples_of(kDialogue);
    line_delay(dialogue);
    recording_cost();
    detector_cost();
    memory_growth(dialogue);
    finishing_time(dialogue);
    sides_in_step();
    fs::remove_all(home);
    return measure::all_met ? 0 : 1;
}
