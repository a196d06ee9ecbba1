#include "asr_load/asr_load.h"

#include <malloc.h>

#include <utility>

#include "asr/load.h"
#include "base/disk.h"
#include "models/models.h"
#include "whisper_onnx/whisper_onnx.h"

namespace asr_load {

namespace {

namespace fs = std::filesystem;

asr::Loaded load_whisper(std::string_view repo, std::string_view language, bool accelerate) {
    if (!models::whisper_files(repo))
        return base::fail("Whisper-модель не скачана — скачайте её в настройках");
    const fs::path folder = models::whisper_dir(repo);
    std::vector<fs::path> known;
    for (const models::ModelManifestRow& row : models::build_pins().manifest) {
        fs::path file = models::models_dir() / row.local_path;
        if (base::lies_in(file, folder)) known.push_back(std::move(file));
    }
    if (auto whole = asr::verify(known); !whole) return base::pass(whole);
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

}  // namespace asr_load
