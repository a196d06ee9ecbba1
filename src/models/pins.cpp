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

struct RepositoryFiles {
    const char* repository;
    const char* local_folder;
    std::vector<const char*> files;
};

const std::vector<RepositoryFiles>& known_repositories() {
    static const std::vector<const char*> whisper(std::begin(kWhisperFiles), std::end(kWhisperFiles));
    static const std::vector<RepositoryFiles> table = {
        {kGigaamV4Id,
         "asr/velmora_gigaam-v4-rnnt-onnx/",
         {"v4_rnnt_encoder.int8.onnx", "v4_rnnt_decoder.onnx", "v4_rnnt_joint.onnx",
          "v4_rnnt_e2e_vocab.txt"}},
        {kGigaamV3Id,
         "asr/dornvik_gigaam-v3-onnx/",
         {"v3_e2e_ctc.int8.onnx", "v3_e2e_ctc.onnx", "v3_e2e_ctc_vocab.txt"}},
        {kParakeetId,
         "asr/dornvik_parakeet-tdt-0.6b-v3-onnx/",
         {"encoder-model.int8.onnx", "decoder_joint-model.int8.onnx", "encoder-model.onnx",
          "encoder-model.onnx.data", "decoder_joint-model.onnx", "vocab.txt"}},
        {"onnx-community/whisper-large-v3-turbo", "whisper-onnx/onnx-community_whisper-large-v3-turbo/",
         whisper},
        {"onnx-community/whisper-base", "whisper-onnx/onnx-community_whisper-base/", whisper},
    };
    return table;
}

BuildPins& current_pins() {
    static auto* pins = new BuildPins(default_pins(config::service_address("model_host", kModelHost),
                                                   config::service_address("code_host", kCodeHost)));
    return *pins;
}

}  // namespace

BuildPins default_pins(std::string model_host, std::string code_host) {
    BuildPins pins;
    for (const auto& [repository, folder, files] : known_repositories())
        for (const char* file : files)
            pins.manifest.push_back({repository, file, std::string(folder) + file, ""});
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
