#pragma once

#include <atomic>
#include <string>

#include "capture/capture.h"
#include "capture/covers.h"
#include "capture/panel.h"
#include "capture/picker.h"

namespace capture {

// The way from the hot key to a start: the panel, then the picker or the selection of a region, and back. One
// of the three shows at a time. From any thread but the main one.
class Controls {
public:
    explicit Controls(Capture& capture);

    void open_panel();                        // unless a recording runs or is counted down
    Result<> pick(const std::string& kind);   // the panel's targets: "screen", "window", "region"
    bool put_away(const std::string& label);  // the desktop asks to close a window; false: not one of ours

    void click_pick();
    void cancel_pick();

    void select_region(bool from_panel);
    Json region_view(const std::string& label) const;
    void region_began(const std::string& label);  // there is one rectangle for all monitors
    void cancel_region();
    Result<> start_region(const screenrec::Area& area);

    Panel panel;
    Picker picker;

private:
    void show_picker(PickKind kind);
    void start_picked(const ScreenSource& target);
    void back_if_cancelled(const Result<>& started);
    void return_to_panel();
    void release_covers_later();

    Capture& capture_;
    Covers selection_;
    std::atomic<bool> selection_from_panel_ = false;
    std::atomic<int> uses_ = 0;
};

}  // namespace capture
