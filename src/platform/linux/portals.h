#pragma once

#include <gio/gio.h>

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/result.h"

namespace platform::native {

struct UnrefVariant {
    void operator()(GVariant* value) const { g_variant_unref(value); }
};
using Variant = std::unique_ptr<GVariant, UnrefVariant>;

// Values for the desktop are new ones, which nobody owns yet.
using Options = std::map<std::string, GVariant*>;

// What has ended a session: the desktop or its user, a crash of the portals, or one of the desktop's own
// side, which goes on with what it shows after the former.
enum class SessionEnd { closed, portals_crashed, desktop_crashed };

// The desktop's portals: what programs may ask for in a Wayland session, where none sees the others. On the
// main thread, unless it says otherwise.
class Portals {
public:
    Portals();              // tells the desktop the program's name, as it gives nothing to others
    static Portals& get();  // from any thread

    // "GlobalShortcuts"; from any thread
    bool offer(const std::string& interface) { return number(interface, "version") > 0; }
    uint32_t number(const std::string& interface, const std::string& property);  // 0: it has no such
    // The answer comes once the user has decided, where it takes a dialog.
    using Answer = std::function<void(base::Result<Variant> details)>;
    std::string ask(const std::string& interface, const std::string& method,
                    const std::vector<GVariant*>& arguments, Options options, Answer answer);
    void withdraw(const std::string& request);  // what ask has returned; its answer is a cancelled one
    void open_session(const std::string& interface, Options options,
                      std::function<void(base::Result<std::string>)> answer,
                      std::function<void(SessionEnd)> ended = {});
    void close_session(const std::string& session);  // from any thread
    // A physical key by its number in the kernel. From any thread, in a session of RemoteDesktop.
    base::Result<> press(const std::string& session, int key, bool down);
    base::Result<base::Fd> open_pipewire(const std::string& session);  // of ScreenCast; from any thread
    // For the rest of the program's life; from any thread.
    void listen(const std::string& interface, const std::string& signal,
                std::function<void(GVariant* arguments)> heard);

private:
    void introduce_program();
    void on_crash();
    void lose_sessions(SessionEnd end);
    void on_response(const char* request, GVariant* response);
    void end(const std::string& request, base::Result<Variant> details);
    std::string new_token() { return fmt::format("korvel{}", ++tokens_); }

    GDBusConnection* bus_ = nullptr;
    int tokens_ = 0;
    std::map<std::string, Answer> requests_;                           // unanswered
    std::map<std::string, std::function<void(SessionEnd)>> sessions_;  // open
    // Their portals have crashed. The desktop itself goes on with them, and keeps their keys.
    std::set<std::string> orphans_;
};

void tell_decision();  // see set_decision_handler

}  // namespace platform::native
