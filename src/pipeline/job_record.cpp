#include "pipeline/job_record.h"

#include <algorithm>
#include <chrono>

#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "config/config.h"
#include "pipeline/file_match.h"
#include "record_files/members.h"
#include "record_files/record_files.h"
#include "record_files/videos.h"
#include "sinks/sinks.h"

namespace pipeline {

namespace {

void set_if_any(base::Json& record, const char* name, const std::optional<fs::path>& path) {
    if (path) record[name] = base::path_text(*path);
}

// A recording that is transcribed once more stays a recording.
void mark_call(const AppState& state, base::Json& record, const std::string& key) {
    const auto call = state.call_files.get(key);
    if (!call) return;
    record["kind"] = "call";
    record["call_app"] = call->app;
    record["call_exe"] = call->app_id;
    record["in_progress"] = record["interrupted"] = false;
    if (call->video) record["video"] = *call->video;
}

// What a call still lacks is tried again at the next start, but not at every one.
void mark_gaps(base::Json& record, const base::Json& stored, const diar::CallVoices& call) {
    if (call.lost.empty()) return;
    record[kTextPending] = true;
    record[kTextTried] = base::json_int(stored, kTextTried);
}

// The sound will be deleted, and can be fetched again by its address. What the user called the record stays.
void mark_link(base::Json& record, const base::Json& stored) {
    auto origin = youtube::origin_of(base::json_string(record, "file"));
    if (!origin) return;
    record["link"] = origin->link;
    if (stored.is_null() && !origin->title.empty()) record["title"] = origin->title;
}

// A full disk kept the recording's end out of its record: the next start has to look after the video.
void keep_unsettled_video(base::Json& record, const base::Json& stored) {
    if (!base::json_bool(stored, "in_progress") || !stored.contains("video")) return;
    record.update(
        {{"video_pending", true}, {"video_planned", stored["video"]}, {"video_error", "запись оборвалась"}});
}

base::Result<base::Json> write_record(base::Json record, bool is_first) {
    if (is_first) return record_files::upsert_history_entry(std::move(record));
    auto replaced = record_files::replace_history_entry(std::move(record));
    if (!replaced) return base::pass(replaced);
    if (!*replaced) return base::fail_cancelled();
    return std::move(**replaced);
}

// Its record leads the player and the editor to it. By its size it is known wherever the user has put it.
bool is_recorded_video(const fs::path& file) {
    const record_files::Entries records = record_files::known_records(record_files::HistoryLock());
    return std::ranges::any_of(*records, [&](const record_files::Entry& entry) {
        if (entry.kinds != "call video") return false;
        const base::Json record = record_files::load_transcript(entry.file).value_or(base::Json());
        return fs::path(base::json_string(record, "video")).filename() == file.filename() ||
               record_files::has_size_of_video(record, file);
    });
}

bool trash_source(const Events& events, const base::Json& settings, const Compressed& copy) {
    constexpr const char* kSwitch = "output.delete_source_after_success";
    // When the work began, and still.
    const bool is_wanted = config::is_on(settings, kSwitch) && config::is_on(config::load(), kSwitch);
    if (!is_wanted || copy.bytes >= copy.source.size) return false;
    if (is_recorded_video(events.key())) {
        events.log("Исходник остался на месте: это ролик записи");
        return false;
    }
    if (base::file_stamp(events.key()) != copy.source) return false;  // another file by now
    auto moved = record_files::move_to_trash(events.key());
    if (!moved) events.warn(fmt::format("Исходник не ушёл в Корзину: {}", moved.error().text));
    return moved.has_value();
}

void add_copy(base::Json& record, const Compressed& copy, const std::string& mark) {
    for (const char* name : {"compress_tech", "compress_speed"}) record.erase(name);
    record["twin"] = mark;
    record["compressed"] = base::path_text(copy.file);
    record["compressed_bytes"] = copy.bytes;
    record["compressed_source_bytes"] = copy.source.size;
    if (!copy.tech.empty()) record["compress_tech"] = copy.tech;
    if (copy.speed > 0) record["compress_speed"] = base::json_number(copy.speed);
}

}  // namespace

bool is_corrected(const AppState& state, const std::string& file) {
    auto record = record_files::load_transcript(file);
    return record && (record_files::is_corrected(*record) || state.unsaved_edits.get(file));
}

std::string text_mark(const std::string& file) {
    const auto lines = lines_in(record_files::load_transcript(file).value_or(base::Json()));
    // An earlier version may have written the same lines otherwise.
    const base::Json text = record_files::utterances_json(lines.value_or(Lines()));
    return fmt::format("{:016x}", base::siphash13(base::json_text(text)));
}

std::vector<std::string> names_in(const base::Json& record) {
    std::vector<std::string> names;
    const base::Json& stored = base::json_member(record, "names");
    if (!stored.is_array()) return names;
    for (const base::Json& name : stored) names.push_back(name.is_string() ? name.get<std::string>() : "");
    return names;
}

bool has_speakers(const base::Json& record) {
    return !base::json_member(record, "names").empty();
}

std::optional<Lines> lines_in(const base::Json& record) {
    const base::Json& stored = base::json_member(record, "utterances");
    if (!stored.is_array()) return std::nullopt;
    Lines lines;
    for (const base::Json& line : stored) {
        if (!base::json_member(line, "text").is_string() || !base::json_member(line, "start").is_number())
            return std::nullopt;
        const base::Json& speaker = base::json_member(line, "speaker");
        lines.push_back(
            {static_cast<float>(base::json_double(line, "start")),
             static_cast<float>(base::json_double(line, "end")), base::json_string(line, "text"),
             speaker.is_number_unsigned() ? std::optional(speaker.get<uint32_t>()) : std::nullopt});
    }
    return lines;
}

std::optional<sinks::Transcript> text_in(const base::Json& record) {
    auto lines = lines_in(record);
    if (!lines) return std::nullopt;
    auto text = sinks::transcript_of(base::json_string(record, "file"), std::move(*lines), names_in(record),
                                     static_cast<float>(base::json_double(record, "duration_sec")));
    text.owner = record_files::copies_owner(record);
    return text;
}

std::optional<sinks::Transcript> present_text(const std::string& key) {
    const auto record = record_files::load_transcript(key);
    return record ? text_in(*record) : std::nullopt;
}

base::Result<base::Json> save_transcript(AppState& state, const Events& events, const base::Json& settings,
                                         const NewTranscript& transcript) {
    const std::string& key = events.key();
    if (transcript.call) {
        if (auto written = diar::write_call_voices(key, *transcript.call); !written)
            return base::pass(written);
        state.recognised.take(key);  // the words of an earlier text
        base::remove_quietly(record_files::words_path(key));
    }
    base::Json stored = record_files::load_transcript(key).value_or(base::Json());
    auto text = sinks::transcript_of(key, transcript.lines, transcript.names, transcript.duration_sec);
    text.owner = record_files::copies_owner(stored);
    const bool is_first_text = text.owner.empty();
    if (is_first_text) text.owner = record_files::owner_of_left_copies(key, transcript.source);
    const bool is_hidden = youtube::is_download(key) || record_files::in_calls_folder(key);
    sinks::Copies copies = sinks::save_copies(settings, text, stored, is_hidden);

    base::Json record = {{"key", key},
                         {"file", key},
                         {"created_at", transcript.created_at},
                         {"utterances", record_files::utterances_json(transcript.lines)},
                         {"names", transcript.names},
                         {"duration_sec", base::json_number(transcript.duration_sec)},
                         {"elapsed_sec", base::json_number(transcript.elapsed_sec)},
                         {"model", transcript.model},
                         {"lang", base::json_string(settings, "language", "auto")}};
    if (is_first_text) record["copies_of"] = text.owner;
    if (transcript.call)
        mark_gaps(record, stored, *transcript.call);
    else
        record.update(transcript.source);
    if (!transcript.language.empty()) record["language"] = transcript.language;
    if (transcript.is_corrected) record["corrected"] = true;
    if (transcript.batch) record["batch"] = *transcript.batch;
    if (transcript.speakers) record["num_speakers"] = *transcript.speakers;
    set_if_any(record, "app_md", copies.app_md);
    set_if_any(record, "saved_md", copies.saved_md);
    mark_call(state, record, key);
    mark_link(record, stored);
    if (base::is_regular_file(base::json_string(stored, "compressed")))
        record_files::keep_copy_members(stored, record);
    keep_unsettled_video(record, stored);
    auto written = write_record(std::move(record), transcript.is_first);
    if (!written) {
        for (const auto& copy : {copies.app_md, copies.saved_md})
            if (copy) record_files::take_back_copy(*copy);
        (void)refresh_copies(stored);  // those of the text that stays
        return written;
    }
    if (is_first_text) record_files::take_left_copies(transcript.source);
    state.unsaved_edits.take(key);
    events.send("job:saved", {{"created_at", transcript.created_at},
                              {record_files::kRecordId, (*written)[record_files::kRecordId]}});
    if (base::json_string(*written, "kind") == "call") state.emit("history:added", *written);
    for (const sinks::Message& message : copies.messages) events.tell(message);
    return written;
}

base::Result<std::optional<base::Json>> note_compression(const Events& events, const base::Json& settings,
                                                         const Compressed& copy, bool was_all) {
    const base::Json source = was_all ? source_members(events.key(), copy.source) : base::Json::object();
    const std::string mark = mark_of(copy.file, copy.bytes);
    auto record = record_files::modify_history_entry(events.key(), [&](base::Json& stored) {
        add_copy(stored, copy, mark);
        stored.update(source);
        return true;
    });
    if (record && !*record && was_all) {
        base::Json fresh = {{"key", events.key()},
                            {"file", events.key()},
                            {"utterances", base::Json::array()},
                            {"names", base::Json::array()},
                            {"compress_only", true}};
        fresh.update(source);
        add_copy(fresh, copy, mark);
        auto written = record_files::upsert_history_entry(std::move(fresh));
        record = written ? decltype(record)(std::optional(std::move(*written))) : base::pass(written);
    }
    if (!record) base::log_warn("сжатие не отмечено в истории: {}", record.error().text);
    if (!record || !*record) return record;
    // What was compressed now is the smaller copy that was left, or the user has brought the file back.
    if (base::json_bool(**record, "source_deleted") || !trash_source(events, settings, copy)) return record;
    auto marked = record_files::modify_history_entry(events.key(), [](base::Json& stored) {
        stored["source_deleted"] = true;
        return true;
    });
    return marked ? marked : record;
}

base::Json words_json(const asr::Segments& words) {
    base::Json list = base::Json::array();
    for (const asr::AsrSegment& word : words)
        list.push_back({{"text", word.text},
                        {"start", base::json_number(word.start)},
                        {"end", base::json_number(word.end)}});
    return list;
}

asr::Segments words_in(const base::Json& list) {
    asr::Segments words;
    for (const base::Json& word : list)
        words.push_back({base::json_string(word, "text"),
                         static_cast<float>(base::json_double(word, "start")),
                         static_cast<float>(base::json_double(word, "end"))});
    return words;
}

void write_words(const std::string& key, const Recognised& recognised) {
    base::Json document = {{"key", key},
                           {"duration_sec", base::json_number(recognised.duration_sec)},
                           {"words", words_json(recognised.words)}};
    auto written = base::write_atomic(record_files::words_path(key), base::json_text(document));
    if (!written) base::log_warn("слова не записаны на диск: {}", written.error().text);
}

std::shared_ptr<const Recognised> known_words(const AppState& state, const std::string& key) {
    if (auto known = state.recognised.get(key)) return known;
    constexpr auto kKeptFor = std::chrono::days(10);
    const fs::path file = record_files::words_path(key);
    if (base::age_of(file) > kKeptFor) {
        base::remove_quietly(file);
        return nullptr;
    }
    auto document = record_files::read_json_or_none(file);
    if (!document || base::json_string(*document, "key") != key) return nullptr;
    Recognised recognised{.words = words_in(base::json_member(*document, "words")),
                          .duration_sec = static_cast<float>(base::json_double(*document, "duration_sec")),
                          .voices = {}};
    if (recognised.words.empty()) return nullptr;
    base::log_info("слова подняты с диска: {}", key);
    return std::make_shared<const Recognised>(std::move(recognised));
}

Lines heard_words(const AppState& state, const std::string& file) {
    Lines words;
    if (const auto recognised = known_words(state, file))
        for (const asr::AsrSegment& word : recognised->words)
            words.push_back({word.start, word.end, word.text, std::nullopt});
    std::ranges::stable_sort(words, {}, &record_files::Utterance::start);
    return words;
}

base::Json done_payload(const base::Json& record) {
    base::Json payload = base::Json::object();
    const auto tell = [&](std::initializer_list<const char*> members) {
        for (const char* name : members)
            if (const base::Json& value = base::json_member(record, name); !value.is_null())
                payload[name] = value;
    };
    tell({record_files::kRecordId, "file", "link", "duration_sec", "elapsed_sec", "created_at", "updated_at",
          "model", "utterances", "names", "saved_md", "app_md", "compressed", "compressed_bytes",
          "compressed_source_bytes", "compress_tech", "compress_speed", "compress_only"});
    tell({"title", "ai", "num_speakers"});  // the page may not have loaded an old record
    return payload;
}

}  // namespace pipeline
