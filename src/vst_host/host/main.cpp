#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "base/file_links.h"
#include "base/threads.h"
#include "vst_host/folders.h"
#include "vst_host/host/modes.h"
#include "vst_host/host/state_file.h"
#include "vst_host/protocol.h"
#include "vst_host/vst_host.h"

namespace vst_host::host {

Parent Parent::take_standard_streams() {
    auto moved = [](int fd) { return base::Fd(::fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1)); };
    Parent parent{moved(STDIN_FILENO), moved(STDOUT_FILENO)};
    ::dup2(base::Fd(::open("/dev/null", O_RDONLY | O_CLOEXEC)).get(), STDIN_FILENO);
    ::dup2(STDERR_FILENO, STDOUT_FILENO);
    return parent;
}

void Parent::say(std::string_view word, std::string_view rest) const {
    (void)base::write_all(output.get(), fmt::format("{}{}\n", word, rest));
}

namespace {

using namespace std::chrono_literals;

constexpr auto kClosing = 5s;  // once all is done and saved

using Arguments = std::vector<std::string>;
enum Position { kMode, kPlugin, kCid, kState, kTitle, kInput = kTitle, kOutput };

// Opened, with its settings, and ready for sound.
Result<std::unique_ptr<Plugin>> start_plugin(const Arguments& arguments, bool offline) {
    auto plugin = (is_vst2(arguments[kPlugin]) ? open_vst2 : open_vst3)(arguments[kPlugin], arguments[kCid]);
    if (!plugin) return plugin;
    if (arguments[kState] != protocol::kNoState) {
        auto state = load_state_file(arguments[kState]);
        if (!state) return base::pass(state);
        if (auto applied = *state ? (*plugin)->apply_state(**state) : Result<>(); !applied)
            return base::pass(applied);
    }
    if (auto started = (*plugin)->start(offline); !started) return base::pass(started);
    return plugin;
}

Result<> scan(const Arguments& arguments, Parent& parent) {
    auto report = [&](const std::vector<ClassRecord>& found) {
        base::Json classes = base::Json::array();
        for (const auto& [cid, category, name, vendor, sub] : found)
            classes.push_back(
                {{"cid", cid}, {"category", category}, {"name", name}, {"vendor", vendor}, {"sub", sub}});
        parent.say(protocol::kClasses, base::json_text(base::Json{{"classes", std::move(classes)}}));
    };
    return (is_vst2(arguments[kPlugin]) ? list_vst2_classes : list_vst3_classes)(arguments[kPlugin], report);
}

// Some plug-ins hang while they close, and nobody should wait for them.
void end_within(std::chrono::milliseconds time) {
    (void)base::spawn_detached("kv-last-call", [time] {
        base::sleep_ms(time.count());
        ::_exit(0);
    });
}

Result<> edit(const Arguments& arguments, Parent& parent) {
    auto plugin = start_plugin(arguments, false);
    if (!plugin) return base::pass(plugin);
    // The window itself may hang when the parent wants it closed. Its settings have some time to be saved.
    (void)base::spawn_detached("kv-orders", [input = parent.input.get()] {
        pollfd order{input, POLLIN, 0};
        while (::poll(&order, 1, -1) < 0) continue;
        end_within(15s);
    });
    auto edited = run_editor(**plugin, arguments[kState], arguments[kTitle], parent);
    if (edited) end_within(kClosing);
    return edited;
}

Result<> render(const Arguments& arguments, Parent& parent) {
    auto plugin = start_plugin(arguments, true);
    if (!plugin) return base::pass(plugin);
    auto rendered = render_file(**plugin, arguments[kInput], arguments[kOutput], parent);
    if (rendered) end_within(kClosing);
    return rendered;
}

Result<> stream(const Arguments& arguments, Parent& parent) {
    auto plugin = start_plugin(arguments, false);
    if (!plugin) return base::pass(plugin);
    auto streamed = stream_audio(**plugin, parent);
    if (streamed) parent.output.reset();  // the recording needn't wait for the plug-in to shut down
    if (streamed) end_within(kClosing);
    return streamed;
}

struct Mode {
    std::string_view name;
    size_t arguments;  // at least, with the mode's name
    std::string_view too_few;
    Result<> (*run)(const Arguments&, Parent&);
};

constexpr Mode kModes[] = {
    {"scan", 2, "scan: нет пути", scan},
    {"edit", 5, "edit: не хватает аргументов", edit},
    {"render", 6, "render: не хватает аргументов", render},
    {"stream", 4, "stream: не хватает аргументов", stream},
};

Result<> run_mode(Arguments arguments) {
    auto mode = std::ranges::find(kModes, arguments.empty() ? "" : arguments[kMode], &Mode::name);
    if (mode == std::end(kModes)) return base::fail("неизвестная команда хоста VST3");
    if (arguments.size() < mode->arguments) return base::fail_text(std::string(mode->too_few));
    // Who starts us may be a shell that only means the names of files.
    auto plugin = resolve_plugin_path(arguments[kPlugin]);
    if (!plugin) return base::pass(plugin);
    arguments[kPlugin] = *plugin;
    ::prctl(PR_SET_NAME, "korvel-plugin");  // or the process lists would call it "exe"
    ::signal(SIGPIPE, SIG_IGN);
    if (arguments.size() > kState) arguments[kState] = base::linked_file(arguments[kState]);
    Parent parent = Parent::take_standard_streams();
    return mode->run(arguments, parent);
}

}  // namespace

}  // namespace vst_host::host

int vst_host::host_main(const std::vector<std::string>& arguments) {
    auto done = host::run_mode(arguments);
    if (done) return 0;
    std::fflush(nullptr);  // what the plug-in printed comes before our word
    (void)base::write_all(STDERR_FILENO, fmt::format("\n{}{}\n", protocol::kError, done.error().text));
    return 2;
}
