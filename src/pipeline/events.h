#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "pipeline/pipeline.h"
#include "platform/desktop.h"
#include "shell/shell.h"
#include "sinks/sinks.h"

namespace pipeline {

// Tells the pages about the work on one file; every event carries its key.
class Events {
public:
    Events(const AppState& state, std::string key) : emit_(state.emit), key_(std::move(key)) {}

    void send(std::string_view event, base::Json payload = base::Json::object()) const {
        payload["key"] = key_;
        emit_(std::string(event), std::move(payload));
    }
    void stage(std::string_view stage, double part, const std::string& note = {}) const {
        base::Json payload = {{"stage", stage}, {"pct", part}};
        if (!note.empty()) payload["note"] = note;
        send("job:stage", std::move(payload));
    }
    void log(const std::string& message) const { send("job:log", {{"message", message}}); }
    void warn(const std::string& message) const {
        send("job:log", {{"message", message}, {"warning", true}});
        if (!shell::main_window_exists()) platform::notify(display_name(key_), message);
    }
    void tell(const sinks::Message& message) const {
        message.is_failure ? warn(message.text) : log(message.text);
    }
    const std::string& key() const { return key_; }

private:
    const Emit& emit_;
    std::string key_;
};

}  // namespace pipeline
