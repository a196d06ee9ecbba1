#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "llm_run/run.h"
#include "llm_run/server.h"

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
constexpr size_t kEndlessReasoning = 30'000;  // bytes without a word of the answer

constexpr seconds kLastWords{2};  // for what a server tells after the answer's end

// What one line tells.
struct Chunk {
    std::optional<LlmError> error;
    std::vector<std::string> reasoning;
    std::string text;
    std::optional<uint64_t> prompt_tokens;
    bool finished = false;
    std::string broken{};  // why the answer ended before its time
};

void take_text(const Json& object, const char* key, std::vector<std::string>& out) {
    if (std::string text = base::json_string(object, key); !text.empty()) out.push_back(std::move(text));
}

Chunk event_chunk(const llm::AiEndpoint& endpoint, const Json& event) {
    Chunk chunk;
    if (!base::json_member(event, "error").is_null()) {
        chunk.error = llm::told_error(event);
        return chunk;
    }
    chunk.prompt_tokens = llm::prompt_tokens(endpoint, event);
    const Json& choice = llm::first_choice(event);
    const Json& delta = base::json_member(choice, "delta");
    const std::string finish = base::json_string(choice, "finish_reason");
    chunk.finished = !finish.empty();
    chunk.broken = llm::why_broken(finish);
    take_text(delta, "reasoning", chunk.reasoning);
    take_text(delta, "reasoning_content", chunk.reasoning);
    chunk.text = base::json_string(delta, "content");
    return chunk;
}

Chunk local_chunk(const llm::AiEndpoint& endpoint, const Json& line) {
    Chunk chunk;
    const Json& message = base::json_member(line, "message");
    if (base::json_member(line, "error").is_string()) chunk.error = llm::told_error(line);
    chunk.prompt_tokens = llm::prompt_tokens(endpoint, line);
    chunk.finished = base::json_bool(line, "done");
    chunk.broken = llm::why_broken(base::json_string(line, "done_reason"));
    take_text(message, "thinking", chunk.reasoning);
    chunk.text = base::json_string(message, "content");
    return chunk;
}

class Answer {
public:
    Answer(const Run& run, const llm::ChatRequest& chat, base::HttpRequest& request)
        : run_(run),
          chat_(chat),
          request_(request),
          awaits_usage_(llm::request_body(chat, true).contains("stream_options")) {}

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
        if (end_ == End::none && taken_ >= kBodyLimit) break_off("сервер прислал слишком много данных");
        return end_ == End::none;
    }

    // The body came to its end, or broke off. Nothing when the server didn't say a word.
    std::optional<LlmResult<ChatReply>> result(bool whole) {
        if (end_ == End::none && whole && !line_.empty()) take_line();
        if (error_) return std::unexpected(*error_);
        reply_.text = llm::without_thoughts(std::move(reply_.text));
        if (!base::is_blank(reply_.text)) {
            if (end_ == End::none && !finished_) break_off("связь с моделью прервалась");
            return std::move(reply_);
        }
        if (!whole && !finished_) return std::unexpected(fell_silent());
        if (reasoned_ > 0) return std::unexpected(llm::only_thoughts(reply_.used_limit));
        return whole_body();
    }

private:
    enum class End { none, reached, failed };

    static LlmError fell_silent() {
        return {LlmErrorKind::network, "Модель перестала отвечать посреди ответа"};
    }
    bool fail(LlmError error) {
        error_ = std::move(error);
        end_ = End::failed;
        return false;
    }
    void break_off(std::string reason) {
        reply_.broken = std::move(reason);
        end_ = End::reached;
    }

    void take_line() {
        std::string line = std::exchange(line_, {});
        if (line.ends_with('\r')) line.pop_back();
        if (run_.cancelled())
            end_ = End::reached;
        else if (!base::is_utf8(line))
            stumble(fell_silent(), "связь с моделью прервалась");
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
            end_ = End::reached;
            return;
        }
        const auto value = base::parse_json(text);
        if (!value) return;
        reply_.used_limit |= llm::has_used_limit(chat_, *value);
        take_chunk((events_ ? event_chunk : local_chunk)(run_.endpoint, *value));
    }

    void take_chunk(Chunk chunk) {
        if (chunk.prompt_tokens) reply_.prompt_tokens = chunk.prompt_tokens;
        if (finished_) {
            if (chunk.prompt_tokens) end_ = End::reached;
            return;
        }
        if (chunk.error) {
            const std::string reason = "сервер сообщил: " + chunk.error->shown();
            return stumble(std::move(*chunk.error), reason);
        }
        for (std::string& piece : chunk.reasoning) reason(std::move(piece));
        if (std::string text = answer_in(std::move(chunk.text)); !text.empty()) {
            reply_.text += text;
            tell("text", std::move(text));
        }
        if (reply_.text.empty() && reasoned_ > kEndlessReasoning) {
            base::log_warn("нейронка: размышления пошли по кругу — прерываю");
            fail({.text = "Модель зациклилась в размышлениях и не дошла до ответа. Выключите «Размышляющая "
                          "модель» в настройках или возьмите модель без размышлений"});
            return;
        }
        if (chunk.finished) finish(std::move(chunk.broken));
    }

    void finish(std::string broken) {
        finished_ = true;
        reply_.broken = std::move(broken);
        if (!awaits_usage_ || reply_.prompt_tokens) end_ = End::reached;
        request_.stall_limit = request_.connect_limit = kLastWords;
    }

    // What came so far counts; without any it is an error.
    void stumble(LlmError error, const std::string& reason) {
        if (base::is_blank(reply_.text)) {
            fail(std::move(error));
        } else {
            base::log_warn("нейронка: ошибка в потоке — {}", error.text);
            break_off(reason);
        }
    }

    // Some models think within their answer, and a mark may come in pieces.
    std::string answer_in(std::string piece) {
        if (answers_ || piece.empty()) return piece;
        said_ += piece;
        const std::string_view said = base::trim(std::string_view(said_));
        if (llm::kThinkStart.starts_with(said)) return {};
        const size_t end = said_.find(llm::kThinkEnd);
        if (said.starts_with(llm::kThinkStart) && end == std::string::npos) {
            reason(base::replace_all(std::move(piece), std::string(llm::kThinkStart), ""));
            return {};
        }
        answers_ = true;
        return llm::without_thoughts(std::move(said_));
    }

    void reason(std::string piece) {
        reasoned_ += piece.size();
        if (!piece.empty()) tell("reasoning", std::move(piece));
    }

    void tell(const char* member, std::string piece) const {
        run_.emit("ai:delta",
                  {{"key", run_.key}, {"gen", run_.gen}, {"kind", run_.kind}, {member, std::move(piece)}});
    }

    // A server that knows no streams sends one document.
    std::optional<LlmResult<ChatReply>> whole_body() {
        const auto body = events_ ? Json() : base::parse_json(base::trim(raw_)).value_or(Json());
        if (body.is_null()) return std::nullopt;
        auto reply = llm::read_reply(chat_, body);
        if (reply) tell("text", reply->text);
        return reply;
    }

    const Run& run_;
    const llm::ChatRequest& chat_;
    base::HttpRequest& request_;
    const bool awaits_usage_;
    std::string line_;  // its end is still to come
    std::string raw_;   // what came before the first event
    std::string said_;  // while it may be thoughts
    size_t taken_ = 0;
    size_t reasoned_ = 0;  // bytes
    bool events_ = false;
    bool answers_ = false;
    bool finished_ = false;  // only the server's count may still come
    End end_ = End::none;
    std::optional<LlmError> error_;
    ChatReply reply_;
};

// How long the server may be silent: it reads everything before it says a word.
seconds patience(const llm::ChatRequest& chat) {
    constexpr size_t kStep = 122'880;
    if (llm::is_slow(chat.endpoint)) return seconds(600);
    size_t bytes = 0;
    for (const llm::ChatMessage& message : chat.messages) bytes += message.content.size();
    return seconds(120 + std::min<size_t>(bytes / kStep * 60, 480));
}

// Asked without a stream, a server that ended it without a word tells why.
LlmResult<ChatReply> ask_plainly(const Run& run, llm::ChatRequest& chat) {
    auto reply = llm::chat_request(chat);
    if (reply)
        run.emit("ai:delta", {{"key", run.key}, {"gen", run.gen}, {"kind", run.kind}, {"text", reply->text}});
    return reply;
}

LlmResult<ChatReply> stream(const Run& run, llm::ChatRequest& chat) {
    base::HttpRequest request = llm::prepare_chat(chat, true, patience(chat));
    request.total_limit = {};

    int status = 0;
    std::string refusal;
    Answer answer(run, chat, request);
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
    if (status / 100 == 2) {
        auto reply = answer.result(sent.has_value());
        if (reply && !*reply && !sent && sent.error().timed_out) return std::unexpected(sent.error());
        if (reply) return std::move(*reply);
        return ask_plainly(run, chat);
    }
    if (llm::give_way(chat, status, refusal)) return stream(run, chat);
    base::HttpResponse response = sent.value_or(base::HttpResponse{});
    response.status = status;
    response.body = std::move(refusal);
    return std::unexpected(llm::refusal(run.endpoint, response));
}

// An answer that was cut far from its limit. Thoughts may have taken the rest, or the text left no room.
bool is_cut_early(const LlmResult<ChatReply>& reply, size_t limit) {
    constexpr size_t kLeastBytes = 2;  // of a token
    return reply && reply->broken == llm::kRanOut && reply->text.size() < kLeastBytes * limit;
}

}  // namespace

std::string text_to_keep(const ChatReply& reply) {
    if (reply.broken.empty()) return reply.text;
    return fmt::format("{}\n\n— ответ оборван: {} —", reply.text, reply.broken);
}

LlmResult<ChatReply> stream_about(const Run& run, std::string_view text,
                                  std::vector<llm::ChatMessage> messages, bool keep_loaded) {
    llm::ChatRequest chat = run.request(std::move(messages), run.endpoint.local_server ? 2048 : 2000);
    chat.think = run.think;
    chat.keep_loaded = keep_loaded;
    const size_t limit = *chat.answer_limit;
    auto reply = ask_about(run, text, std::move(chat), [&](llm::ChatRequest& request) {
        auto first = stream(run, request);
        if (run.think || !is_cut_early(first, limit) ||
            !request.refused.emplace(llm::kThoughtlessness).second)
            return first;
        report(run, {.phase = "map", .note = "ответ оборвался — даю модели больше места"});
        return stream(run, request);
    });
    if (is_cut_early(reply, limit) && !reply->used_limit && text.size() > kLongText &&
        !llm::is_gateway(run.endpoint))
        return std::unexpected(LlmError{LlmErrorKind::too_long, "Текст не оставил места для ответа"});
    return reply;
}

}  // namespace llm_run
