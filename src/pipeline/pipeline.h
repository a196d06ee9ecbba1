#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "asr/asr.h"
#include "base/files.h"
#include "base/json.h"
#include "base/result.h"
#include "base/time.h"
#include "diar/diar.h"
#include "pipeline/held_files.h"
#include "pipeline/lines.h"
#include "pipeline/queue.h"
#include "pipeline/recent_files.h"
#include "pipeline/told.h"
#include "pipeline/unfinished.h"
#include "platform/emit.h"
#include "youtube/youtube.h"

// Media files become records of the history: a queue, one thread that works it off, and what may be done with
// a record's speakers afterwards. Everything may be called from any thread.
namespace pipeline {

namespace fs = std::filesystem;
using platform::Emit;

inline constexpr const char* kSourceGone = "исходный файл не найден — возможно, перемещён";
const char* why_source_is_gone(const fs::path& file);  // that, or what became of a link's sound
// Whether the record's times don't fit what lies under its file's path now: recorders use names again, and a
// disk is mounted where another one was. A file that only got other tags or another loudness still fits.
bool is_source_replaced(const base::Json& record);

// Marks the record of a call whose sound, or some of it, is still to be transcribed. Beside it stands how
// many starts of the program have tried that.
inline constexpr const char *kTextPending = "text_pending", *kTextTried = "text_tries";

// The models that stay loaded between jobs.
struct LoadedPipeline {
    asr::ModelChoice choice;
    std::shared_ptr<asr::AsrEngine> engine;       // calls and dictation may use it, too
    std::optional<diar::SpeakerModels> speakers;  // loaded when first needed
};
class PipelineSlot {
public:
    using Lock = std::unique_lock<std::mutex>;  // held by whoever uses the models
    Lock lock() { return Lock(mutex_); }
    Lock try_lock() { return {mutex_, std::try_to_lock}; }
    std::optional<LoadedPipeline>& loaded(const Lock&) { return loaded_; }

    std::atomic<bool> stale = false;  // another model was chosen or one was removed

private:
    std::mutex mutex_;
    std::optional<LoadedPipeline> loaded_;
};

// What a recognition leaves behind, so that the speakers can be told apart anew without it.
struct Recognised {
    asr::Segments words;
    float duration_sec = 0;
    std::optional<diar::FileVoices> voices;
};

// A finished recognition on its way into the history.
struct NewTranscript {
    Lines lines;
    std::vector<std::string> names;
    bool is_corrected = false;               // names or lines are what the user has made of them
    std::vector<diar::Embedding> centroids;  // of the named
    float duration_sec = 0;
    float elapsed_sec = 0;
    uint64_t created_at = 0;
    std::string model, language;
    std::optional<int64_t> batch;
    std::optional<int> speakers;               // how many there are, as the user has told it for this run
    bool is_first = true;                      // of its file; else the record is there, or was deleted
    base::Json source = base::Json::object();  // what the recording is known by, from before it was read
    asr::ModelChoice choice;
    std::optional<diar::CallVoices> call;  // when the lines are those of a call's two sides
};

// What the calls know of their tracks.
using HearPhrase = std::function<base::Result<asr::Segments>(std::vector<float> phrase,
                                                             const std::shared_ptr<asr::Speaker>& speaker)>;
using TellLine = std::function<void(const base::Json& line)>;  // as "call:line" has it
struct CallTracks {
    // All phrases of both sides, as lost ones; nothing when only their mix is left. Of a long call this takes
    // a while.
    std::function<std::optional<diar::CallVoices>(const fs::path& recording, const base::CancelFlag& cancel)>
        find_phrases;
    // Recognises the lost phrases and puts them where they belong. What fails again stays lost.
    std::function<void(const fs::path& recording, diar::CallVoices& call, const HearPhrase& hear,
                       const TellLine& tell)>
        hear_lost;
};

class SavedVoices {
public:
    using Lock = std::unique_lock<std::mutex>;  // never held together with the history lock
    Lock lock() { return Lock(mutex_); }
    diar::VoiceBase& base(const Lock&);  // as the disk has them
    base::Result<> save(const Lock&);

private:
    std::mutex mutex_;
    std::optional<diar::VoiceBase> loaded_;
    std::optional<base::FileStamp> stamp_;  // of its file
};

// A recording of a call or the screen whose sound may be transcribed like any other file.
struct CallFile {
    std::string app, app_id;
    std::optional<std::string> video;
};

struct FirstLook {
    base::FileStamp stamp;  // since then it is the same
    int64_t at = 0;
};

// How a job ended.
enum class JobEnd {
    done,
    deleted,       // the user has deleted its record meanwhile
    asks_first,    // he has corrected the text that it would replace
    called_off,    // by the user, whoever had begun it
    failed,        // and would again
    may_pass,      // it failed as the disk was full, say, or the drive unplugged
    lacks_models,  // until they are there
};

// What is still known of the last recordings, by their path.
struct Memories {
    // The disk didn't take them, or the user is asked first: another try needn't recognise again.
    RecentFiles<NewTranscript> unsaved;
    RecentFiles<Recognised> recognised;
    RecentFiles<std::vector<diar::Embedding>> speaker_centroids;  // by the speaker's index
    RecentFiles<std::vector<std::string>> names_before;           // the page's last edit of a record's names
    RecentFiles<bool> unsaved_edits;  // the disk refused them: only the page has them
    RecentFiles<int> told_speakers;   // how many there are, for the file's next job

    void move_memories(const std::string& from, const std::string& to) {
        auto& [texts, words, voices, names, edits, counts] = *this;  // compiles only with all of them
        [&](auto&... known) { (known.move(from, to), ...); }(texts, words, voices, names, edits, counts);
    }
};

// The state of the jobs, and of the files and voices that they leave behind. The program has one.
struct AppState : Memories {
    explicit AppState(Emit emit);

    Emit emit;
    Told told;
    // Set at start, called on any thread: models were installed, and a record has got its text.
    std::function<void()> installation_ended;
    std::function<void(const std::string& key)> text_ready = [](const auto&) {};
    CallTracks call_tracks;  // set at start, too
    JobQueue queue;
    UnfinishedJobs unfinished;
    std::atomic<bool> delivers = false;  // a saved text, which the next start wouldn't do
    std::once_flag worker_started;
    const base::Clock* clock = &base::steady_clock();  // of the models' idle time and of the looks below
    HeldFiles held;
    RecentFiles<JobEnd, 10'000> ends;          // for the watched folder, and of what waits for models
    RecentFiles<FirstLook, 1000> first_looks;  // at files that somebody may still write
    PipelineSlot models;
    RecentFiles<std::string> found_names;  // before the user gave others, by "record#speaker"
    SavedVoices voices;
    youtube::LinkJobs links;
    std::atomic<uint64_t> watcher_generation = 0;
    RecentFiles<CallFile> call_files;
};

// ---- The queue

// Files that came from elsewhere than the main page; a file that isn't there, isn't media or is in work
// already is left out. Sources: "ctx", "open", "resume", "watch", "watch-catchup", "оборванный созвон"; only
// what the user opens himself shows the window.
// All but resumed work is held ("job:held") when it can't be used or would replace a record that the user
// corrected; the page answers with cancel_job, or with regenerate and `replace`.
void enqueue_job(AppState& state, const fs::path& file, const std::optional<std::string>& action,
                 const std::string& source);
// For what the switches ask for now; again: what waits for a model, say, goes on as it was asked for.
base::Result<> enqueue_paths(AppState& state, const std::vector<std::string>& paths, bool again = false);
void resume_jobs_at_start(AppState& state);  // that the last run left behind, but for the two lists below
base::Json queue_snapshot(AppState& state);
std::string cancel_job(AppState& state, const std::string& key);  // "queued", "active" or ""
// How many speakers the file or link has, told while it waits or is worked on; 0: as many as are found.
void choose_speakers(AppState& state, const std::string& key, int count);
// False: held.
base::Result<bool> regenerate(AppState& state, const std::string& key, bool replace,
                              const std::string& usual_action = "transcribe");
// Of a link's record, whose sound isn't kept for long; see youtube::LinkJobs.
base::Result<> fetch_sound(AppState& state, const std::string& file);
void drop_pipeline(AppState& state);  // the models are loaded anew for the next job
std::string display_name(const std::string& path);

// ---- Speakers of a record

// Tells the speakers of a transcribed file apart anew. True when all of it had to be queued again.
base::Result<bool> rediarize(AppState& state, const std::string& file, std::optional<int64_t> count);
// Names a speaker and remembers his voice, which may first have to be heard in the recording. A number in
// place of a name ("Спикер 2") makes the program forget it. Answers in how many other records he was
// recognised.
base::Result<uint32_t> rename_speaker(AppState& state, const std::string& key, uint32_t speaker,
                                      const std::string& name);
// Those of the speakers that the file's record has now.
void remember_speaker_embeddings(AppState& state, const std::string& file,
                                 std::vector<diar::Embedding> centroids);
// An edit of a record that may take a speaker out: the others keep the voices that are remembered for them.
// save answers the record as written.
base::Result<> save_speakers(AppState& state, const std::string& key, const std::vector<std::string>& names,
                             const std::function<base::Result<base::Json>()>& save);
Lines heard_words(const AppState& state,
                  const std::string& file);  // one by one; none once they are forgotten

base::Json list_speakers(AppState& state);
// In all records, too; answers in how many. Nothing, and nothing has changed, when somebody has the new name
// already: the two become one for good, so the user has to say that they are the same person.
base::Result<std::optional<uint32_t>> rename_saved_speaker(AppState& state, const std::string& old_name,
                                                           const std::string& new_name, bool same_person);
base::Result<> delete_saved_speaker(AppState& state, const std::string& name);
// A saved voice knows the records that it comes from by their ids, which hold the names of files.
void forget_deleted_records(SavedVoices& voices);

// Renders the Markdown copies of a record anew. Doesn't wait long for a folder that doesn't answer: its
// copies are written when it does. Not under a lock.
base::Result<> refresh_copies(const base::Json& record);
void refresh_copies(const AppState& state, const base::Json& record);  // and tells the page what went wrong

// ---- Compression

void resume_compressions_at_start(AppState& state);

// ---- The watched folder

void watch_restart(AppState& state);         // what lies in the folder counts as seen
void watch_from_last_time(AppState& state);  // at start: what came meanwhile is taken, too
void stop_watching(AppState& state);

// A file that the program wrote itself and that nobody wants transcribed or compressed.
void note_own_output(const fs::path& file);
bool is_own_output(const fs::path& file);

}  // namespace pipeline
