#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "vst_host/protocol.h"
#include "vst_host/vst_host.h"

namespace vst_host {

namespace {

constexpr size_t kKeptErrorOutput = 8000;  // characters, like the next two
constexpr size_t kLongestError = 300;
constexpr size_t kLoggedErrorOutput = 400;

// Takes what the protocol knows out of the child's output and forgets the rest, however much of it comes.
class Listener {
public:
    Listener(const HostJob& job, HostJobResult& result) : job_(job), result_(result) {}

    void hear(std::string_view piece) {
        unfinished_ += piece;
        base::take_lines(unfinished_, [&](std::string_view line) { take(base::trim(line)); });
        if (unfinished_.size() > protocol::kLongestLine) unfinished_.clear();
    }

private:
    void take(std::string_view line) {
        if (line == protocol::kDone) result_.done = true;
        if (line.starts_with(protocol::kClasses) && !result_.classes)
            result_.classes = line.substr(protocol::kClasses.size());
        if (!line.starts_with(protocol::kProgress) || !job_.on_progress) return;
        auto fraction = base::parse_number(line.substr(protocol::kProgress.size()));
        if (fraction && !std::isnan(*fraction)) job_.on_progress(std::clamp(*fraction, 0.0, 1.0));
    }

    const HostJob& job_;
    HostJobResult& result_;
    std::string unfinished_;
};

std::optional<std::string> reported_error(std::string_view errors) {
    for (std::string_view line : base::split_lines(errors))
        if (line.starts_with(protocol::kError))
            return std::string(base::first_chars(line.substr(protocol::kError.size()), kLongestError));
    return std::nullopt;
}

}  // namespace

base::ProcessOptions host_command(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "--vst-host");
    // Still this very program after an update has replaced its file.
    return {.program = "/proc/self/exe", .arguments = std::move(arguments)};
}

Result<HostJobResult> run_host_job(const HostJob& job) {
    HostJobResult result;
    Listener listener(job, result);
    auto ran = base::run_process(host_command(job.arguments), {},
                                 {.time = job.time_limit,
                                  .errors = kKeptErrorOutput,
                                  .cancel = &job.cancel,
                                  .on_output = [&](std::string_view piece) { listener.hear(piece); }});
    if (!ran && ran.error().cancelled()) return base::pass(ran);
    if (!ran) return base::fail("Хост плагинов не запустился: {}", ran.error().text);

    result.status = ran->status;
    result.error = ran->timed_out ? "Плагин не ответил вовремя." : reported_error(ran->errors);
    if (!result.done && !result.classes && !result.error && !result.status.ok())
        base::log_warn("VST3: хост упал ({}): {}", result.status.text(),
                       base::last_chars(ran->errors, kLoggedErrorOutput));
    return result;
}

std::string crash_text(const base::ExitStatus& status) {
    return status.code < 0 ? "Плагин упал." : fmt::format("Плагин упал (код {:#x}).", status.code);
}

}  // namespace vst_host
