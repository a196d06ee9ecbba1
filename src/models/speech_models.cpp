#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "models/models.h"

// Which speech models there are and all that is told of them: another one is a row here, another family a
// kind more.
namespace models {

namespace {

// In the order of the lists.
constexpr SpeechModel kOffered[] = {
    {.id = kParakeetId,
     .name = "Parakeet v3",
     .label = "Parakeet TDT 0.6b v3 — самая быстрая на видеокарте. Русский и ещё 24 языка, "
              "текст без знаков препинания",
     .praise = "Баланс качества",
     .speed = 2,
     .origin = {"nvidia", 600},
     .rank = 3},
    {.id = kGigaamV4Id,
     .name = "GigaAM v4",
     .label = "GigaAM v4 — лучшее качество для русского и английского: ошибок на четверть меньше, чем у v3. "
              "Со знаками препинания и заглавными",
     .praise = "Лучший русский",
     .speed = 3,
     .origin = {"sber", 276},
     .rank = 1},
    {.id = kGigaamV3Id,
     .name = "GigaAM v3",
     .label =
         "GigaAM v3 — прежняя модель Сбера для русского и английского. Со знаками препинания и заглавными",
     .praise = "Прежняя GigaAM",
     .speed = 3,
     .origin = {"sber", 225},
     .rank = 2},
    {.id = "whisper-large-v3-turbo",
     .name = "Whisper turbo",
     .label = "Whisper large-v3-turbo — 99 языков, со знаками препинания. Медленнее остальных",
     .praise = "Лучший английский",
     .speed = 1,
     .origin = {"openai", 1400},
     .rank = 4,
     .phrase_seconds = 3.6,
     .label_for_russian = "Whisper large-v3-turbo — лучшее качество для русского. 99 языков, со знаками "
                          "препинания. Медленнее остальных",
     .praise_for_russian = "Лучший русский"},
    {.id = "whisper-small",
     .name = "Whisper small",
     .label = "Whisper small — 99 языков, со знаками препинания. Точнее base, быстрее large-v3-turbo",
     .praise = "Для диктовки и созвонов",
     .speed = 2,
     .origin = {"openai", 470},
     .rank = 5,
     .phrase_seconds = 1},
    {.id = "whisper-base",
     .name = "Whisper base",
     .label = "Whisper base — лёгкая и быстрая, качество ниже. Для слабых компьютеров",
     .speed = 3,
     .origin = {"openai", 145},
     .rank = 6,
     .phrase_seconds = 0.35},
};

// What the user's own models are variants of: the first whose parts are all in the id decides.
struct Family {
    std::vector<std::string_view> parts;
    bool any_case;
    std::string_view model;
};
const std::vector<Family>& families() {
    static const std::vector<Family> table = {
        {{"gigaam", "rnnt"}, true, kGigaamV4Id},     {{"gigaam"}, false, kGigaamV3Id},
        {{"parakeet"}, false, kParakeetId},          {{"large-v3-turbo"}, false, "whisper-large-v3-turbo"},
        {{"whisper-small"}, false, "whisper-small"}, {{"whisper-base"}, false, "whisper-base"},
    };
    return table;
}

constexpr double kSoon = 2;  // seconds that a phrase's text may take while people go on talking
// Bytes of memory that a computer should have for each MB of the model: at work it takes more than its files.
constexpr uint64_t kMemoryOfSize = 5'000'000;

// How much longer than on eight cores Whisper takes: four need 1.6 times as long, two 2.5 times.
double slowness(int cores) {
    return std::pow(8.0 / std::max(cores, 1), 0.66);
}

}  // namespace

std::span<const SpeechModel> speech_models() {
    return kOffered;
}

std::vector<SpeechModel> speech_models_by_rank() {
    std::vector<SpeechModel> sorted(std::begin(kOffered), std::end(kOffered));
    std::ranges::sort(sorted, {}, &SpeechModel::rank);
    return sorted;
}

ModelKind model_kind(std::string_view repo) {
    std::string id = base::lower(repo);
    if (id.contains("whisper")) return ModelKind::whisper;
    if (!id.contains("gigaam")) return ModelKind::nemo_tdt;
    return id.contains("rnnt") ? ModelKind::gigaam_rnnt : ModelKind::gigaam_ctc;
}

ModelOrigin model_origin(std::string_view repo) {
    const std::string lower = base::lower(repo);
    for (const Family& family : families()) {
        const std::string_view id = family.any_case ? lower : repo;
        if (std::ranges::all_of(family.parts, [&](auto part) { return id.contains(part); }))
            return std::ranges::find(kOffered, family.model, &SpeechModel::id)->origin;
    }
    return {.vendor = lower.contains("whisper") ? "openai" : ""};
}

std::string recommended_model(int cores, uint64_t memory, const PhraseTimes& measured) {
    const std::vector<SpeechModel> sorted = speech_models_by_rank();
    double factor = slowness(cores);
    for (const SpeechModel& model : sorted) {
        auto time = measured.find(model.id);
        if (time != measured.end() && model.phrase_seconds > 0) factor = time->second / model.phrase_seconds;
    }
    std::string best;
    for (const SpeechModel& model : sorted) {
        if (model_place(model.id).empty() && !is_model_installed(model.id)) continue;
        best = model.id;
        auto time = measured.find(model.id);
        const double wait = time != measured.end() ? time->second : model.phrase_seconds * factor;
        const bool fits = model_origin(model.id).size_mb * kMemoryOfSize <= memory;
        if (fits && (model.phrase_seconds == 0 || wait <= kSoon)) break;
    }
    return best;
}

}  // namespace models
