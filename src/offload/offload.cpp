#include "offload/offload.h"

#include "base/log.h"
#include "base/threads.h"

namespace offload {

bool survive(const std::function<void()>& work) {
    if (base::run_guarded("command", work)) return true;
    base::log_warn("фоновая работа команды оборвалась: работа закончилась исключением");
    return false;
}

}  // namespace offload
