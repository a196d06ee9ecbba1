#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
#include "pipeline/record.h"
#include "pipeline/speakers.h"
#include "record_files/record_files.h"

namespace pipeline {

namespace {

bool same_name(std::string_view a, std::string_view b) {
    return base::lower(base::trim(a)) == base::lower(base::trim(b));
}

base::Result<std::string> checked_name(std::string_view text) {
    constexpr size_t kLongest = 100;
    std::string name(base::trim(text));
    if (name.empty()) return base::fail("пустое имя");
    if (base::char_count(name) > kLongest || std::ranges::any_of(base::to_utf32(name), base::is_control))
        return base::fail("имя спикера слишком длинное или содержит служебные символы");
    return name;
}

// "Спикер 2" means another person in each record.
bool is_number(std::string_view name) {
    constexpr std::string_view kNumbered = "Спикер ";
    return name.starts_with(kNumbered) &&
           base::parse_int<uint32_t>(name.substr(kNumbered.size())).has_value();
}

bool is_given_by_program(std::string_view name) {
    return name == "Вы" || name == "Собеседник" || is_number(name);
}

// Changes the saved voices and their file, or neither.
base::Result<> change_voices(SavedVoices& voices, const std::function<base::Result<>(diar::Db&)>& edit) {
    std::lock_guard lock(voices.mutex);
    diar::VoiceBase& base = voices.base();
    diar::Db before = base.db;
    auto done = edit(base.db);
    if (done) done = diar::save_voice_base(base);
    if (!done) base.db = std::move(before);
    return done;
}

// Takes back what the user called the voice before: a corrected mistake must not go on being recognised, nor
// blur the voice of whoever has that name. By a number no voice is known.
base::Result<> save_voice(SavedVoices& voices, const diar::Embedding& voice, const std::string& name) {
    if (std::lock_guard lock(voices.mutex); is_number(name) && !voices.given.contains(voice)) return {};
    auto saved = change_voices(voices, [&](diar::Db& db) -> base::Result<> {
        if (auto before = voices.given.find(voice); before != voices.given.end())
            diar::take_back_voice(db, before->second, voice);
        if (!is_number(name)) diar::add_voice(db, name, voice);
        return {};
    });
    if (!saved) return saved;
    std::lock_guard lock(voices.mutex);
    voices.given.erase(voice);
    if (!is_number(name)) voices.given.emplace(voice, name);
    return {};
}

base::Result<diar::Embedding> voice_of(const AppState& state, const std::string& file, uint32_t speaker) {
    auto centroids = state.speaker_centroids.get(file);
    if (!centroids)
        return base::fail(
            "не удалось запомнить голос: у этой записи он не сохранён. "
            "Нажмите «Разделить заново» и назовите ещё раз");
    if (speaker >= centroids->size() || (*centroids)[speaker].empty())
        return base::fail("не удалось запомнить голос: этот человек говорит слишком мало");
    return (*centroids)[speaker];
}

using EditNames = std::function<bool(std::vector<std::string>&)>;  // false: nothing to change

bool edit_names(base::Json& record, const EditNames& edit) {
    auto names = names_in(record);
    const bool changed = edit(names);
    record["names"] = names;
    return changed;
}

// The names of a record after the edit, in the record and in its copies. False when nothing changed.
base::Result<bool> change_names(const std::string& key, const EditNames& edit) {
    bool changed = false;
    auto record = record_files::modify_history_entry(
        key, [&](base::Json& stored) { return changed = edit_names(stored, edit); });
    if (!record) return base::pass(record);
    if (!*record) return base::fail("запись не найдена в истории");
    if (changed) (void)refresh_copies(**record);  // a copy that can't be written is in the log
    return changed;
}

// The same for one of many records: finding it by its key after each change would look through all of them.
base::Result<bool> change_names(const record_files::Entry& entry, const EditNames& edit) {
    std::optional<base::Json> record;
    {
        record_files::HistoryLock lock;
        const fs::path file = record_files::history_dir() / entry.file;
        record = record_files::read_json_or_none(file);
        if (!record || base::json_string(*record, "key") != entry.key || !edit_names(*record, edit))
            return false;
        if (auto written = record_files::write_history_file(lock, file, *record); !written)
            return base::pass(written);
    }
    (void)refresh_copies(*record);
    return true;
}

// Records that may name this speaker: what is searched holds the names.
std::vector<record_files::Entry> records_naming(const std::string& speaker) {
    std::vector<record_files::Entry> found;
    const std::string wanted = base::lower(base::trim(speaker));
    const record_files::Entries records = record_files::known_records(record_files::HistoryLock());
    std::ranges::copy_if(*records, std::back_inserter(found),
                         [&](const record_files::Entry& record) { return record.search.contains(wanted); });
    return found;
}

// By a saved voice or by anybody in the history.
bool is_taken(SavedVoices& voices, const std::string& name) {
    const auto is_this = [&](std::string_view other) { return same_name(other, name); };
    {
        std::lock_guard lock(voices.mutex);
        if (std::ranges::any_of(voices.base().db.speakers, is_this, &diar::SpeakerRec::name)) return true;
    }
    return std::ranges::any_of(records_naming(name), [&](const record_files::Entry& entry) {
        auto record = record_files::read_json_or_none(record_files::history_dir() / entry.file);
        return record && std::ranges::any_of(names_in(*record), is_this);
    });
}

// Names the voice in the other files that the program remembers, where the user has named nobody himself.
uint32_t name_elsewhere(AppState& state, const std::string& file, const std::string& name) {
    base::Json settings = config::load();
    uint32_t count = 0;
    for (const auto& [other, centroids] : state.speaker_centroids.all()) {
        if (other == file) continue;
        std::vector<std::optional<std::string>> known;
        for (const diar::Embedding& centroid : *centroids)
            known.push_back(saved_name(state, settings, centroid));
        auto changed = change_names(other, [&](std::vector<std::string>& names) {
            bool any = false;
            for (size_t k = 0; k < std::min(names.size(), known.size()); ++k) {
                if (!known[k] || !same_name(*known[k], name) || !is_given_by_program(names[k])) continue;
                names[k] = *known[k];
                any = true;
            }
            return any;
        });
        if (!changed)
            base::log_warn("имя не подставлено в {}: {}", other, changed.error().text);
        else
            count += *changed;
    }
    if (count > 0) base::log_info("узнанные голоса подставлены в записей: {}", count);
    return count;
}

}  // namespace

void remember_speaker_embeddings(AppState& state, const std::string& file,
                                 std::vector<diar::Embedding> centroids) {
    if (std::ranges::all_of(centroids, &diar::Embedding::empty))
        state.speaker_centroids.take(file);  // in the record the numbers mean other people now
    else
        state.speaker_centroids.put(file, std::move(centroids));
}

base::Result<> save_speakers(AppState& state, const std::string& key, const std::vector<std::string>& names,
                             const std::function<base::Result<>()>& save) {
    const base::Json record = record_files::read_entry_cached(key).value_or(base::Json());
    const std::string file = base::json_string(record, "key");
    auto known = state.speaker_centroids.get(file);
    const std::vector<std::string> before = known ? names_in(record) : names;
    auto saved = save();
    if (names.size() >= before.size()) return saved;
    // It fails also when the record was written and only one of its copies wasn't.
    if (!saved && names_in(record_files::read_entry_cached(key).value_or(base::Json())) != names)
        return saved;

    std::vector<diar::Embedding> centroids = *known;
    auto [gone, next] = std::ranges::mismatch(before, names);
    const auto index = static_cast<size_t>(gone - before.begin());
    if (std::equal(gone + 1, before.end(), next, names.end())) {
        if (index < centroids.size()) centroids.erase(centroids.begin() + static_cast<std::ptrdiff_t>(index));
    } else {
        centroids.assign(names.size(), {});  // nobody can tell whose voice is whose
    }
    remember_speaker_embeddings(state, file, std::move(centroids));
    return saved;
}

base::Result<uint32_t> rename_speaker(AppState& state, const std::string& file, uint32_t speaker,
                                      const std::string& new_name) {
    auto name = checked_name(new_name);
    if (!name) return base::pass(name);
    auto voice = voice_of(state, file, speaker);
    if (!voice && !is_number(*name)) return base::pass(voice);
    if (voice)
        if (auto saved = save_voice(state.voices, *voice, *name); !saved) return base::pass(saved);

    auto changed = change_names(file, [&](std::vector<std::string>& names) {
        while (names.size() <= speaker) names.push_back(default_speaker_name(names.size()));
        names[speaker] = *name;
        return true;
    });
    if (!changed) return base::pass(changed);
    return name_elsewhere(state, file, *name);
}

base::Json list_speakers(AppState& state) {
    std::lock_guard lock(state.voices.mutex);
    base::Json list = base::Json::array();
    for (const diar::SpeakerRec& voice : state.voices.base().db.speakers)
        list.push_back({{"name", voice.name}, {"count", voice.count}});
    return list;
}

base::Result<std::optional<uint32_t>> rename_saved_speaker(AppState& state, const std::string& old_name,
                                                           const std::string& new_name, bool same_person) {
    auto name = checked_name(new_name);
    if (!name) return base::pass(name);
    if (!same_person && !same_name(old_name, *name) && is_taken(state.voices, *name)) return std::nullopt;
    auto renamed = change_voices(state.voices, [&](diar::Db& db) -> base::Result<> {
        if (!diar::rename_voice(db, old_name, *name)) return base::fail("голос «{}» не найден", old_name);
        return {};
    });
    if (!renamed) return base::pass(renamed);
    {
        std::lock_guard lock(state.voices.mutex);
        for (auto& [voice, given] : state.voices.given)
            if (same_name(given, old_name)) given = *name;
    }

    uint32_t count = 0;
    for (const record_files::Entry& record : records_naming(old_name)) {
        auto changed = change_names(record, [&](std::vector<std::string>& names) {
            bool any = false;
            for (std::string& known : names) {
                if (!same_name(known, old_name)) continue;
                known = *name;
                any = true;
            }
            return any;
        });
        if (!changed)
            base::log_warn("имя голоса не заменено в {}: {}", record.key, changed.error().text);
        else
            count += *changed;
    }
    if (count > 0) base::log_info("голос переименован в записях: {}", count);
    return count;
}

base::Result<> delete_saved_speaker(AppState& state, const std::string& name) {
    auto removed = change_voices(state.voices, [&](diar::Db& db) -> base::Result<> {
        if (!diar::remove_voice(db, name)) return base::fail("голос «{}» не найден", name);
        return {};
    });
    if (!removed) return removed;
    std::lock_guard lock(state.voices.mutex);
    std::erase_if(state.voices.given, [&](const auto& given) { return same_name(given.second, name); });
    return {};
}

}  // namespace pipeline
