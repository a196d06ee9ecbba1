#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

// What the pages see of the program: their files, calls, events.
namespace platform {

// The one answer to a call. From any thread; a reply that is let go unanswered rejects the call.
class Reply {
public:
    struct Channel;
    explicit Reply(std::shared_ptr<Channel> channel) : channel_(std::move(channel)) {}
    void value(const base::Json& value);
    void value(const base::OrderedJson& value);
    void json(std::string text);   // ready JSON text
    void bytes(std::string data);  // arrives as an ArrayBuffer
    void error(std::string_view text);

private:
    std::shared_ptr<Channel> channel_;
};
// For callers that aren't pages (the test socket): exactly one of the two is called.
Reply make_reply(std::function<void(std::string json)> value, std::function<void(std::string text)> error);

struct PageCall {
    std::string label;  // of the native window that the call came from, never from the message
    std::string name;
    base::Json arguments;  // an object
    Reply reply;
};

struct PageFile {
    std::string bytes;
    std::string type;
};

struct PageService {
    std::function<PageFile(std::string_view path)> file;  // any thread; path as requested, without query
    std::function<void(PageCall)> call;                   // main thread; must return at once
};
void set_page_service(PageService service);  // before the first window
// Where the pages' local storage is kept. Before the first window; without it nothing outlives the program.
void set_web_data_folder(std::filesystem::path folder);
// Deletes its files: they go on holding what a page has removed. From any thread.
void clear_local_storage();

// The page API's own calls (dialogs, opener, window dragging and questions) reach PageService::call like any
// other, as "plugin:<part>|<command>", so that the window's permission list is asked first:
// "plugin:dialog|open", "plugin:opener|open_url", "plugin:window|start_dragging". This carries them out.
// False: there is no such call and the reply is untouched. Main thread.
bool run_page_api(PageCall& call);

// From any thread, never waits; in the order of sending. Without a label to all windows. What is sent while a
// page loads waits for its page API; the page hands it to listeners that come before its load event.
void emit(std::string event, base::Json payload, std::optional<std::string> label = std::nullopt);
// Sees every event on the thread that sends it.
using EventTap = std::function<void(const std::string& event, const base::Json& payload,
                                    const std::optional<std::string>& label)>;
void set_event_tap(EventTap tap);

// For tests. The script is an expression, a promise is awaited, or a list of statements, whose last value
// counts. done is called on the main thread with a JSON text or an error.
void evaluate(const std::string& label, const std::string& script,
              std::function<void(base::Result<std::string>)> done);
void snapshot(const std::string& label, const std::string& png_file,
              std::function<void(base::Result<>)> done);

}  // namespace platform
