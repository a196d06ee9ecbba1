#include "platform/sound_in.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <mutex>
#include <numbers>

#include "base/files.h"
#include "base/hash.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "support/eventually.h"
#include "support/microphone.h"

using namespace platform;
using testing::Field;

namespace {

constexpr uint32_t kRate = 16'000;

std::string run(std::string program, std::vector<std::string> arguments) {
    auto result = base::run_process({.program = std::move(program), .arguments = std::move(arguments)});
    return result ? std::string(base::trim(result->output)) : "";
}

// One of stereo has one side inverted.
std::string tone_file(int hertz, bool stereo = false) {
    auto file = *base::user_temp_dir() / fmt::format("{}{}.wav", hertz, stereo ? "s" : "");
    std::string tone = fmt::format("sine={}:r=8000:d=240,volume=2.4", hertz);  // the amplitude is 0.3
    if (stereo) tone += ",pan=stereo|c0=c0|c1=-1*c0";
    if (!base::is_regular_file(file)) run("ffmpeg", {"-f", "lavfi", "-i", tone, file});
    return file;
}

// A program that this one didn't start, until the end of the scope.
struct Foreign {
    explicit Foreign(const std::string& command)
        : pid(base::parse_int<int>(run("sh", {"-c", command + " >/dev/null 2>&1 & echo $!"})).value_or(0)) {}
    ~Foreign() {
        if (pid > 1) ::kill(pid, SIGKILL);
    }
    int pid;
};

Foreign play(int hertz, const std::string& device = "speaker", bool stereo = false) {
    return Foreign(fmt::format("paplay --latency-msec=500 --device={} {}", device, tone_file(hertz, stereo)));
}

int sound_server() {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    fmt::format_to(address.sun_path, "{}/pulse/native", std::getenv("XDG_RUNTIME_DIR"));
    const int asker = ::socket(AF_UNIX, SOCK_STREAM, 0);
    ucred server{};
    socklen_t size = sizeof server;
    if (::connect(asker, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
        ::getsockopt(asker, SOL_SOCKET, SO_PEERCRED, &server, &size);
    ::close(asker);
    return server.pid;
}

class Listener {
public:
    explicit Listener(SoundRequest request) : start_(std::chrono::steady_clock::now()) {
        request.rate = kRate;
        request.start = start_;
        auto opened = sound_in().open(request, [this](const SoundBlock& block) {
            std::lock_guard lock(mutex_);
            EXPECT_EQ(block.time, start_ + std::chrono::microseconds(samples_.size() * 1'000'000 / kRate));
            samples_.insert(samples_.end(), block.samples.begin(), block.samples.end());
            microphone_ = block.microphone;
        });
        EXPECT_TRUE(opened) << opened.error().text;
        if (opened) stream_ = std::move(*opened);
    }
    ~Listener() {
        std::chrono::duration<double> length = std::chrono::steady_clock::now() - start_;
        stream_.reset();
        EXPECT_GE(static_cast<double>(samples_.size() + 1), length.count() * kRate) << "all up to the stop";
    }
    // The next fifth of a second that comes.
    std::vector<float> hear() {
        std::unique_lock lock(mutex_);
        size_t from = samples_.size(), to = from + kRate / 5;
        lock.unlock();
        EXPECT_TRUE(eventually([&] {
            std::lock_guard held(mutex_);
            return samples_.size() >= to;
        }));
        lock.lock();
        return {samples_.begin() + static_cast<ptrdiff_t>(from), samples_.end()};
    }
    // Waits until these tones, as loud as they are played, are heard and those aren't.
    bool hears(std::vector<int> these, std::vector<int> not_those = {}, double tolerance = 0.04) {
        return eventually([&] { return hears_next(these, not_those, tolerance); });
    }
    // The same, in the next ten seconds of sound.
    bool hears_soon(std::vector<int> these, std::vector<int> not_those, double tolerance) {
        for (int i = 0; i < 50; ++i)
            if (hears_next(these, not_those, tolerance)) return true;
        return false;
    }
    bool hears_silence() {
        return eventually(
            [&] { return std::ranges::all_of(hear(), [](float sample) { return sample == 0; }); });
    }
    // How far what has come lies behind the clock.
    double delay() {
        std::lock_guard lock(mutex_);
        const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start_;
        return passed.count() - static_cast<double>(samples_.size()) / kRate;
    }
    std::string microphone() {
        std::lock_guard lock(mutex_);
        return microphone_;
    }

private:
    bool hears_next(const std::vector<int>& these, const std::vector<int>& not_those, double tolerance) {
        auto heard = hear();
        return std::ranges::all_of(
                   these, [&](int hertz) { return std::abs(level(heard, hertz) - 0.3) < tolerance; }) &&
               std::ranges::all_of(not_those, [&](int hertz) { return level(heard, hertz) < 0.01; });
    }
    // The amplitude of one tone.
    static double level(const std::vector<float>& samples, int hertz) {
        double sine = 0, cosine = 0;
        for (size_t i = 0; i < samples.size(); ++i) {
            double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / kRate;
            sine += samples[i] * std::sin(angle);
            cosine += samples[i] * std::cos(angle);
        }
        return samples.empty() ? 0 : 2 * std::hypot(sine, cosine) / static_cast<double>(samples.size());
    }

    std::chrono::steady_clock::time_point start_;
    std::mutex mutex_;
    std::vector<float> samples_;
    std::string microphone_;
    std::unique_ptr<SoundStream> stream_;
};

auto user(int pid, bool plays, bool listens) {
    return testing::AllOf(Field(&SoundUser::process, pid), Field(&SoundUser::plays, plays),
                          Field(&SoundUser::listens, listens),
                          Field(&SoundUser::playing, testing::SizeIs(plays ? 1 : 0)));
}

bool is_loud(int pid) {
    const auto users = sound_in().users();
    auto user = std::ranges::find(users, pid, &SoundUser::process);
    return user != users.end() && user->heard.size() == 1;
}

// The first test: the one connection for users() stays with the server that it began with.
TEST(SoundIn, HearsProgramsOfPipeWireWhateverBecomesOfTheirLoudspeakerAndAfterARestart) {
    std::string folder = *base::user_temp_dir() / "pipewire";
    // The package that brings this file would also replace the sound server of the developer's desktop.
    std::string settings = folder + "/pulse.conf";
    ASSERT_TRUE(base::write_atomic(settings, R"(
        context.spa-libs = { audio.convert.* = audioconvert/libspa-audioconvert support.* = support/libspa-support }
        context.modules = [
            { name = libpipewire-module-protocol-native } { name = libpipewire-module-client-node }
            { name = libpipewire-module-adapter } { name = libpipewire-module-metadata }
            { name = libpipewire-module-protocol-pulse args = { server.address = [ "unix:native" ] } } ])"));
    // The session manager's Bluetooth part ends it on a machine without a login service.
    ASSERT_TRUE(base::write_atomic(folder + "/wireplumber/bluetooth.lua.d/90-enable-all.lua", ""));
    // What sounds in the headphones is said into the session's microphone.
    std::string alsa = folder + "/alsa.conf";
    ASSERT_TRUE(base::write_atomic(
        alsa, fmt::format("pcm.headphones {{ type pulse server \"{}\" }}", std::getenv("KORVEL_ROOM"))));
    Listener user({});
    auto start = [&](const char* program, std::vector<std::string> arguments = {}) {
        return base::Process::start(
            {.program = program,
             .arguments = arguments,
             .variables = {
                 {"XDG_RUNTIME_DIR", folder}, {"XDG_CONFIG_HOME", folder}, {"ALSA_CONFIG_PATH", alsa}}});
    };
    auto core = start("pipewire");
    ASSERT_TRUE(core) << core.error().text;
    ASSERT_TRUE(eventually([&] { return base::fs::exists(folder + "/pipewire-0"); }));
    auto manager = start("wireplumber"), server = start("pipewire", {"-c", settings});
    ::setenv("PULSE_SERVER", ("unix:" + folder + "/pulse/native").c_str(), 1);
    base::ScopeGuard usual_server([] { ::unsetenv("PULSE_SERVER"); });
    ASSERT_TRUE(eventually([] { return run("pactl", {"info"}).contains("PipeWire"); }));
    auto plug_in = [&](const char* device, const char* kind, const char* channels,
                       const char* driver = "factory.name=support.null-audio-sink") {
        start("pw-cli", {"create-node", "adapter",
                         fmt::format("{{ {} node.name={} media.class={} object.linger=true "
                                     "audio.position=[{}] }}",
                                     driver, device, kind, channels)})
            ->wait();
    };
    plug_in("speaker", "Audio/Sink", "FL FR");
    ASSERT_TRUE(eventually([] { return run("pactl", {"get-default-sink"}) == "speaker"; }));

    std::string play = "XDG_RUNTIME_DIR=" + folder + " pw-play ";
    auto put_on = [](const char* device) {
        return eventually([&] {
            run("pactl", {"set-default-sink", device});
            return run("sh", {"-c", "pactl list short sinks | grep RUNNING | cut -f 2"}) == device;
        });
    };
    plug_in("headset", "Audio/Sink", "MONO");
    plug_in("microphone", "Audio/Source/Virtual", "MONO");
    {
        Foreign music(play + tone_file(1500)), caller("parec --device=microphone");
        EXPECT_TRUE(eventually([&] { return is_loud(music.pid); }));
        ASSERT_TRUE(put_on("headset"));
        EXPECT_TRUE(eventually([&] { return is_loud(music.pid); }));
        EXPECT_TRUE(eventually([] {
            return run("sh",
                       {"-c",
                        "parec --latency-msec=50 --device=headset.monitor | head -c 50000 | tr -d '\\0'"}) !=
                   "";
        })) << "its user hears it, too";
    }
    // As browsers play: by that server, with two sides.
    std::string browser = "paplay --latency-msec=500 --raw --rate=4000 --channels=2 ";
    // PipeWire 1.4 by itself leaves some programs mute that are listened to while they move: there, this
    // would prove nothing.
    if (run("pactl", {"info"}).contains("PipeWire 0.")) {
        plug_in("headphones", "Audio/Sink", "FL FR",
                "factory.name=api.alsa.pcm.sink api.alsa.path=headphones audio.channels=2 "
                "api.alsa.disable-mmap=true api.alsa.period-size=1024 api.alsa.headroom=4096");
        run("pactl", {"set-default-sink", "speaker"});
        Foreign muted(browser + "--client-name=muted " + tone_file(1000));
        std::string stream;
        ASSERT_TRUE(eventually([&] {
            stream = run("sh", {"-c", "pactl list short sink-inputs | grep 4000Hz | cut -f 1"});
            return !stream.empty();
        }));
        run("pactl", {"set-sink-input-mute", stream, "1"});
        Foreign silent(browser + tone_file(0)), music(browser + tone_file(440));
        Listener computer({.source = SoundSource::computer});
        EXPECT_TRUE(computer.hears({440}, {1000}));
        auto taps = [] {
            return std::ranges::count(run("pactl", {"list", "short", "source-outputs"}), '\n');
        };
        const auto before = taps();
        ASSERT_TRUE(put_on("headphones"));
        EXPECT_TRUE(eventually([&] { return taps() >= before + 2; }))
            << "those that are silent are tapped anew";
        run("pactl", {"set-sink-input-mute", stream, "0"});
        EXPECT_TRUE(user.hears({440, 1000}, {}, 0.1)) << "in both ears";
        EXPECT_TRUE(computer.hears({440, 1000}));
    }
    run("pactl", {"set-default-sink", "speaker"});
    {
        Foreign call(
            fmt::format("sh -c '{0}--target 0 {1} & {0}{2} & wait'", play, tone_file(1000), tone_file(440))),
            music(play + tone_file(1500));
        ASSERT_TRUE(eventually([] {
            return std::ranges::count(run("pactl", {"list", "short", "sink-inputs"}), '\n') == 2;
        }));
        Listener one({.source = SoundSource::program, .process = call.pid});
        EXPECT_TRUE(one.hears({440}, {1500}));
        server->kill();
        server->wait();
        EXPECT_TRUE(one.hears_silence());
        server = start("pipewire", {"-c", settings});
        EXPECT_TRUE(one.hears({440}, {1500}));
    }
    // Others are tried where the server leaves these mute.
    EXPECT_TRUE(eventually(
        [&] {
            Foreign call(browser + tone_file(440)), music(browser + tone_file(1500));
            Listener one({.source = SoundSource::program, .process = call.pid});
            // Servers differ in how loud one channel of two becomes.
            return put_on("speaker") && one.hears_soon({440}, {1500}, 0.04) && put_on("headset") &&
                   one.hears_soon({440}, {1500}, 0.2);
        },
        180'000));
    server->kill();
    server->wait();
}

TEST(SoundIn, HearsTheChosenMicrophoneAndFollowsTheDefaultOne) {
    auto plug_in = [] {
        return run("pactl",
                   {"load-module", "module-remap-source", "master=speaker.monitor", "source_name=second"});
    };
    std::string second = plug_in();
    auto microphones = sound_in().microphones();
    ASSERT_TRUE(microphones);
    ASSERT_EQ(microphones->size(), 2u) << "monitors of outputs are no microphones";
    EXPECT_EQ(microphones->front().id, "microphone");
    EXPECT_TRUE(microphones->front().is_default);

    auto voice = speak(tone_file(440));
    auto other = play(1000);
    Listener chosen({.microphone = "second"}), standard({});
    EXPECT_TRUE(chosen.hears({1000}, {440}));
    EXPECT_TRUE(standard.hears({440}, {1000}));
    run("pactl", {"set-default-source", "second"});
    EXPECT_TRUE(standard.hears({1000}));
    run("pactl", {"set-default-source", "speaker.monitor"});
    EXPECT_TRUE(standard.hears({440})) << "what the computer plays is no microphone";
    run("pactl", {"set-default-source", "microphone"});

    run("pactl", {"unload-module", second});
    EXPECT_TRUE(chosen.hears({440}));
    EXPECT_EQ(chosen.microphone(), "microphone");
    second = plug_in();
    EXPECT_TRUE(chosen.hears({1000}));
    EXPECT_EQ(chosen.microphone(), "second");
    run("pactl", {"unload-module", second});

    auto missing = sound_in().open({.microphone = "none"}, [](const SoundBlock&) {});
    ASSERT_FALSE(missing);
    EXPECT_EQ(missing.error().text, "выбранного микрофона нет");
}

TEST(SoundIn, HearsOtherProgramsButNotThisOneAndNeverStops) {
    Listener computer({.source = SoundSource::computer});
    EXPECT_TRUE(computer.hears_silence());
    {
        auto stereo = play(1200, "speaker", true);
        EXPECT_TRUE(computer.hears({1200})) << "though its sides cancel each other out";
    }
    {
        auto voice = speak(tone_file(700));
        auto own = base::Process::start({.program = "paplay", .arguments = {tone_file(1000)}});
        ASSERT_TRUE(eventually([] { return run("pactl", {"list", "sink-inputs"}).contains("1000.wav"); }));
        ASSERT_TRUE(Listener({}).hears({700}));
        auto call = play(440, "drain"), music = play(1500);
        Listener one({.source = SoundSource::program, .process = call.pid});
        EXPECT_TRUE(computer.hears({440, 1500}, {1000, 700}))
            << "neither our own sounds nor the user's voice";
        EXPECT_TRUE(one.hears({440}, {1500}));

        run("pactl", {"set-default-sink", "drain"});  // takes the streams along
        computer.hear();
        EXPECT_TRUE(computer.hears({1500}));
        run("pactl", {"set-default-sink", "speaker"});
        EXPECT_THAT(sound_in().users(),
                    testing::UnorderedElementsAre(user(call.pid, true, false), user(music.pid, true, false)));
    }
    EXPECT_TRUE(computer.hears_silence());
}

TEST(SoundIn, PutsNoSilenceInPlaceOfSoundThatABusyServerHoldsBack) {
    const int server = sound_server();
    ASSERT_GT(server, 1);
    Listener computer({.source = SoundSource::computer});
    auto call = play(440);
    EXPECT_TRUE(computer.hears({440}));
    ::kill(server, SIGSTOP);
    base::sleep_ms(1500);              // only to give a chance to what must not happen
    EXPECT_GT(computer.delay(), 1.4);  // a track may be some milliseconds ahead
    ::kill(server, SIGCONT);
    EXPECT_TRUE(computer.hears({440}));
}

TEST(SoundIn, TellsWhoHoldsAMicrophoneAndWhoIsMuted) {
    ASSERT_TRUE(eventually([] { return sound_in().users().empty() && !sound_in().users_changed(); }));
    Foreign call("parec --device=microphone");
    EXPECT_TRUE(eventually([] { return sound_in().users_changed(); }));
    auto holds_it = [&](bool muted) {
        return eventually([&] {
            const auto users = sound_in().users();
            return users.size() == 1 && users[0].process == call.pid && users[0].microphone == "microphone" &&
                   users[0].muted == muted;
        });
    };
    ASSERT_TRUE(holds_it(false));
    run("sh", {"-c",
               "pactl set-source-output-mute "
               "$(pactl list short source-outputs | grep protocol-native | cut -f1) 1"});
    EXPECT_TRUE(holds_it(true));

    auto silence = play(0), tone = play(1000);
    EXPECT_TRUE(eventually([&] { return is_loud(tone.pid); }));
    EXPECT_FALSE(is_loud(silence.pid));
}

}  // namespace
