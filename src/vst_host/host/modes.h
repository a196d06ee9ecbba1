#pragma once

#include "base/files.h"
#include "vst_host/host/plugin.h"

// The jobs that the child does with a started plug-in.
namespace vst_host::host {

// The pipes to and from the parent. They are moved away from the standard descriptors before a plug-in is
// loaded, so that what it prints goes to standard error and what it reads isn't the sound.
struct Parent {
    static Parent take_standard_streams();
    void say(std::string_view word,
             std::string_view rest = {}) const;  // a line; a parent that is gone is no error

    base::Fd input, output;
};

// Both give out exactly as many frames as came in, and in step with them.
Result<> render_file(Plugin& plugin, const fs::path& from, const fs::path& to, const Parent& parent);
Result<> stream_audio(Plugin& plugin, const Parent& parent);

// Keeps the state file up to date until the user or the parent closes the window.
Result<> run_editor(Plugin& plugin, const fs::path& state, const std::string& title, const Parent& parent);

}  // namespace vst_host::host
