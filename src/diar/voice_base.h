#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// The voices that the user gave a name, kept in "speakers.json" and recognised again in new recordings.
namespace diar {

inline constexpr const char* kVoiceEmbedder = "3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common";

struct SpeakerRec {
    std::string name;
    std::vector<float> centroid;
    uint32_t count = 1;                  // how many recordings it comes from
    std::vector<std::string> records{};  // their ids, as far as they are known
};

struct Db {
    std::string embedder;  // the model that the centroids come from; others can't be compared with ours
    std::vector<SpeakerRec> speakers;
};

struct VoiceBase {
    std::filesystem::path file;
    Db db;
    std::string unreadable;  // why the file couldn't be read; saving would destroy what it holds
};

// Never fails: a broken file and one of another embedder are copied aside, and the base starts empty.
VoiceBase load_voice_base(const std::filesystem::path& file);
base::Result<> save_voice_base(const VoiceBase& base);

// "Спикер 2" is another person in each record. Earlier versions remembered voices by such names, too.
bool is_anybody(std::string_view name);
// The same for all spellings of a name: letters may be in either case, and few people type «ё».
std::string name_key(std::string_view name);
inline bool same_name(std::string_view a, std::string_view b) {
    return name_key(a) == name_key(b);
}

struct KnownVoice {
    std::string name;
    float similarity = 0;  // cosine
};
// The saved voice that is most like this one, if it is like it enough.
std::optional<KnownVoice> match_saved_voice(const Db& db, const std::vector<float>& centroid,
                                            float threshold);

// Another recording of a voice: known names get the mean of all their recordings, each of which counts once.
void add_voice(Db& db, std::string_view name, const std::vector<float>& centroid,
               const std::string& record = {});
bool comes_from(const Db& db, std::string_view name, const std::string& record);
// The recording was another person's after all. A voice that no other one is known of goes.
void take_back_voice(Db& db, std::string_view name, const std::vector<float>& centroid,
                     const std::string& record = {});

// A voice that takes the name of another is merged into it. False: not found.
bool rename_voice(Db& db, std::string_view old_name, const std::string& new_name);
bool remove_voice(Db& db, std::string_view name);

}  // namespace diar
