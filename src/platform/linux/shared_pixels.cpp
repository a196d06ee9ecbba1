#include "platform/linux/shared_pixels.h"

#include <sys/ipc.h>
#include <sys/mman.h>
#include <sys/shm.h>

namespace platform::native {

bool SharedPixels::reserve(size_t size) {
    if (size <= size_) return true;
    release();
    int id = ::shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (id < 0) return false;
    // The place comes from mmap: only so ThreadSanitizer forgets who has used it before.
    void* place = ::mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    void* memory = ::shmat(id, place, SHM_REMAP);
    if (memory != reinterpret_cast<void*>(-1)) {
        memory_ = static_cast<uint8_t*>(memory);
        segment_ = xcb_generate_id(server_.get());
        auto cookie = xcb_shm_attach_checked(server_.get(), segment_, static_cast<uint32_t>(id), 0);
        if (!Answer<xcb_generic_error_t>(xcb_request_check(server_.get(), cookie))) size_ = size;
    } else {
        ::munmap(place, size);
    }
    ::shmctl(id, IPC_RMID, nullptr);  // goes with its last user
    return size_ == size;
}

void SharedPixels::release() {
    if (!memory_) return;
    xcb_shm_detach(server_.get(), segment_);
    ::shmdt(memory_);
    memory_ = nullptr;
    size_ = 0;
}

bool SharedPixels::read(xcb_drawable_t drawable, const Box& box) {
    if (!reserve(static_cast<size_t>(box.width) * static_cast<size_t>(box.height) * 4)) return false;
    auto cookie =
        xcb_shm_get_image(server_.get(), drawable, static_cast<int16_t>(box.x), static_cast<int16_t>(box.y),
                          static_cast<uint16_t>(box.width), static_cast<uint16_t>(box.height), ~0u,
                          XCB_IMAGE_FORMAT_Z_PIXMAP, segment_, 0);
    return Answer<xcb_shm_get_image_reply_t>(xcb_shm_get_image_reply(server_.get(), cookie, nullptr)) !=
           nullptr;
}

}  // namespace platform::native
