#include <algorithm>
#include <cctype>
#include <chrono>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "config/endpoints.h"
#include "logs/logs.h"
#include "sinks/deliveries.h"
#include "sinks/formats.h"

namespace sinks {

using base::Json;

namespace {

constexpr size_t kIdDigits = 32;
// What the service takes at once.
constexpr size_t kLongestText = 2'000;  // UTF-16 units
constexpr size_t kMostBlocks = 100;
constexpr size_t kMostBytes = 390'000;  // of blocks, so that a request stays under 400 KB
constexpr int kMostRetries = 5;
constexpr int kTooMany = 429, kConflict = 409;  // the same request may be sent again: nothing was stored
constexpr size_t kLongestReason = 200;

std::optional<std::string> last_id_in(std::string_view text) {
    const std::string digits = base::replace_all(std::string(text), "-", "");
    for (size_t end = digits.size(); end >= kIdDigits; --end) {
        std::string id = digits.substr(end - kIdDigits, kIdDigits);
        if (std::ranges::all_of(id, [](unsigned char c) { return std::isxdigit(c); })) return id;
    }
    return std::nullopt;
}

// A link names the page in its last part, "Заметки-0123…", or in "p=…" when it is open over another one.
base::Result<std::string> page_id(std::string_view link) {
    link = base::trim(link);
    std::vector<std::string_view> places;
    auto url = base::parse_url(link.contains("://") ? std::string(link) : fmt::format("https://{}", link));
    if (url) {
        for (std::string_view member : base::split(url->query, "&"))
            if (member.starts_with("p=")) places.push_back(member.substr(2));
        while (url->path.ends_with('/')) url->path.pop_back();
        places.push_back(std::string_view(url->path).substr(url->path.rfind('/') + 1));
    }
    places.push_back(link);
    for (std::string_view place : places)
        if (auto id = last_id_in(place)) return *id;
    return base::fail("это не ссылка на страницу Notion");
}

size_t units(char32_t c) {
    return c > 0xffff ? 2 : 1;
}

// Pieces that the service takes, cut at blanks where there are any.
std::vector<std::string> pieces_of(std::string_view text) {
    const std::u32string characters = base::to_utf32(text);
    std::vector<std::string> pieces;
    for (size_t start = 0; start < characters.size();) {
        size_t end = start, length = 0, blank = start;
        for (; end < characters.size() && length + units(characters[end]) <= kLongestText; ++end) {
            length += units(characters[end]);
            if (characters[end] == U' ') blank = end;
        }
        const bool last = end == characters.size();
        if (!last && characters[end] != U' ' && blank > start) end = blank;
        pieces.push_back(base::to_utf8(std::u32string_view(characters).substr(start, end - start)));
        start = !last && characters[end] == U' ' ? end + 1 : end;
    }
    return pieces;
}

std::string first_piece(std::string_view text) {
    return text.empty() ? "" : pieces_of(text).front();
}

Json rich_text(std::string text, bool bold = false) {
    Json part{{"type", "text"}, {"text", {{"content", std::move(text)}}}};
    if (bold) part["annotations"] = {{"bold", true}};
    return part;
}

Json paragraph(Json::array_t parts) {
    return {{"object", "block"}, {"type", "paragraph"}, {"paragraph", {{"rich_text", std::move(parts)}}}};
}

Json::array_t blocks_of(const Transcript& transcript) {
    Json::array_t blocks{
        paragraph({rich_text("Длительность: " + base::clock_text(transcript.duration_sec))})};
    for (const Turn& turn : turns_of(transcript)) {
        std::string time = fmt::format("[{}]", base::clock_text(turn.start));
        std::string heading = turn.speaker ? speaker_name(transcript, *turn.speaker) + ' ' + time : time;
        const std::vector<std::string> pieces = pieces_of(turn.text);
        blocks.push_back(paragraph({rich_text(first_piece(heading), true), rich_text(pieces.front())}));
        for (size_t i = 1; i < pieces.size(); ++i) blocks.push_back(paragraph({rich_text(pieces[i])}));
    }
    return blocks;
}

// Takes as many blocks off the front as fit into one request.
Json take_batch(Json::array_t& blocks) {
    size_t count = 0;
    for (size_t bytes = 0; count < std::min(kMostBlocks, blocks.size()); ++count) {
        bytes += base::json_text(blocks[count]).size() + 1;
        if (bytes > kMostBytes) break;
    }
    const auto end = blocks.begin() + static_cast<std::ptrdiff_t>(std::max<size_t>(1, count));
    Json batch = Json::array_t(std::make_move_iterator(blocks.begin()), std::make_move_iterator(end));
    blocks.erase(blocks.begin(), end);
    return batch;
}

class Notion {
public:
    Notion(const std::string& token, const base::CancelFlag& cancel) : token_(token), cancel_(cancel) {
        logs::note_secret(token);
    }

    base::Result<Json> ask(std::string_view method, const std::string& path,
                           std::optional<base::HttpBody> body = {}) const {
        base::HttpRequest request{
            .method = std::string(method),
            .url = config::service_address("notion", "https://api.notion.com") + path,
            .headers = {{"Authorization", "Bearer " + token_}, {"Notion-Version", "2022-06-28"}},
            .stall_limit = kStallLimit,
            .cancel = &cancel_};
        if (body) request.headers.emplace_back("Content-Type", "application/json");
        request.body = std::move(body);
        for (int retry = 0;; ++retry) {
            auto response = base::http_send(request);
            if (!response) return base::fail_text(response.error().text);
            const bool again = response->status == kTooMany || response->status == kConflict;
            if (!again || retry == kMostRetries) return read(*response);
            const auto pause = base::parse_int<int64_t>(response->header("retry-after")).value_or(1);
            cancel_.wait_for(std::chrono::seconds(std::clamp<int64_t>(pause, 1, 60)));
        }
    }

private:
    static base::Result<Json> read(const base::HttpResponse& response) {
        if (response.status == 401) return base::fail("Notion не принял ключ");
        if (response.status == 404) return base::fail("страница не найдена — дайте интеграции доступ к ней");
        auto answer = base::parse_json(response.body);
        if (response.status >= 200 && response.status < 300) return answer;
        std::string reason = answer ? logs::mask_secrets(base::json_string(*answer, "message")) : "";
        reason.resize(std::min(reason.find(", instead was"), reason.size()));  // the user's text follows
        if (!reason.empty()) base::log_warn("notion: {}", base::first_chars(reason, kLongestReason));
        if (response.status == 403) return base::fail("у интеграции нет прав на эту страницу");
        return base::fail("код ответа {}", response.status);
    }

    const std::string& token_;
    const base::CancelFlag& cancel_;
};

}  // namespace

base::Result<std::string> export_notion(const std::string& token, std::string_view parent_page,
                                        const Transcript& transcript, const base::Leave& leave,
                                        const base::CancelFlag& cancel) {
    auto parent = page_id(parent_page);
    if (!parent) return base::pass(parent);
    const Notion notion(token, cancel);
    auto body = [&](const Json& content) { return base::HttpBody{base::json_text(content), leave}; };
    Json::array_t blocks = blocks_of(transcript);
    const Json title = {{"title", {rich_text(first_piece(transcript.title))}}};
    auto page = notion.ask("POST", "/v1/pages",
                           body({{"parent", {{"page_id", *parent}}},
                                 {"properties", {{"title", title}}},
                                 {"children", take_batch(blocks)}}));
    if (!page) return base::pass(page);
    const std::string children = fmt::format("/v1/blocks/{}/children", base::json_string(*page, "id"));
    while (!blocks.empty())
        if (auto added = notion.ask("PATCH", children, body({{"children", take_batch(blocks)}})); !added)
            return base::fail("страница создана не полностью: {}", added.error().text);
    return base::json_string(*page, "url");
}

base::Result<std::string> notion_page_title(const std::string& token, std::string_view link) {
    auto id = page_id(link);
    if (!id) return base::pass(id);
    auto page = Notion(token, {}).ask("GET", "/v1/pages/" + *id);
    if (!page) return base::pass(page);
    std::string title;
    for (const Json& property : base::json_member(*page, "properties"))
        for (const Json& part : base::json_member(property, "title"))
            title += base::json_string(part, "plain_text");
    return base::is_blank(title) ? "Без названия" : title;
}

}  // namespace sinks
