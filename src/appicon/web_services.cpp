#include "appicon/web_services.h"

#include <algorithm>
#include <utility>

namespace appicon {

std::string_view domain_of(std::string_view program) {
    static constexpr std::pair<std::string_view, std::string_view> kDomains[] = {
        {"zoom.exe", "zoom.us"},
        {"us.zoom.xos", "zoom.us"},
        {"cpthost.exe", "zoom.us"},
        {"talk.exe", "kontur.ru"},
        {"ktalk.exe", "kontur.ru"},
        {"kontur.talk", "kontur.ru"},
        {"kontur.talk.exe", "kontur.ru"},
        {"jazz.exe", "jazz.sber.ru"},
        {"sberjazz.exe", "jazz.sber.ru"},
        {"ru.sberbank.jazz", "jazz.sber.ru"},
        {"teams.exe", "teams.microsoft.com"},
        {"ms-teams.exe", "teams.microsoft.com"},
        {"com.microsoft.teams", "teams.microsoft.com"},
        {"com.microsoft.teams2", "teams.microsoft.com"},
        {"slack.exe", "slack.com"},
        {"com.tinyspeck.slackmacgap", "slack.com"},
        {"skype.exe", "skype.com"},
        {"com.skype.skype", "skype.com"},
        {"discord.exe", "discord.com"},
        {"com.hnc.discord", "discord.com"},
        {"telegram.exe", "telegram.org"},
        {"ru.keepcoder.telegram", "telegram.org"},
        {"webexmta.exe", "webex.com"},
        {"com.cisco.webexmeetingsapp", "webex.com"},
        {"telemost.exe", "telemost.yandex.ru"},
        {"ru.yandex.desktop.telemost", "telemost.yandex.ru"},
        {"googlemeet.exe", "meet.google.com"},
        {"com.google.chrome", "google.com"},
        {"notion.exe", "notion.so"},
        {"obsidian.exe", "obsidian.md"},
        {"polza", "polza.ai"},
        {"proxyapi", "proxyapi.ru"},
    };
    auto row = std::ranges::find(kDomains, program, [](const auto& pair) { return pair.first; });
    return row == std::end(kDomains) ? std::string_view() : row->second;
}

}  // namespace appicon
