#pragma once

#include <functional>

#include "commands/commands.h"
#include "hotkeys/hotkeys.h"
#include "live_filters/previews.h"
#include "pipeline/pipeline.h"
#include "ui_close/ui_close.h"
#include "updater/updater.h"
#include "vst_host/editors.h"

namespace audio_in {
struct Monitors;
}
namespace calls {
class Calls;
}
namespace capture {
class Capture;
class Controls;
}  // namespace capture
namespace dictation {
class Dictation;
}
namespace video_export {
class ExportQueue;
}
namespace video_stream {
class Playback;
}

namespace commands {

// The long-lived objects that handlers work on. lib owns them; an area that needs another adds it here.
struct State {
    ui_close::Coordinator& close;
    updater::PendingUpdate& update;
    hotkeys::HotkeyState& hotkeys;
    pipeline::AppState& jobs;
    vst_host::Editors& plugin_editors;
    live_filters::Previews& filter_previews;
    audio_in::Monitors& monitors;
    calls::Calls& calls;
    video_export::ExportQueue& exports;
    video_stream::Playback& playback;
    capture::Capture& capture;
    capture::Controls& controls;
    dictation::Dictation& dictation;
};

updater::Work running_work(const State& state);

// Each has a file of its own.
void bind_shell(Binder& bind, State& state);
void bind_updates(Binder& bind, State& state);
void bind_settings(Binder& bind, State& state);
void bind_models(Binder& bind, State& state);
void bind_history(Binder& bind, State& state);
void bind_jobs(Binder& bind, State& state);
void bind_speakers(Binder& bind, State& state);
void bind_filters(Binder& bind, State& state);
void bind_deliveries(Binder& bind, State& state);
void bind_sound(Binder& bind, State& state);
void bind_calls(Binder& bind, State& state);
void bind_screen(Binder& bind, State& state);
void bind_editor(Binder& bind, State& state);
void bind_export(Binder& bind, State& state);
void bind_playback(Binder& bind, State& state);
void bind_dictation(Binder& bind, State& state);
void bind_assistant(Binder& bind, State& state);
void bind_assistant_settings(Binder& bind, State& state);

inline Binder bind_all(State& state) {
    Binder bind;
    for (auto area : {
             bind_shell,
             bind_updates,
             bind_settings,
             bind_models,
             bind_history,
             bind_jobs,
             bind_speakers,
             bind_filters,
             bind_deliveries,
             bind_sound,
             bind_calls,
             bind_screen,
             bind_editor,
             bind_export,
             bind_playback,
             bind_dictation,
             bind_assistant,
             bind_assistant_settings,
         })
        area(bind, state);
    bind.require_all();
    return bind;
}

}  // namespace commands
