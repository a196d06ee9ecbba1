#include "llm_run/run.h"

#include <cmath>
#include <condition_variable>
#include <mutex>

#include "base/log.h"
#include "base/threads.h"
#include "config/config.h"
#include "llm_run/server.h"
#include "logs/logs.h"
#include "ollama/ollama.h"
#include "record_files/record_files.h"

namespace llm_run {

using namespace std::chrono_literals;

namespace {

constexpr auto kPatience = 2500ms;  // for a cancelled run to end
constexpr auto kStep = 100ms;
constexpr int kRateLimits = 20;           // in a row, before the quota counts as used up
constexpr uint64_t kLongestWait = 600;    // seconds
constexpr uint64_t kHiccups[] = {5, 20};  // seconds until a request that a server stumbled over is repeated

struct Job {
    std::string key, kind, phase = "start", note;
    bool automatic = false;
    double pct = 0;
    uint64_t gen = 0;
    base::CancelFlag cancel;
};

std::mutex job_lock;
std::condition_variable job_ended;
std::optional<Job> current;
int untold_ends = 0;  // that the pages are hearing of right now

Result<> begin_job(const Run& run) {
    std::unique_lock lock(job_lock);
    job_ended.wait_for(lock, kPatience, [] { return !current || !current->cancel.is_set(); });
    if (run.cancelled()) return base::fail_cancelled("Отменено");
    if (current && current->cancel.is_set())
        return base::fail("Прошлый запрос ещё останавливается — попробуйте через секунду");
    if (current)
        return std::unexpected(base::Error{"Уже идёт другой запрос к нейронке", base::ErrorKind::busy});
    current = Job{
        .key = run.key, .kind = run.kind, .automatic = run.automatic, .gen = run.gen, .cancel = run.cancel()};
    return {};
}

void end_job() {
    std::lock_guard lock(job_lock);
    current.reset();
    ++untold_ends;
    job_ended.notify_all();
}

void end_is_told() {
    std::lock_guard lock(job_lock);
    --untold_ends;
    job_ended.notify_all();
}

Json finite(double number) {
    return std::isfinite(number) ? Json(number) : Json();
}

Json failure_of(const Run& run, const llm::LlmError& error) {
    if (error.cancelled) return {{"ok", false}, {"error", "Отменено"}, {"code", "cancelled"}};
    const std::string_view code = llm::code_of(error.kind);
    base::log_warn("нейронка ({}): {} [{}]", run.kind, error.text, code);
    return {{"ok", false}, {"error", logs::mask_secrets(error.shown())}, {"code", code}};
}

// Tells of the wait and returns at its end, or when the run is cancelled. The work's own progress then shows
// again: what comes may take minutes.
void wait(const Run& run, uint64_t seconds, std::string note) {
    const int64_t end = run.clock->millis() + static_cast<int64_t>(seconds) * 1000;
    Progress work;
    {
        std::lock_guard lock(job_lock);
        if (current) work = {.phase = current->phase, .note = current->note, .pct = current->pct};
    }
    report(run, {.phase = "wait", .note = std::move(note), .pct = work.pct});
    while (run.clock->millis() < end && !run.cancel().wait_for(kStep)) {
    }
    report(run, work);
}

}  // namespace

Result<Run> make_run(const Json& settings, const Emit& emit, std::string kind, const Ask& ask) {
    std::string record = record_files::record_id(ask.key);
    // Now, as the key may take its time: meanwhile it can be withdrawn.
    auto permit =
        consent::ask(ask.automatic ? consent::Way::summaries : consent::Way::assistant, settings, record);
    if (!permit)
        return base::fail(
            "AI-обработка текста выключена. Её включает кнопка «Подключить» в конспекте записи");
    auto endpoint = resolve_endpoint(settings, config::get_str(settings, "ai.provider"));
    if (!endpoint) return base::pass(endpoint);
    auto model = resolve_model(settings, endpoint->provider, ask.model);
    if (!model) return base::pass(model);
    return Run{.emit = emit,
               .kind = std::move(kind),
               .key = ask.key,
               .record = std::move(record),
               .gen = ask.gen,
               .permit = std::move(*permit),
               .endpoint = std::move(*endpoint),
               .model = std::move(*model),
               .think = may_think(settings),
               .clock = ask.clock,
               .automatic = ask.automatic};
}

Result<> start(Run run, std::function<Outcome(const Run&)> work) {
    if (auto begun = begin_job(run); !begun) return begun;
    if (run.automatic) run.emit("ai:started", {{"key", run.key}, {"gen", run.gen}, {"kind", run.kind}});
    auto started = base::spawn_detached("kv-ai-" + run.kind, [run = std::move(run),
                                                              work = std::move(work)]() mutable {
        Outcome outcome = std::unexpected(llm::LlmError{.text = base::kInternalError});
        base::run_guarded("нейронка", [&] {
            find_manners(run.endpoint, run.cancel());
            outcome = work(run);
        });
        Json done = outcome ? std::move(*outcome) : failure_of(run, outcome.error());
        done.update({{"key", run.key}, {"gen", run.gen}, {"kind", run.kind}, {"ok", outcome.has_value()}});
        end_job();  // first, so that the page may ask again at once
        run.emit("ai:done", std::move(done));
        end_is_told();
    });
    if (started) return {};
    end_job();
    end_is_told();
    return base::pass(started);
}

void wait_for_turn(const consent::Permit& permit) {
    std::unique_lock lock(job_lock);
    auto is_free = [] { return !current && untold_ends == 0; };
    while (!permit.withdrawn().is_set() && !job_ended.wait_for(lock, kStep, is_free)) {
    }
}

void report(const Run& run, const Progress& progress) {
    {
        std::lock_guard lock(job_lock);
        if (current) {
            current->phase = progress.phase;
            current->pct = progress.pct;
            current->note = progress.note;
        }
    }
    run.emit("ai:progress", {{"key", run.key},
                             {"gen", run.gen},
                             {"phase", progress.phase},
                             {"pct", finite(progress.pct)},
                             {"note", progress.note},
                             {"step", progress.step},
                             {"detail", progress.detail}});
}

llm::LlmResult<void> wake_server(const Run& run) {
    const std::string& address = run.endpoint.base_url;
    if (!run.endpoint.local_server) return {};
    if (llm::is_local_url(address) && !ollama::is_up(address, run.cancel())) {
        if (run.cancelled()) return std::unexpected(llm::cancelled_error());
        report(run, {.phase = "wake", .note = "Запускаю Ollama…", .step = "Запускаю Ollama"});
        auto running = ollama::ensure_running(address, run.cancel());
        if (!running && running.error().cancelled()) return std::unexpected(llm::cancelled_error());
        if (!running) return std::unexpected(llm::LlmError{.text = running.error().text});
    }
    // Whoever has chosen it wants nothing to leave the computer.
    if (run.endpoint.provider == "ollama" && ollama::is_in_cloud(address, run.model, run.cancel()))
        return std::unexpected(llm::LlmError{
            .text = fmt::format("Модель «{}» работает в облаке Ollama, а не на компьютере. Текст туда не "
                                "отправлен — выберите другую модель",
                                run.model)});
    return {};
}

llm::ChatRequest Run::request(std::vector<llm::ChatMessage> messages, size_t answer_limit) const {
    return {.endpoint = endpoint,
            .model = model,
            .messages = std::move(messages),
            .leave = permit.leave(),
            .answer_limit = static_cast<uint32_t>(answer_limit),
            .keep_loaded = true,
            .refused = refused_members(*this)};
}

llm::LlmResult<llm::ChatReply> patiently(const Run& run, llm::ChatRequest request, const Send& send) {
    size_t hiccups = 0;
    for (int refusals = 0;; ++refusals) {
        auto reply = send(request);
        note_refused(run, request.refused);
        if (run.cancelled()) return std::unexpected(llm::cancelled_error());
        if (reply) return reply;
        const bool thinks_unasked = reply.error().kind == llm::LlmErrorKind::only_thoughts && !request.think;
        if (thinks_unasked && request.refused.emplace(llm::kThoughtlessness).second) continue;
        // After a login the line may still be missing.
        const bool stumbles =
            reply.error().kind == llm::LlmErrorKind::upstream || (run.automatic && reply.error().unreached);
        if (stumbles && hiccups < std::size(kHiccups)) {
            const uint64_t pause = kHiccups[hiccups++];
            wait(run, pause, fmt::format("{} — повторю через {} с", reply.error().shown(), pause));
            continue;
        }
        if (reply.error().kind != llm::LlmErrorKind::rate_limit || refusals >= kRateLimits) return reply;
        // Some services count refused requests, too.
        const uint64_t pause = std::max<uint64_t>(reply.error().wait_seconds, 1 << std::min(refusals, 6));
        if (pause > kLongestWait) {
            reply.error().text = fmt::format(
                "Сервис примет следующий запрос только через {} мин. Повторите "
                "тогда: уже прочитанное сохранено",
                (pause + 59) / 60);
            return reply;
        }
        wait(run, pause, fmt::format("Сервис просит подождать {} с — потом продолжу", pause));
    }
}

llm::LlmError with_rest_kept(llm::LlmError error) {
    using enum llm::LlmErrorKind;
    if (error.kind != upstream && error.kind != network && error.kind != no_credit) return error;
    std::string& end = error.words.empty() ? error.text : error.words;
    if (end.ends_with('.')) end.pop_back();
    end += ". Прочитанное сохранено: запустите ещё раз — и продолжу с этого места";
    return error;
}

void store(const Run& run, const char* failure, Json patch, Json& done) {
    patch.update({{"provider", run.endpoint.provider}, {"model", run.model}});
    done.update({{"provider", run.endpoint.provider}, {"model", run.model}});
    auto stored = merge_record_ai(run.record, patch);
    if (stored) return;
    base::log_warn("{}: {}", failure, stored.error().text);
    done["saved"] = false;
}

Json ai_status() {
    std::lock_guard lock(job_lock);
    if (!current) return {{"running", false}, {"gen", 0}};
    return {{"running", true},      {"key", current->key},     {"kind", current->kind},
            {"gen", current->gen},  {"phase", current->phase}, {"pct", finite(current->pct)},
            {"note", current->note}};
}

void ai_cancel() {
    consent::withdraw(consent::Way::assistant);
    // Who stops a summary that started by itself wants none of those that wait either.
    std::lock_guard lock(job_lock);
    if (current && current->automatic) consent::withdraw(consent::Way::summaries);
}

}  // namespace llm_run
