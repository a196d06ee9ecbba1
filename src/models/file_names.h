#pragma once

#include <filesystem>

// Files of models that the manifest, the downloads and the search for installed models must call the same.
namespace models {

inline constexpr const char* kWhisperFiles[] = {"onnx/encoder_model_int8.onnx",
                                                "onnx/decoder_model_int8.onnx",
                                                "onnx/decoder_with_past_model_int8.onnx",
                                                "vocab.json",
                                                "added_tokens.json",
                                                "config.json"};

inline constexpr const char* kSegmentation = "segmentation-3.0.onnx";
inline constexpr const char* kEmbedder3dspeaker = "3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx";
inline constexpr const char* kEmbedderWespeaker = "wespeaker_en_voxceleb_resnet34_LM.onnx";

inline bool is_present(const std::filesystem::path& path) {  // anything of that name, links followed
    std::error_code ignored;
    return std::filesystem::exists(path, ignored);
}

}  // namespace models
