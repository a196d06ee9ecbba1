#pragma once

#include <memory>
#include <optional>

#include "base/files.h"
#include "platform/pictures.h"
#include "platform/windows.h"

namespace platform::native {

// The moving picture of a screen or a window, as the desktop casts it by PipeWire: a new one only when
// something has changed, the pointer apart from it. From any thread.
class CastStream {
public:
    // Waits for the first picture. corner: of the screen on the desktop.
    static base::Result<std::unique_ptr<CastStream>> open(base::Fd remote, uint32_t node,
                                                          const Point& corner);
    virtual ~CastStream() = default;

    virtual Size size() const = 0;                     // of what it shows now, in pixels
    virtual std::optional<Point> pointer() const = 0;  // within that; nothing when it is elsewhere

    // At most 30 pictures a second, the first at once. For one watcher at a time, who ends before this.
    // part: of the whole, which is 1 wide and 1 high.
    virtual std::unique_ptr<PictureStream> watch(const Rect& part, int width, int height,
                                                 PictureHandler handler) = 0;
    virtual void end(base::Error reason) = 0;  // no more pictures will come
    virtual bool ended() const = 0;
};

}  // namespace platform::native
