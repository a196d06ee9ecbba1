#include "vst_host/editors.h"

#include <condition_variable>
#include <map>
#include <mutex>

#include "base/log.h"
#include "base/text.h"
#include "vst_host/protocol.h"
#include "vst_host/vst_host.h"

namespace vst_host {

namespace {

using namespace std::chrono_literals;
using LineKind = base::LineReader::Line::Kind;

constexpr size_t kLongestTitleName = 80;  // characters
constexpr size_t kLongestLine = 8000;     // bytes
constexpr auto kLongestClosing = 30s;

// Hands on a child's lines up to its end. What the child has started itself may keep the pipe open for
// longer.
void read_lines(base::Process& child, int fd, const std::function<void(std::string_view)>& take) {
    base::LineReader reader(fd, kLongestLine);
    for (std::optional<std::chrono::steady_clock::time_point> last_call;;) {
        const auto line = reader.next({.time = 100ms});
        if (line.kind == LineKind::text) take(base::trim(line.text));
        if (line.kind == LineKind::end) return;
        const auto now = std::chrono::steady_clock::now();
        if (last_call && (line.kind != LineKind::text || now > *last_call)) return;
        if (!last_call && child.wait_for(0ms)) last_call = now + 5s;
    }
}

}  // namespace

struct Editors::Shared : std::enable_shared_from_this<Shared> {
    struct Editor {
        std::shared_ptr<base::Process> child;  // none while it starts
        bool closing = false;
    };

    explicit Shared(platform::Emit emit) : emit(std::move(emit)) {}

    // True: the caller is to start the editor of this state file. False: it is open.
    Result<bool> claim(const fs::path& state) {
        std::unique_lock lock(mutex);
        const bool settled = changed.wait_for(lock, kLongestClosing, [&] {
            auto known = editors.find(state);
            return known == editors.end() ||
                   (known->second.child && !known->second.closing && !known->second.child->wait_for(0ms));
        });
        if (!settled) return base::fail("Окно плагина ещё закрывается — попробуйте чуть позже.");
        return editors.try_emplace(state).second;
    }

    Result<> start(const EditedFilter& filter, const fs::path& plugin, const fs::path& state) {
        base::ScopeGuard give_back([&] { release(state); });
        const std::string_view name = base::first_chars(filter.name, kLongestTitleName);
        auto command = host_command({"edit", plugin, filter.cid, "file:" + state.native(),
                                     fmt::format("{} — {}", name, *track_title(filter.track))});
        command.input = command.output = command.errors = base::Stream::pipe;
        command.lifetime = base::Lifetime::own;
        auto started = base::Process::start(command);
        if (!started) return base::fail("Хост плагинов не запустился: {}", started.error().text);
        auto child = std::make_shared<base::Process>(std::move(*started));
        enter(state, child);
        base::log_info("VST3: окно {} ({})", name, filter.track);
        auto watching =
            base::spawn_detached("kv-vst-editor", [self = shared_from_this(), filter, state, child] {
                const base::ScopeGuard at_last([&] { self->release(state); });
                self->watch(filter, *child);
            });
        if (watching) give_back.dismiss();
        return watching;
    }

    void enter(const fs::path& state, std::shared_ptr<base::Process> child) {
        std::lock_guard lock(mutex);
        Editor& editor = editors.at(state);
        editor.child = std::move(child);
        if (editor.closing) ask_to_close(editor);
        changed.notify_all();
    }

    void release(const fs::path& state) {
        std::lock_guard lock(mutex);
        editors.erase(state);
        changed.notify_all();
    }

    static void ask_to_close(Editor& editor) {
        editor.closing = true;
        if (!editor.child || editor.child->input_fd() < 0) return;
        (void)editor.child->write(fmt::format("{}\n", protocol::kClose));
        editor.child->close_input();
    }

    void watch(const EditedFilter& filter, base::Process& child) const {
        std::optional<std::string> error;
        auto errors = base::spawn("kv-vst-errors", [&] {
            read_lines(child, child.errors_fd(), [&](std::string_view line) {
                if (!error && line.starts_with(protocol::kError))
                    error = line.substr(protocol::kError.size());
            });
        });
        bool opened = false;
        read_lines(child, child.output_fd(), [&](std::string_view line) {
            opened |= line == protocol::kReady;
            if (line == protocol::kReady) tell(filter, "open");
            if (line == protocol::kSaved) tell(filter, "saved");
        });
        const base::ExitStatus status = child.wait();
        if (errors) errors->join();

        if (status.ok()) return tell(filter, "closed");
        if (!error) base::log_warn("VST3: окно плагина упало ({}, открылось: {})", status.text(), opened);
        tell(filter, "error", error.value_or(crash_text(status)));
    }

    void tell(const EditedFilter& filter, const char* state, base::Json error = nullptr) const {
        emit("vst:edit", {{"key", filter.key},
                          {"track", filter.track},
                          {"id", filter.id},
                          {"state", state},
                          {"error", std::move(error)}});
    }

    const platform::Emit emit;
    std::mutex mutex;  // never held while a child starts or is waited for
    std::condition_variable changed;
    // By state file. An entry stays until its child has ended and the pages know: two children on one file
    // would overwrite each other's settings.
    std::map<fs::path, Editor> editors;
};

std::optional<std::string_view> track_title(std::string_view track) {
    if (track == "mic") return "Микрофон";
    if (track == "sys") return "Звук компьютера";
    if (track == "mix") return "Звук ролика";
    return std::nullopt;
}

Editors::Editors(platform::Emit emit) : shared_(std::make_shared<Shared>(std::move(emit))) {}

Editors::~Editors() {
    close_all();
}

Result<> Editors::open(const EditedFilter& filter) {
    if (!is_filter_id(filter.id) || !is_valid_cid(filter.cid) || !track_title(filter.track))
        return base::fail_text(kFilterNotFound);
    auto plugin = resolve_plugin_path(filter.path);
    if (!plugin) return base::pass(plugin);
    auto state = state_path_for(filter.key, filter.id);
    if (!state) return base::pass(state);
    auto claimed = shared_->claim(*state);
    if (!claimed) return base::pass(claimed);
    return *claimed ? shared_->start(filter, *plugin, *state) : Result<>();
}

void Editors::close_all() {
    std::lock_guard lock(shared_->mutex);
    for (auto& [state, editor] : shared_->editors) Shared::ask_to_close(editor);
}

}  // namespace vst_host
