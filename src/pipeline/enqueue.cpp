#include <algorithm>
#include <ranges>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "models/models.h"
#include "pipeline/arriving.h"
#include "pipeline/compress.h"
#include "pipeline/events.h"
#include "pipeline/file_match.h"
#include "pipeline/job.h"
#include "pipeline/job_record.h"
#include "pipeline/journal.h"
#include "pipeline/recognise.h"
#include "pipeline/worker.h"
#include "platform/volumes.h"
#include "record_files/record_files.h"
#include "shell/shell.h"

namespace pipeline {

namespace {

// What a page needs for the file's row.
base::Json row_of(const QueuedJob& job) {
    base::Json row = {{"key", job.path},
                      {"name", display_name(job.path)},
                      {"mode", mode_of(plan_of(job.action, config::load()))}};
    if (job.chosen.speakers) row["num_speakers"] = *job.chosen.speakers;
    if (job.batch) row["batch"] = *job.batch;
    if (job.awaits != Awaits::turn) row["awaits"] = job.awaits == Awaits::disk ? "disk" : "whole_file";
    return row;
}

void announce(const AppState& state, const QueuedJob& job) {
    base::Json payload = row_of(job);
    if (!job.source.empty()) payload["source"] = job.source;
    state.emit("job:queued", std::move(payload));
}

// How many weren't in work already. Several get the batch stamp.
size_t queue_jobs(AppState& state, std::vector<QueuedJob> jobs, std::optional<int64_t> batch = {}) {
    for (QueuedJob& job : jobs) {
        if (const auto count = state.told_speakers.get(job.path)) job.chosen.speakers = *count;
        if (base::disk_answers(job.path) && base::is_regular_file(job.path))
            job.disk = platform::mount_point(fs::path(job.path).parent_path());
    }
    const size_t added = state.queue.add(std::move(jobs), batch);
    state.unfinished.save(state.queue);
    if (added > 0) ensure_job_worker(state);
    return added;
}

bool queue_job(AppState& state, QueuedJob job) {
    return queue_jobs(state, {std::move(job)}) > 0;
}

// What the user gave himself. The others' files are looked for anew at every start.
bool is_from_user(const std::string& source) {
    return source == "open" || source == "ctx";
}

// By its name alone while its disk doesn't answer: the job looks at it when it does.
bool is_media(const fs::path& file) {
    return shell::is_supported_media(file) && (!base::disk_answers(file) || base::is_regular_file(file));
}

// One file has one key, however the way to it was written.
fs::path plain_path(const fs::path& file) {
    if (std::ranges::find(file, "..") == file.end()) return file.lexically_normal();
    std::error_code problem;
    fs::path folder = fs::canonical(file.parent_path(), problem);  // ".." may lead out of a link
    return problem ? file : folder / file.filename();
}

// Records and pages can't keep such bytes; from a page they come with the replacement character.
bool has_broken_name(const fs::path& file) {
    return !base::is_utf8(file.native()) ||
           (file.native().contains("\uFFFD") && !base::is_regular_file(file));
}

constexpr const char* kIsFolder =
    "папку целиком взять нельзя — откройте её и перетащите файлы, можно все сразу";

std::string refusal_of(const fs::path& file) {
    if (!base::disk_answers(file)) return "диск не отвечает";
    if (has_broken_name(file))
        return "имя файла или папки не в кодировке UTF-8 — переименуйте и добавьте снова";
    if (base::is_folder(file)) return kIsFolder;
    if (!base::is_regular_file(file)) return "файл не найден";
    if (!base::open_file(file) && errno == EPERM)
        return "это ссылка другого пользователя — добавьте сам файл, на который она ведёт";
    if (shell::is_supported_media(file)) return "";
    return file.has_extension() ? "это не аудио и не видео"
                                : "в имени нет расширения вроде .mp3 — переименуйте и добавьте снова";
}

base::Json held_json(const std::string& key, const HeldFiles::File& file) {
    return {{"key", key}, {"name", display_name(key)}, {"refusal", file.refusal}};
}

// True when the file waits for the page instead of going into the queue. What can't be told while its disk
// doesn't answer, its job finds out.
bool hold_if_needed(AppState& state, const QueuedJob& job) {
    const fs::path path = job.path;
    if (!job.may_replace.empty() || state.queue.holds(path) || !base::disk_answers(path)) return false;
    HeldFiles::File file{job.action, refusal_of(path), job.chosen};
    if (file.refusal.empty()) {
        // The record there may be another recording's: the job will ask, or tell what has failed.
        if (!is_whole(state, path) || !find_own_record(state, path)) return false;
        if (!plan_of(job.action, config::load()).recognise || !is_corrected(state, path)) return false;
    }
    hold(state, base::path_text(path), std::move(file));
    return true;
}

// What the user gives now, or the watched folder has got.
QueuedJob given_now(const std::optional<std::string>& action) {
    const base::Json settings = config::load();
    return {.action = action,
            .batch = {},
            .chosen = {base::json_string(settings, "language", "auto"), compression_height(settings)}};
}

// Before they are looked at: a disk may take its time, and the program end meanwhile.
void write_down(AppState& state, const std::vector<std::string>& paths, QueuedJob job, bool again) {
    job.is_arriving = true;
    for (const std::string& path : paths) {
        job.path = plain_path(path);
        if (shell::is_supported_media(path) && !(again && state.unfinished.find_outside(job.path)))
            state.unfinished.add_outside(job);
    }
    state.unfinished.save(state.queue);
}

// Of files that came together with others.
std::string refusal_of_some(const std::vector<fs::path>& files) {
    constexpr size_t kNamed = 3;
    std::string names;
    for (const fs::path& file : files | std::views::take(kNamed))
        names += (names.empty() ? "«" : ", «") + display_name(file) + "»";
    if (files.size() > kNamed) names += fmt::format(" и ещё {}", files.size() - kNamed);
    return fmt::format("не взято: {} — {}", names, refusal_of(files.front()));
}

// Of files of which none was taken. Those that could be used are in work already.
std::string refusal_of_all(const std::vector<fs::path>& refused, size_t usable) {
    if (usable > 0)
        return refused.empty() ? "этот файл уже в работе"
                               : "часть файлов уже в работе, остальные не поддерживаются";
    const bool lacks_extension = refused.size() == 1 && !refused.front().filename().native().contains('.');
    return lacks_extension ? refusal_of_some(refused) : "не найдено поддерживаемых аудио- или видеофайлов";
}

youtube::Hooks link_hooks(AppState& state) {
    return {.emit =
                [&state](const std::string& event, base::Json payload) {
                    // Without a page nobody would hear of it.
                    if (event == "job:error" && !shell::main_window_exists())
                        hold(state, payload["key"], {{}, payload["message"]});
                    state.emit(event, std::move(payload));
                },
            .queue =
                [&state](const std::string& file, const std::string& link) {
                    QueuedJob job = state.unfinished.find_outside(link).value_or(QueuedJob());
                    job.path = file;
                    job.action = "transcribe";
                    state.told_speakers.move(link, file);
                    queue_job(state, std::move(job));
                },
            .in_use =
                [&state](const std::string& file) {
                    return state.queue.holds(file) || state.unfinished.find_outside(file);
                },
            .begun =
                [&state](const std::string& link) {
                    if (state.unfinished.find_outside(link)) return;  // it goes on from the last time
                    QueuedJob job = given_now({});
                    job.path = link;
                    if (const auto count = state.told_speakers.get(link)) job.chosen.speakers = *count;
                    state.unfinished.add_outside(std::move(job));
                    state.unfinished.save(state.queue);
                },
            .ended =
                [&state](const std::string& link) {
                    state.unfinished.drop_outside(link);
                    state.unfinished.save(state.queue);
                }};
}

}  // namespace

void hold(AppState& state, const std::string& key, HeldFiles::File file) {
    base::Json payload = held_json(key, file);
    state.held.put(key, std::move(file));
    state.emit("job:held", std::move(payload));
}

AppState::AppState(Emit emit_event)
    : emit([this, tell = std::move(emit_event)](std::string event, base::Json payload) {
          told.note(event, payload);
          tell(std::move(event), std::move(payload));
      }),
      queue([this](const QueuedJob& job) { announce(*this, job); }),
      links(link_hooks(*this)) {
    models::on_line([this](bool gone) { emit("models:line", {{"gone", gone}}); });
    models::on_installation_end([this] {
        queue.wake();
        if (installation_ended) installation_ended();
    });
}

diar::VoiceBase& SavedVoices::base(const Lock&) {
    const fs::path file = config::data_dir() / "speakers.json";
    // The user may have put a backup back since: what is saved next must not take its voices away. While that
    // goes on, the file may be missing, or half of it.
    const auto now = base::file_stamp(file);
    if (loaded_ && (!now || now == stamp_)) return *loaded_;
    auto read = diar::load_voice_base(file);
    if (!loaded_ || !read.db.embedder.empty()) loaded_ = std::move(read);
    stamp_ = now;
    return *loaded_;
}

base::Result<> SavedVoices::save(const Lock&) {
    stamp_.reset();  // a backup may bring the file back that was read last
    return diar::save_voice_base(*loaded_);
}

const char* why_source_is_gone(const fs::path& file) {
    return youtube::is_download(file) ? "звук этой ссылки уже удалён — скачайте его снова" : kSourceGone;
}

std::string display_name(const std::string& path) {
    if (auto origin = youtube::origin_of(path); origin && !origin->title.empty()) return origin->title;
    std::string name = fs::path(path).filename();
    return name.empty() || name == "." || name == ".." || !base::is_utf8(name) ? "файл" : name;
}

void enqueue_job(AppState& state, const fs::path& given, const std::optional<std::string>& action,
                 const std::string& source) {
    const fs::path file = plain_path(given);
    const bool may_ask = is_from_user(source) || source.starts_with("watch");
    QueuedJob job = may_ask ? given_now(action) : QueuedJob{.action = action, .batch = {}};
    job.path = file;
    job.is_kept = is_from_user(source) || source == "resume";
    job.source = source;
    if (!(may_ask || has_broken_name(file)) || !hold_if_needed(state, job)) {
        if (is_media(file) && queue_job(state, std::move(job)))
            base::log_info("задача: в очередь {} ({})", base::path_text(file), source);
    }
    if (is_from_user(source)) shell::show_main_window("файл из контекст-меню или перетаскиванием");
}

base::Result<> enqueue_paths(AppState& state, const std::vector<std::string>& paths, bool again) {
    const QueuedJob given = given_now(switched_action(config::load()));
    write_down(state, paths, given, again);
    std::vector<QueuedJob> jobs;
    std::vector<fs::path> refused;
    bool any_held = false, any_folder = false;
    for (const std::string& path : paths) {
        const fs::path file = plain_path(path);
        QueuedJob job = state.unfinished.find_outside(file).value_or(given);
        job.path = file;
        job.begun = 0;
        job.is_arriving = false;
        if (!is_media(file) && !has_broken_name(file)) {
            refused.push_back(file);
            any_folder |= base::disk_answers(file) && base::is_folder(file);
        } else if (hold_if_needed(state, job)) {
            any_held = true;
        } else {
            jobs.push_back(std::move(job));
            if (!state.queue.holds(file)) continue;  // it stays in the list
        }
        state.unfinished.drop_outside(file);
    }
    const size_t usable = jobs.size();
    const size_t added = queue_jobs(state, std::move(jobs), base::unix_millis());
    if (any_folder) return base::fail(kIsFolder);
    if (added == 0 && !any_held) return base::fail_text(refusal_of_all(refused, usable));
    return refused.empty() ? base::Result<>() : base::fail_text(refusal_of_some(refused));
}

void resume_jobs_at_start(AppState& state) {
    constexpr int kMostTries = 2;
    for (QueuedJob& job : state.unfinished.outside()) {
        if (job.is_arriving) continue;     // the user is quicker than the start
        if (!job.path.starts_with('/')) {  // a link
            (void)state.links.transcribe_url(job.path, true);
        } else if (job.begun >= kMostTries) {  // every start tells it, until the user decides
            hold(state, job.path,
                 {job.action,
                  "программа уже не раз закрывалась, пока работала с этим файлом. Чтобы попробовать ещё раз, "
                  "добавьте его снова"});
        } else {
            const bool has_begun = is_in_journal(job.path);  // a compression, which is in a list of its own
            if (job.chosen.speakers) state.told_speakers.put(job.path, *job.chosen.speakers);
            job.source = "resume";
            const bool is_silent = !base::disk_answers(job.path);
            if (is_silent || !is_disk_there(job.path) || is_unplugged(job))
                state.queue.set_aside(is_silent ? fs::path(job.path).parent_path() : fs::path(job.path),
                                      Awaits::disk, [path = job.path] { wait_for_disk(path); });
            // Its job would fail before there is a page to hear of it. It stays in the list until then.
            else if (!has_begun && hold_if_needed(state, job))
                continue;
            if (!has_begun) {
                queue_job(state, job);
                continue;
            }
            state.unfinished.drop_outside(job.path);
        }
    }
    state.unfinished.save(state.queue);
}

base::Json queue_snapshot(AppState& state) {
    JobQueue::Snapshot now = state.queue.snapshot();
    base::Json pending = base::Json::array();
    for (const QueuedJob& job : now.waiting) pending.push_back(row_of(job));
    for (const std::string& link : state.links.fetched()) {
        QueuedJob job = state.unfinished.find_outside(link).value_or(QueuedJob());
        job.path = link;
        job.action = "transcribe";
        pending.push_back(row_of(job));
        pending.back()["name"] = link;  // its last part may say nothing
    }
    base::Json snapshot = {{"active", now.running ? row_of(*now.running) : base::Json()},
                           {"pending", std::move(pending)}};
    if (base::Json told = state.told.all(); !told.empty()) snapshot["told"] = std::move(told);
    for (const auto& [key, file] : state.held.all()) snapshot["held"].push_back(held_json(key, file));
    for (const QueuedJob& job : state.unfinished.outside())
        if (auto end = state.ends.get(job.path); end && *end == JobEnd::lacks_models)
            snapshot["lacks_models"].push_back(job.path);
    return snapshot;
}

std::string cancel_job(AppState& state, const std::string& key) {
    base::ScopeGuard save([&] { state.unfinished.save(state.queue); });
    state.unfinished.drop_outside(key);
    state.told_speakers.take(key);
    forget_heard();  // it may be this file's; a running job soon writes its own again
    if (const auto held = state.held.take(key)) {
        if (held->refusal.empty()) state.unsaved.take(key);  // the corrections stay
        state.ends.put(key, held->has_failed ? JobEnd::failed : JobEnd::called_off);
        return "";
    }
    if (state.queue.drop_waiting(key)) {
        state.ends.put(key, JobEnd::called_off);
        remove_from_journal(key);  // it may have been a compression of the last run
        return "queued";
    }
    if (state.links.cancel(key)) return "active";
    auto tell = [&] { Events(state, key).send("job:cancel-requested"); };
    if (state.queue.cancel_running(key, tell)) return "active";
    if (const auto end = state.ends.get(key); end && *end == JobEnd::lacks_models)
        state.ends.put(key, JobEnd::called_off);  // the watched folder would begin it when they come
    return "";
}

void choose_speakers(AppState& state, const std::string& key, int count) {
    count = std::clamp(count, 0, 32);
    if (!state.queue.choose_speakers(key, count))
        if (auto link = state.unfinished.find_outside(key)) {
            link->chosen.speakers = count;
            state.unfinished.add_outside(std::move(*link));
        }
    state.unfinished.save(state.queue);
    auto record = record_files::modify_history_entry(key, [&](base::Json& stored) {
        stored["num_speakers"] = count;
        return true;
    });
    if (!record) base::log_warn("число голосов не записано: {}", record.error().text);
    if (record && *record)
        state.told_speakers.take(key);  // the record tells it now
    else
        state.told_speakers.put(key, count);
}

base::Result<bool> regenerate(AppState& state, const std::string& key, bool replace,
                              const std::string& usual_action) {
    auto held = state.held.take(key);
    const std::string file = present_file(key);
    const bool has_moved = file != key;  // the record goes on under that path
    if (has_moved)
        if (auto found = find_own_record(state, file); !found) return base::pass(found);
    const bool is_gone = !is_media(file) || (has_moved && !record_files::record_id(key).empty());
    if (is_gone || has_moved) state.unfinished.drop_outside(key);  // else each start would ask again
    if (is_gone) {
        state.unfinished.save(state.queue);
        return base::fail_text(why_source_is_gone(key));
    }
    if (has_moved) Events(state, key).send("job:gone");  // the page may have a row in work there
    QueuedJob job{.path = file,
                  .action = usual_action,
                  .batch = {},
                  .chosen = {.language = "", .height = compression_height(config::load())}};
    if (held && replace) {
        job.action = held->action;
        job.chosen = held->chosen;
    }
    if (!replace && hold_if_needed(state, job)) return false;
    if (replace) {
        state.unsaved_edits.take(file);  // there may be later ones
        job.may_replace = text_mark(file);
    }
    if (!queue_job(state, std::move(job))) return base::fail("этот файл уже в работе");
    return true;
}

base::Result<> fetch_sound(AppState& state, const std::string& file) {
    auto record = record_files::load_transcript(file);
    auto link = youtube::normal_link(record ? base::json_string(*record, "link") : "");
    if (!link) return base::fail("у этой записи нет ссылки");
    return state.links.fetch_sound(file, *link);
}

void drop_pipeline(AppState& state) {
    state.models.stale = true;
    if (const auto lock = state.models.try_lock()) state.models.loaded(lock).reset();
}

}  // namespace pipeline
