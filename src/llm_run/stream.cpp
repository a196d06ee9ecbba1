#include "base/log.h"
#include "base/text.h"
#include "llm_run/run.h"

// An answer that arrives in pieces: server-sent events, or one JSON object a line from the local model
// server.
namespace llm_run {

using llm::ChatReply;
using llm::LlmError;
using llm::LlmErrorKind;
using llm::LlmResult;
using std::chrono::seconds;

namespace {

constexpr size_t kBodyLimit = 8 << 20;
constexpr size_t kLineLimit = 1 << 20;
constexpr size_t kEndlessReasoning = 10'000;  // bytes without a word of the answer

// What one line tells.
struct Chunk {
    std::optional<std::string> error;
    std::vector<std::string> reasoning;
    std::string text;
    std::optional<uint64_t> prompt_tokens;
    bool finished = false;
    bool cut_off = false;  // by the answer limit
};

void take_text(const Json& object, const char* key, std::vector<std::string>& out) {
    if (std::string text = base::json_string(object, key); !text.empty()) out.push_back(std::move(text));
}

std::string told_error(const Json& error) {
    const std::string text = llm::provider_message(error).value_or("");
    return base::is_blank(text) ? "ошибка провайдера" : text;
}

Chunk event_chunk(const Json& event) {
    Chunk chunk;
    if (const Json& error = base::json_member(event, "error"); !error.is_null()) {
        chunk.error = told_error(error);
        return chunk;
    }
    const Json& choice = llm::first_choice(event);
    const Json& delta = base::json_member(choice, "delta");
    const std::string finish = base::json_string(choice, "finish_reason");
    chunk.finished = !finish.empty();
    chunk.cut_off = finish == "length";
    take_text(delta, "reasoning", chunk.reasoning);
    take_text(delta, "reasoning_content", chunk.reasoning);
    chunk.text = base::json_string(delta, "content");
    return chunk;
}

Chunk local_chunk(const Json& line) {
    Chunk chunk;
    const Json& message = base::json_member(line, "message");
    if (const Json& error = base::json_member(line, "error"); error.is_string())
        chunk.error = told_error(error);
    if (const Json& tokens = base::json_member(line, "prompt_eval_count"); tokens.is_number_unsigned())
        chunk.prompt_tokens = tokens.get<uint64_t>();
    chunk.finished = base::json_bool(line, "done");
    chunk.cut_off = base::json_string(line, "done_reason") == "length";
    take_text(message, "thinking", chunk.reasoning);
    chunk.text = base::json_string(message, "content");
    return chunk;
}

class Answer {
public:
    explicit Answer(const Run& run) : run_(run) {}

    // A piece of the body; false when no more is wanted.
    bool take(std::string_view piece) {
        taken_ += piece.size();
        while (end_ == End::none) {
            const size_t line_end = piece.find('\n');
            line_ += piece.substr(0, line_end);
            if (line_.size() > kLineLimit) return fail({.text = "Сервер прислал не поток, а сплошной текст"});
            if (line_end == std::string_view::npos) break;
            take_line();
            piece.remove_prefix(line_end + 1);
        }
        if (end_ == End::none && taken_ >= kBodyLimit) end_ = End::capped;
        return end_ == End::none;
    }

    // The body came to its end, or broke off.
    LlmResult<ChatReply> result(bool whole) {
        if (end_ == End::none && whole && !line_.empty()) take_line();
        if (error_) return std::unexpected(*error_);
        if (!base::is_blank(reply_.text)) {
            reply_.text += note();
            reply_.cut_off |= end_ == End::capped;
            return std::move(reply_);
        }
        if (!whole) return std::unexpected(fell_silent());
        if (reasoned_ > 0)
            return fail_with(
                "Модель всё обдумывала и не успела ответить. Возьмите модель без размышлений "
                "или задайте вопрос короче");
        return whole_body();
    }

private:
    enum class End { none, finished, interrupted, capped, failed };

    static LlmError fell_silent() {
        return {LlmErrorKind::network, "Модель перестала отвечать посреди ответа"};
    }
    static std::unexpected<LlmError> fail_with(std::string text) {
        return std::unexpected(LlmError{.text = std::move(text)});
    }
    bool fail(LlmError error) {
        error_ = std::move(error);
        end_ = End::failed;
        return false;
    }

    void take_line() {
        std::string line = std::exchange(line_, {});
        if (line.ends_with('\r')) line.pop_back();
        if (run_.cancelled())
            end_ = End::interrupted;
        else if (!base::is_utf8(line))
            break_off(fell_silent());
        else if (run_.endpoint.local_server)
            take_payload(line);
        else
            take_event(line);
    }

    void take_event(std::string_view line) {
        constexpr std::string_view kData = "data:";
        if (!events_ && raw_.size() < kLineLimit) raw_ += line;
        if (!line.starts_with(kData)) return;
        events_ = true;
        take_payload(line.substr(kData.size()));
    }

    void take_payload(std::string_view text) {
        text = base::trim(text);
        if (text.empty()) return;
        if (events_ && text == "[DONE]") {
            end_ = End::finished;
            return;
        }
        if (auto value = base::parse_json(text))
            take_chunk(events_ ? event_chunk(*value) : local_chunk(*value));
    }

    void take_chunk(Chunk chunk) {
        if (chunk.error) return break_off({.text = *chunk.error});
        if (chunk.prompt_tokens) reply_.prompt_tokens = chunk.prompt_tokens;
        for (std::string& piece : chunk.reasoning) {
            reasoned_ += piece.size();
            tell("reasoning", std::move(piece));
        }
        if (reply_.text.empty() && reasoned_ > kEndlessReasoning) {
            base::log_warn("нейронка: размышления пошли по кругу — прерываю");
            fail({.text = "Модель зациклилась в размышлениях и не дошла до ответа. Выключите «размышления "
                          "вслух» в настройках или возьмите модель без них"});
            return;
        }
        if (!chunk.text.empty()) {
            reply_.text += chunk.text;
            tell("text", std::move(chunk.text));
        }
        if (!chunk.finished) return;
        end_ = End::finished;
        reply_.cut_off = chunk.cut_off;
    }

    // What came so far counts; without any it is an error.
    void break_off(LlmError error) {
        if (base::is_blank(reply_.text)) {
            fail(std::move(error));
        } else {
            base::log_warn("нейронка: ошибка в потоке — {}", error.text);
            end_ = End::interrupted;
        }
    }

    void tell(const char* member, std::string piece) const {
        run_.emit("ai:delta",
                  {{"key", run_.key}, {"gen", run_.gen}, {"kind", run_.kind}, {member, std::move(piece)}});
    }

    std::string_view note() const {
        if (end_ == End::capped) return "\n\n— ответ оборван: сервер прислал слишком много данных —";
        if (reply_.cut_off) return "\n\n— ответ оборван: модель упёрлась в потолок длины —";
        if (end_ == End::finished) return "";
        return "\n\n— ответ оборван: связь с моделью прервалась —";
    }

    // A server that knows no streams sends one document.
    LlmResult<ChatReply> whole_body() {
        auto body = events_ ? Json() : base::parse_json(base::trim(raw_)).value_or(Json());
        auto reply = llm::read_reply(run_.endpoint, body);
        const Json& error = base::json_member(body, "error");
        if (reply)
            tell("text", reply->text);
        else if (!error.is_null())
            return fail_with(told_error(error));
        return reply;
    }

    const Run& run_;
    std::string line_;  // its end is still to come
    std::string raw_;   // what came before the first event
    size_t taken_ = 0;
    size_t reasoned_ = 0;  // bytes
    bool events_ = false;
    End end_ = End::none;
    std::optional<LlmError> error_;
    ChatReply reply_;
};

// How long the server may be silent: it reads everything before it says a word.
seconds patience(const llm::ChatRequest& chat) {
    constexpr size_t kStep = 122'880;
    if (chat.endpoint.local_server) return seconds(600);
    size_t bytes = 0;
    for (const llm::ChatMessage& message : chat.messages) bytes += message.content.size();
    return seconds(120 + std::min<size_t>(bytes / kStep * 60, 480));
}

LlmResult<ChatReply> stream(const Run& run, llm::ChatRequest chat) {
    base::HttpRequest request = llm::prepare_chat(chat, true, patience(chat));
    request.total_limit = {};

    int status = 0;
    std::string refusal;
    Answer answer(run);
    request.on_headers = [&](const base::HttpResponse& response) {
        status = response.status;
        return true;
    };
    request.on_body = [&](std::string_view piece) {
        if (status / 100 == 2) return answer.take(piece);
        refusal += piece;
        return refusal.size() < kLineLimit;
    };
    auto sent = llm::send_with_retry(run.endpoint, request);
    if (run.cancelled()) return std::unexpected(llm::cancelled_error());
    if (!sent && status == 0) return std::unexpected(sent.error());
    if (status / 100 == 2) return answer.result(sent.has_value());
    if (llm::give_way(chat, status, refusal)) return stream(run, std::move(chat));
    base::log_warn("llm stream {} -> {}", llm::url_host(run.endpoint.base_url), status);
    return std::unexpected(llm::classify_http_error(status, refusal));
}

}  // namespace

LlmResult<ChatReply> stream_chat(const Run& run, std::vector<llm::ChatMessage> messages, bool keep_loaded) {
    const bool local = run.endpoint.local_server;
    return stream(run, {.endpoint = run.endpoint,
                        .model = run.model,
                        .messages = std::move(messages),
                        .answer_limit = local ? 2048 : 2000,
                        .think = run.think,
                        .keep_loaded = keep_loaded,
                        .cancel = run.cancel});
}

}  // namespace llm_run
