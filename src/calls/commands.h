#pragma once

#include "calls/calls.h"

// What the pages ask about calls. They may wait: never on the main thread.
namespace calls {

// What the badge shows now, and how calls are set up. Also the answer of the three commands that change that.
base::Json settings_reply(const Calls& calls);
base::Result<base::Json> set_calls_enabled(Calls& calls, bool enabled);
base::Result<base::Json> set_call_rule(Calls& calls, const std::vector<std::string>& ids,
                                       const std::string& rule);
base::Result<base::Json> remove_call_app(Calls& calls, const std::vector<std::string>& ids);

// Whom the badge's buttons record: the call that the user is in, else the one that it still offers.
CallApp offered_call(const Calls& calls);
base::Result<> start_named(Calls& calls, const std::optional<std::string>& name);  // by the badge
void dismiss(Calls& calls, bool summary);                        // else the offer: the answer is no
base::Result<> snooze(Calls& calls, const std::string& period);  // "hour", "today" or "never"
void open_history(Calls& calls);

base::Json mic_processes();  // the programs that hold the microphone
base::Result<std::string> app_id_for_path(const std::string& path);

}  // namespace calls
