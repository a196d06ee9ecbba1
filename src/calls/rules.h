#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// What to do about a call in a program, as the settings keep it under "calls". Ids hold dots, so they are
// members of their objects and never part of a dotted key.
namespace calls {

enum class CallRule { ask, audio, video, off };
const char* rule_name(CallRule rule);
std::optional<CallRule> rule_called(std::string_view name);

// A removed program is off; then its own rule holds; a selected one follows the trigger; all others are off.
CallRule rule_for_app(const base::Json& settings, std::string_view id);
std::string default_trigger(const base::Json& settings);  // "ask", "auto", "manual" or "allowlist"
// Unix seconds; nothing when the program isn't snoozed now.
std::optional<int64_t> snoozed_until(const base::Json& settings, std::string_view id);

struct KnownCallApp {
    std::string id, name;
    CallRule rule;
};
// The built-in programs and the user's, without the removed ones; by name.
std::vector<KnownCallApp> known_call_apps(const base::Json& settings);

// Edits for config::change. The ids are normalised.
using AppIds = std::vector<std::string>;
void write_app_rules(base::Json& settings, const AppIds& ids, CallRule rule);  // ends snooze and removal
void remove_apps(base::Json& settings, const AppIds& ids);
void snooze_apps(base::Json& settings, const AppIds& ids, int64_t until);

}  // namespace calls
