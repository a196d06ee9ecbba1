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
constexpr size_t kLongestCode = 60;

// How servers say that the text doesn't fit the model.
bool tells_overflow(const Json& error, std::string_view message) {
    static constexpr std::array kMarkers{"context size",     "exceed_context_size", "context length",
                                         "maximum context",  "context_length",      "prompt is too long",
                                         "too many tokens",  "context window",      "contextwindow",
                                         "reduce the length"};
    return base::json_string(error, "code") == "context_length_exceeded" ||
           std::ranges::any_of(kMarkers, [&](const char* marker) { return message.contains(marker); });
}

// How services say, some with the status of a rate limit, that there is nothing left to pay with.
bool tells_no_credit(const Json& error, std::string_view message) {
    static constexpr std::array kMarkers{"insufficient_quota", "exceeded_current_quota",
                                         "insufficient balance", "insufficient credit", "insufficient fund"};
    const std::string all = fmt::format("{} {}", error_code(error), message);
    return std::ranges::any_of(kMarkers, [&](const char* marker) { return all.contains(marker); });
}

// What stands in front of a service answers with a page, of which only the title tells something.
std::string_view without_markup(std::string_view text) {
    constexpr std::string_view kTitle = "<title>";
    if (!text.starts_with('<')) return text;
    const size_t title = text.find(kTitle);
    if (title == std::string_view::npos) return {};
    text.remove_prefix(title + kTitle.size());
    return base::trim(text.substr(0, text.find('<')));
}

// What the server says of its error itself.
std::string told_by(const Json& body, std::string_view text) {
    auto told = provider_message(base::json_member(body, "error"));
    if (!told) told = provider_message(body);
    if (told || body == Json::object()) return told.value_or("");
    return logs::mask_secrets(base::repair_utf8(without_markup(base::trim(text))));
}

uint64_t wait_seconds(const Json& body, const Json& error) {
    for (const Json* place : {&error, &body})
        if (const Json& seconds = base::json_member(*place, "retry_after"); seconds.is_number_unsigned())
            return std::clamp<uint64_t>(seconds.get<uint64_t>(), 1, 30);
    return 5;
}

LlmError network_error(const AiEndpoint& endpoint, const base::HttpError& error) {
    auto say = [&](const char* label, std::string text) {
        base::log_warn("нейронка: сеть, {} — {}", label, error.text);
        return LlmError{LlmErrorKind::network, std::move(text)};
    };
    switch (error.problem) {
        case HttpProblem::timeout:
        case HttpProblem::stalled: {
            LlmError silence = say("таймаут", "Модель молчит слишком долго — проверьте, что она запущена");
            if (is_slow(endpoint)) silence.text += ", или возьмите модель поменьше";
            silence.timed_out = true;
            return silence;
        }
        case HttpProblem::connect:
            return say("подключение", "Не удалось подключиться к серверу");
        case HttpProblem::security:
            return say(
                "подключение",
                "Защищённое соединение не установилось: компьютер не доверяет сертификату сервера — или "
                "адрес должен начинаться с http://");
        case HttpProblem::refused:
            return say("отказ", "Запрос не ушёл: " + error.text);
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
    return kCodes[static_cast<size_t>(std::min(kind, LlmErrorKind::other))];
}

std::string LlmError::shown() const {
    return words.empty() ? text : text.empty() ? words : fmt::format("{} {}", text, words);
}

LlmError cancelled_error() {
    return {.text = "задача отменена", .cancelled = true};
}

LlmError unreadable_reply() {
    return {.text = "Сервер ответил не тем, что мы умеем читать"};
}

LlmError empty_answer() {
    return {LlmErrorKind::no_answer, "Модель вернула пустой ответ"};
}

LlmError only_thoughts(bool used_limit) {
    return {
        .kind = LlmErrorKind::only_thoughts,
        .text =
            "Модель всё обдумывала и не успела ответить. Возьмите модель без размышлений или задайте вопрос "
            "короче",
        .used_limit = used_limit};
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

std::string error_code(const Json& error) {
    std::vector<std::string> codes;
    for (const char* member : {"code", "type"}) {
        const std::string code = base::json_string(error, member);
        auto is_plain = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-'; };
        if (!code.empty() && code.size() <= kLongestCode && std::ranges::all_of(code, is_plain))
            codes.push_back(code);
    }
    return base::join(codes, " ");
}

LlmError classify_http_error(int status, std::string_view text) {
    const Json body = base::parse_json(text).value_or(Json());
    const Json& error = base::json_member(body, "error");
    const std::string told = told_by(body, text), message(base::first_chars(told, kLongestMessage));
    const std::string lower = base::lower(message);
    auto say = [&](LlmErrorKind kind, const std::string& what) {
        return LlmError{.kind = kind, .text = what + (message.empty() ? "" : ":"), .words = message};
    };

    if (status == 413 || (status == 400 && tells_overflow(error, lower)))
        return {LlmErrorKind::too_long, "Текст не помещается в модель — попробую дробить мельче"};
    if (tells_no_credit(error, lower))
        return say(LlmErrorKind::no_credit,
                   fmt::format("У провайдера кончились деньги на счету или лимит ключа ({})", status));
    // The key may be fine, and the country or the text isn't.
    if (status == 403 && !message.empty() && !lower.contains("key"))
        return say(LlmErrorKind::other, "Сервис отказал (403)");
    if (status == 401 || status == 403)
        return {
            LlmErrorKind::auth,
            fmt::format("Ключ не принят ({}). Проверьте его в настройках, на странице «Облачные».", status)};
    if (status == 404) return say(LlmErrorKind::other, "Сервер не знает такого адреса или модели (404)");
    if (status == 429)
        return {LlmErrorKind::rate_limit, "Слишком часто — провайдер просит подождать",
                wait_seconds(body, error)};
    if (status / 100 == 3)
        return {LlmErrorKind::other,
                "Сервер отвечает переадресацией. Укажите адрес, на который он ведёт, — обычно это тот же "
                "адрес на https."};
    if (status / 100 == 5)
        return say(LlmErrorKind::upstream, fmt::format("Сервер провайдера отвечает ошибкой {}", status));
    return say(status == 402 ? LlmErrorKind::no_credit : LlmErrorKind::other,
               fmt::format("Ошибка {}", status));
}

LlmError refusal(const AiEndpoint& endpoint, const base::HttpResponse& response) {
    const Json body = base::parse_json(response.body).value_or(Json());
    base::log_warn("llm {} -> {} {}", url_host(endpoint.base_url), response.status,
                   error_code(base::json_member(body, "error")));
    LlmError error = classify_http_error(response.status, response.body);
    if (error.kind == LlmErrorKind::auth && endpoint.key.value_or("").empty())
        error.text = fmt::format("Сервер просит ключ ({}). Введите его в настройках, рядом с адресом.",
                                 response.status);
    const auto seconds = base::parse_int<uint64_t>(response.header("retry-after"));
    if (error.kind == LlmErrorKind::rate_limit && seconds)
        error.wait_seconds = std::clamp<uint64_t>(*seconds, 1, kLongestWait);
    return error;
}

LlmError told_error(const Json& answer) {
    const Json& error = base::json_member(answer, "error");
    const Json& code = base::json_member(error, "code");
    const auto status = code.is_number_integer()
                            ? code.get<int>()
                            : base::parse_int<int>(base::json_string(error, "code")).value_or(400);
    base::log_warn("нейронка: в ответе ошибка {} {}", status, error_code(error));
    LlmError known = classify_http_error(status, base::json_text(answer));
    using enum LlmErrorKind;
    if (known.kind == too_long || known.kind == rate_limit || known.kind == no_credit) return known;
    const std::string words = provider_message(error).value_or("");
    if (base::is_blank(words)) return {.text = "ошибка провайдера"};
    return {.words = words};
}

}  // namespace llm
