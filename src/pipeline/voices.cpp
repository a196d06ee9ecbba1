#include <algorithm>
#include <array>
#include <functional>
#include <mutex>
#include <set>
#include <unordered_map>

#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "pipeline/job_record.h"
#include "pipeline/speakers.h"
#include "record_files/record_files.h"

namespace pipeline {

namespace {

using diar::same_name;

base::Result<std::string> checked_name(std::string_view text) {
    constexpr size_t kLongest = 100;
    std::string name(base::trim(text));
    if (name.empty()) return base::fail("пустое имя");
    if (base::char_count(name) > kLongest || std::ranges::any_of(base::to_utf32(name), base::is_control))
        return base::fail("имя спикера слишком длинное или содержит служебные символы");
    return name;
}

bool is_given_by_program(std::string_view name) {
    return name == "Вы" || diar::is_anybody(name);
}

// Changes the saved voices and their file, or neither.
base::Result<> change_voices(SavedVoices& voices, const std::function<base::Result<>(diar::Db&)>& edit) {
    const auto lock = voices.lock();
    diar::VoiceBase& base = voices.base(lock);
    diar::Db before = base.db;
    auto done = edit(base.db);
    if (done) done = voices.save(lock);
    if (!done) base.db = std::move(before);
    return done;
}

// The user called one of the record's speakers so.
bool was_given(SavedVoices& voices, const std::string& record, std::string_view name) {
    const auto lock = voices.lock();
    return diar::comes_from(voices.base(lock).db, name, record);
}

// Takes back what the user called the voice before: a corrected mistake must not go on being recognised, nor
// blur the voice of whoever has that name.
base::Result<> save_voice(SavedVoices& voices, const std::string& record, const diar::Embedding& voice,
                          const std::string& before, const std::string& name, bool is_learnt) {
    const bool was_mistaken = !same_name(before, name) && was_given(voices, record, before);
    if (!is_learnt && !was_mistaken) return {};
    return change_voices(voices, [&](diar::Db& db) -> base::Result<> {
        if (was_mistaken) diar::take_back_voice(db, before, voice, record);
        if (before != name && same_name(before, name)) diar::rename_voice(db, before, name);
        if (is_learnt) diar::add_voice(db, name, voice, record);
        return {};
    });
}

base::Result<diar::Embedding> voice_of(AppState& state, const base::Json& record, uint32_t speaker) {
    const std::string file = base::json_string(record, "key");
    // A file is heard for all its speakers, and may be long: whoever is named meanwhile waits for it.
    static std::array<std::mutex, 64> hearing;
    std::lock_guard lock(hearing[std::hash<std::string>()(file) % hearing.size()]);
    auto known = state.speaker_centroids.get(file);
    const auto is_known = [&] { return known && speaker < known->size() && !(*known)[speaker].empty(); };
    if (!is_known()) {  // the user may have told who speaks
        auto heard = hear_speakers(state, record);
        if (!heard) return base::fail("не удалось запомнить голос: {}", heard.error().text);
        const base::Json now = record_files::load_transcript(file).value_or(base::Json());
        if (base::json_member(now, "utterances") == base::json_member(record, "utterances"))
            remember_speaker_embeddings(state, file, *heard);  // else the numbers may be others now
        known = std::make_shared<const std::vector<diar::Embedding>>(std::move(*heard));
    }
    if (!is_known()) return base::fail("голос этого спикера не посчитан — запомнить его нечем");
    return (*known)[speaker];
}

using EditNames = std::function<void(std::vector<std::string>&)>;

bool edit_names(base::Json& record, const EditNames& edit) {  // false: nothing has changed
    const std::vector<std::string> before = names_in(record);
    std::vector<std::string> names = before;
    edit(names);
    record["names"] = names;
    return names != before;
}

enum class Namesakes { stay, join };

// One name is one person: his lines come together under his first number. False when there are no namesakes.
bool join_namesakes(base::Json& record) {
    std::vector<std::string> names;
    std::vector<size_t> place;
    for (const std::string& name : names_in(record)) {
        auto same = std::ranges::find_if(names, [&](const auto& other) { return same_name(name, other); });
        place.push_back(static_cast<size_t>(same - names.begin()));
        if (same == names.end()) names.push_back(name);
    }
    if (names.size() == place.size()) return false;
    record["names"] = names;
    for (base::Json& line : record["utterances"])
        if (const base::Json& speaker = base::json_member(line, "speaker");
            speaker.is_number_unsigned() && speaker.get<size_t>() < place.size())
            line["speaker"] = place[speaker.get<size_t>()];
    return true;
}

// In the record and in its copies. False when nothing changed. Of many records each is found at once by its
// id.
base::Result<bool> change_names(AppState& state, const std::string& key, const EditNames& edit,
                                Namesakes namesakes = Namesakes::stay) {
    bool changed = false, joined = false;
    auto record = record_files::modify_history_entry(key, [&](base::Json& stored) {
        changed = edit_names(stored, edit);
        joined = changed && namesakes == Namesakes::join && join_namesakes(stored);
        return changed;
    });
    if (!record) return base::pass(record);
    if (!*record)
        return std::unexpected(base::Error{"запись не найдена в истории", base::ErrorKind::unreadable});
    if (joined)
        state.speaker_centroids.take(base::json_string(**record, "key"));  // the numbers are others now
    if (changed) (void)refresh_copies(**record);  // a copy that can't be written is in the log
    return changed;
}

// Records that may name this speaker: what is searched holds the names.
std::vector<record_files::Entry> records_naming(const std::string& speaker) {
    std::vector<record_files::Entry> found;
    const std::string wanted = base::fold(base::trim(speaker));
    const record_files::Entries records = record_files::known_records(record_files::HistoryLock());
    std::ranges::copy_if(*records, std::back_inserter(found),
                         [&](const record_files::Entry& record) { return record.search.contains(wanted); });
    return found;
}

bool is_saved(SavedVoices& voices, const std::string& name) {
    const auto lock = voices.lock();
    return std::ranges::any_of(voices.base(lock).db.speakers,
                               [&](const diar::SpeakerRec& voice) { return same_name(voice.name, name); });
}

// By a saved voice or by anybody in the history.
bool is_taken(SavedVoices& voices, const std::string& name) {
    const auto is_this = [&](std::string_view other) { return same_name(other, name); };
    return is_saved(voices, name) ||
           std::ranges::any_of(records_naming(name), [&](const record_files::Entry& entry) {
               auto record = record_files::read_json_or_none(record_files::history_dir() / entry.file);
               return record && std::ranges::any_of(names_in(*record), is_this);
           });
}

// Names the speakers of another record anew: those who are known by this name now and had none that the user
// gave, and those who were taken for the mistaken one.
void name_again(std::vector<std::string>& names, const std::vector<diar::Embedding>& voices,
                const std::vector<std::optional<std::string>>& known, const std::string& name,
                const std::optional<std::string>& mistaken) {
    for (size_t k = 0; k < std::min(names.size(), known.size()); ++k) {
        const bool is_mistaken = mistaken && same_name(names[k], *mistaken) && !voices[k].empty();
        const bool is_new = is_given_by_program(names[k]) && known[k] && same_name(*known[k], name);
        const std::string now = known[k].value_or(default_speaker_name(k));
        const auto is_now = [&](const auto& other) { return same_name(other, now); };
        if ((is_mistaken || is_new) && std::ranges::none_of(names, is_now)) names[k] = now;
    }
}

// In the other files that the program remembers.
uint32_t name_elsewhere(AppState& state, const std::string& file, const std::string& before,
                        const std::string& name) {
    const base::Json settings = config::load();
    const bool was_somebody = !is_given_by_program(before) && !same_name(before, name);
    uint32_t count = 0;
    for (const auto& [other, centroids] : state.speaker_centroids.all()) {
        if (other == file) continue;
        const std::string record = record_files::record_id(other);
        const bool was_mistaken = was_somebody && !was_given(state.voices, record, before);
        const auto known = saved_names(state, settings, *centroids, true);  // only one may have the name
        auto changed = change_names(state, record, [&](std::vector<std::string>& names) {
            name_again(names, *centroids, known, name, was_mistaken ? std::optional(before) : std::nullopt);
        });
        if (!changed)
            base::log_warn("имя не подставлено в {}: {}", other, changed.error().text);
        else
            count += *changed;
    }
    if (count > 0) base::log_info("узнанные голоса подставлены в записей: {}", count);
    return count;
}

// In all records but those already done. The answer tells how many have changed.
base::Result<uint32_t> rename_in_records(AppState& state, const std::string& old_name,
                                         const std::string& new_name, std::set<std::string>& done) {
    uint32_t count = 0;
    if (diar::is_anybody(old_name)) return count;  // in those it is somebody else
    for (const record_files::Entry& record : records_naming(old_name)) {
        if (!done.insert(record.file).second) continue;
        auto changed = change_names(
            state, record.file,
            [&](std::vector<std::string>& names) {
                std::ranges::replace_if(
                    names, [&](const auto& known) { return same_name(known, old_name); }, new_name);
            },
            Namesakes::join);
        if (changed)
            count += *changed;
        else if (changed.error().unreadable())
            base::log_warn("имя голоса не заменено в {}: {}", record.key, changed.error().text);
        else
            return base::pass(changed);
    }
    return count;
}

std::string name_of(const std::vector<std::string>& names, uint32_t speaker) {
    return speaker < names.size() ? names[speaker] : default_speaker_name(speaker);
}

// What the speaker was called before he got this name. The page saves it, too, and may have been first.
std::string name_before(const AppState& state, const base::Json& record, uint32_t speaker,
                        const std::string& name) {
    const std::vector<std::string> names = names_in(record);
    const auto earlier = state.names_before.get(base::json_string(record, "key"));
    const bool is_saved = name_of(names, speaker) == name && earlier && earlier->size() == names.size();
    return name_of(is_saved ? *earlier : names, speaker);
}

// Whose lines the user gave to somebody else may have been taken for one with him: what was found is the
// voice of both, and his has to be heard in the lines that are left.
void forget_divided_voices(const base::Json& before, const base::Json& now,
                           std::vector<diar::Embedding>& centroids) {
    const base::Json &lines = base::json_member(before, "utterances"),
                     &given = base::json_member(now, "utterances");
    if (lines.size() != given.size()) return;  // cut or joined, which changes no speaker
    for (size_t i = 0; i < lines.size(); ++i)
        if (const base::Json& speaker = base::json_member(lines[i], "speaker");
            speaker.is_number_unsigned() && speaker.get<size_t>() < centroids.size() &&
            speaker != base::json_member(given[i], "speaker"))
            centroids[speaker.get<size_t>()].clear();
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
                             const std::function<base::Result<base::Json>()>& save) {
    const base::Json record = record_files::read_entry_cached(key).value_or(base::Json());
    const std::string file = base::json_string(record, "key");
    auto known = state.speaker_centroids.get(file);
    const std::vector<std::string> before = names_in(record);
    if (names != before) state.names_before.put(file, before);
    auto saved = save();
    if (!saved) {
        state.unsaved_edits.put(file, true);
        return base::pass(saved);
    }
    state.unsaved_edits.take(file);
    state.told_speakers.take(file);  // the record tells it now
    refresh_copies(state, *saved);
    if (!known) return {};

    std::vector<diar::Embedding> centroids = *known;
    auto [gone, next] = std::ranges::mismatch(before, names);
    const auto index = static_cast<size_t>(gone - before.begin());
    const auto voice = centroids.begin() + static_cast<std::ptrdiff_t>(std::min(index, centroids.size()));
    const bool is_back =
        gone != before.end() && next != names.end() && std::equal(gone, before.end(), next + 1, names.end());
    if (is_back)  // who was taken out: his voice has to be heard anew
        centroids.insert(voice, diar::Embedding());
    else if (names.size() >= before.size())
        forget_divided_voices(record, *saved, centroids);
    else if (!std::equal(gone + 1, before.end(), next, names.end()))
        centroids.assign(names.size(), {});  // nobody can tell whose voice is whose
    else if (voice != centroids.end())
        centroids.erase(voice);
    if (centroids != *known) remember_speaker_embeddings(state, file, std::move(centroids));
    return {};
}

base::Result<uint32_t> rename_speaker(AppState& state, const std::string& key, uint32_t speaker,
                                      const std::string& new_name) {
    auto name = checked_name(new_name);
    if (!name) return base::pass(name);
    const auto record = record_files::load_transcript(key);
    if (!record) return base::fail("запись не найдена в истории");
    const std::string id = base::json_string(*record, record_files::kRecordId);
    const std::string before = name_before(state, *record, speaker, *name);
    const bool was_learnt = was_given(state.voices, id, before);
    // He may get back what the program called him, by Ctrl+Z for one: that tells nothing about the voice.
    const std::string whose = fmt::format("{}#{}", id, speaker);
    if (!was_learnt && before != *name) state.found_names.put(whose, before);
    const auto found = state.found_names.get(whose);
    const bool is_found = found && *found == *name && (*name == "Вы" || is_saved(state.voices, *name));
    const bool is_learnt = !diar::is_anybody(*name) && !is_found;
    if (is_learnt || was_learnt) {
        auto voice = voice_of(state, *record, speaker);
        if (!voice) return base::pass(voice);
        const auto now = record_files::load_transcript(id);
        const std::string called = now ? name_of(names_in(*now), speaker) : before;
        if (called != before && called != *name)
            return 0;  // he has got another name while his voice was looked for
        if (auto saved = save_voice(state.voices, id, *voice, before, *name, is_learnt); !saved)
            return base::pass(saved);
    }
    const size_t known = names_in(*record).size();
    auto changed = change_names(state, id, [&](std::vector<std::string>& now) {
        // The page has, or has taken somebody out.
        if (now.size() < known || name_of(now, speaker) != before) return;
        while (now.size() <= speaker) now.push_back(default_speaker_name(now.size()));
        now[speaker] = *name;
    });
    if (!changed) return base::pass(changed);
    return name_elsewhere(state, base::json_string(*record, "key"), before, *name);
}

base::Json list_speakers(AppState& state) {
    struct Records {
        uint32_t count = 0;
        uint64_t last = 0;
    };
    std::unordered_map<std::string, Records> by_name;
    const record_files::Entries history = record_files::known_records(record_files::HistoryLock());
    for (const record_files::Entry& record : *history)
        for (std::string_view name : base::split(record.names, "\n")) {
            Records& his = by_name[diar::name_key(name)];
            ++his.count;
            his.last = std::max({his.last, record.created_at, record.updated_at});
        }
    const auto lock = state.voices.lock();
    base::Json list = base::Json::array();
    for (const diar::SpeakerRec& voice : state.voices.base(lock).db.speakers) {
        const Records his = diar::is_anybody(voice.name) ? Records() : by_name[diar::name_key(voice.name)];
        list.push_back(
            {{"name", voice.name}, {"count", voice.count}, {"records", his.count}, {"last", his.last}});
    }
    return list;
}

base::Result<std::optional<uint32_t>> rename_saved_speaker(AppState& state, const std::string& old_name,
                                                           const std::string& new_name, bool same_person) {
    auto name = checked_name(new_name);
    if (!name) return base::pass(name);
    if (diar::is_anybody(*name))
        return base::fail("«{}» в каждой записи кто-то другой. Если этот голос больше не нужен, удалите его.",
                          *name);
    if (!same_person && !same_name(old_name, *name) && is_taken(state.voices, *name)) return std::nullopt;
    const auto not_found = [&] { return base::fail("голос «{}» не найден", old_name); };
    if (!is_saved(state.voices, old_name)) return not_found();

    // The voice comes last: when the disk is full half way, the same renaming does the rest later.
    std::set<std::string> done;
    auto count = rename_in_records(state, old_name, *name, done);
    if (!count) return base::pass(count);
    auto renamed = change_voices(state.voices, [&](diar::Db& db) -> base::Result<> {
        if (!diar::rename_voice(db, old_name, *name)) return not_found();
        return {};
    });
    if (!renamed) return base::pass(renamed);
    auto made_meanwhile = rename_in_records(state, old_name, *name, done);
    if (!made_meanwhile) return base::pass(made_meanwhile);
    *count += *made_meanwhile;
    if (*count > 0) base::log_info("голос переименован в записях: {}", *count);
    return *count;
}

base::Result<> delete_saved_speaker(AppState& state, const std::string& name) {
    return change_voices(state.voices, [&](diar::Db& db) -> base::Result<> {
        if (!diar::remove_voice(db, name)) return base::fail("голос «{}» не найден", name);
        return {};
    });
}

void forget_deleted_records(SavedVoices& voices) {
    const auto lock = voices.lock();
    diar::VoiceBase& base = voices.base(lock);
    size_t forgotten = 0;
    for (diar::SpeakerRec& voice : base.db.speakers)
        forgotten += std::erase_if(voice.records, std::not_fn(record_files::is_there));
    if (forgotten == 0) return;
    if (auto saved = voices.save(lock); !saved) base::log_warn("{}", saved.error().text);
}

}  // namespace pipeline
