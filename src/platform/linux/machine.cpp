#include "platform/machine.h"

#include <gio/gio.h>
#include <gio/gunixfdlist.h>
#include <sched.h>
#include <sys/utsname.h>
#include <unistd.h>
#include <xcb/screensaver.h>

#include <algorithm>
#include <set>

#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/identity.h"
#include "platform/linux/bus.h"
#include "platform/linux/x11.h"

namespace platform {

namespace {

std::string system_file(const std::string& path) {
    auto text = base::read_file(path, 1 << 20);
    return text ? std::string(base::trim(*text)) : std::string();
}

// "0-3,8" holds five numbers.
int count_of_list(std::string_view list) {
    int count = 0;
    for (std::string_view part : base::split(list, ",")) {
        auto ends = base::split(part, "-");
        auto first = base::parse_int<int>(ends.front()), last = base::parse_int<int>(ends.back());
        if (first && last && *last >= *first) count += *last - *first + 1;
    }
    return count;
}

// Value of the first line "name<separator>value".
std::string value_of(std::string_view text, std::string_view name, char separator) {
    for (std::string_view line : base::split_lines(text)) {
        size_t at = line.find(separator);
        if (at != std::string_view::npos && base::trim(line.substr(0, at)) == name)
            return std::string(base::trim(line.substr(at + 1)));
    }
    return {};
}

// What sends an idle computer to sleep.
struct SleepService {
    const char *name, *path, *interface;
    bool takes_flags;
};
constexpr SleepService kSleepServices[] = {
    {"org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager",
     true},  // GNOME, Cinnamon, MATE
    {"org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit",
     "org.freedesktop.PowerManagement.Inhibit", false},  // KDE, XFCE
};

bool hold_awake(GDBusConnection* session, const SleepService& service, const std::string& reason) {
    constexpr guint32 kIdle = 8;  // while "suspend" is held, GNOME 48 refuses the user's own wish, too
    GVariant* answer = g_dbus_connection_call_sync(
        session, service.name, service.path, service.interface, "Inhibit",
        service.takes_flags ? g_variant_new("(susu)", kApplicationName, 0U, reason.c_str(), kIdle)
                            : g_variant_new("(ss)", kApplicationName, reason.c_str()),
        nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, 2000, nullptr, nullptr);
    if (answer) g_variant_unref(answer);
    return answer;
}

}  // namespace

std::optional<int> performance_cores() {
    int count = count_of_list(system_file("/sys/devices/cpu_core/cpus"));  // only where cores differ
    return count > 0 ? std::optional(count) : std::nullopt;
}

std::optional<int> physical_cores() {
    std::set<std::string> cores;
    for (int cpu = 0;; ++cpu) {
        std::string folder = fmt::format("/sys/devices/system/cpu/cpu{}", cpu);
        if (!base::is_folder(folder)) break;
        std::string siblings = system_file(folder + "/topology/thread_siblings_list");
        if (!siblings.empty()) cores.insert(siblings);
    }
    if (cores.empty()) return std::nullopt;
    return std::min(static_cast<int>(cores.size()), logical_cores());
}

int logical_cores() {
    cpu_set_t allowed;
    if (::sched_getaffinity(0, sizeof allowed, &allowed) == 0) return std::max(1, CPU_COUNT(&allowed));
    return std::max(1, static_cast<int>(::sysconf(_SC_NPROCESSORS_ONLN)));
}

std::string processor_name() {
    return value_of(system_file("/proc/cpuinfo"), "model name", ':');
}

std::string architecture() {
    utsname name{};
    return ::uname(&name) == 0 ? name.machine : "";
}

uint64_t total_memory() {
    return static_cast<uint64_t>(::sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(::sysconf(_SC_PAGESIZE));
}

uint64_t free_memory() {
    const std::string facts = system_file("/proc/meminfo");
    uint64_t kilobytes = 0;
    for (const char* name : {"MemAvailable", "SwapFree"})
        kilobytes += std::strtoull(value_of(facts, name, ':').c_str(), nullptr, 10);
    return kilobytes > 0 ? kilobytes * 1024 : UINT64_MAX;
}

Awake::Awake(const std::string& reason) {
    char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    auto session = native::connect_to_bus(address ? address : "");
    g_free(address);
    const bool is_held = session && std::ranges::any_of(kSleepServices, [&](const SleepService& service) {
                             return hold_awake(session.get(), service, reason);
                         });
    session_ = std::move(session);  // also when the answer comes too late
    // Before Debian 13 the system's lock doesn't stop these services, and from then on it refuses the user's
    // own wish, too.
    if (is_held) return;
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr);
    if (!bus) return;
    GUnixFDList* handles = nullptr;
    GVariant* answer = g_dbus_connection_call_with_unix_fd_list_sync(
        bus, "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager", "Inhibit",
        g_variant_new("(ssss)", "sleep:idle", kApplicationName, reason.c_str(), "block"),
        G_VARIANT_TYPE("(h)"), G_DBUS_CALL_FLAGS_NONE, 2000, nullptr, &handles, nullptr, nullptr);
    if (answer) {
        gint32 index = 0;
        g_variant_get(answer, "(h)", &index);
        hold_.reset(g_unix_fd_list_get(handles, index, nullptr));
        g_variant_unref(answer);
    }
    g_clear_object(&handles);
    g_object_unref(bus);
}

// The display server blanks the screen, and so does the desktop, each by its own count.
struct ScreenAwake::Holds {
    native::XServer server;  // its saver is off until this connection ends
    native::Object<GDBusConnection> bus{g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)};
    GVariant* cookie = nullptr;

    GVariant* ask_desktop(const char* method, GVariant* arguments) const {
        constexpr const char* kSaver = "org.freedesktop.ScreenSaver";
        return g_dbus_connection_call_sync(bus.get(), kSaver, "/org/freedesktop/ScreenSaver", kSaver, method,
                                           arguments, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, 2000, nullptr,
                                           nullptr);
    }
};

ScreenAwake::ScreenAwake(const std::string& reason) : machine_(reason), holds_(std::make_unique<Holds>()) {
    if (xcb_connection_t* server = holds_->server.get(); holds_->server.works())
        std::free(xcb_request_check(server, xcb_screensaver_suspend_checked(server, true)));
    if (holds_->bus)
        holds_->cookie =
            holds_->ask_desktop("Inhibit", g_variant_new("(ss)", kApplicationName, reason.c_str()));
}

ScreenAwake::~ScreenAwake() {
    if (!holds_->cookie) return;
    if (GVariant* answer = holds_->ask_desktop("UnInhibit", holds_->cookie)) g_variant_unref(answer);
    g_variant_unref(holds_->cookie);
}

}  // namespace platform
