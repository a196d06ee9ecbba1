#include <utility>

#include "config/endpoints.h"
#include "models/file_names.h"
#include "models/models.h"

namespace models {

namespace {

constexpr const char* kModelHost = "https://huggingface.co";
constexpr const char* kCodeHost = "https://github.com";

constexpr const char* kSegmentationPlace = "onnx-community/pyannote-segmentation-3.0";
constexpr const char* kSegmentationRevision = "733a93b6473d019a773298e08cefa686894b1854";
constexpr const char* kSegmentationDigest =
    "057ee564753071c0b09b5b611648b50ac188d50846bff5f01e9f7bbf1591ea25";

constexpr const char* kEmbedderPath = "/k2-fsa/sherpa-onnx/releases/download/speaker-recongition-models/";

// The helpers for links. Video sites turn old ones away within months, so every release names the newest,
// with the SHA-256 that their makers publish: tools/package says when the downloader's has grown old.
constexpr const char* kDownloaderVersion = "2026.08.19";
#if defined(__aarch64__)
constexpr const char* kDownloaderAsset = "yt-dlp_linux_aarch64";
constexpr const char* kDownloaderDigest = "";
#else
constexpr const char* kDownloaderAsset = "yt-dlp_linux";
constexpr const char* kDownloaderDigest = "58162f9bfdc27458ea47bfcb311cf47028f17d8154a8bf7d689861d46399230a";
#endif

constexpr const char* kRuntimePath =
    "/denoland/deno/releases/download/v2.9.6/deno-x86_64-unknown-linux-gnu.zip";
constexpr const char* kRuntimeDigest = "bceb5b6a6239b0b010418406d8c77a508f67cf4337d94288f1c19fe71304aab0";

std::vector<const char*> files_of(ModelKind kind) {
    switch (kind) {
        case ModelKind::whisper:
            return {std::begin(kWhisperFiles), std::end(kWhisperFiles)};
        case ModelKind::gigaam_rnnt:
            return {gigaam_v4::kEncoder, gigaam_v4::kDecoder, gigaam_v4::kJoint, gigaam_v4::kVocab};
        case ModelKind::gigaam_ctc:
            return {gigaam_v3::kSmallModel, gigaam_v3::kModel, gigaam_v3::kVocab};
        case ModelKind::nemo_tdt:
            return {nemo::kSmallEncoder,   nemo::kSmallDecoder, nemo::kEncoder,
                    nemo::kEncoderWeights, nemo::kDecoder,      nemo::kVocab};
    }
    std::unreachable();
}

BuildPins& current_pins() {
    static auto* pins = new BuildPins(default_pins(config::service_address("model_host", kModelHost),
                                                   config::service_address("code_host", kCodeHost)));
    return *pins;
}

}  // namespace

BuildPins default_pins(std::string model_host, std::string code_host) {
    BuildPins pins;
    for (const SpeechModel& model : speech_models()) {
        const fs::path folder = model_dir_for_repo(model.id).lexically_relative(models_dir());
        for (const char* file : files_of(model_kind(model.id)))
            pins.manifest.push_back({qualify_whisper_repo(model.id), file, (folder / file).string(), ""});
    }
    pins.places = {{kGigaamV4Id, config::service_address("gigaam_v4", KORVEL_GIGAAM_V4)},
                   {kGigaamV3Id, config::service_address("gigaam_v3", KORVEL_GIGAAM_V3)},
                   {kParakeetId, config::service_address("parakeet", KORVEL_PARAKEET)}};
    pins.revisions = {{kSegmentationPlace, kSegmentationRevision}};
    pins.manifest.push_back({.repository = kSegmentationPlace,
                             .file = "onnx/model.onnx",
                             .local_path = std::string("diarization/") + kSegmentation,
                             .digest = config::service_address("segmentation_sha256", kSegmentationDigest),
                             .may_be_own = true});
    for (const char* file : {kEmbedder3dspeaker, kEmbedderWespeaker})
        pins.manifest.push_back(
            {"", code_host + kEmbedderPath + file, std::string("diarization/") + file, ""});
    pins.ytdlp = {fmt::format("{}/yt-dlp/yt-dlp/releases/download/{}/{}", code_host, kDownloaderVersion,
                              kDownloaderAsset),
                  config::service_address("ytdlp_sha256", kDownloaderDigest), kDownloaderVersion};
#if defined(__x86_64__)
    pins.script_runtime = {.name = "deno",
                           .archive_url = code_host + kRuntimePath,
                           .archive_sha256 = "",
                           .executable_sha256 = kRuntimeDigest};
#endif
    pins.model_host = std::move(model_host);
    pins.code_host = std::move(code_host);
    return pins;
}

const BuildPins& build_pins() {
    return current_pins();
}
void set_build_pins(BuildPins pins) {
    current_pins() = std::move(pins);
}

}  // namespace models
