#pragma once

#include <string>
#include <vector>

#include "base/json.h"

// What goes to the makers' backend: bug reports, a sign of life twice a day, votes for plans. A build that
// names no backend sends nothing. All of it may wait for the network.
namespace feedback {

std::string backend_base_url();  // "" when the build names none
bool has_backend();              // with its key

base::Result<std::string> device_id();  // of this installation, for reports and votes; made on first need

void send_usage_ping();  // one, under an id of its own; none before the wizard's end or when the user said no
void report_usage();     // one now and every twelve hours

base::Result<> check_screenshots(const std::vector<std::string>& paths);
// The report is always kept in the data folder. {sent, error}; without a backend also {folder}.
base::Result<base::OrderedJson> send_bug_report(const std::string& text, bool include_logs,
                                                const std::vector<std::string>& screenshots);

base::Result<> set_plan_vote(const std::string& plan_key, bool voted);
base::Result<std::vector<std::string>> fetch_my_plan_votes();
base::Result<base::Json> fetch_plan_votes();  // [{plan_key, votes}]

}  // namespace feedback
