#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "calls/badge.h"
#include "calls/recording.h"
#include "calls/services.h"

namespace pipeline {
struct AppState;
}

// Every recording, of a call or of the screen, starts and stops here. One runs at a time; those before it may
// still be on their way to the disk. Beside this header: detector.h notices calls, rules.h says what to do
// about them, commands.h answers the pages.
namespace calls {

struct Ending;

// For the windows that go with a recording. Called in the order of the changes, while no other change can
// happen: they return at once and don't start, pause or stop.
struct Listener {
    std::function<void(const Recording&)> started = [](auto&) {};
    std::function<void(bool paused)> paused = [](bool) {};
    std::function<void()> stopped = [] {};  // also by a stop that found nothing running
};

// A call that the detector has noticed. Its recording begins with what was said since its first word, as far
// as that was heard; the one of the last call, if it runs, ends where that call did.
struct NoticedCall {
    Instant first_word;
    std::optional<uint64_t> last{};                      // the number of that recording
    std::shared_ptr<const audio_in::PauseList> mutes{};  // until the recording begins, which may take a while
};

// What the screen's features, which stand above, do for the calls.
struct ScreenHooks {
    // Films the program's window or the screen, or else records the sound alone and says why.
    std::function<void(const CallApp&, const std::optional<NoticedCall>&)> start_call_with_video;
    // At start, for a record that waits for its video: the members for finish_video_in_history.
    std::function<base::Json(const base::Json& record)> recover_pending_video;
    // At start, for an interrupted record that has the member "video": mends the record, answers the video.
    std::function<std::optional<std::string>(const base::Json& record)> recover_interrupted_video;
    // The countdown before a recording, or null.
    std::function<base::Json()> countdown = [] { return base::Json(); };
    // The user chooses what to film, or it is counted down.
    std::function<bool()> about_to_film = [] { return false; };
};

// The switches of the screen recording's settings.
struct RecordingPrefs {
    bool countdown, region_instant, system_audio, mic, camera, open_editor, one_file;
};
RecordingPrefs recording_prefs(const base::Json& settings);
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(RecordingPrefs, countdown, region_instant, system_audio, mic, camera,
                                   open_editor, one_file)

// From any thread, but start, stop and set_paused wait for a start that is opening its microphone: never on
// the main thread.
class Calls {
public:
    Calls(pipeline::AppState& jobs, Services services);
    ~Calls();  // stops, and waits until all is on the disk

    base::Result<> start(const CallApp& app, bool is_call = true, std::optional<VideoOptions> video = {},
                         const std::optional<NoticedCall>& noticed = {});
    // While a program may be starting a call that is recorded unasked: hears it already, and writes nothing.
    void listen_ahead(bool wanted);
    // Doesn't wait for the files. With a number only that recording is meant; its sound may go on for the
    // next one, as after listen_ahead. False: it wasn't running.
    bool stop(std::optional<uint64_t> number = std::nullopt, bool listens_on = false);
    base::Result<> set_paused(bool paused);

    bool is_recording() const;                     // or starting
    bool is_active() const;                        // or one is still being finished
    bool is_saving() const;                        // the last one is stopped and its summary still to come
    std::shared_ptr<Recording> recording() const;  // the running one, or null

    // The tray's items and the hot keys; failures go to the log.
    void start_from_tray();  // stops what runs, else records the detected call
    void toggle_pause();
    void start_with_video(const CallApp& app, const std::optional<NoticedCall>& noticed = {}) const {
        hooks.start_call_with_video(app, noticed);
    }

    // The call that the detector sees, and the program whose call the user doesn't want recorded.
    std::optional<CallApp> detected() const;
    void set_detected(std::optional<CallApp> app, CallApp current = {});
    // Who starts a recording by hand means the call that he is in, if any: it may have begun a second ago,
    // while the detected one is over and only about to be forgotten.
    CallApp current() const;
    std::optional<std::string> take_declined();
    void set_declined(std::string id);

    // Asks on the badge. The summary of a recording that is still being saved won't cover the question. One
    // that is heard already is recorded from its first word on, too, when the user says yes.
    void offer(const CallApp& app, const std::optional<NoticedCall>& heard);

    // The summary of the last recording for a minute after it was saved, and an error until it is put away.
    base::Json last_saved() const;
    bool forget_last_saved();  // false: there was none

    // The record that the editor shall open. It waits here because the main page may not be up yet.
    void request_editor(std::string key);
    std::optional<std::string> take_editor_request();

    // At start: what the end of the last run interrupted is mixed, marked and queued. May take minutes.
    void recover_recordings();
    // When another folder for videos was chosen, too: theirs may have gone. May take minutes.
    void assemble_waiting_videos();
    // Videos whose folder was missing are assembled as soon as it is back: its disk may be plugged in again.
    void await_folders(std::set<fs::path> folders);
    // When a model has come: queues the recordings that had none.
    void transcribe_waiting();

    pipeline::AppState& jobs;
    const Services services;
    Badge badge;
    // Set at start, before other threads run.
    std::vector<Listener> listeners;
    ScreenHooks hooks;

private:
    struct Job;
    // Where the sound of a recording begins.
    struct Beginning {
        std::optional<Instant> instant{};      // missing: when all is ready
        Ears ears{};                           // which have heard it
        std::vector<audio_in::Pause> mutes{};  // until now
    };
    Beginning beginning_of(const NoticedCall& call);
    base::Result<> begin(const CallApp& app, bool is_call, std::optional<VideoOptions> video,
                         const Beginning& beginning);
    void end(const std::shared_ptr<Recording>& running, bool by_hand = false);
    std::shared_ptr<Recording> plan(const CallApp& app, bool is_call,
                                    const std::optional<VideoOptions>& video, const Beginning& beginning);
    base::Result<> launch(std::shared_ptr<Recording> recording, std::optional<VideoOptions> video);
    void announce(const Recording& recording, base::Json record);
    void run(Job& job);
    Ending record(Job& job);
    void wait_for_change();
    void show_end(const Recording& recording, std::optional<base::Json> summary);
    bool is_ours(const std::string& key) const;
    bool some_folder_is_back();

    std::mutex assembly_mutex_;
    std::mutex change_mutex_;  // held through a start, pause or stop, so that their news keep their order
    Beginning ahead_;          // what is heard of a call that may come; locked by the changes, as the next
    std::pair<CallApp, std::optional<NoticedCall>> offered_;
    mutable std::mutex mutex_;  // of the members below; never held for long
    std::condition_variable finished_;
    bool starting_ = false, saving_ = false;
    size_t unfinished_ = 0;
    std::shared_ptr<Recording> recording_;
    std::weak_ptr<Recording> latest_;  // running or not
    std::set<std::string> keys_;       // of all recordings of this run
    std::optional<CallApp> detected_;
    CallApp current_;
    std::optional<std::string> declined_, editor_request_;
    base::Json last_saved_;
    Instant saved_at_;

    std::mutex folders_mutex_;  // of the next two
    std::set<fs::path> awaited_folders_;
    std::optional<base::Thread> folder_watch_;  // ends before all it uses
};

// Puts the end of a video's assembly into its record, then announces the one file or asks for the editor. The
// marks "video_pending" and "video_planned" go unless the members bring them again; a null member is removed.
// Answers whether the editor opens: not when the user has gone on to write elsewhere since the stop.
bool finish_video_in_history(Calls& calls, const std::string& key, const base::Json& members,
                             Instant stopped);

}  // namespace calls
