#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "llm_run/excerpts.h"
#include "llm_run/passes.h"
#include "llm_run/server.h"
#include "llm_run/transcript.h"

namespace llm_run {

namespace {

constexpr size_t kEarlierMessages = 8;
constexpr size_t kStoredEntries = 40;
constexpr size_t kStoredBytes = 40'000;

struct Question {
    std::string message;  // as the model reads it
    std::string asked;    // as the user sees it
    std::string typed{};  // in his own words
};

Question question_of(const Json& settings, const std::string& prompt_id, std::string_view typed) {
    std::string text(typed);
    if (prompt_id.empty()) return {text, text, text};
    std::string body = prompt_body(settings, prompt_id);
    if (text.empty()) return {std::move(body), prompt_title(settings, prompt_id)};
    return {fmt::format("{}\n\n{}", body, text), text, text};
}

size_t content_bytes(const Json& entry) {
    return base::json_string(entry, "content").size();
}

// The newest ones that fit, in their order.
std::vector<llm::ChatMessage> earlier_messages(const Json& chat, size_t budget) {
    std::vector<llm::ChatMessage> messages;
    for (auto entry = chat.rbegin(); entry != chat.rend() && messages.size() < kEarlierMessages; ++entry) {
        const Json& role = base::json_member(*entry, "role");
        const Json& content = base::json_member(*entry, "content");
        if (!role.is_string() || !content.is_string()) continue;
        if (content_bytes(*entry) > budget) break;
        budget -= content_bytes(*entry);
        messages.push_back({role, content});
    }
    std::ranges::reverse(messages);
    return messages;
}

void add_turn(Json& chat, const std::string& asked, const std::string& answer, int64_t now) {
    chat.push_back({{"role", "user"}, {"content", asked}, {"at", now}});
    chat.push_back({{"role", "assistant"}, {"content", answer}, {"at", now}});
    size_t bytes = 0;
    for (const Json& entry : chat) bytes += content_bytes(entry);
    while (chat.size() > kStoredEntries || (chat.size() > 2 && bytes > kStoredBytes)) {
        bytes -= content_bytes(chat[0]);
        chat.erase(0);
    }
}

struct Context {
    std::string text;  // of the talk
    const char* note;  // for the model, when that isn't all
    bool retold = false;
};

// As much of the talk as the question needs and fits.
llm::LlmResult<Context> context_of(const Run& run, std::string whole, const std::vector<std::string>& lines,
                                   const Question& question, const SummaryOpts& options, size_t limit) {
    auto plan = [&](size_t size, const char* part) {
        report(run, {.phase = "plan",
                     .detail = fmt::format("Вопрос по расшифровке: {} КБ текста{}. {} прочитает её вместе с "
                                           "последними сообщениями переписки и ответит.",
                                           std::max<size_t>((size + 1023) / 1024, 1), part, run.model)});
    };
    if (whole.size() <= limit) {
        plan(whole.size(), "");
        return Context{std::move(whole), ""};
    }
    if (auto excerpts = find_excerpts(lines, question.typed, limit)) {
        plan(excerpts->size(), " — целиком не влезает, беру места по вопросу");
        return Context{std::move(*excerpts), " Текст приведён не целиком — это места, близкие к вопросу."};
    }
    plan(whole.size(), " — целиком не влезает, беру пересказ по частям");
    auto retold = retell(run, std::move(whole), options, limit);
    if (!retold) return std::unexpected(retold.error());
    return Context{std::move(*retold), " Текст приведён не целиком — это его пересказ по частям.", true};
}

llm::LlmResult<llm::ChatReply> ask(const Run& run, const Transcript& transcript, const Question& question,
                                   const SummaryOpts& options) {
    const std::vector<std::string> lines = transcript_lines(transcript, options);
    const std::string talk = base::join(lines, "\n");
    begin_question(run, question.message, talk, options);
    for (;;) {
        const size_t budget = text_limit(run, run.endpoint.local_server ? 16'384 : 96'000);
        std::vector<llm::ChatMessage> messages = earlier_messages(transcript.chat, budget / 2);
        size_t earlier = 0;
        for (const llm::ChatMessage& message : messages) earlier += message.content.size();
        auto context =
            context_of(run, talk, lines, question, options, std::max(budget - earlier, budget / 4));
        if (!context) return std::unexpected(context.error());
        messages.insert(
            messages.begin(),
            {"system",
             fmt::format("Ты отвечаешь на вопросы по расшифровке разговора. Опирайся только на текст ниже; "
                         "если ответа в нём нет — так и скажи.{}\n\nРасшифровка:\n{}",
                         context->note, context->text)});
        messages.push_back(
            {"user", fmt::format("{}\n\n{}", question.message, language_order(options, question.typed))});

        report(run, {.phase = "final", .pct = 0.1, .step = "Модель читает расшифровку"});
        auto reply = stream_about(run, context->text, std::move(messages), true);
        if (reply && reply->broken.empty() && context->retold) end_question(run, question.message, talk);
        if (reply || reply.error().kind != llm::LlmErrorKind::too_long) return reply;
        const size_t next = std::min(budget, earlier + context->text.size() + question.message.size()) / 2;
        if (next < kSmallestPass)
            return std::unexpected(
                llm::LlmError{.text = "Вопрос не помещается в модель. Спросите короче или возьмите модель с "
                                      "большим контекстом"});
        lower_text_limit(run, next);
        report(run, {.phase = "map", .note = "текст не влез — беру меньше", .step = "Целиком не влезло"});
    }
}

Outcome answer(const Run& run, const Transcript& transcript, const Question& question,
               const SummaryOpts& options) {
    if (auto awake = wake_server(run); !awake) return std::unexpected(awake.error());
    auto reply = ask(run, transcript, question, options);
    if (!reply) return std::unexpected(reply.error());
    const std::string text = text_to_keep(*reply);
    const int64_t now = base::unix_seconds();
    Json chat = transcript.chat;
    add_turn(chat, question.asked, text, now);
    Json done{{"text", text}, {"asked", question.asked}, {"at", now}};
    store(run, "переписка не сохранена", {{"chat", std::move(chat)}}, done);
    return done;
}

}  // namespace

Result<> start_chat(const Emit& emit, const Ask& ask, std::string_view question) {
    question = base::trim(question);
    if (question.empty() && ask.prompt_id.empty()) return base::fail("Пустой вопрос");
    const Json settings = config::load();
    auto run = make_run(settings, emit, "chat", ask);
    if (!run) return base::pass(run);
    auto transcript = load_transcript(run->record);
    if (!transcript) return base::pass(transcript);
    return start(std::move(*run), [transcript = std::move(*transcript), options = ask.options,
                                   question = question_of(settings, ask.prompt_id, question)](
                                      const Run& run) { return answer(run, transcript, question, options); });
}

}  // namespace llm_run
