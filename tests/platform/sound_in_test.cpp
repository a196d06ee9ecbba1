#include "platform/sound_in.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <cmath>
#include <fstream>
#include <mutex>
#include <numbers>

#include "base/files.h"
#include "base/hash.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"

using namespace platform;
using testing::Contains;
using testing::Field;

namespace {

constexpr uint32_t kRate = 16'000;

std::string run(std::string program, std::vector<std::string> arguments) {
    auto result = base::run_process({.program = std::move(program), .arguments = std::move(arguments)});
    return result ? std::string(base::trim(result->output)) : "";
}

// A program that plays a tone until the end of the scope; foreign: one that this program didn't start.
class Tone {
public:
    Tone(int hertz, const std::string& device, bool foreign = true)
        : file_(*base::user_temp_dir() / (base::random_hex(4) + ".raw")) {
        std::vector<float> samples(kRate * 15);
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = 0.3f * std::sin(2 * std::numbers::pi_v<float> *
                                         static_cast<float>(hertz * i % kRate) / kRate);
        std::ofstream(file_, std::ios::binary)
            .write(reinterpret_cast<const char*>(samples.data()),
                   static_cast<std::streamsize>(samples.size() * sizeof(float)));
        std::string command =
            "exec pacat --raw --latency-msec=50 --format=float32le --channels=1 --rate=16000 --device=" +
            device + " " + file_.native();
        if (foreign) {
            process = base::parse_int<int>(run("sh", {"-c", "(" + command + ") >/dev/null 2>&1 & echo $!"}))
                          .value_or(0);
        } else {
            own_.push_back(*base::Process::start({.program = "sh", .arguments = {"-c", command}}));
            process = own_[0].id();
        }
    }
    ~Tone() {
        if (own_.empty() && process > 1) ::kill(process, SIGTERM);
        own_.clear();
        std::filesystem::remove(file_);
    }
    int process = 0;

private:
    std::filesystem::path file_;
    std::vector<base::Process> own_;
};

class Listener {
public:
    explicit Listener(SoundRequest request) {
        request.rate = kRate;
        auto opened = sound_in().open(request, [this](const SoundBlock& block) {
            std::lock_guard lock(mutex_);
            samples_.insert(samples_.end(), block.samples.begin(), block.samples.end());
        });
        EXPECT_TRUE(opened) << opened.error().text;
        if (opened) stream_ = std::move(*opened);
    }
    // What comes from now on.
    std::vector<float> hear(int milliseconds) {
        {
            std::lock_guard lock(mutex_);
            samples_.clear();
        }
        base::sleep_ms(milliseconds);
        std::lock_guard lock(mutex_);
        return samples_;
    }
    bool hears(int hertz) {
        for (int i = 0; i < 20; ++i)
            if (level(hear(80), hertz) > 0.1) return true;
        return false;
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

private:
    std::mutex mutex_;
    std::vector<float> samples_;
    std::unique_ptr<SoundStream> stream_;  // the last member: it ends before what it fills
};

TEST(SoundIn, HearsTheChosenMicrophoneAndFollowsTheDefaultOne) {
    std::string second =
        run("pactl", {"load-module", "module-remap-source", "master=speaker.monitor", "source_name=second"});
    auto microphones = sound_in().microphones();
    ASSERT_TRUE(microphones);
    ASSERT_EQ(microphones->size(), 2u) << "monitors of outputs are no microphones";
    EXPECT_EQ(microphones->front().id, "microphone");
    EXPECT_TRUE(microphones->front().is_default);

    Tone voice(440, "voice"), other(1000, "speaker");
    Listener chosen({.microphone = "second"}), standard({});
    EXPECT_TRUE(chosen.hears(1000));
    EXPECT_TRUE(standard.hears(440));
    EXPECT_LT(Listener::level(standard.hear(200), 1000), 0.01);
    run("pactl", {"set-default-source", "second"});
    EXPECT_TRUE(standard.hears(1000));
    run("pactl", {"set-default-source", "microphone"});
    EXPECT_TRUE(standard.hears(440));
    run("pactl", {"unload-module", second});

    auto missing = sound_in().open({.microphone = "none"}, [](const SoundBlock&) {});
    ASSERT_FALSE(missing);
    EXPECT_EQ(missing.error().text, "выбранного микрофона нет");
}

TEST(SoundIn, HearsOtherProgramsButNotThisOneAndNeverStops) {
    Listener computer({.source = SoundSource::computer, .channels = 1});
    computer.hear(200);
    auto silence = computer.hear(300);
    EXPECT_NEAR(static_cast<double>(silence.size()), kRate * 0.3, kRate * 0.06)
        << "zeros come at the pace of the clock";
    EXPECT_THAT(silence, testing::Each(0));
    {
        Tone call(440, "voice"), music(1500, "speaker"), own(1000, "speaker", false);
        Listener one({.source = SoundSource::program, .process = call.process});
        EXPECT_TRUE(computer.hears(440));
        EXPECT_TRUE(computer.hears(1500));
        EXPECT_TRUE(one.hears(440));
        auto heard = computer.hear(300);
        EXPECT_LT(Listener::level(heard, 1000), 0.01) << "our own sounds aren't the other side";
        EXPECT_NEAR(Listener::level(heard, 440), 0.3, 0.03);
        EXPECT_NEAR(static_cast<double>(heard.size()), kRate * 0.3, kRate * 0.06);
        EXPECT_LT(Listener::level(one.hear(300), 1500), 0.01);

        run("pactl", {"set-default-sink", "voice"});  // takes the streams along
        base::sleep_ms(100);
        EXPECT_TRUE(computer.hears(1500));
        run("pactl", {"set-default-sink", "speaker"});

        auto users = sound_in().users();
        EXPECT_THAT(users, Contains(testing::AllOf(Field(&SoundUser::process, call.process),
                                                   Field(&SoundUser::plays, true),
                                                   Field(&SoundUser::listens, false))));
        EXPECT_THAT(users, testing::Not(Contains(Field(&SoundUser::process, own.process))));
    }
    base::sleep_ms(200);
    EXPECT_THAT(computer.hear(200),
                testing::AllOf(testing::Each(0), testing::SizeIs(testing::Gt(kRate / 10))));
}

}  // namespace
