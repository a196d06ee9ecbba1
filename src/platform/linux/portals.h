#pragma once

#include <gio/gio.h>

#include <functional>
#include <map>
#include <memory>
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

// The desktop's portals: what programs may ask for in a Wayland session, where none sees the others. Main
// thread.
class Portals {
public:
    static Portals& get();

    // "GlobalShortcuts"
    bool offer(const std::string& interface) { return number(interface, "version") > 0; }
    uint32_t number(const std::string& interface, const std::string& property);  // 0: it has no such
    // The answer comes once the user has decided, where it takes a dialog.
    using Answer = std::function<void(base::Result<Variant> details)>;
    void ask(const std::string& interface, const std::string& method, const std::vector<GVariant*>& arguments,
             Options options, Answer answer);
    void open_session(const std::string& interface, Options options,
                      std::function<void(base::Result<std::string>)> answer);
    void close_session(const std::string& session);
    // A physical key by its number in the kernel. From any thread, in a session of RemoteDesktop.
    base::Result<> press(const std::string& session, int key, bool down);
    base::Result<base::Fd> open_pipewire(const std::string& session);  // of ScreenCast; from any thread
    // For the rest of the program's life; without a path to the desktop itself.
    void listen(const std::string& interface, const std::string& signal,
                std::function<void(GVariant* arguments)> heard, const std::string& path = "");

private:
    Portals();
    std::string new_token() { return fmt::format("korvel{}", ++tokens_); }

    GDBusConnection* bus_ = nullptr;
    int tokens_ = 0;
};

void tell_decision();  // see set_decision_handler

}  // namespace platform::native
