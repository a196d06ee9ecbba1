#pragma once

#include <memory>

#include "config/config.h"

namespace config {

std::shared_ptr<const Hooks> hooks();  // never null

}  // namespace config
