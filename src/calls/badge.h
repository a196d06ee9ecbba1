#pragma once

#include <mutex>
#include <optional>

#include "platform/windows.h"

namespace calls {

inline constexpr const char* kBadgeWindow = "call";

bool badge_shows(bool video);  // the user may leave recordings of sound to the tray

// The small window that offers, shows and sums up a recording. Its page follows the events; here it gets its
// size and place. From any thread: the window's work is done on the main one, in the order of the calls.
class Badge {
public:
    enum class Card { offer, saved_sound, saved_video };
    enum class Shape { line, transcript, warning };

    void prepare();  // its page loads, so that it shows at once
    void show_card(Card card);
    void show_recording(bool video);
    void follow_setting(bool video);  // the user has chosen otherwise while it runs
    void reshape(Shape shape);  // of a running recording; a request that comes after its stop is dropped
    void show_saving();
    void hide();

    // A countdown before a screen recording borrows the window; what else wants it meanwhile waits for the
    // end. Set the region and send "countdown:start" first.
    void begin_countdown();
    // Forgets the region, sends "countdown:end" and brings back what showed before. Does nothing when the
    // recording has taken the window over.
    void end_countdown();
    bool counting_down() const;

    // The region that is recorded: the badge is narrow and sits at its frame. A stop forgets it.
    void set_region(std::optional<platform::Rect> region);
    std::optional<platform::Rect> region() const;
    void place_at_region();                         // again, after the region moved
    std::optional<platform::Point> anchor() const;  // where it was last put at the region

private:
    // What the window goes back to after a countdown; without either it hides.
    struct Handover {
        std::optional<platform::Rect> place;
        std::optional<Card> card;
    };
    struct Growth {
        platform::Rect from;
        platform::Point to;
    };

    // Main thread.
    void show(const platform::Size& size, std::optional<platform::Point> position);
    void present(Card card);
    void present_line(bool video);
    void resize(platform::Size size);
    void grow(const platform::Rect& from, platform::Size size);
    platform::Size line_size() const;
    std::optional<platform::Point> position_at_region(platform::Size size);

    std::optional<Handover> handover_;         // these three belong to the main thread
    std::optional<platform::Size> recording_;  // what its page needs, also while it isn't shown
    std::optional<Growth> grown_;

    mutable std::mutex mutex_;
    bool counting_down_ = false;
    std::optional<platform::Rect> region_;
    std::optional<platform::Point> anchor_;
};

// Centred under the region's frame, else above it, else over its lower edge; never outside the area.
platform::Point place_by_region(const platform::Rect& region, platform::Size size,
                                const platform::Rect& area);
// Upwards, and away from the area's edges: as far from them as it stood, or the usual distance.
platform::Point place_grown(const platform::Rect& from, platform::Size size, const platform::Rect& area);

}  // namespace calls
