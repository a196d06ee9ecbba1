#include "llm_run/server.h"

#include <map>
#include <mutex>

#include "base/log.h"
#include "base/text.h"

namespace llm_run {

using std::chrono::seconds;

namespace {

constexpr seconds kProbeLimit{3};
constexpr int64_t kMemory = 3600 * 1000;  // ms: the user may give his server more room
constexpr size_t kBytesPerToken = 16;     // more than any text has: fewer tokens mean that the server cut it
constexpr uint64_t kSmallestWindow = 1800;  // tokens; no server cuts less
constexpr double kDenseText = 3;            // bytes a token; texts that are as dense have surely been read
constexpr size_t kSampleBytes = 3000;       // so many that what a server adds hardly counts
constexpr double kFarBelow = 0.7;

struct Model {
    size_t limit = SIZE_MAX;
    int64_t at = 0;
    bool tells_limit = false;    // refuses what is too long, so that it cuts nothing
    std::string measured;        // the record that the next holds for, as languages differ
    double bytes_per_token = 0;  // 0: can't be told
    Members refused;
};

std::mutex known_lock;
std::map<std::string, Model> known_models;
std::map<std::string, llm::AiEndpoint> known_addresses;  // as the settings name them

std::string name_of(const Run& run) {
    return run.endpoint.base_url + "\n" + run.model;
}

// The answer of a server that is up, null when it isn't JSON; nothing when nobody answers or has the time to.
std::optional<Json> look(llm::AiEndpoint endpoint, const char* path, const base::CancelFlag& cancel) {
    base::HttpRequest request = llm::prepare(endpoint, path, kProbeLimit);
    request.cancel = &cancel;
    auto answer = base::http_send(request);
    if (!answer || answer->status / 100 == 5 || answer->status == 429) return std::nullopt;
    return answer->status / 100 == 2 ? base::parse_json(answer->body).value_or(Json()) : Json();
}

// Pieces from all over the text.
std::string sample_of(std::string_view text) {
    constexpr size_t kPieces = 8;
    std::string sample;
    for (size_t i = 0; i < kPieces; ++i) {
        const std::string_view rest = base::last_bytes(text, text.size() - text.size() * i / kPieces);
        sample.append(base::first_bytes(rest, kSampleBytes / kPieces)).append("\n");
    }
    return sample;
}

double measure(const Run& run, std::string_view text) {
    const std::string sample = sample_of(text);
    auto reply = patiently(run, run.request({{"user", sample}}, 8));
    if (!reply || reply->prompt_tokens.value_or(0) == 0) return 0;
    return static_cast<double>(sample.size()) / static_cast<double>(*reply->prompt_tokens);
}

// Some servers read only a part of a long text and don't say so; only their count of tokens tells.
bool was_cut(const Run& run, const llm::ChatReply& reply, std::string_view sent) {
    const Model known = [&] {
        std::lock_guard lock(known_lock);
        return known_models[name_of(run)];
    }();
    const uint64_t tokens = reply.prompt_tokens.value_or(0);
    if (tokens == 0 || llm::is_gateway(run.endpoint) || known.tells_limit) return false;
    if (tokens < sent.size() / kBytesPerToken) return true;
    // The local model server has the window that we ask for.
    const double density = static_cast<double>(sent.size()) / static_cast<double>(tokens);
    if (run.endpoint.local_server || tokens < kSmallestWindow || density < kDenseText) return false;

    auto looks_cut = [&](double usual) { return usual > 0 && usual < density * kFarBelow; };
    if (known.measured == run.record && !looks_cut(known.bytes_per_token)) return false;
    const double bytes_per_token = measure(run, sent);
    std::lock_guard lock(known_lock);
    Model& model = known_models[name_of(run)];
    model.measured = run.record;
    model.bytes_per_token = bytes_per_token;
    return looks_cut(bytes_per_token);
}

}  // namespace

void find_manners(llm::AiEndpoint& endpoint, const base::CancelFlag& cancel, bool anew) {
    if (endpoint.local_server || llm::is_gateway(endpoint)) return;
    const std::string address = endpoint.base_url;
    if (!anew) {
        std::lock_guard lock(known_lock);
        if (auto known = known_addresses.find(address); known != known_addresses.end()) {
            endpoint.base_url = known->second.base_url;
            endpoint.local_server = known->second.local_server;
            return;
        }
    }
    const std::string root = llm::server_root(address);
    llm::AiEndpoint local = endpoint, below = endpoint;
    local.local_server = true;
    local.base_url = below.base_url = root + "/v1";
    const auto tags = look(local, "/api/tags", cancel);
    if (!tags) return;  // it may be started later
    // Others imitate this list, but add the common one to it.
    if (base::json_member(*tags, "models").is_array() && !tags->contains("data")) {
        base::log_info("нейронка: по адресу {} отвечает Ollama", llm::url_host(address));
        endpoint = local;
    } else if (root == address) {
        const auto here = look(endpoint, "/models", cancel);
        if (!here) return;
        if (!here->contains("data")) {
            const auto there = look(below, "/models", cancel);
            if (!there || there->contains("data")) endpoint = below;
            if (!there) return;
        }
    }
    if (cancel.is_set()) return;
    std::lock_guard lock(known_lock);
    known_addresses[address] = {.base_url = endpoint.base_url, .local_server = endpoint.local_server};
}

size_t text_limit(const Run& run, size_t usual) {
    std::lock_guard lock(known_lock);
    const Model& model = known_models[name_of(run)];
    return run.clock->millis() - model.at < kMemory ? std::min(usual, model.limit) : usual;
}

void lower_text_limit(const Run& run, size_t limit) {
    std::lock_guard lock(known_lock);
    Model& model = known_models[name_of(run)];
    model.limit = limit;
    model.at = run.clock->millis();
}

Members refused_members(const Run& run) {
    std::lock_guard lock(known_lock);
    return known_models[name_of(run)].refused;
}

void note_refused(const Run& run, const Members& refused) {
    std::lock_guard lock(known_lock);
    known_models[name_of(run)].refused = refused;
}

llm::LlmResult<llm::ChatReply> ask_about(const Run& run, std::string_view text, llm::ChatRequest request,
                                         const Send& send) {
    auto reply = patiently(run, std::move(request), send);
    if (!reply && reply.error().kind == llm::LlmErrorKind::too_long) {
        std::lock_guard lock(known_lock);
        known_models[name_of(run)].tells_limit = true;
    }
    // A computer at home may not get through so much in time, and wouldn't the next time either.
    const bool is_too_slow = !reply && reply.error().timed_out && llm::is_slow(run.endpoint);
    const bool left_no_room = !reply && reply.error().kind == llm::LlmErrorKind::only_thoughts &&
                              !reply.error().used_limit && !llm::is_gateway(run.endpoint);
    if ((is_too_slow || left_no_room) && text.size() > kLongText) {
        if (is_too_slow)
            report(run, {.phase = "map", .step = "Модель не ответила за 10 минут — даю ей меньше текста"});
        return std::unexpected(llm::LlmError{llm::LlmErrorKind::too_long, reply.error().text});
    }
    if (!reply || !was_cut(run, *reply, text)) return reply;
    return std::unexpected(llm::LlmError{llm::LlmErrorKind::too_long, "Модель прочитала текст не целиком"});
}

}  // namespace llm_run
