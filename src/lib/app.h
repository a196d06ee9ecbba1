#pragma once

#include <atomic>

#include "audio_in/monitors.h"
#include "calls/calls.h"
#include "calls/detector.h"
#include "capture/controls.h"
#include "commands/areas.h"
#include "dictation/dictation.h"
#include "hotkeys/hotkeys.h"
#include "lib/arguments.h"
#include "live_asr/live_asr.h"
#include "llm_run/llm_run.h"
#include "pipeline/pipeline.h"
#include "ui_close/ui_close.h"
#include "video_export/video_export.h"
#include "video_stream/video_stream.h"

// The program's long-lived state. It lives until the process ends.
namespace lib {

struct App {
    explicit App(Arguments command_line);

    Arguments arguments;
    std::filesystem::path launch_folder;  // which they are seen from
    pipeline::AppState jobs;
    llm_run::DueSummaries summaries;
    vst_host::Editors plugin_editors;
    live_filters::Previews filter_previews;
    live_asr::LiveAsr live_asr;  // calls and dictation take turns on it
    audio_in::Monitors monitors;
    calls::Calls calls;
    calls::Detector detector;
    video_export::ExportQueue exports;
    video_stream::Playback playback;
    capture::Capture capture;
    capture::Controls controls;
    dictation::Dictation dictation;
    updater::PendingUpdate update;
    ui_close::Coordinator close;
    hotkeys::HotkeyState hotkeys;
    commands::State state;
    commands::Dispatcher dispatcher;
    std::atomic<bool> is_set_up = false;
    std::filesystem::path next_program = base::own_program();  // which a restart begins
};

void join_features(App& app);

void stop_or_capture(App& app);     // the tray's item and the hot key "capture"; blocks
void wind_down(App& app);           // blocks
void wind_down_and_quit(App& app);  // blocks
void wind_down_and_restart(App& app);

std::optional<ui_close::HeldUpdate> take_update(App& app);
bool relaunched_to_tray();  // by an update; true once

// Before anybody reads records; `done` is called on the main thread, at once unless there is much to do.
void mend_history(std::function<void()> done);
// What start-up does once the event loop runs. False: there is no window to show.
bool set_up(App& app);

// Main thread. Looking at the files may take their disk a while, which nobody waits for.
void open_files(App& app, const std::vector<std::string>& urls);
void process_file(App& app, const ContextAction& wanted);
void tray_item_chosen(App& app, const std::string& id);
void note_context_launch();  // a start for one file puts the set-up wizard off

}  // namespace lib
