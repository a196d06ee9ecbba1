#include "platform/programs.h"

#include <gio/gdesktopappinfo.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <tuple>

#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/identity.h"
#include "platform/linux/object.h"

namespace platform {

namespace fs = std::filesystem;

namespace {

constexpr int kAncestors = 3;

constexpr CallProgram kCallPrograms[] = {
    {"com.hnc.discord", "Discord",
     "discord com.discordapp.discord discord-canary discord-ptb discord_discord"},
    {"kontur.talk", "Контур.Толк", "ktalk kontur.talk kontur-talk kontur.tolk"},
    {"us.zoom.xos", "Zoom", "zoom us.zoom.zoom zoom-client_zoom-client"},
    {"com.microsoft.teams2", "Teams",
     "teams-for-linux com.github.ismaelmartinez.teams_for_linux "
     "teams-for-linux_teams-for-linux"},
    {"com.microsoft.teams", "Teams", "teams com.microsoft.teams teams-insiders"},
    {"ru.yandex.desktop.telemost", "Яндекс Телемост", "telemost yandex-telemost"},
    {"ru.sberbank.jazz", "SberJazz", "sberjazz jazz"},
    {"com.skype.skype", "Skype", "skypeforlinux com.skype.client skype_skypeforlinux"},
    {"ru.keepcoder.telegram", "Telegram",
     "org.telegram.desktop telegramdesktop telegram-desktop "
     "telegram-desktop_telegram-desktop"},
    {"com.tinyspeck.slackmacgap", "Slack", "slack com.slack.slack slack_slack"},
    {"com.cisco.webexmeetingsapp", "Webex", "webex cisco-webex"},
};

bool lists(std::string_view words, std::string_view word) {
    return std::ranges::count(base::split(words, " "), word) > 0;
}

std::string text_of(const char* text) {
    return text ? text : "";
}

// "Веб-браузер Chromium" and "Firefox Web Browser" don't fit into a sentence.
std::string short_name(std::string name) {
    std::string rest = name;
    for (const char* kind : {"Веб-браузер", "Интернет-браузер", "Web Browser"})
        rest = base::replace_all(rest, kind, "");
    return base::is_blank(rest) ? name : std::string(base::trim(rest));
}

Program program_of_entry(GDesktopAppInfo* entry) {
    std::string categories = ";" + text_of(g_desktop_app_info_get_categories(entry)) + ";";
    Program program{
        .id = base::lower(fs::path(text_of(g_app_info_get_id(G_APP_INFO(entry)))).stem().native()),
        .name = short_name(text_of(g_app_info_get_name(G_APP_INFO(entry)))),
        .browser = categories.contains(";WebBrowser;"),
        .terminal = categories.contains(";TerminalEmulator;")};
    for (const CallProgram& known : kCallPrograms)
        if (lists(known.desktop_ids, program.id)) {
            program.id = known.id;
            program.name = known.name;
            break;
        }
    return program;
}

fs::path real_path(const fs::path& path) {
    std::error_code error;
    fs::path real = fs::canonical(path, error);
    return error ? path : real;
}

// Where many programs lie side by side: "/usr/bin", "/usr/lib/x86_64-linux-gnu/libexec", "~/.local/bin".
bool is_shared_folder(const fs::path& folder) {
    constexpr std::string_view kCommon = "/ usr local .local bin sbin games lib lib64 libexec app";
    const fs::path in_home = folder.lexically_relative(g_get_home_dir());
    return std::ranges::all_of(in_home.empty() || *in_home.begin() == ".." ? folder : in_home,
                               [&](const fs::path& name) {
                                   return lists(kCommon, name.native()) || name.native().contains("-linux-");
                               });
}

// How well an entry's command fits an executable; 0 is best, nothing when it is another program's. Commands
// are often links or scripts beside the real executable, or start a server: "gnome-terminal-server".
std::optional<int> fit(const fs::path& command, const fs::path& executable) {
    fs::path found = command.is_absolute() ? command : base::find_program(command.native()).value_or("");
    if (found.empty()) return std::nullopt;
    fs::path real = real_path(found);
    if (real == executable) return 0;
    if (real.filename() == executable.filename()) return 1;
    if (real.parent_path() == executable.parent_path() && !is_shared_folder(real.parent_path())) return 2;
    if (executable.filename().native().starts_with(real.filename().native() + "-")) return 3;
    return std::nullopt;
}

// Several entries can start one executable. Those that no menu shows are for single tasks; of the others the
// plainest command is the program's own, unless one names the kind of the window: office programs start by
// one executable. An entry whose command is a line for a shell doesn't name the shell.
std::optional<Program> program_of_executable(const fs::path& executable, const std::string& window_kind) {
    if (lists("bash dash fish ksh sh zsh", executable.filename().native())) return std::nullopt;
    std::optional<Program> best;
    std::tuple<bool, int, bool, size_t> best_fit;
    GList* all = g_app_info_get_all();
    for (GList* item = all; item; item = item->next) {
        auto* entry = G_DESKTOP_APP_INFO(item->data);
        auto fits = fit(text_of(g_app_info_get_executable(G_APP_INFO(entry))), executable);
        if (!fits) continue;
        const std::string kind = text_of(g_desktop_app_info_get_startup_wm_class(entry));
        std::tuple candidate(kind.empty() || kind != window_kind, *fits,
                             bool(g_desktop_app_info_get_nodisplay(entry)),
                             text_of(g_app_info_get_commandline(G_APP_INFO(entry))).size());
        if (best && candidate >= best_fit) continue;
        best = program_of_entry(entry);
        best_fit = candidate;
    }
    g_list_free_full(all, g_object_unref);
    return best;
}

std::optional<Program> program_of_desktop_file(const fs::path& file) {
    native::Object<GDesktopAppInfo> entry(file.is_absolute()
                                              ? g_desktop_app_info_new_from_filename(file.c_str())
                                              : g_desktop_app_info_new(file.c_str()));
    if (!entry) return std::nullopt;
    Program program = program_of_entry(entry.get());
    if (!program.id.empty()) return program;
    return program_of_desktop_file(file.filename());  // entries read from a path don't know their id
}

std::string process_file(int process, std::string_view name) {
    return base::read_file(fmt::format("/proc/{}/{}", process, name)).value_or("");
}

// The value of a "NAME=value" among parts that a character ends.
std::string value_of(std::string_view text, std::string_view name, std::string_view end) {
    for (std::string_view part : base::split(text, end))
        if (part.starts_with(name)) return std::string(part.substr(name.size()));
    return {};
}

// Also of a program that was updated while it runs: its call must not seem to have ended.
fs::path executable_of(int process) {
    return base::read_link(fmt::format("/proc/{}/exe", process));
}

std::optional<Program> own_program_of(int process, const std::string& window_kind) {
    using namespace std::string_view_literals;
    std::string sandbox = value_of(process_file(process, "root/.flatpak-info"), "name=", "\n");
    if (!sandbox.empty()) return program_of_desktop_file(sandbox + ".desktop");
    // Desktops tell the program that they start, and its children inherit it.
    std::string variables = process_file(process, "environ");
    if (value_of(variables, "GIO_LAUNCHED_DESKTOP_FILE_PID=", "\0"sv) == fmt::format("{}", process))
        if (auto program = program_of_desktop_file(value_of(variables, "GIO_LAUNCHED_DESKTOP_FILE=", "\0"sv)))
            return program;
    fs::path executable = executable_of(process);
    return executable.empty() ? std::nullopt : program_of_file(executable, window_kind);
}

int parent_of(int process) {
    std::string line = process_file(process, "stat");  // "12 (any name) S 1 …"
    auto values = base::split(std::string_view(line).substr(std::min(line.size(), line.rfind(')') + 1)), " ");
    return values.size() > 2 ? base::parse_int<int>(values[2]).value_or(0) : 0;
}

}  // namespace

std::span<const CallProgram> call_programs() {
    return kCallPrograms;
}

std::optional<Program> program_of_file(const fs::path& file, const std::string& window_kind) {
    if (file.extension() == ".desktop") return program_of_desktop_file(file);
    static std::mutex mutex;
    static auto* known = new std::map<std::pair<fs::path, std::string>,
                                      std::optional<Program>>;  // call detection asks all the time
    std::lock_guard lock(mutex);
    auto [found, is_new] = known->try_emplace({file, window_kind});
    if (is_new) found->second = program_of_executable(real_path(file), window_kind);
    return found->second;
}

std::optional<Program> program_of(int process, const std::string& window_kind) {
    if (process == ::getpid()) return Program{.id = base::lower(kApplicationId), .name = kApplicationName};
    int owner = process;
    for (int i = 0; i <= kAncestors && owner > 1; ++i, owner = parent_of(owner)) {
        auto program = own_program_of(owner, window_kind);
        if (!program) continue;
        if (!program->terminal || owner == process) return program;
        // What was started in a terminal is another program, which needn't be installed with the desktop.
        const std::string name = executable_of(process).filename();
        return Program{.id = base::lower(name), .name = name};
    }
    return std::nullopt;
}

std::string desktop_id(const std::string& id) {
    std::string found = id;
    GList* all = g_app_info_get_all();
    for (GList* item = all; item; item = item->next)
        if (program_of_entry(G_DESKTOP_APP_INFO(item->data)).id == id)
            found = fs::path(text_of(g_app_info_get_id(G_APP_INFO(item->data)))).stem();
    g_list_free_full(all, g_object_unref);
    return found;
}

bool is_part_of(int process, int ancestor) {
    for (; process > 1; process = parent_of(process))
        if (process == ancestor) return true;
    return false;
}

bool are_one_program(int process, int other) {
    if (is_part_of(process, other)) return true;
    fs::path folder = executable_of(process).parent_path();
    return !folder.empty() && folder == executable_of(other).parent_path() && !is_shared_folder(folder);
}

int process_by_own_number(int number, const std::string& executable) {
    auto runs_it = [&](int process) { return executable_of(process).filename() == executable; };
    if (number <= 0 || executable.empty() || runs_it(number)) return number;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator("/proc", error)) {
        auto process = base::parse_int<int>(entry.path().filename().native());
        if (!process || !runs_it(*process)) continue;
        std::string numbers = value_of(process_file(*process, "status"), "NSpid:", "\n");  // "\t4021\t2"
        if (numbers.ends_with(fmt::format("\t{}", number))) return *process;
    }
    return number;
}

}  // namespace platform
