#include <algorithm>

#include "base/numbers.h"
#include "ollama/ollama.h"
#include "platform/machine.h"
#include "platform/video_card.h"

namespace ollama {

namespace {

constexpr uint64_t kGiB = 1 << 30;

uint64_t share(uint64_t bytes, double part) {
    return base::saturate<uint64_t>(static_cast<double>(bytes) * part);
}

// The system keeps some memory for itself: of 16 GB it reports 15.4.
uint64_t as_sold(uint64_t bytes) {
    const uint64_t whole = (bytes + kGiB - 1) / kGiB * kGiB;
    return bytes >= share(whole, 0.93) ? whole : bytes;
}

struct Judgement {
    const char* verdict;
    std::string note;
};

Judgement judge_shared_memory(const HwInfo& machine) {
    const std::string name = machine.name.empty() ? "Apple Silicon" : machine.name,
                      ram = gb_label(as_sold(machine.ram));
    if (as_sold(machine.ram) >= 32 * kGiB)
        return {
            "Потянет любую локальную модель",
            fmt::format("{}, {} общей памяти. Хватит и на большие модели, и на длинные созвоны.", name, ram)};
    if (as_sold(machine.ram) >= 16 * kGiB)
        return {"Локальная нейронка пойдёт",
                fmt::format("{}, {} общей памяти. Подойдут модели поменьше — они справляются с конспектами.",
                            name, ram)};
    return {
        "Памяти маловато",
        fmt::format(
            "{}, {} общей памяти — её делят программа и видеоядро. Локально пойдёт только самая маленькая "
            "модель, и медленно. Облако будет быстрее и лучше.",
            name, ram)};
}

Judgement judge_card(const HwInfo& machine) {
    struct Row {
        uint64_t least;
        const char* verdict;
        const char* advice;
    };
    static constexpr Row kRows[] = {
        {16 * kGiB, "Потянет любую локальную модель", "Хватит и на большие модели, и на длинные созвоны."},
        {10 * kGiB, "Хорошее железо для локальной нейронки",
         "Модель на 12 миллиардов параметров влезет целиком."},
        {6 * kGiB, "Локальная нейронка пойдёт", "Подойдут модели поменьше — они справляются с конспектами."},
        {0, "Видеопамяти маловато",
         "Локально пойдёт только самая маленькая модель, и медленно. Облако будет быстрее и лучше."},
    };
    const Row& row =
        *std::ranges::find_if(kRows, [&](const Row& row) { return as_sold(machine.vram) >= row.least; });
    return {row.verdict,
            fmt::format("{} с {} видеопамяти. {}", machine.name.empty() ? "Видеокарта" : machine.name,
                        gb_label(as_sold(machine.vram)), row.advice)};
}

// 1 ядро, 4 ядра, 8 ядер
std::string cores_label(uint64_t count) {
    const uint64_t last = count / 10 % 10 == 1 ? 0 : count % 10;
    return fmt::format("{} {}", count, last == 1 ? "ядро" : last >= 2 && last <= 4 ? "ядра" : "ядер");
}

Judgement judge_processor(const HwInfo& machine) {
    const std::string ram = gb_label(as_sold(machine.ram));
    if (!machine.local_ok())
        return {"Для локальной нейронки железа не хватит",
                fmt::format(
                    "{}, {} оперативки, отдельной видеокарты нет. Локальная модель будет считать конспект "
                    "десятками минут — лучше подключить облако.",
                    cores_label(machine.cores), ram)};
    return {
        "Видеокарты нет — считать будет процессор",
        fmt::format("{} и {} оперативки. Маленькая модель заработает, но конспект часового созвона займёт "
                    "минуты, а не секунды.",
                    cores_label(machine.cores), ram)};
}

}  // namespace

uint64_t HwInfo::budget() const {
    if (vram != 0) return share(vram, 0.86);
    return unified ? share(ram, 0.6) : ram / 3;
}

bool HwInfo::local_ok() const {
    if (as_sold(vram) >= 6 * kGiB) return true;
    if (unified) return as_sold(ram) >= 16 * kGiB;
    return vram == 0 && as_sold(ram) >= 16 * kGiB && cores >= 8;
}

HwInfo probe_hardware() {
    HwInfo machine{.name = platform::processor_name(),
                   .ram = platform::total_memory(),
                   .cores = static_cast<uint64_t>(std::max(platform::logical_cores(), 1))};
    if (auto card = platform::video_card()) {
        machine.name = card->name;
        machine.vram = card->memory;
    }
    return machine;
}

std::string gb_label(uint64_t bytes) {
    const double size = static_cast<double>(bytes) / kGiB;
    std::string number = base::fixed_text(size >= 10 ? std::round(size) : size, size >= 10 ? 0 : 1);
    std::ranges::replace(number, '.', ',');
    return number + " ГБ";
}

Json judge(const HwInfo& machine) {
    const Judgement judgement = machine.unified     ? judge_shared_memory(machine)
                                : machine.vram != 0 ? judge_card(machine)
                                                    : judge_processor(machine);
    return {{"gpu", machine.name},
            {"vram", machine.vram},
            {"vram_label", machine.vram == 0 ? "" : gb_label(as_sold(machine.vram))},
            {"ram", machine.ram},
            {"ram_label", gb_label(as_sold(machine.ram))},
            {"cores", machine.cores},
            {"budget", machine.budget()},
            {"budget_label", gb_label(machine.budget())},
            {"vram_free", 0},
            {"vram_free_label", gb_label(0)},
            {"local_ok", machine.local_ok()},
            {"verdict", judgement.verdict},
            {"note", judgement.note}};
}

Json hw_probe() {
    return judge(probe_hardware());
}

}  // namespace ollama
