#include "platform/identity.h"

namespace platform {

const char* const kVersion = KORVEL_VERSION;

}  // namespace platform
