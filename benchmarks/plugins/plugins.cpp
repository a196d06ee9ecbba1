#include <dlfcn.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <vector>

#include "measure.h"
#include "vst_host/classes.h"
#include "vst_host/host/vst2_abi.h"
#include "vst_host/vst_host.h"

// Ten minutes through a real plug-in in the host, against the same plug-in called directly plus a plain copy
// of the file; and the list of all installed plug-ins.
namespace {

namespace fs = std::filesystem;
using namespace vst_host::vst2;

const int kRounds = measure::sized(3, 1);
constexpr size_t kBlock = 1024;
const size_t kFrames = measure::sized(600, 5) * size_t{48'000};
const fs::path kVst2 = "/usr/lib/vst/ZamCompX2-vst.so", kVst3 = "/usr/lib/vst3/ZamCompX2.vst3";

std::vector<float> tone(size_t samples) {
    std::vector<float> sound(samples);
    for (size_t i = 0; i < samples; ++i) sound[i] = 0.3f * std::sin(static_cast<float>(i % kBlock) / 8);
    return sound;
}

double bare_processing() {
    auto* entry = reinterpret_cast<Entry*>(::dlsym(::dlopen(kVst2.c_str(), RTLD_NOW), "main"));
    Effect* effect = entry([](Effect*, int32_t question, int32_t, intptr_t, void*, float) -> intptr_t {
        return question == kVersion          ? 2400
               : question == kHostSampleRate ? 48'000
               : question == kHostBlockSize  ? kBlock
                                             : 0;
    });
    effect->dispatcher(effect, kOpen, 0, 0, nullptr, 0);
    effect->dispatcher(effect, kMainsChanged, 0, 1, nullptr, 0);
    std::vector<float> sound = tone(kBlock), side_chain(kBlock), left(kBlock), right(kBlock);
    float *inputs[] = {sound.data(), sound.data(), side_chain.data()},
          *outputs[] = {left.data(), right.data()};
    return measure::seconds([&] {
        for (size_t done = 0; done < kFrames; done += kBlock)
            effect->process_replacing(effect, inputs, outputs, kBlock);
    });
}

double bare_files(const fs::path& from, const fs::path& to) {
    std::vector<char> buffer(1 << 20);
    return measure::seconds([&] {
        std::ifstream input(from, std::ios::binary);
        std::ofstream output(to, std::ios::binary);
        while (input.read(buffer.data(), std::ssize(buffer)), input.gcount() > 0)
            output.write(buffer.data(), input.gcount());
    });
}

double in_host(const fs::path& plugin, const fs::path& from, const fs::path& to) {
    const std::string cid = measure::need(vst_host::read_classes(plugin)).at(0).cid;
    auto host = vst_host::host_command({"render", plugin, cid, "-", from, to});
    host.program = base::own_program().parent_path() / "../korvel";  // it takes longer to load than this one
    return measure::seconds([&] {
        if (!measure::need(base::run_process(host)).status.ok()) std::exit(1);
    });
}

void measure_rendering() {
    const fs::path folder = measure::need(base::user_temp_dir()), from = folder / "in.f32",
                   to = folder / "out.f32";
    std::vector<float> frames;
    for (float sample : tone(kBlock)) frames.insert(frames.end(), 2, sample);
    std::ofstream file(from, std::ios::binary);
    for (size_t done = 0; done < kFrames; done += kBlock)
        file.write(reinterpret_cast<const char*>(frames.data()), std::ssize(frames) * sizeof(float));
    file.close();

    double bare = INFINITY, vst2 = INFINITY, vst3 = INFINITY;  // the best round: other programs only ever add
    auto keep_best = [&](double& best, double time) {
        best = std::min(best, time);
        fs::remove(to);
    };
    for (int round = 0; round < kRounds; ++round) {
        keep_best(bare, bare_processing() + bare_files(from, to));
        keep_best(vst2, in_host(kVst2, from, to));
        keep_best(vst3, in_host(kVst3, from, to));
    }
    fs::remove(from);
    measure::compare("10 min through a VST2 plug-in", vst2, bare, "s", 1.1);
    measure::compare("10 min through the same as VST3", vst3, bare, "s", 1.1);
}

// Grows with every child that has run.
long children_page_faults() {
    rusage usage{};
    ::getrusage(RUSAGE_CHILDREN, &usage);
    return usage.ru_minflt;
}

void measure_list() {
    size_t count = 0;
    auto list = [&] { count = vst_host::vst_list(false)["plugins"].size(); };
    const double first = measure::seconds(list);
    measure::value(fmt::format("first list of {} plug-ins", count), first, "s");
    const long before = children_page_faults();
    measure::value("second list", measure::seconds(list) * 1000, "ms", 50);
    measure::value("work of children for it", static_cast<double>(children_page_faults() - before), "pages",
                   0);
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1 && std::string_view(arguments[1]) == "--vst-host")
        return vst_host::host_main({arguments + 2, arguments + count});
    measure_rendering();
    measure_list();
    return measure::all_met ? 0 : 1;
}
