// What the pages ask of the program: calls and files.
#include <atomic>
#include <map>
#include <mutex>

#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/object.h"
#include "platform/linux/webkit.h"
#include "platform/main_loop.h"
#include "platform/media.h"
#include "platform/web_view.h"

namespace platform {

using native::Object;
using native::Window;

namespace {

constexpr std::string_view kReplyPath = "/.reply/";

PageService& service() {
    static auto* service = new PageService;
    return *service;
}

// ---- replies -----------------------------------------------------------------------------------

enum class ReplyKind { json, bytes, error };

// Raw bytes wait here until the page fetches them, once.
class ByteStore {
public:
    uint32_t put(const std::string& label, std::string bytes) {
        std::lock_guard lock(mutex_);
        waiting_[++last_] = {label, std::move(bytes)};
        return last_;
    }
    std::optional<std::string> take(uint32_t id) {
        std::lock_guard lock(mutex_);
        auto node = waiting_.extract(id);
        return node ? std::optional(std::move(node.mapped().bytes)) : std::nullopt;
    }
    void forget(const std::string& label) {
        std::lock_guard lock(mutex_);
        std::erase_if(waiting_, [&](const auto& entry) { return entry.second.label == label; });
    }

private:
    struct Entry {
        std::string label, bytes;
    };
    std::mutex mutex_;
    std::map<uint32_t, Entry> waiting_;
    uint32_t last_ = 0;
};

ByteStore& byte_store() {
    static auto* store = new ByteStore;
    return *store;
}

}  // namespace

struct Reply::Channel {
    std::function<void(ReplyKind, std::string)> answer;
    std::atomic<bool> answered = false;

    explicit Channel(std::function<void(ReplyKind, std::string)> answer) : answer(std::move(answer)) {}
    ~Channel() { send(ReplyKind::error, "команда не ответила"); }
    void send(ReplyKind kind, std::string text) {
        if (!answered.exchange(true)) answer(kind, std::move(text));
    }
};

void Reply::value(const base::Json& value) {
    json(base::json_text(value));
}
void Reply::value(const base::OrderedJson& value) {
    json(base::json_text(value));
}
void Reply::json(std::string text) {
    channel_->send(ReplyKind::json, std::move(text));
}
void Reply::bytes(std::string data) {
    channel_->send(ReplyKind::bytes, std::move(data));
}
void Reply::error(std::string_view text) {
    channel_->send(ReplyKind::error, std::string(text));
}

Reply make_reply(std::function<void(std::string)> value, std::function<void(std::string)> error) {
    return Reply(std::make_shared<Reply::Channel>([=](ReplyKind kind, std::string text) {
        if (kind == ReplyKind::error)
            error(std::move(text));
        else
            value(kind == ReplyKind::json ? std::move(text)
                                          : base::json_text(base::Json(base::base64_encode(text))));
    }));
}

namespace {

// The web view's side of a reply, touched on the main thread only. All go as the text of an error, marked by
// its first sign: a value would be read in the context that the web view has by then. After ten seconds
// without a call that is a new one, whose memory the strings of the old one break.
Reply page_reply(const std::string& label, WebKitScriptMessageReply* native) {
    webkit_script_message_reply_ref(native);
    return Reply(std::make_shared<Reply::Channel>([label, native](ReplyKind kind, std::string text) {
        post([=, text = std::move(text)]() mutable {
            if (kind == ReplyKind::bytes)
                text = fmt::format("#{}", byte_store().put(label, std::move(text)));
            else
                text.insert(text.begin(), kind == ReplyKind::json ? '=' : '!');
            native::deliver_events();  // those before the answer: it may tell less than they do
            webkit_script_message_reply_return_error_message(native, base::repair_utf8(text).c_str());
            webkit_script_message_reply_unref(native);
        });
    }));
}

// ---- calls of the pages ------------------------------------------------------------------------

struct Message {
    std::string label;
    std::vector<std::string> slices;
    Reply reply;
};

// Parsing happens here, one after another so that calls keep their order.
base::SerialQueue& parser() {
    static auto* queue = new base::SerialQueue("kv-page-calls");
    return *queue;
}

void parse_and_call(Message message) {
    auto parsed = base::parse_json(base::join(std::exchange(message.slices, {}), ""));
    bool whole = parsed && parsed->is_array() && parsed->size() == 2 && (*parsed)[0].is_string();
    if (!whole) return message.reply.error("invalid call");
    base::Json arguments = std::move((*parsed)[1]);
    if (!arguments.is_object()) arguments = base::Json::object();
    auto call = std::make_shared<PageCall>(PageCall{message.label, (*parsed)[0].get<std::string>(),
                                                    std::move(arguments), std::move(message.reply)});
    post([call] {
        if (service().call) service().call(std::move(*call));
    });
}

gboolean on_message(WebKitUserContentManager*, JSCValue* value, WebKitScriptMessageReply* native,
                    gpointer data) {
    auto& window = *static_cast<Window*>(data);
    char* chars = jsc_value_to_string(value);
    std::string text = chars ? chars : "";
    g_free(chars);
    if (text == "started") {
        window.page_started = true;
        window.call_slices.clear();
        native::send_waiting_events(window);
        return TRUE;
    }
    const bool goes_on = text.starts_with('+');
    window.call_slices.push_back(std::move(text.erase(0, 1)));
    if (goes_on) return TRUE;
    parser().post([message = std::make_shared<Message>(
                       window.options.label, std::exchange(window.call_slices, {}),
                       page_reply(window.options.label, native))] { parse_and_call(std::move(*message)); });
    return TRUE;
}

// ---- files of the pages ------------------------------------------------------------------------

PageFile file_for(const std::string& path) {
    if (path.starts_with(kReplyPath)) {
        auto id = base::parse_int<uint32_t>(std::string_view(path).substr(kReplyPath.size()));
        auto bytes = id ? byte_store().take(*id) : std::nullopt;
        return {bytes.value_or(""), "application/octet-stream"};
    }
    PageFile file = service().file ? service().file(path) : PageFile{};
    // Of this computer's servers a page reaches only our own.
    if (file.type.starts_with("text/html")) {
        const std::string root = media_root();
        file.bytes = base::replace_all(file.bytes, "http://127.0.0.1:*", root.substr(0, root.find('/', 7)));
    }
    return file;
}

void finish(WebKitURISchemeRequest* request, PageFile file) {
    auto* bytes = new std::string(std::move(file.bytes));
    Object<GInputStream> stream(
        g_memory_input_stream_new_from_data(bytes->data(), static_cast<gssize>(bytes->size()), nullptr));
    g_object_set_data_full(G_OBJECT(stream.get()), "bytes", bytes,
                           [](gpointer data) { delete static_cast<std::string*>(data); });
    Object<WebKitURISchemeResponse> response(
        webkit_uri_scheme_response_new(stream.get(), static_cast<gint64>(bytes->size())));
    webkit_uri_scheme_response_set_content_type(response.get(), file.type.c_str());
    webkit_uri_scheme_request_finish_with_response(request, response.get());
    g_object_unref(request);
}

}  // namespace

namespace native {

void hear_calls(Window& window) {
    WebKitUserContentManager* manager = webkit_web_view_get_user_content_manager(window.view);
    g_signal_connect(manager, "script-message-with-reply-received::korvel", G_CALLBACK(on_message), &window);
    webkit_user_content_manager_register_script_message_handler_with_reply(manager, "korvel", nullptr);
}

void answer_request(WebKitURISchemeRequest* request, gpointer) {
    g_object_ref(request);
    std::string path = webkit_uri_scheme_request_get_path(request);
    base::run_on_pool([request, path] {
        auto file = std::make_shared<PageFile>(file_for(path));
        post([request, file] { finish(request, std::move(*file)); });
    });
}

void forget_replies(const std::string& label) {
    byte_store().forget(label);
}

}  // namespace native

void set_page_service(PageService handlers) {
    service() = std::move(handlers);
}

}  // namespace platform
