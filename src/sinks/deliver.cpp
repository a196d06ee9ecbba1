#include "base/files.h"
#include "config/config.h"
#include "sinks/deliveries.h"

namespace sinks {

using base::Json;

namespace {

// Answers the status, as sending the transcript does.
base::Result<int> post_json(const std::string& url, const Json& body, const base::CancelFlag& cancel) {
    auto response = base::http_send({.method = "POST",
                                     .url = url,
                                     .headers = {{"Content-Type", "application/json"}},
                                     .body = base::json_text(body),
                                     .allow_plain = true,
                                     .stall_limit = kStallLimit,
                                     .cancel = &cancel});
    if (!response) return base::fail_text(response.error().text);
    if (response->status < 200 || response->status > 299)
        return base::fail("код ответа {}", response->status);
    return response->status;
}

base::Result<int> send_webhook(const std::string& url, const Transcript& transcript,
                               const base::CancelFlag& cancel) {
    return post_json(url,
                     {{"event", "transcript"},
                      {"title", transcript.title},
                      {"source", base::path_text(transcript.source)},
                      {"duration_sec", base::json_number(transcript.duration_sec)},
                      {"speakers", transcript.names},
                      {"segments", record_files::utterances_json(transcript.lines)},
                      {"text", render_text(transcript, true)}},
                     cancel);
}

struct Delivery {
    const Json& settings;
    const Transcript& transcript;
    const base::CancelFlag& cancel;

    std::string setting(const char* key) const { return config::get_str(settings, key); }
};

// Each answers its message; nothing when something it needs isn't set.
using Message = std::optional<std::string>;

template <class T>
Message told(const char* name, const base::Result<T>& done) {
    return done ? fmt::format("{}: {}", name, *done)
                : fmt::format("{} не удалось: {}", name, done.error().text);
}

Message to_obsidian(const Delivery& delivery) {
    const std::string folder = delivery.setting("integrations.obsidian.folder");
    if (folder.empty()) return std::nullopt;
    auto file = save_transcript_md_to_folder(folder, delivery.transcript);
    return told("Obsidian", file ? base::Result<std::string>(base::path_text(*file)) : base::pass(file));
}

Message to_notion(const Delivery& delivery) {
    const std::string page = delivery.setting("integrations.notion.parent_page");
    auto token = config::notion_token(delivery.settings);
    if (!token) return "Notion: не удалось прочитать ключ: " + token.error().text;
    if (token->empty() || page.empty()) return std::nullopt;
    return told("Notion", export_notion(*token, page, delivery.transcript, delivery.cancel));
}

Message to_webhook(const Delivery& delivery) {
    const std::string url = delivery.setting("integrations.webhook.url");
    if (url.empty()) return std::nullopt;
    return told("Вебхук", send_webhook(url, delivery.transcript, delivery.cancel));
}

constexpr std::pair<const char*, Message (*)(const Delivery&)> kDeliveries[] = {
    {"integrations.obsidian.enabled", to_obsidian},
    {"integrations.notion.enabled", to_notion},
    {"integrations.webhook.enabled", to_webhook},
};

}  // namespace

std::vector<std::string> deliver(const Json& settings, const Transcript& transcript,
                                 const base::CancelFlag& cancel) {
    std::vector<std::string> messages;
    for (auto [enabled, send] : kDeliveries) {
        const Json* on = config::find(settings, enabled);
        if (!on || *on != true) continue;
        Message message = send({settings, transcript, cancel});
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
    auto status = post_json(url, {{"event", "test"}}, {});
    if (!status) return base::pass(status);
    return fmt::format("Адрес ответил: {}", *status);
}

}  // namespace sinks
