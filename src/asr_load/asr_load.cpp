#include "asr_load/asr_load.h"

#include <malloc.h>

#include <algorithm>
#include <mutex>
#include <tuple>
#include <utility>

#include "asr/load.h"
#include "base/numbers.h"
#include "config/config.h"
#include "models/file_names.h"
#include "models/models.h"
#include "whisper_onnx/whisper_onnx.h"

namespace asr_load {

namespace {

namespace fs = std::filesystem;

asr::Loaded load_whisper(std::string_view repo, std::string_view language, bool accelerate) {
    if (!models::whisper_files(repo))
        return base::fail("Whisper-модель не скачана — скачайте её в настройках");
    const fs::path folder = models::whisper_dir(repo);
    std::vector<fs::path> files;
    for (const char* name : models::kWhisperFiles) files.push_back(folder / name);
    if (auto whole = asr::verify(files); !whole) return base::pass(whole);
    return whisper_onnx::load(folder, language, accelerate);
}

}  // namespace

asr::Loaded load_engine(std::string_view repo, std::string_view language, bool accelerate) {
    base::ScopeGuard trim([] { malloc_trim(0); });  // reading a model takes more memory than keeping it
    switch (models::model_kind(repo)) {
        case models::ModelKind::whisper:
            return load_whisper(repo, language, accelerate);
        case models::ModelKind::gigaam_rnnt:
            return asr::load_gigaam_rnnt(repo, accelerate);
        case models::ModelKind::gigaam_ctc:
            return asr::load_gigaam_ctc(repo, accelerate);
        case models::ModelKind::nemo_tdt:
            return asr::load_nemo_tdt(repo, accelerate);
    }
    std::unreachable();
}

base::Result<std::shared_ptr<asr::AsrEngine>> shared_engine(const std::string& repo,
                                                            const std::string& language, bool accelerate) {
    static std::mutex mutex;  // held while a model is loaded: who comes meanwhile gets that one
    static std::tuple<std::string, std::string, bool> latest;
    static std::weak_ptr<asr::AsrEngine> engine;
    std::lock_guard lock(mutex);
    const std::tuple wanted(repo, language, accelerate);
    if (auto loaded = engine.lock(); loaded && latest == wanted) return loaded;
    auto loaded = load_engine(repo, language, accelerate);
    if (!loaded) return base::pass(loaded);
    const std::shared_ptr<asr::AsrEngine> shared(loaded->release(), [](asr::AsrEngine* own) {
        delete own;
        malloc_trim(0);
    });
    engine = shared;
    latest = wanted;
    return shared;
}

std::chrono::seconds idle_limit() {
    const double seconds = config::get_num(config::load(), "dictation.idle_unload_sec", 300);
    return std::chrono::seconds(std::clamp<int64_t>(base::saturate<int64_t>(seconds), 30, 3600));
}

}  // namespace asr_load
