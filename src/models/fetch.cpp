#include "models/fetch.h"

#include <algorithm>
#include <utility>

#include "base/files.h"
#include "base/log.h"
#include "models/file_names.h"

namespace models {

namespace {

constexpr double kScale = 10'000;  // progress of models whose size isn't known beforehand

double fraction(uint64_t received, uint64_t total) {
    return total == 0 ? 0 : std::min(1.0, static_cast<double>(received) / static_cast<double>(total));
}

// Files of one model that share the scale evenly.
struct EvenFetch {
    std::string_view repo;
    fs::path folder;
    double shares;
    const FileProgress& progress;

    void tell(std::string_view file, double position) const {
        progress(file, static_cast<uint64_t>(position / shares * kScale), static_cast<uint64_t>(kScale));
    }
    Fetched<> fetch(std::string_view file, int position) const {
        return fetch_model_file(repo, file, folder / file, [&](uint64_t received, uint64_t total) {
            tell(file, fraction(received, total) + position);
        });
    }
    Fetched<> fetch_missing(std::string_view file, int position) const {
        if (!is_present(folder / file)) return fetch(file, position);
        tell(file, position + 1);
        return {};
    }
};

struct SizedFile {
    const char* name;
    uint64_t size;
};
constexpr SizedFile kGigaamV4[] = {{gigaam_v4::kVocab, 9'982},
                                   {gigaam_v4::kDecoder, 5'011'560},
                                   {gigaam_v4::kJoint, 1'316'640},
                                   {gigaam_v4::kEncoder, 270'409'097}};

Fetched<> download_gigaam_v4(std::string_view repo, const FileProgress& progress) {
    fs::path folder = asr_dir(repo);
    uint64_t total = 0, before = 0;
    for (const auto& file : kGigaamV4) total += file.size;
    for (const auto& [name, size] : kGigaamV4) {
        if (!is_present(folder / name)) {
            auto fetched = fetch_model_file(repo, name, folder / name, [&](uint64_t received, uint64_t) {
                progress(name, before + std::min(received, size), total);
            });
            if (!fetched) return fetched;
        }
        before += size;
    }
    progress(std::rbegin(kGigaamV4)->name, total, total);
    if (!gigaam_v4_files(folder))
        return final_error(fmt::format("в {} нет ожидаемых файлов GigaAM v4 ({}, {}, {}, {})", repo,
                                       kGigaamV4[0].name, kGigaamV4[1].name, kGigaamV4[2].name,
                                       kGigaamV4[3].name));
    return {};
}

Fetched<> download_gigaam_v3(std::string_view repo, const FileProgress& progress) {
    constexpr const char* vocab = gigaam_v3::kVocab;
    EvenFetch files{repo, asr_dir(repo), 2, progress};
    if (!is_present(files.folder / vocab))
        if (auto fetched = files.fetch(vocab, 0); !fetched) return fetched;
    if (!gigaam_v3_files(files.folder) && !files.fetch(gigaam_v3::kSmallModel, 1))
        if (auto fetched = files.fetch(gigaam_v3::kModel, 1); !fetched) return fetched;
    files.tell(vocab, 2);
    if (!gigaam_v3_files(files.folder))
        return final_error(
            fmt::format("в {} нет ожидаемых файлов GigaAM (v3_e2e_ctc*.onnx + {})", repo, vocab));
    return {};
}

Fetched<> download_whisper(std::string_view repo, const FileProgress& progress) {
    const std::string full_repo = qualify_whisper_repo(repo);
    const fs::path folder = whisper_dir(repo);
    std::vector<std::pair<std::string_view, uint64_t>> missing;
    uint64_t total = 0, before = 0;
    for (std::string_view name : kWhisperFiles) {
        if (is_present(folder / name)) continue;
        // Without an answer to the first question, as without a line, the others would only take their time.
        const bool answers = missing.empty() || total > 0;
        missing.emplace_back(name, answers ? model_file_size(full_repo, name) : 0);
        total += missing.back().second;
    }
    for (const auto& [name, size] : missing) {
        auto tell = [&](uint64_t received, uint64_t) {
            progress(name, before + std::min(received, size), total);
        };
        auto fetched = fetch_model_file(full_repo, name, folder / name, tell);
        if (!fetched && !(name == whisper::kAddedTokens && is_http_404(fetched.error()))) return fetched;
        before += size;
    }
    if (!whisper_files(repo))
        return final_error(
            fmt::format("в {} нет ожидаемой ONNX-раскладки whisper (onnx/encoder_model*.onnx, "
                        "onnx/decoder_*.onnx и словаря со служебными токенами)",
                        full_repo));
    return {};
}

Fetched<> download_nemo(std::string_view repo, const FileProgress& progress) {
    EvenFetch files{repo, asr_dir(repo), 3, progress};

    auto lacks = [](const Fetched<>& fetched) { return !fetched && is_http_404(fetched.error()); };
    auto fetched = files.fetch_missing(nemo::kSmallEncoder, 0);
    if (fetched) fetched = files.fetch_missing(nemo::kSmallDecoder, 1);
    if (lacks(fetched)) {
        fetched = files.fetch_missing(nemo::kEncoder, 0);
        if (fetched) {  // many have their weights inside
            auto weights = files.fetch_missing(nemo::kEncoderWeights, 0);
            if (!lacks(weights)) fetched = weights;
        }
        if (fetched) fetched = files.fetch_missing(nemo::kDecoder, 1);
    }
    if (fetched) fetched = files.fetch_missing(nemo::kVocab, 2);
    if (!fetched) return fetched;
    files.tell(nemo::kVocab, 3);

    if (!nemo_files_in(files.folder))
        return final_error(
            fmt::format("в репозитории {} нет файлов onnx-asr (encoder-model.onnx / "
                        "decoder_joint-model.onnx / vocab.txt) — Whisper и не-ONNX модели пока не "
                        "поддержаны",
                        repo));
    return {};
}

struct SpeakerFile {
    const char* local_name;
    const char* shown_name;
};
constexpr SpeakerFile kSpeakerFiles[] = {
    {kSegmentation, "segmentation-3.0.onnx"},
    {kEmbedder3dspeaker, "eres2netv2.onnx"},
    {kEmbedderWespeaker, "wespeaker.onnx"},
};

const ModelManifestRow* row_of(const std::string& local_path) {
    for (const auto& row : build_pins().manifest)
        if (row.local_path == local_path) return &row;
    return nullptr;
}

}  // namespace

Fetched<> download_speech_model(std::string_view repo, const FileProgress& progress) {
    switch (model_kind(repo)) {
        case ModelKind::whisper:
            return download_whisper(repo, progress);
        case ModelKind::nemo_tdt:
            return download_nemo(repo, progress);
        case ModelKind::gigaam_rnnt:
            return download_gigaam_v4(repo, progress);
        case ModelKind::gigaam_ctc:
            return download_gigaam_v3(repo, progress);
    }
    std::unreachable();
}

Fetched<> download_speaker_models(const FileProgress& progress) {
    for (const auto& [local_name, shown_name] : kSpeakerFiles) {
        std::string local_path = std::string("diarization/") + local_name;
        const ModelManifestRow* row = row_of(local_path);
        if (!row) return final_error(fmt::format("для {} не задан адрес", local_name));
        fs::path target = models_dir() / local_path;
        if (is_present(target)) continue;
        auto tell = [&](uint64_t received, uint64_t total) { progress(shown_name, received, total); };
        if (!row->repository.empty()) {
            if (auto fetched = fetch_model_file(row->repository, row->file, target, tell); !fetched)
                return fetched;
            continue;
        }
        if (row->digest.empty())
            base::log_warn("загрузка без контрольной суммы: {} не закреплён в манифесте", row->file);
        if (auto fetched = download_verified(row->file, target, row->digest, tell); !fetched) return fetched;
    }
    return {};
}

}  // namespace models
