#include <utility>

#include "base/process.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/plugin_window.h"
#include "vst_host/host/modes.h"
#include "vst_host/host/state_file.h"
#include "vst_host/protocol.h"

namespace vst_host::host {

namespace {

constexpr int64_t kSaveEveryMs = 300;
constexpr int64_t kCompareEveryMs = 1000;

// By its word, or by having gone away.
bool parent_asks_to_close(base::LineReader& parent) {
    using Kind = base::LineReader::Line::Kind;
    const auto line = parent.next({.time = std::chrono::milliseconds(0)});
    return line.kind == Kind::end || base::trim(line.text) == protocol::kClose;
}

// Saves while the user works, so that a crash of the plug-in loses no more than the last moment.
class StateKeeper {
public:
    StateKeeper(Plugin& plugin, fs::path file, const Parent& parent, bool compares)
        : plugin_(plugin),
          file_(std::move(file)),
          parent_(parent),
          compares_(compares),
          snapshot_(compares ? plugin.capture_state() : "") {}

    Result<> turn(bool changed) {
        pending_ |= changed;
        const int64_t quiet = base::steady_millis() - looked_at_;
        if (!(pending_ && quiet > kSaveEveryMs) && !(compares_ && quiet > kCompareEveryMs)) return {};
        pending_ = false;
        looked_at_ = base::steady_millis();
        return save(!compares_);
    }

    Result<> finish() { return save(!compares_ || !base::is_regular_file(file_)); }

private:
    Result<> save(bool even_unchanged) {
        std::string state = plugin_.capture_state();
        if (!even_unchanged && state == snapshot_) return {};
        if (auto saved = save_state_file(file_, state); !saved) return saved;
        snapshot_ = std::move(state);
        parent_.say(protocol::kSaved);
        return {};
    }

    Plugin& plugin_;
    const fs::path file_;
    const Parent& parent_;
    const bool compares_;
    std::string snapshot_;
    int64_t looked_at_ = base::steady_millis();
    bool pending_ = false;
};

}  // namespace

Result<> run_editor(Plugin& plugin, const fs::path& state, const std::string& title, const Parent& parent) {
    auto opened = plugin.open_editor(title);
    if (!opened) return base::pass(opened);
    Editor& editor = **opened;
    StateKeeper keeper(plugin, state, parent, !editor.tells_of_changes());
    editor.window().show();
    parent.say(protocol::kReady);

    base::LineReader orders(parent.input.get(), 64);
    while (!editor.window().closed() && !parent_asks_to_close(orders))
        if (auto kept = keeper.turn(editor.turn()); !kept) return kept;
    editor.turn();  // the user's last move may still be on its way to the plug-in
    return keeper.finish();
}

}  // namespace vst_host::host
