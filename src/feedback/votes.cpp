#include <algorithm>

#include "base/text.h"
#include "feedback/backend.h"
#include "feedback/feedback.h"

namespace feedback {

namespace {

constexpr std::string_view kPlans[] = {"hw", "dictate", "calls"};
constexpr int kVotedAlready = 409;

// Where there is no backend no id is made either.
base::Result<std::string> voter() {
    auto named = need_backend();
    return named ? device_id() : base::pass(named);
}

std::string own_votes_path(std::string_view first_pair, const std::string& id) {
    return fmt::format("/rest/v1/kv_plan_votes?{}&device_id=eq.{}", first_pair, base::percent_encode(id));
}

base::Result<base::Json> fetch_rows(BackendRequest request) {
    request.wants_answer = true;
    auto body = ask_backend(std::move(request));
    if (!body) return base::pass(body);
    auto rows = base::parse_json(*body);
    if (!rows || !rows->is_array()) return base::fail("ответ сервера не читается");
    return rows;
}

}  // namespace

base::Result<> set_plan_vote(const std::string& plan_key, bool voted) {
    if (std::ranges::count(kPlans, plan_key) == 0) return base::fail("неизвестный пункт планов");
    auto id = voter();
    if (!id) return base::pass(id);
    if (voted)
        return insert_row("kv_plan_votes", {{"plan_key", plan_key}, {"device_id", *id}}, kVotedAlready);
    auto withdrawn =
        ask_backend({.method = "DELETE", .path = own_votes_path("plan_key=eq." + plan_key, *id)});
    if (!withdrawn) return base::pass(withdrawn);
    return {};
}

base::Result<std::vector<std::string>> fetch_my_plan_votes() {
    auto id = voter();
    if (!id) return base::pass(id);
    auto rows = fetch_rows({.method = "GET", .path = own_votes_path("select=plan_key", *id)});
    if (!rows) return base::pass(rows);
    std::vector<std::string> plans;
    for (const base::Json& row : *rows)
        if (const base::Json& plan = base::json_member(row, "plan_key"); plan.is_string())
            plans.push_back(plan);
    return plans;
}

base::Result<base::Json> fetch_plan_votes() {
    auto rows =
        fetch_rows({.path = "/rest/v1/rpc/kv_plan_vote_counts", .type = "application/json", .body = "{}"});
    if (!rows) return rows;
    base::Json counts = base::Json::array();
    for (const base::Json& row : *rows) {
        const base::Json &plan = base::json_member(row, "plan_key"), &votes = base::json_member(row, "votes");
        const bool too_large = votes.is_number_unsigned() && votes.get<uint64_t>() > INT64_MAX;
        if (plan.is_string() && votes.is_number_integer() && !too_large)
            counts.push_back({{"plan_key", plan}, {"votes", votes}});
    }
    return counts;
}

}  // namespace feedback
