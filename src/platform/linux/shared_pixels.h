#pragma once

#include <xcb/shm.h>

#include "platform/linux/x11.h"

namespace platform::native {

// Memory that the display server writes pixels into. Ends before its server.
class SharedPixels {
public:
    explicit SharedPixels(XServer& server) : server_(server) {}
    ~SharedPixels() { release(); }
    SharedPixels(const SharedPixels&) = delete;

    bool read(xcb_drawable_t drawable, const Box& box);  // false when it has gone or is smaller
    uint8_t* bytes() const { return memory_; }           // rows of the box, four bytes a pixel

private:
    bool reserve(size_t size);
    void release();

    XServer& server_;
    uint8_t* memory_ = nullptr;
    xcb_shm_seg_t segment_ = 0;
    size_t size_ = 0;
};

}  // namespace platform::native
