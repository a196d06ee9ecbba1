// bench_dictation: how soon a dictation hears and delivers, and what its orb costs. Runs inside
// tools/session, with the real program and real keys.

#include "dictation/dictation.h"

#include <unistd.h>

#include "audio_in/wav.h"
#include "base/files.h"
#include "base/process.h"
#include "config/config.h"
#include "live_asr/live_asr.h"
#include "measure.h"
#include "models/models.h"
#include "platform/programs.h"
#include "support/microphone.h"

// After the others, whose names its macros would break.
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

namespace {

namespace fs = std::filesystem;
using measure::median, measure::need, measure::seconds;

const int kRounds = measure::sized(5, 1);
const fs::path kSpeech = fs::path(KORVEL_SOURCE) / "tests/data/espeak-speech";
const fs::path kVoice = kSpeech / "samples/3-dictation.wav";

void wait_for(const char* what, const std::function<bool()>& done) {
    for (int64_t end = base::steady_millis() + 240'000; !done(); base::sleep_ms(1))
        if (base::steady_millis() > end) need(base::Result<>(base::fail("still waiting for {}", what)));
}

void hold_key(bool down) {
    static Display* display = XOpenDisplay(nullptr);
    for (KeySym key : {XK_Control_L, XK_Shift_L, XK_space})
        XTestFakeKeyEvent(display, XKeysymToKeycode(display, key), down, CurrentTime);
    XSync(display, False);
}

// In this process, where the samples can be seen. The room hums: the first block that isn't silent has
// come through, and its sound is older still.
void first_sample(const fs::path& home) {
    need(base::run_process(
        {.program = "ffmpeg", .arguments = {"-f", "lavfi", "-i", "sine=d=60", home / "hum.wav"}}));
    base::Process hum = speak(home / "hum.wav");
    base::sleep_ms(2000);
    live_asr::LiveAsr engine;
    base::Channel<audio_in::Instant> heard;
    auto open_sound = [&](const audio_in::CaptureConfig& config, audio_in::CaptureSink) {
        return audio_in::start_capture(config, [&](std::span<const float> block) {
            if (audio_in::peak(block) > 0) heard.send(std::chrono::steady_clock::now());
        });
    };
    dictation::Dictation dictating({.emit = [](auto, auto) {},
                                    .recogniser = dictation::recogniser_of(engine),
                                    .open_sound = open_sound,
                                    .on_main = [](auto) {}});
    std::vector<double> delays;
    for (int round = 0; round < kRounds; ++round) {
        auto pressed = std::chrono::steady_clock::now();
        dictating.on_hotkey(true);
        auto first = heard.receive_for(std::chrono::seconds(10)).value_or(pressed + std::chrono::seconds(10));
        delays.push_back(std::chrono::duration<double, std::milli>(first - pressed).count());
        dictating.on_hotkey(false);
        base::sleep_ms(500);
        heard.drain();
    }
    measure::value("from the key's press to the first sample", median(delays), "ms", 100);
}

double bare_recognition_ms() {
    auto reader = need(audio_in::WavReader::open(kVoice));
    std::vector<float> samples(reader.samples());
    need(reader.read(0, samples));
    live_asr::LiveAsr engine;
    std::vector<double> times;
    for (int round = 0; round < kRounds; ++round)
        times.push_back(seconds([&] { need(engine.transcribe(samples)); }) * 1000);
    return median(times);
}

// Of the processes of the program's pages, with or without the program itself.
double processor_percent(int program, bool itself) {
    auto used = [&] {
        double sum = 0;
        for (const auto& entry : fs::directory_iterator("/proc")) {
            int pid = std::atoi(entry.path().filename().c_str());
            clockid_t clock{};
            timespec time{};
            if (pid > 0 && (itself || pid != program) && platform::is_part_of(pid, program) &&
                ::clock_getcpuclockid(pid, &clock) == 0)
                ::clock_gettime(clock, &time);
            sum += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
        }
        return sum;
    };
    double before = used(), time = seconds([] { base::sleep_ms(measure::sized(8000, 500)); });
    return (used() - before) / time * 100;
}

// A copy in the home folder, where it finds the small model's feature graph.
base::Process start_program(const fs::path& home) {
    const fs::path build = base::own_program().parent_path().parent_path();
    fs::copy(build / "korvel", home / "korvel");
    fs::create_symlink(build / "libonnxruntime.so.1", home / "libonnxruntime.so.1");
    fs::copy(kSpeech / "resources", home / "resources");
    return need(base::Process::start({.program = home / "korvel", .arguments = {"--autostart"}}));
}

void whole_program(const fs::path& home) {
    base::Process program = start_program(home);
    const fs::path file = home / "field";
    base::Process field = need(base::Process::start(
        {.program = "/usr/bin/python3", .arguments = {KORVEL_SOURCE "/tests/support/text_field.py", file}}));
    auto text = [&] { return base::read_file(file).value_or(""); };
    wait_for("the field and the orb", [&] {
        return fs::exists(file) &&
               base::read_file(config::data_dir() / "logs/app.log").value_or("").contains("«dictation»");
    });

    std::vector<double> delays;
    for (int round = 0; round < kRounds; ++round) {
        const std::string before = text();
        hold_key(true);
        base::sleep_ms(300);
        speak(kVoice).wait();
        hold_key(false);
        delays.push_back(1000 * seconds([&] { wait_for("the text", [&] { return text() != before; }); }));
        base::sleep_ms(1500);
    }
    measure::value("from its release to the text, over bare recognition",
                   median(delays) - bare_recognition_ms(), "ms", 100);

    measure::value("the hidden orb's page, of one core", processor_percent(program.id(), false), "%", 0.5);
    hold_key(true);
    base::sleep_ms(1000);
    measure::value("with the orb shown, of one core", processor_percent(program.id(), true), "%", 50);
    hold_key(false);
}

}  // namespace

int main() {
    const fs::path home = base::own_program().parent_path() / "dictation-home";
    fs::remove_all(home);
    ::setenv("HOME", home.c_str(), 1);
    need(base::make_private_folder(config::data_dir()));
    fs::copy(kSpeech / "models", config::data_dir() / "models", fs::copy_options::recursive);
    need(config::change([](base::Json& settings) {
        config::set(settings, "onboarding.completed", true);
        config::set(settings, "ui.notes_seen", measure::own_notes());
        config::set(settings, "model.asr_model", models::kGigaamV3Id);
        config::set(settings, "dictation", {{"enabled", true}, {"mode", "hold"}});
    }));
    first_sample(home);
    whole_program(home);
    std::error_code busy;
    fs::remove_all(home, busy);
    return measure::all_met ? 0 : 1;
}
