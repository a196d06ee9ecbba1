#include "config/hooks.h"

#include <mutex>

namespace config {

namespace {
std::mutex hooks_mutex;
auto joined = std::make_shared<const Hooks>();
}  // namespace

void set_hooks(Hooks hooks) {
    std::lock_guard lock(hooks_mutex);
    joined = std::make_shared<const Hooks>(std::move(hooks));
}

std::shared_ptr<const Hooks> hooks() {
    std::lock_guard lock(hooks_mutex);
    return joined;
}

void drop_pipeline() {
    if (const auto& drop = hooks()->drop_pipeline) drop();
}

}  // namespace config
