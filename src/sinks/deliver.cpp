#include "base/files.h"
#include "config/config.h"
#include "consent/consent.h"
#include "sinks/deliveries.h"

namespace sinks {

using base::Json;

namespace {

// Answers the status, as sending the transcript does.
base::Result<int> post_json(const std::string& url, const Json& body, const base::Leave& leave,
                            const base::CancelFlag& cancel) {
    auto response = base::http_send({.method = "POST",
                                     .url = url,
                                     .headers = {{"Content-Type", "application/json"}},
                                     .body = {{base::json_text(body), leave}},
                                     .allow_plain = true,
                                     .stall_limit = kStallLimit,
                                     .cancel = &cancel});
    if (!response) {
        using enum base::HttpProblem;
        const auto problem = response.error().problem;
        // A scenario may work for minutes before it answers: who sends the text again has it there twice.
        const bool may_be_there = problem == stalled || problem == partial;
        return base::fail("{}{}", response.error().text, may_be_there ? ", но запрос мог дойти" : "");
    }
    if (response->status < 200 || response->status > 299)
        return base::fail("код ответа {}", response->status);
    return response->status;
}

base::Result<int> send_webhook(const std::string& url, const Transcript& transcript, const base::Leave& leave,
                               const base::CancelFlag& cancel) {
    return post_json(url,
                     {{"event", "transcript"},
                      {"title", transcript.title},
                      {"source", base::path_text(transcript.source)},
                      {"duration_sec", base::json_number(transcript.duration_sec)},
                      {"speakers", transcript.names},
                      {"segments", record_files::utterances_json(transcript.lines)},
                      {"text", render_text(transcript, true)}},
                     leave, cancel);
}

struct Delivery {
    const Json settings = config::load();  // an earlier one may have taken minutes
    const Transcript& transcript;
    const base::CancelFlag& cancel;

    std::string setting(const char* key) const { return config::get_str(settings, key); }
    std::optional<consent::Permit> ask(consent::Way way) const {
        return consent::ask(way, settings, base::path_text(transcript.source));
    }
};

// Each answers its message; nothing when it is switched off or something it needs isn't set.
using Outcome = std::optional<Message>;

template <class T>
Outcome told(const char* name, const base::Result<T>& done) {
    if (!done) return Message{fmt::format("{} не удалось: {}", name, done.error().text), true};
    return Message{fmt::format("{}: {}", name, *done)};
}

Outcome to_obsidian(const Delivery& delivery) {
    const Json* on = config::find(delivery.settings, "integrations.obsidian.enabled");
    const std::string folder = delivery.setting("integrations.obsidian.folder");
    if (!on || *on != true || folder.empty()) return std::nullopt;
    auto file = save_transcript_md_to_folder(folder, delivery.transcript);
    return told("Obsidian", file ? base::Result<std::string>(base::path_text(*file)) : base::pass(file));
}

Outcome to_notion(const Delivery& delivery) {
    const auto permit = delivery.ask(consent::Way::notion);
    if (!permit) return std::nullopt;
    const std::string page = delivery.setting("integrations.notion.parent_page");
    auto token = config::notion_token(delivery.settings);
    if (!token) return Message{"Notion: не удалось прочитать ключ: " + token.error().text, true};
    if (token->empty() || page.empty()) return std::nullopt;
    return told("Notion", export_notion(*token, page, delivery.transcript, permit->leave(), delivery.cancel));
}

Outcome to_webhook(const Delivery& delivery) {
    const auto permit = delivery.ask(consent::Way::webhook);
    const std::string url = delivery.setting("integrations.webhook.url");
    if (!permit || url.empty()) return std::nullopt;
    return told("Вебхук", send_webhook(url, delivery.transcript, permit->leave(), delivery.cancel));
}

}  // namespace

std::vector<Message> deliver(const std::function<std::optional<Transcript>()>& present_text,
                             const base::CancelFlag& cancel) {
    std::vector<Message> messages;
    for (auto send : {to_obsidian, to_notion, to_webhook}) {
        const auto transcript = present_text();
        if (!transcript) break;
        Outcome message = send({.transcript = *transcript, .cancel = cancel});
        if (cancel.is_set()) break;
        if (message) messages.push_back(std::move(*message));
    }
    return messages;
}

base::Result<std::string> notion_test(const std::string& parent_page) {
    auto token = config::notion_token(config::load());
    if (!token) return base::pass(token);
    if (token->empty()) return base::fail("сначала сохраните ключ Notion");
    return notion_page_title(*token, parent_page);
}

base::Result<std::string> webhook_test(const std::string& url) {
    auto status = post_json(url, {{"event", "test"}}, base::Leave::given(), {});
    if (!status) return base::pass(status);
    return fmt::format("Адрес ответил: {}", *status);
}

}  // namespace sinks
