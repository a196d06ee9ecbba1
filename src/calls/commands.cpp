#include "calls/commands.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "calls/programs.h"
#include "calls/rules.h"
#include "config/config.h"
#include "models/models.h"
#include "platform/programs.h"
#include "shell/shell.h"

namespace calls {

using namespace std::chrono_literals;
using base::Json;

namespace {

constexpr size_t kMostIds = 64, kLongestId = 260;

Json recording_status(const Calls& calls) {
    static const Recording idle;
    auto running = calls.recording();
    const Recording& recording = running ? *running : idle;
    auto detected = calls.detected();
    auto warning = recording.warning();
    return {
        {"recording", running != nullptr},
        {"elapsed_sec",
         running ? running->pauses.active_between(running->origin, calls.services.now()) / 1s : 0},
        {"paused", recording.pauses.paused()},
        {"mic", recording.mic},
        {"app", running ? running->app.name : detected.value_or(CallApp{""}).name},
        {"detected", detected.has_value()},
        {"mode", recording.target.name()},
        {"video_bytes", recording.video_bytes.load()},
        {"audio_fallback", recording.audio_fallback.load()},
        {"note", warning ? Json{{"kind", warning->kind}, {"text", warning->text}} : Json()},
        {"saving", calls.is_saving()},
        {"saved", running ? Json() : calls.last_saved()},
        {"countdown", calls.hooks.countdown()},
    };
}

Json app_rows(const Json& settings) {
    Json rows = Json::array();
    for (const KnownCallApp& app : known_call_apps(settings)) {
        auto until = snoozed_until(settings, app.id);
        rows.push_back({{"exe", app.id},
                        {"title", app.name},
                        {"on", app.rule != CallRule::off},
                        {"rule", rule_name(app.rule)},
                        {"snoozed_until", until ? Json(*until) : Json()}});
    }
    return rows;
}

base::Result<AppIds> normalize_app_ids(const std::vector<std::string>& given) {
    auto too_long = [](const std::string& id) { return base::char_count(id) > kLongestId; };
    if (given.size() > kMostIds || std::ranges::any_of(given, too_long))
        return base::fail("слишком много программ");
    AppIds ids;
    for (const std::string& id : given)
        if (!base::is_blank(id)) ids.push_back(normalize_app_id(id));
    if (ids.empty()) return base::fail("не указана программа");
    return ids;
}

// One program may be known under several ids.
AppIds ids_of(const CallApp& app) {
    AppIds ids{normalize_app_id(app.id)};
    for (const platform::CallProgram& program : platform::call_programs())
        if (program.name == app.name && program.id != ids[0]) ids.emplace_back(program.id);
    return ids;
}

int64_t next_midnight() {
    std::tm time = base::local_time(base::unix_seconds());
    time.tm_mday += 1;
    time.tm_hour = time.tm_min = time.tm_sec = 0;
    time.tm_isdst = -1;
    return std::mktime(&time);
}

base::Result<> snooze_app(Calls& calls, const CallApp& app, const std::string& period) {
    bool never = period == "never";
    auto stored = config::change([&](Json& settings) {
        if (never) return write_app_rules(settings, ids_of(app), CallRule::off);
        snooze_apps(settings, ids_of(app), period == "hour" ? base::unix_seconds() + 3600 : next_midnight());
    });
    if (!stored) return stored;
    if (never) {
        base::log_info("созвон {}: «Не писать никогда» — программа больше не выбрана", app.name);
        calls.set_declined(app.id);
    } else {
        base::log_info("созвон {}: пауза «{}»", app.name, period);
    }
    return {};
}

void put_badge_away(Calls& calls) {
    calls.forget_last_saved();
    if (!calls.is_recording()) calls.badge.hide();
}

}  // namespace

Json settings_reply(const Calls& calls) {
    Json settings = config::load();
    Json reply = recording_status(calls);
    reply.update(
        {{"enabled", config::is_on(settings, "calls.enabled")},
         {"video_rules", true},
         {"trigger", default_trigger(settings)},
         {"only_my_side", config::is_on(settings, "calls.only_my_side")},
         {"app_audio_only", config::is_on(settings, "calls.app_audio_only")},
         {"clean_mic", config::is_on(settings, "calls.clean_mic", true)},
         {"live_filters", config::is_on(settings, "audio.live_filters")},
         {"indicator", base::json_string(base::json_member(settings, "calls"), "indicator", "float")},
         {"known_apps", app_rows(settings)}});
    return reply;
}

base::Result<Json> set_calls_enabled(Calls& calls, bool enabled) {
    auto stored = config::change([&](Json& settings) { config::set(settings, "calls.enabled", enabled); });
    if (!stored) return base::pass(stored);
    if (!enabled) {
        calls.set_detected(std::nullopt);  // nobody will see its end
        if (auto running = calls.recording(); running && running->is_call) calls.stop(running->number);
        if (!calls.is_recording()) calls.badge.hide();
    }
    return settings_reply(calls);
}

base::Result<Json> set_call_rule(Calls& calls, const std::vector<std::string>& given,
                                 const std::string& name) {
    auto rule = rule_called(name);
    if (!rule) return base::fail("неизвестное правило: {}", name);
    auto ids = normalize_app_ids(given);
    if (!ids) return base::pass(ids);
    auto stored = config::change([&](Json& settings) { write_app_rules(settings, *ids, *rule); });
    if (!stored) return base::pass(stored);
    if (rule == CallRule::video) models::ensure_tools_in_background();
    return settings_reply(calls);
}

base::Result<Json> remove_call_app(Calls& calls, const std::vector<std::string>& given) {
    auto ids = normalize_app_ids(given);
    if (!ids) return base::pass(ids);
    auto stored = config::change([&](Json& settings) { remove_apps(settings, *ids); });
    if (!stored) return base::pass(stored);
    return settings_reply(calls);
}

CallApp offered_call(const Calls& calls) {
    const CallApp current = calls.current();
    return current.id.empty() ? calls.detected().value_or(current) : current;
}

base::Result<> start_named(Calls& calls, const std::optional<std::string>& name) {
    if (!name) return calls.start(calls.current());
    CallApp app = offered_call(calls);
    if (app.id.empty() && !base::is_blank(*name)) app.name = *name;
    return calls.start(app);
}

void dismiss(Calls& calls, bool summary) {
    if (summary) {
        if (!calls.forget_last_saved()) return;  // the next call is offered in its place already
    } else if (auto call = calls.detected(); call && !calls.is_recording()) {
        calls.set_declined(call->id);
    }
    put_badge_away(calls);
}

base::Result<> snooze(Calls& calls, const std::string& period) {
    if (period != "hour" && period != "today" && period != "never")
        return base::fail("неизвестный срок паузы");
    if (auto call = calls.detected()) {
        if (auto snoozed = snooze_app(calls, *call, period); !snoozed) return snoozed;
        calls.services.emit("call:settings",
                            settings_reply(calls));  // the badge has changed them, not the page
    }
    put_badge_away(calls);
    return {};
}

void open_history(Calls& calls) {
    put_badge_away(calls);
    shell::show_main_window("кнопка «Открыть» в плашке созвона", Json{{"screen", "history"}});
}

Json mic_processes() {
    auto known = known_call_apps(config::load());
    std::vector<Json> rows;
    for (const auto& [id, holder] : audio_holders())
        if (holder.mic)
            rows.push_back({{"exe", id},
                            {"title", holder.name},
                            {"known", std::ranges::count(known, id, &KnownCallApp::id) > 0}});
    std::ranges::stable_sort(rows, {},
                             [](const Json& row) { return base::lower(base::json_string(row, "title")); });
    return rows;
}

base::Result<std::string> app_id_for_path(const std::string& path) {
    fs::path file = path.substr(0, path.find_last_not_of('/') + 1);
    if (auto program = platform::program_of_file(file); program && !program->id.empty()) return program->id;
    return base::fail(
        "«{}» — не программа: её нет в меню приложений. Выберите её файл запуска или ярлык .desktop.",
        base::file_name(file));
}

}  // namespace calls
