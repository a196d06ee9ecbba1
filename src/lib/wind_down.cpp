#include "lib/wind_down.h"

#include "base/log.h"
#include "base/process.h"
#include "base/threads.h"

namespace lib {

namespace {

using std::chrono::milliseconds;

bool wait_until(const std::function<bool()>& done, milliseconds limit) {
    auto deadline = std::chrono::steady_clock::now() + limit;
    while (!done()) {
        if (std::chrono::steady_clock::now() >= deadline) return false;
        base::sleep_ms(50);
    }
    return true;
}

void end_dictation(const Dictating& dictation, milliseconds limit) {
    if (!dictation.running()) return;
    base::log_info("выход: доигрываю диктовку");
    dictation.stop();
    wait_until([&] { return !dictation.running(); }, limit);
}

void end_recording(const Recordings& recordings, milliseconds limit) {
    if (recordings.stop()) base::log_info("выход: останавливаю запись созвона");
    if (recordings.saved()) return;
    base::log_info("созвон: жду, пока запись ляжет на диск");
    if (!wait_until(recordings.saved, limit))
        base::log_warn("созвон: запись не успела сохраниться за отведённое время — выходим");
}

void await_deliveries(const Delivered& delivered, milliseconds limit) {
    if (delivered()) return;
    base::log_info("выход: жду, пока текст уйдёт в сервисы");
    if (!wait_until(delivered, limit))
        base::log_warn("выход: текст не успел уйти в сервисы за отведённое время");
}

}  // namespace

void wind_down(const EndExports& end_exports, const Dictating& dictation, const Recordings& recordings,
               const Delivered& delivered, const WindDownLimits& limits) {
    if (base::end_background_pauses()) base::log_info("сжатие разморожено перед выходом");
    end_exports(limits.exports);
    end_dictation(dictation, limits.dictation);
    end_recording(recordings, limits.recording);
    await_deliveries(delivered, limits.deliveries);
}

}  // namespace lib
