#include <array>

#include "base/log.h"
#include "base/text.h"
#include "llm/llm.h"
#include "logs/logs.h"

namespace llm {

using base::Json;
using std::chrono::seconds;
using namespace std::chrono_literals;

namespace {

constexpr double kTemperature = 0.2;
// Members that a request can do without; the limit first goes by its newer name.
constexpr std::array kDispensable{"max_tokens", "max_completion_tokens", "reasoning_effort", "stream_options",
                                  "temperature"};

// Thoughts count as a part of the answer. A question for a word or two is only to see what the server says.
uint32_t limit_of_answer(const ChatRequest& request) {
    constexpr uint32_t kWords = 100;
    const uint32_t limit = *request.answer_limit;
    if (limit < kWords || !(request.think || request.refused.contains(kThoughtlessness))) return limit;
    return limit + (is_slow(request.endpoint) ? 2000 : 6000);
}

bool ran_out(std::string_view finish_reason) {
    const std::string reason = base::lower(finish_reason);
    return reason.contains("length") || reason.contains("max_tokens");
}

}  // namespace

Json request_body(const ChatRequest& request, bool stream) {
    Json messages = Json::array();
    for (const ChatMessage& message : request.messages)
        messages.push_back({{"content", message.content}, {"role", message.role}});
    Json body{{"messages", std::move(messages)}, {"model", request.model}, {"stream", stream}};
    if (request.endpoint.local_server) {
        body["keep_alive"] = request.keep_loaded ? Json("5m") : Json(0);
        body["options"] = {{"num_ctx", kWindow}, {"temperature", kTemperature}};
        if (request.answer_limit) body["options"]["num_predict"] = limit_of_answer(request);
        if (!request.think) body["think"] = false;
    } else {
        body["temperature"] = kTemperature;
        if (request.answer_limit)
            body[request.refused.contains("max_tokens") ? "max_completion_tokens" : "max_tokens"] =
                limit_of_answer(request);
        if (!request.think) body["reasoning_effort"] = "none";
        // Only the count of tokens shows that a text was cut.
        if (stream && !is_gateway(request.endpoint)) body["stream_options"] = {{"include_usage", true}};
        for (const std::string& member : request.refused) body.erase(member);
    }
    return body;
}

bool give_way(ChatRequest& request, int status, std::string_view refusal) {
    if ((status != 400 && status != 422) ||
        classify_http_error(status, refusal).kind == LlmErrorKind::too_long)
        return false;
    const Json sent = request_body(request, true);
    const size_t before = request.refused.size();
    // A model that writes less than the limit refuses it by its older name, whichever was sent.
    auto names = [&](std::string_view member) {
        return refusal.contains(member) ||
               (member == "max_completion_tokens" && refusal.contains("max_tokens"));
    };
    for (const char* member : kDispensable) {
        if (!sent.contains(member) || !names(member)) continue;
        base::log_info("нейронка: сервер не принимает {} — повторяю без него", member);
        request.refused.emplace(member);
    }
    return request.refused.size() > before;
}

base::HttpRequest prepare(const AiEndpoint& endpoint, std::string_view path,
                          std::chrono::milliseconds limit) {
    const std::string base = endpoint.local_server ? server_root(endpoint.base_url) : endpoint.base_url;
    base::HttpRequest request{.url = base + std::string(path),
                              .allow_plain = true,
                              .connect_limit = is_local_url(endpoint.base_url) ? 800ms : 10'000ms,
                              .stall_limit = limit,
                              .total_limit = limit};
    if (endpoint.key && !endpoint.key->empty()) {
        logs::note_secret(*endpoint.key);
        request.headers.emplace_back("Authorization", "Bearer " + *endpoint.key);
    }
    return request;
}

LlmResult<base::HttpResponse> send_with_retry(const AiEndpoint& endpoint, const base::HttpRequest& request) {
    const bool cloud = !endpoint.local_server && !provider(endpoint.provider).local;
    constexpr int kPauses[] = {2, 5};  // seconds
    const std::string host = url_host(endpoint.base_url);
    for (size_t tries = 0;; ++tries) {
        auto response = base::http_send(request);
        if (response) return std::move(*response);
        const bool unreached = response.error().problem == base::HttpProblem::connect;
        if (unreached && cloud && tries < std::size(kPauses)) {
            base::log_warn("нейронка: не подключился к {} ({}) — повтор через {} с", host,
                           response.error().text, kPauses[tries]);
            request.cancel->wait_for(seconds(kPauses[tries]));
            continue;
        }
        LlmError last = connect_error(endpoint, response.error());
        last.unreached = unreached;
        if (unreached && cloud && !is_local_url(endpoint.base_url))
            last.text = fmt::format(
                "{} не отвечает — сбой у сервиса или в сети до него. Попробуйте через пару минут", host);
        return std::unexpected(last);
    }
}

base::HttpRequest prepare_chat(const ChatRequest& chat, bool stream, std::chrono::milliseconds limit) {
    const bool local = chat.endpoint.local_server;
    base::HttpRequest request = prepare(chat.endpoint, local ? "/api/chat" : "/chat/completions", limit);
    request.method = "POST";
    request.headers.emplace_back("Content-Type", "application/json");
    if (stream) request.headers.emplace_back("Accept", local ? "application/x-ndjson" : "text/event-stream");
    request.body = {base::json_text(request_body(chat, stream)), chat.leave};
    request.cancel = &chat.leave.withdrawn();
    return request;
}

const Json& first_choice(const Json& answer) {
    const Json& choices = base::json_member(answer, "choices");
    return choices.is_array() && !choices.empty() ? choices[0] : choices;
}

std::string why_broken(std::string_view finish_reason) {
    const std::string reason = base::lower(finish_reason);
    auto tells = [&](auto... words) { return (reason.contains(words) || ...); };
    if (ran_out(reason)) return std::string(kRanOut);
    if (tells("filter", "safety", "prohibited", "refusal")) return "сервис не пропустил текст дальше";
    if (tells("error")) return "сервис сообщил об ошибке";
    return {};
}

std::optional<uint64_t> prompt_tokens(const AiEndpoint& endpoint, const Json& answer) {
    const Json& tokens = endpoint.local_server
                             ? base::json_member(answer, "prompt_eval_count")
                             : base::json_member(base::json_member(answer, "usage"), "prompt_tokens");
    return tokens.is_number_unsigned() ? std::optional(tokens.get<uint64_t>()) : std::nullopt;
}

std::string without_thoughts(std::string text) {
    const std::string_view all = text;
    if (const size_t end = all.find(kThinkEnd); end != std::string::npos)
        return std::string(base::trim(all.substr(end + kThinkEnd.size())));
    if (base::trim(all).starts_with(kThinkStart)) return {};
    return text;
}

bool has_used_limit(const ChatRequest& request, const Json& answer) {
    const Json& tokens = request.endpoint.local_server
                             ? base::json_member(answer, "eval_count")
                             : base::json_member(base::json_member(answer, "usage"), "completion_tokens");
    // The servers count a few more or less.
    return tokens.is_number_unsigned() && request.answer_limit &&
           tokens.get<uint64_t>() >= limit_of_answer(request) * 9 / 10;
}

LlmResult<ChatReply> read_reply(const ChatRequest& request, const Json& body) {
    if (!base::json_member(body, "error").is_null()) return std::unexpected(told_error(body));
    const bool local = request.endpoint.local_server;
    const Json& choice = local ? body : first_choice(body);
    ChatReply reply;
    reply.prompt_tokens = prompt_tokens(request.endpoint, body);
    reply.used_limit = has_used_limit(request, body);
    const std::string said = base::json_string(base::json_member(choice, "message"), "content");
    reply.text = without_thoughts(said);
    const std::string finish = base::json_string(choice, local ? "done_reason" : "finish_reason");
    reply.broken = why_broken(finish);
    if (base::is_blank(said))
        return std::unexpected(ran_out(finish) ? only_thoughts(reply.used_limit) : empty_answer());
    if (base::is_blank(reply.text)) return std::unexpected(only_thoughts(reply.used_limit));
    return reply;
}

LlmResult<ChatReply> chat_request(ChatRequest& chat) {
    const AiEndpoint& endpoint = chat.endpoint;
    auto response = send_with_retry(endpoint, prepare_chat(chat, false, is_slow(endpoint) ? 600s : 300s));
    if (!response) return std::unexpected(response.error());
    if (give_way(chat, response->status, response->body)) return chat_request(chat);
    if (response->status / 100 != 2) return std::unexpected(refusal(endpoint, *response));
    auto body = base::parse_json(response->body);
    if (!body) return std::unexpected(unreadable_reply());
    return read_reply(chat, *body);
}

}  // namespace llm
