#include "calls/rules.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "calls/programs.h"
#include "platform/programs.h"

namespace calls {

using base::Json;

namespace {

constexpr const char* kRuleNames[] = {"ask", "audio", "video", "off"};

// A member of "calls"; an empty one where it is missing or of another kind.
const Json& object_in(const Json& settings, const char* name) {
    static const Json none = Json::object();
    const Json& member = base::json_member(base::json_member(settings, "calls"), name);
    return member.is_object() ? member : none;
}

template <class Change>
bool lists(const Json& settings, const char* name, const std::string& id, Change change) {
    const Json& list = base::json_member(base::json_member(settings, "calls"), name);
    return list.is_array() && std::any_of(list.begin(), list.end(), [&](const Json& item) {
               return item.is_string() && change(item.get<std::string>()) == id;
           });
}

bool is_removed(const Json& settings, const std::string& id) {
    return lists(settings, "removed", id, normalize_app_id);
}

bool is_selected(const Json& settings, const std::string& id) {
    bool selected = false;
    for (const auto& [key, value] : object_in(settings, "apps").items())
        if (value.is_boolean() && normalize_app_id(key) == id) selected = value;
    return selected;
}

bool is_future(const Json& time) {
    return time.is_number_integer() && time.get<int64_t>() > base::unix_seconds();
}

// The member of "calls", made anew where it isn't of the wanted kind.
Json& edit(Json& settings, const char* name, const Json& empty = Json::object()) {
    Json& calls = settings["calls"];
    if (!calls.is_object()) calls = Json::object();
    if (calls[name].type() != empty.type()) calls[name] = empty;
    return calls[name];
}

void set_rule(Json& settings, const std::string& id, CallRule rule) {
    edit(settings, "rules")[id] = rule_name(rule);
    edit(settings, "apps")[id] = rule != CallRule::off;
}

}  // namespace

const char* rule_name(CallRule rule) {
    return kRuleNames[static_cast<size_t>(rule)];
}

std::optional<CallRule> rule_called(std::string_view name) {
    auto found = std::ranges::find(kRuleNames, name);
    if (found == std::end(kRuleNames)) return std::nullopt;
    return static_cast<CallRule>(found - kRuleNames);
}

CallRule rule_for_app(const Json& settings, std::string_view given_id) {
    std::string id = normalize_app_id(given_id);
    if (is_removed(settings, id)) return CallRule::off;
    if (const Json& rules = object_in(settings, "rules"); rules.contains(id))
        return rule_called(base::json_string(rules, id.c_str())).value_or(CallRule::ask);
    std::string trigger = default_trigger(settings);
    if (!is_selected(settings, id) || trigger == "manual") return CallRule::off;
    bool records =
        trigger == "auto" || (trigger == "allowlist" && lists(settings, "allowlist", id, base::lower));
    return records ? CallRule::audio : CallRule::ask;
}

std::string default_trigger(const Json& settings) {
    std::string trigger = base::json_string(base::json_member(settings, "calls"), "trigger");
    return trigger == "auto" || trigger == "manual" || trigger == "allowlist" ? trigger : "ask";
}

std::optional<int64_t> snoozed_until(const Json& settings, std::string_view id) {
    const Json& until = base::json_member(object_in(settings, "snooze"), normalize_app_id(id).c_str());
    return is_future(until) ? std::optional(until.get<int64_t>()) : std::nullopt;
}

std::vector<KnownCallApp> known_call_apps(const Json& settings) {
    std::vector<KnownCallApp> apps;
    auto add = [&](std::string_view given_id) {
        std::string id = normalize_app_id(given_id);
        if (!is_removed(settings, id) && std::ranges::count(apps, id, &KnownCallApp::id) == 0)
            apps.push_back({id, call_app_name(id), rule_for_app(settings, id)});
    };
    for (const platform::CallProgram& program : platform::call_programs()) add(program.id);
    for (const auto& [id, selected] : object_in(settings, "apps").items())
        if (selected.is_boolean()) add(id);
    for (const auto& [id, rule] : object_in(settings, "rules").items()) add(id);
    std::ranges::stable_sort(apps, {}, [](const KnownCallApp& app) { return base::lower(app.name); });
    return apps;
}

void write_app_rules(Json& settings, const AppIds& ids, CallRule rule) {
    for (const std::string& id : ids) {
        set_rule(settings, id, rule);
        if (object_in(settings, "snooze").contains(id)) edit(settings, "snooze").erase(id);
        if (!is_removed(settings, id)) continue;
        std::erase_if(edit(settings, "removed", Json::array()).get_ref<Json::array_t&>(),
                      [&](const Json& item) {
                          return item.is_string() && normalize_app_id(item.get<std::string>()) == id;
                      });
    }
}

void remove_apps(Json& settings, const AppIds& ids) {
    for (const std::string& id : ids) {
        set_rule(settings, id, CallRule::off);
        if (!is_removed(settings, id)) edit(settings, "removed", Json::array()).push_back(id);
    }
}

void snooze_apps(Json& settings, const AppIds& ids, int64_t until) {
    auto& snoozes = edit(settings, "snooze").get_ref<Json::object_t&>();
    std::erase_if(snoozes, [](const auto& snooze) { return !is_future(snooze.second); });
    for (const std::string& id : ids) snoozes[id] = until;
}

}  // namespace calls
