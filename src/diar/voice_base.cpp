#include "diar/voice_base.h"

#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"

namespace diar {

using base::Json;

namespace {

// Records are objects or, in older files, lists of their members in order.
const Json& member(const Json& record, const char* name, size_t index) {
    static const Json kNone;
    if (record.is_array()) return index < record.size() ? record[index] : kNone;
    return base::json_member(record, name);
}

base::Result<SpeakerRec> read_speaker(const Json& record) {
    const Json& name = member(record, "name", 0);
    const Json& centroid = member(record, "centroid", 1);
    const Json& count = member(record, "count", 2);
    if (!name.is_string()) return base::fail("у голоса нет имени");
    if (!centroid.is_array()) return base::fail("у голоса «{}» нет отпечатка", name.get<std::string>());
    SpeakerRec speaker{.name = name.get<std::string>()};
    for (const Json& value : centroid) {
        if (!value.is_number()) return base::fail("отпечаток голоса «{}» не из чисел", speaker.name);
        speaker.centroid.push_back(value.get<float>());
    }
    if (count.is_number_unsigned())
        speaker.count = count.get<uint32_t>();
    else if (!count.is_null())
        return base::fail("у голоса «{}» непонятный счёт записей", speaker.name);
    for (const Json& id : member(record, "records", 3))
        if (id.is_string()) speaker.records.push_back(id);
    return speaker;
}

base::Result<Db> read_voices(const Json& document) {
    if (!document.is_structured()) return base::fail("не объект");
    const Json& embedder = member(document, "embedder", 0);
    const Json& speakers = member(document, "speakers", 1);
    if (!embedder.is_string() && !embedder.is_null()) return base::fail("embedder не текст");
    if (!speakers.is_array() && !speakers.is_null()) return base::fail("speakers не список");
    Db db{.embedder = embedder.is_string() ? embedder.get<std::string>() : ""};
    for (const Json& record : speakers) {
        auto speaker = read_speaker(record);
        if (!speaker) return base::pass(speaker);
        db.speakers.push_back(std::move(*speaker));
    }
    return db;
}

bool copy_aside(const std::filesystem::path& file, const std::string& bytes) {
    return base::write_atomic(std::filesystem::path(file).replace_extension("json.broken"), bytes)
        .has_value();
}

float cosine(const std::vector<float>& a, const std::vector<float>& b) {
    float product = 0, squares_a = 0, squares_b = 0;
    for (size_t i = 0; i < a.size(); ++i) {
        product += a[i] * b[i];
        squares_a += a[i] * a[i];
        squares_b += b[i] * b[i];
    }
    return squares_a == 0 || squares_b == 0 ? 0 : product / (std::sqrt(squares_a) * std::sqrt(squares_b));
}

// The mean of all recordings that two voices come from; false when they can't be compared. A count below zero
// takes recordings out of it.
bool merge(SpeakerRec& into, const std::vector<float>& centroid, float count) {
    const auto before = static_cast<float>(into.count);
    const float sum = before + count;
    if (into.centroid.size() != centroid.size() || sum == 0) return false;
    for (size_t i = 0; i < centroid.size(); ++i)
        into.centroid[i] = (into.centroid[i] * before + centroid[i] * count) / sum;
    return true;
}

// As it is written, before any other spelling: earlier versions took «Артём» and «Артем» for two people.
auto find_voice(Db& db, std::string_view name) {
    auto voice = std::ranges::find(db.speakers, name, &SpeakerRec::name);
    return voice != db.speakers.end() ? voice
                                      : std::ranges::find(db.speakers, base::fold(name), [](const auto& one) {
                                            return base::fold(one.name);
                                        });
}

}  // namespace

VoiceBase load_voice_base(const std::filesystem::path& file) {
    VoiceBase base{.file = file};
    std::error_code error;
    if (!std::filesystem::exists(file, error) && !error) return base;
    auto bytes = base::read_file(file);
    if (!bytes) {
        base.unreadable = bytes.error().text;
        base::log_error("speakers.json не читается ({}) — голоса пока не сохраняю", base.unreadable);
        return base;
    }
    auto document = base::parse_json(*bytes);
    auto db = document ? read_voices(*document) : base::pass(document);
    bool foreign = db && !db->speakers.empty() && db->embedder != kVoiceEmbedder;
    if (db && !foreign) {
        base.db = std::move(*db);
        return base;
    }
    if (!db) base::log_error("speakers.json не разобран ({}) — сохраняю повреждённую копию", db.error().text);
    if (foreign)
        base::log_warn("speakers.json: голоса другой модели ({}) — сохраняю копию и начинаю заново",
                       db->embedder);
    if (!copy_aside(file, *bytes)) base.unreadable = "копия старых голосов не сохранилась";
    return base;
}

base::Result<> save_voice_base(const VoiceBase& base) {
    if (!base.unreadable.empty()) return base::fail("не удалось сохранить базу голосов: {}", base.unreadable);
    Json speakers = Json::array();
    for (const SpeakerRec& speaker : base.db.speakers) {
        Json centroid = Json::array();
        for (float value : speaker.centroid) centroid.push_back(base::json_number(value));
        speakers.push_back(
            {{"name", speaker.name}, {"centroid", std::move(centroid)}, {"count", speaker.count}});
        if (!speaker.records.empty()) speakers.back()["records"] = speaker.records;
    }
    Json document = {{"embedder", kVoiceEmbedder}, {"speakers", std::move(speakers)}};
    auto written = base::write_atomic(base.file, base::json_text(document, 2));
    if (!written) return base::fail("не удалось сохранить базу голосов: {}", written.error().text);
    return {};
}

bool is_anybody(std::string_view name) {
    constexpr std::string_view kNumbered = "Спикер ";
    return name == "Собеседник" ||
           (name.starts_with(kNumbered) && base::parse_int<uint32_t>(name.substr(kNumbered.size())));
}

std::string name_key(std::string_view name) {
    return base::fold(base::trim(name));
}

std::optional<KnownVoice> match_saved_voice(const Db& db, const std::vector<float>& centroid,
                                            float threshold) {
    std::optional<KnownVoice> best;
    for (const SpeakerRec& voice : db.speakers) {
        if (voice.centroid.size() != centroid.size() || is_anybody(voice.name)) continue;
        float similarity = cosine(voice.centroid, centroid);
        if (!best || similarity > best->similarity) best = KnownVoice{voice.name, similarity};
    }
    return best && best->similarity >= threshold ? best : std::nullopt;
}

void add_voice(Db& db, std::string_view name, const std::vector<float>& centroid, const std::string& record) {
    if (comes_from(db, name, record)) return;
    auto known = find_voice(db, base::trim(name));
    if (known == db.speakers.end())
        known = db.speakers.insert(known, {std::string(base::trim(name)), centroid, 1});
    else if (merge(*known, centroid, 1))
        ++known->count;
    else
        *known = {known->name, centroid, 1};
    if (!record.empty()) known->records.push_back(record);
}

bool comes_from(const Db& db, std::string_view name, const std::string& record) {
    return std::ranges::any_of(db.speakers, [&](const SpeakerRec& voice) {
        return std::ranges::find(voice.records, record) != voice.records.end() && same_name(voice.name, name);
    });
}

void take_back_voice(Db& db, std::string_view name, const std::vector<float>& centroid,
                     const std::string& record) {
    auto known = find_voice(db, base::trim(name));
    if (known == db.speakers.end()) return;
    if (known->count <= 1) {
        db.speakers.erase(known);
        return;
    }
    merge(*known, centroid, -1);
    --known->count;
    std::erase(known->records, record);
}

bool rename_voice(Db& db, std::string_view old_name, const std::string& new_name) {
    auto renamed = find_voice(db, old_name);
    if (renamed == db.speakers.end()) return false;
    auto target = find_voice(db, new_name);
    if (target == db.speakers.end()) target = renamed;
    target->name = new_name;
    if (target == renamed) return true;
    merge(*target, renamed->centroid, static_cast<float>(renamed->count));
    target->count += renamed->count;
    target->records.insert(target->records.end(), renamed->records.begin(), renamed->records.end());
    db.speakers.erase(renamed);
    return true;
}

bool remove_voice(Db& db, std::string_view name) {
    const auto found = find_voice(db, name);
    if (found == db.speakers.end()) return false;
    std::erase_if(db.speakers, [written = found->name](const auto& voice) { return voice.name == written; });
    return true;
}

}  // namespace diar
