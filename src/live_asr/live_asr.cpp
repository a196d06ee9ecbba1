#include "live_asr/live_asr.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "base/log.h"
#include "base/sound.h"

namespace live_asr {

namespace {

using asr::Segments;
using Answer = base::Result<Segments>;
using Clock = std::chrono::steady_clock;

constexpr float kShortestMeasured = 0.1f;  // seconds of sound

// Where the client waits for its answer. The worker closes it in any case, after the answer if there is one.
using Reply = base::Channel<Answer>;

// Without a reply: free the model.
struct Request {
    std::vector<float> samples;
    std::shared_ptr<Reply> reply;
    base::CancelFlag given_up;              // by the client: the next phrase mustn't wait behind this one
    std::shared_ptr<asr::Speaker> speaker;  // only the worker reads and writes him
};

double seconds_since(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

}  // namespace

// What clients and the worker's thread share. The engine itself belongs to the thread.
struct LiveAsr::State {
    explicit State(Parts own) : parts(std::move(own)) {}

    void work();
    std::optional<Request> next_request(std::shared_ptr<asr::AsrEngine>& engine);
    void serve(Request& request, std::shared_ptr<asr::AsrEngine>& engine);
    base::Result<double> provide_engine(std::shared_ptr<asr::AsrEngine>& engine);
    void release(std::shared_ptr<asr::AsrEngine>& engine);

    const Parts parts;
    base::Channel<Request> requests;
    std::mutex mutex;
    std::optional<std::string> engine_key;
    float real_time_factor = 0;
    std::atomic<bool> busy = false;
};

void LiveAsr::State::release(std::shared_ptr<asr::AsrEngine>& engine) {
    engine.reset();
    std::lock_guard lock(mutex);
    engine_key.reset();
}

// Nothing when there will be no more. Frees an engine that nobody needed for the idle time.
std::optional<Request> LiveAsr::State::next_request(std::shared_ptr<asr::AsrEngine>& engine) {
    while (true) {
        if (auto request = requests.receive_for(parts.idle())) return request;
        if (requests.closed()) return std::nullopt;
        if (!engine) continue;
        release(engine);
        base::log_info("диктовка: модель выгружена по простою");
    }
}

void LiveAsr::State::work() {
    std::shared_ptr<asr::AsrEngine> engine;
    while (auto request = next_request(engine)) {
        if (request->reply) {
            // Whatever a model does to us, the next phrase finds a working thread.
            if (!base::run_guarded("kv-live-asr", [&] { serve(*request, engine); })) release(engine);
        } else if (engine) {
            release(engine);
            base::log_info("диктовка: модель выгружена");
        }
    }
}

// Loads the engine that the settings ask for, unless it is there. Gives the seconds it took.
base::Result<double> LiveAsr::State::provide_engine(std::shared_ptr<asr::AsrEngine>& engine) {
    const asr::ModelChoice choice = asr::current_model_choice();
    const std::string key =
        fmt::format("{}|{}|{}", choice.repo, choice.language, choice.accelerate ? "dml" : "cpu");
    {
        std::lock_guard lock(mutex);
        if (engine && engine_key == key) return 0;
    }
    release(engine);
    const auto start = Clock::now();
    auto loaded = parts.load(choice.repo, choice.language, choice.accelerate);
    if (!loaded && choice.accelerate) {
        base::log_warn("диктовка: DirectML не поднял модель, беру CPU: {}", loaded.error().text);
        loaded = parts.load(choice.repo, choice.language, false);
    }
    if (!loaded) return base::pass(loaded);
    engine = std::move(*loaded);
    const double seconds = seconds_since(start);
    base::log_info("диктовка: модель {} поднята за {:.1f}с", key, seconds);
    std::lock_guard lock(mutex);
    engine_key = key;
    return seconds;
}

void LiveAsr::State::serve(Request& request, std::shared_ptr<asr::AsrEngine>& engine) {
    std::optional<Answer> answer;
    base::ScopeGuard reply([&] {
        busy = false;
        if (answer) request.reply->send(std::move(*answer));
        request.reply->close();
    });
    if (request.given_up.is_set()) return;
    busy = true;
    const auto start = Clock::now();
    auto loading = provide_engine(engine);
    if (!loading) {
        answer = base::pass(loading);
        return;
    }
    answer = engine->transcribe(request.samples, request.given_up, request.speaker.get());
    if (!*answer) {
        if (!answer->error().cancelled()) release(engine);
        return;
    }
    const float sound = static_cast<float>(request.samples.size()) / base::kSpeechRate;
    if (sound <= kShortestMeasured) return;
    const float factor = static_cast<float>(std::max(seconds_since(start) - *loading, 0.0)) / sound;
    std::lock_guard lock(mutex);
    real_time_factor = real_time_factor == 0 ? factor : 0.3f * factor + 0.7f * real_time_factor;
}

LiveAsr::LiveAsr(Parts parts) : state_(std::make_unique<State>(std::move(parts))) {
    auto thread = base::spawn("kv-live-asr", [this] {
        base::ScopeGuard end([&] {
            state_->requests.close();
            for (Request& request : state_->requests.drain())
                if (request.reply) request.reply->close();
        });
        state_->work();
    });
    if (thread)
        thread_ = std::move(*thread);
    else
        state_->requests.close();
}

LiveAsr::~LiveAsr() {
    state_->requests.close();
}

base::Result<Segments> LiveAsr::transcribe(std::vector<float> samples, std::shared_ptr<asr::Speaker> speaker,
                                           std::chrono::milliseconds limit) {
    if (samples.empty()) return Segments{};
    auto reply = std::make_shared<Reply>();
    const base::CancelFlag given_up;
    if (!state_->requests.send({std::move(samples), reply, given_up, std::move(speaker)}))
        return base::fail("поток распознавания не отвечает");
    if (auto answer = reply->receive_for(limit)) return std::move(*answer);
    if (reply->closed()) return base::fail("поток распознавания оборвался");
    given_up.set();
    return base::fail("распознавание не уложилось в {} с", limit.count() / 1000);
}

void LiveAsr::unload() {
    state_->requests.send({});
}

bool LiveAsr::busy() const {
    return state_->busy;
}

float LiveAsr::real_time_factor() const {
    std::lock_guard lock(state_->mutex);
    return state_->real_time_factor;
}

std::optional<std::string> LiveAsr::engine_key() const {
    std::lock_guard lock(state_->mutex);
    return state_->engine_key;
}

}  // namespace live_asr
