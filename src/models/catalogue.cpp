#include <algorithm>
#include <cstdlib>

#include "base/disk.h"
#include "base/files.h"
#include "base/text.h"
#include "config/config.h"
#include "models/file_names.h"
#include "models/models.h"
#include "platform/machine.h"

namespace models {

namespace {

constexpr const char* kLegacyChoice = "nemo-parakeet-tdt-0.6b-v3";

// The Parakeet model may also lie where another program's model cache keeps it.
std::vector<fs::path> parakeet_cache_folders() {
    const char* home = std::getenv("USERPROFILE");
    if (!home) home = std::getenv("HOME");
    if (!home) return {};
    return base::entries_of(fs::path(home) /
                            ".cache/huggingface/hub/models--dornvik--parakeet-tdt-0.6b-v3-onnx/snapshots");
}

// Some exports keep the special tokens in the vocabulary, most in a file of their own.
bool has_start_token(const fs::path& whisper_folder) {
    return is_present(whisper_folder / whisper::kAddedTokens) ||
           base::read_file(whisper_folder / whisper::kVocab).value_or("").contains("<|startoftranscript|>");
}

}  // namespace

fs::path models_dir() {
    return config::data_dir() / "models";
}

std::string active_asr_repo() {
    base::Json settings = config::load();
    std::string chosen = base::json_string(base::json_member(settings, "model"), "asr_model");
    if (!chosen.empty() && chosen != kLegacyChoice &&
        (!model_place(chosen).empty() || is_model_installed(chosen)))
        return chosen;
    for (const SpeechModel& model : speech_models_by_rank())
        if (is_model_installed(model.id)) return model.id;
    return recommended_model(platform::logical_cores(), platform::total_memory());
}

std::string model_place(std::string_view repo) {
    for (const auto& [id, place] : build_pins().places)
        if (id == repo) return place;
    return std::string(repo);
}

bool is_model_installed(std::string_view repo) {
    switch (model_kind(repo)) {
        case ModelKind::whisper:
            return whisper_files(repo);
        case ModelKind::gigaam_rnnt:
            return gigaam_v4_files(asr_dir(repo)).has_value();
        case ModelKind::gigaam_ctc:
            return gigaam_v3_files(asr_dir(repo)).has_value();
        case ModelKind::nemo_tdt:
            return nemo_files(repo).has_value();
    }
    return false;
}

fs::path asr_dir(std::string_view repo) {
    return models_dir() / "asr" / sanitize_repo_dir(repo);
}

fs::path whisper_dir(std::string_view repo) {
    return models_dir() / "whisper-onnx" / sanitize_repo_dir(qualify_whisper_repo(repo));
}

fs::path model_dir_for_repo(std::string_view repo) {
    return model_kind(repo) == ModelKind::whisper ? whisper_dir(repo) : asr_dir(repo);
}

bool whisper_files(std::string_view repo) {
    fs::path folder = whisper_dir(repo);
    for (const char* graph : whisper::kGraphs)
        if (!whisper_onnx_present(folder, graph)) return false;
    return is_present(folder / whisper::kVocab) && is_present(folder / whisper::kConfig) &&
           has_start_token(folder);
}

bool whisper_onnx_present(const fs::path& whisper_folder, std::string_view graph) {
    return is_present(whisper::graph_file(whisper_folder, graph, whisper::kSmall)) ||
           is_present(whisper::graph_file(whisper_folder, graph, ""));
}

std::optional<GigaamV4Files> gigaam_v4_files(const fs::path& folder) {
    GigaamV4Files files{folder / gigaam_v4::kEncoder, folder / gigaam_v4::kDecoder,
                        folder / gigaam_v4::kJoint, folder / gigaam_v4::kVocab};
    for (const auto& file : {files.vocab, files.decoder, files.joint, files.encoder})
        if (!is_present(file)) return std::nullopt;
    return files;
}

std::optional<GigaamV3Files> gigaam_v3_files(const fs::path& folder) {
    fs::path vocab = folder / gigaam_v3::kVocab;
    if (!is_present(vocab)) return std::nullopt;
    for (const char* name : {gigaam_v3::kSmallModel, gigaam_v3::kModel})
        if (is_present(folder / name)) return GigaamV3Files{folder / name, vocab};
    return std::nullopt;
}

std::optional<NemoFiles> nemo_files_in(const fs::path& folder) {
    const fs::path vocab = folder / nemo::kVocab;
    if (!is_present(vocab)) return std::nullopt;
    const NemoFiles small{folder, folder / nemo::kSmallEncoder, folder / nemo::kSmallDecoder, vocab};
    const NemoFiles full{folder, folder / nemo::kEncoder, folder / nemo::kDecoder, vocab,
                         folder / nemo::kEncoderWeights};
    for (const NemoFiles& files : {small, full})  // never mixed
        if (is_present(files.encoder) && is_present(files.decoder_joint)) return files;
    return std::nullopt;
}

std::optional<NemoFiles> nemo_files(std::string_view repo) {
    std::vector<fs::path> folders{asr_dir(repo)};
    if (repo == kParakeetId) {
        folders.push_back(models_dir() / "asr");
        for (const auto& root : exe_model_roots()) folders.push_back(root / "asr");
        for (const auto& folder : parakeet_cache_folders()) folders.push_back(folder);
    }
    for (const auto& folder : folders)
        if (auto files = nemo_files_in(folder)) return files;
    return std::nullopt;
}

std::optional<DiarizationFiles> diarization_files() {
    std::vector<fs::path> roots{models_dir()};
    for (const auto& root : exe_model_roots()) roots.push_back(root);
    for (const auto& root : roots) {
        fs::path folder = root / "diarization";
        DiarizationFiles files{folder / kSegmentation, folder / kEmbedder3dspeaker,
                               folder / kEmbedderWespeaker};
        if (is_present(files.segmentation) && is_present(files.embedder_3dspeaker) &&
            is_present(files.embedder_wespeaker))
            return files;
    }
    return std::nullopt;
}

std::vector<fs::path> exe_model_roots() {
    fs::path folder = base::own_program().parent_path() / "models";
    if (!base::is_folder(folder)) return {};
    return {folder};
}

std::string sanitize_repo_dir(std::string_view text) {
    std::string name;
    for (char32_t c : base::to_utf32(text)) {
        bool kept = c == '-' || c == '_' || c == '.' || base::is_alphabetic(c) || base::is_numeric(c);
        base::append_utf8(name, kept ? c : U'_');
    }
    if (name.empty() || name == "." || name == "..") name.insert(0, "_");
    return name;
}

std::string qualify_whisper_repo(std::string_view repo) {
    if (repo.contains('/')) return std::string(repo);
    return "onnx-community/" + std::string(base::trim(repo));
}

std::optional<std::string> valid_repo_id(std::string_view repo) {
    constexpr std::string_view kPlain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._";
    if (repo.empty() || repo.size() > 200 || base::trim(repo) != repo)
        return "некорректный идентификатор модели";
    const auto parts = base::split(repo, "/");
    const bool is_whole =
        parts.size() == 2 || (parts.size() == 1 && base::lower_ascii(repo).contains("whisper"));
    const bool is_safe = std::ranges::all_of(parts, [&](std::string_view part) {
        const bool is_name = part.find_first_not_of('.') != part.npos;  // not "..", which leads elsewhere
        return is_name && part.find_first_not_of(kPlain) == part.npos;
    });
    if (is_whole && is_safe) return std::nullopt;
    return "нужен безопасный id вида org/repo (или имя whisper-*)";
}

ComponentMask components_status() {
    ComponentMask ready = 0;
    if (is_model_installed(active_asr_repo())) ready |= kSpeechModel;
    if (diarization_files()) ready |= kSpeakerModels;
    if (ffmpeg_installed()) ready |= kConverter;
    if (ytdlp_path()) ready |= kDownloader;
    return ready;
}

bool components_ready(ComponentMask wanted) {
    return (wanted & ~kDownloader & ~components_status()) == 0;
}

}  // namespace models
