#include <algorithm>
#include <array>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "llm/llm.h"
#include "logs/logs.h"

namespace llm {

using base::HttpProblem;
using base::Json;

namespace {

constexpr size_t kLongestMessage = 300;  // characters
constexpr uint64_t kLongestWait = 3600;  // seconds

// How servers say that the text doesn't fit the model.
bool tells_overflow(const Json& error, std::string_view message) {
    static constexpr std::array kMarkers{"context size",    "exceed_context_size", "context length",
                                         "maximum context", "context_length",      "prompt is too long",
                                         "too many tokens", "context window",      "contextwindow"};
    return base::json_string(error, "code") == "context_length_exceeded" ||
           std::ranges::any_of(kMarkers, [&](const char* marker) { return message.contains(marker); });
}

uint64_t wait_seconds(const Json& body, const Json& error) {
    for (const Json* place : {&error, &body})
        if (const Json& seconds = base::json_member(*place, "retry_after"); seconds.is_number_unsigned())
            return std::clamp<uint64_t>(seconds.get<uint64_t>(), 1, 30);
    return 5;
}

LlmError network_error(const AiEndpoint& endpoint, const base::HttpError& error) {
    auto say = [&](const char* label, const char* text) {
        base::log_warn("нейронка: сеть, {} — {}", label, error.text);
        return LlmError{LlmErrorKind::network, text};
    };
    switch (error.problem) {
        case HttpProblem::timeout:
        case HttpProblem::stalled:
            return say("таймаут", "Модель молчит слишком долго — проверьте, что она запущена");
        case HttpProblem::connect:
        case HttpProblem::security:
            return say("подключение", "Не удалось подключиться к серверу");
        case HttpProblem::too_large:
            return unreadable_reply();
        case HttpProblem::partial:
            if (!error.reset) return unreadable_reply();  // a body that ends too early
            [[fallthrough]];
        default:
            if (is_local_url(endpoint.base_url))
                return say("обмен",
                           "Сервер нейронки на этом компьютере оборвал связь — проверьте, что он запущен");
            return say("обмен", "Сеть недоступна");
    }
}

}  // namespace

std::string_view code_of(LlmErrorKind kind) {
    static constexpr std::array kCodes{"too_long", "auth", "rate_limit", "upstream", "network", "other"};
    return kCodes[static_cast<size_t>(kind)];
}

LlmError cancelled_error() {
    return {.text = "задача отменена", .cancelled = true};
}

LlmError unreadable_reply() {
    return {.text = "Сервер ответил не тем, что мы умеем читать"};
}

LlmError empty_answer() {
    return {.text = "Модель вернула пустой ответ"};
}

LlmError only_thoughts() {
    return {.text =
                "Модель всё обдумывала и не успела ответить. Возьмите модель без размышлений "
                "или задайте вопрос короче"};
}

LlmError connect_error(const AiEndpoint& endpoint, const base::HttpError& error) {
    if (error.problem == HttpProblem::cancelled) return cancelled_error();
    if (error.problem != HttpProblem::connect || !is_local_url(endpoint.base_url))
        return network_error(endpoint, error);
    const std::string host = url_host(endpoint.base_url);
    base::log_warn("нейронка: {} не принимает соединение — {}", host, error.text);
    if (endpoint.provider == "lmstudio")
        return {LlmErrorKind::network,
                "LM Studio не отвечает. Запустите в нём сервер (Developer → Start Server) и повторите"};
    if (endpoint.provider == "ollama")
        return {LlmErrorKind::network, "Ollama не запущена. Откройте Ollama и повторите"};
    return {LlmErrorKind::network, fmt::format("Сервер {} не отвечает — проверьте, что он запущен", host)};
}

std::optional<std::string> provider_message(const Json& error) {
    const Json& message = error.is_object() ? base::json_member(error, "message") : error;
    if (!message.is_string()) return std::nullopt;
    return logs::mask_secrets(message.get<std::string>());
}

LlmError classify_http_error(int status, std::string_view text) {
    const Json body = base::parse_json(text).value_or(Json());
    const Json& error = base::json_member(body, "error");
    auto told = provider_message(error);
    if (!told) told = provider_message(body);
    if (!told) told = logs::mask_secrets(base::repair_utf8(base::trim(text)));
    const std::string message(base::first_chars(*told, kLongestMessage));

    const std::string lower = base::lower(message);
    if ((status == 400 || status == 413) &&
        (tells_overflow(error, lower) || lower.contains("reduce the length")))
        return {LlmErrorKind::too_long, "Текст не помещается в модель — попробую дробить мельче"};
    if (status == 401 || status == 403)
        return {
            LlmErrorKind::auth,
            fmt::format("Ключ не принят ({}). Проверьте его в настройках, на странице «Облачные».", status)};
    if (status == 404)
        return {LlmErrorKind::other,
                fmt::format("Сервер не знает такого адреса или модели (404). {}", message)};
    if (status == 429)
        return {LlmErrorKind::rate_limit, "Слишком часто — провайдер просит подождать",
                wait_seconds(body, error)};
    if (status >= 300 && status < 400)
        return {LlmErrorKind::other,
                "Сервер отвечает переадресацией. Укажите адрес, на который он ведёт, — обычно это тот же "
                "адрес на https."};
    if (status >= 500 && status < 600)
        return {LlmErrorKind::upstream, fmt::format("Сервер провайдера отвечает ошибкой {}", status)};
    return {LlmErrorKind::other, message.empty() ? fmt::format("Ошибка {}", status)
                                                 : fmt::format("Ошибка {}: {}", status, message)};
}

LlmError refusal(const AiEndpoint& endpoint, const base::HttpResponse& response) {
    LlmError error = classify_http_error(response.status, response.body);
    if (error.kind == LlmErrorKind::auth && endpoint.key.value_or("").empty())
        error.text = fmt::format("Сервер просит ключ ({}). Введите его в настройках, рядом с адресом.",
                                 response.status);
    const auto seconds = base::parse_int<uint64_t>(response.header("retry-after"));
    if (error.kind == LlmErrorKind::rate_limit && seconds)
        error.wait_seconds = std::clamp<uint64_t>(*seconds, 1, kLongestWait);
    return error;
}

}  // namespace llm
