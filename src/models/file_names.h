#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Files of models: the manifest, the downloads, the search for installed models and the engines must call
// them the same.
namespace models {

namespace whisper {
inline constexpr const char* kGraphs[] = {"encoder_model", "decoder_model", "decoder_with_past_model"};
inline constexpr const char *kSmall = "_int8", *kHalf = "_fp16";  // "": the full graph
inline std::filesystem::path graph_file(const std::filesystem::path& folder, std::string_view graph,
                                        std::string_view size) {
    return folder / "onnx" / (std::string(graph).append(size) + ".onnx");
}
inline constexpr const char* kVocab = "vocab.json";
inline constexpr const char* kAddedTokens = "added_tokens.json";  // may be missing
inline constexpr const char* kConfig = "config.json";
}  // namespace whisper
inline constexpr const char* kWhisperFiles[] = {"onnx/encoder_model_int8.onnx",
                                                "onnx/decoder_model_int8.onnx",
                                                "onnx/decoder_with_past_model_int8.onnx",
                                                whisper::kVocab,
                                                whisper::kAddedTokens,
                                                whisper::kConfig};

namespace gigaam_v4 {
inline constexpr const char* kEncoder = "v4_rnnt_encoder.int8.onnx";
inline constexpr const char* kDecoder = "v4_rnnt_decoder.onnx";
inline constexpr const char* kJoint = "v4_rnnt_joint.onnx";
inline constexpr const char* kVocab = "v4_rnnt_e2e_vocab.txt";
}  // namespace gigaam_v4

namespace gigaam_v3 {
inline constexpr const char* kSmallModel = "v3_e2e_ctc.int8.onnx";
inline constexpr const char* kModel = "v3_e2e_ctc.onnx";
inline constexpr const char* kVocab = "v3_e2e_ctc_vocab.txt";
}  // namespace gigaam_v3

namespace nemo {
inline constexpr const char* kSmallEncoder = "encoder-model.int8.onnx";
inline constexpr const char* kSmallDecoder = "decoder_joint-model.int8.onnx";
inline constexpr const char* kEncoder = "encoder-model.onnx";
inline constexpr const char* kEncoderWeights = "encoder-model.onnx.data";
inline constexpr const char* kDecoder = "decoder_joint-model.onnx";
inline constexpr const char* kVocab = "vocab.txt";
}  // namespace nemo

inline constexpr const char* kSegmentation = "segmentation-3.0.onnx";
inline constexpr const char* kEmbedder3dspeaker = "3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx";
inline constexpr const char* kEmbedderWespeaker = "wespeaker_en_voxceleb_resnet34_LM.onnx";

inline bool is_present(const std::filesystem::path& path) {  // anything of that name, links followed
    std::error_code ignored;
    return std::filesystem::exists(path, ignored);
}

}  // namespace models
