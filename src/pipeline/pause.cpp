#include <mutex>

#include "base/log.h"
#include "base/process.h"
#include "pipeline/pipeline.h"

namespace pipeline {

namespace {

std::mutex pause_mutex;
uint32_t pauses = 0;

}  // namespace

bool pause_compression() {
    std::lock_guard lock(pause_mutex);
    bool runs = base::pause_background_children() > 0;
    if (++pauses == 1 && runs) base::log_info("сжатие на паузе: считаем то, что важнее");
    return runs;
}

void resume_compression() {
    std::lock_guard lock(pause_mutex);
    if (pauses == 0 || --pauses > 0) return;
    if (base::resume_background_children() > 0) base::log_info("сжатие продолжено");
}

bool compression_paused() {
    std::lock_guard lock(pause_mutex);
    return pauses > 0;
}

bool unfreeze_compression() {
    std::lock_guard lock(pause_mutex);
    bool was_paused = pauses > 0;
    pauses = 0;
    return base::resume_background_children() > 0 && was_paused;
}

}  // namespace pipeline
