#include "onboarding/onboarding.h"

#include <atomic>

#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"
#include "models/models.h"
#include "platform/identity.h"
#include "platform/machine.h"

namespace onboarding {

namespace {

base::Result<> store_completed(bool completed) {
    return config::change([&](base::Json& document) {
        config::set(document, "onboarding.completed", completed);
        config::set(document, "onboarding.version", completed ? platform::kVersion : "");
    });
}

}  // namespace

base::OrderedJson status() {
    base::Json settings = config::load();
    std::string processor = platform::processor_name();
    const base::Json* device = config::find(settings, "model.device");
    return {
        {"needed", config::is_first_run(settings)},
        {"returning", config::is_on(settings, "onboarding.completed")},
        {"components", models::models_status()},
        {"gpu", {{"name", processor}, {"available", !processor.empty()}}},
        {"device", device && device->is_string() ? device->get<std::string>() : "auto"},
        {"platform", "linux"},
    };
}

base::Result<> skip(const std::function<void()>& apply_settings) {
    if (auto stored = store_completed(true); !stored) return stored;
    base::log_info("первый запуск: мастер закрыт, настройка отложена");
    apply_settings();
    return {};
}

base::Result<> finish(const std::function<void()>& apply_settings) {
    static std::atomic<bool> finishing = false;
    if (finishing.exchange(true)) return base::fail("Уже завершаем настройку");
    base::ScopeGuard lower([] { finishing = false; });
    constexpr auto kNeeded = models::kSpeechModel | models::kSpeakerModels | models::kConverter;
    if ((models::components_status() & kNeeded) != kNeeded) return base::fail("Компоненты ещё не готовы");
    if (auto stored = store_completed(true); !stored) return stored;
    base::log_info("первый запуск: мастер пройден");
    apply_settings();
    return {};
}

base::Result<> restart() {
    return store_completed(false);
}

}  // namespace onboarding
