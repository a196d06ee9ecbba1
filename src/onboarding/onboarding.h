#pragma once

#include <functional>

#include "base/json.h"
#include "base/result.h"

// The set-up wizard of the first run: what it shows, and its end.
namespace onboarding {

base::OrderedJson status();

// Whatever waited for the wizard starts afterwards (folder watcher, hot keys).
base::Result<> skip(const std::function<void()>& apply_settings);
base::Result<> finish(const std::function<void()>& apply_settings);  // needs models and converter
base::Result<> restart();  // the wizard is due again; the caller stops what has to wait

}  // namespace onboarding
