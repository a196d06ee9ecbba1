#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "base/hash.h"
#include "base/log.h"
#include "models/models.h"
#include "support/file_server.h"
#include "support/temp_home.h"

// An empty data folder, a server in the place of both hosts, and a look at the log and the events.
class ModelsTest : public TempHome {
protected:
    ModelsTest() {
        models::set_build_pins(models::default_pins(server.host, server.host));
        base::set_log_sink([this](base::LogLevel, std::string_view line) { log.emplace_back(line); });
        emit = [this](std::string event, base::Json payload) { events.push_back({event, payload}); };
    }
    ~ModelsTest() override { base::set_log_sink({}); }

    void pin(const std::string& local_path, const std::string& content) {
        models::BuildPins pins = models::build_pins();
        for (auto& row : pins.manifest)
            if (row.local_path == local_path) row.digest = base::sha256_hex(content);
        models::set_build_pins(pins);
    }
    void give_place(const std::string& id, const std::string& repository) {
        models::BuildPins pins = models::build_pins();
        pins.places.insert(pins.places.begin(), {id, repository});
        models::set_build_pins(pins);
    }
    void serve(const std::string& repo, const std::string& file, const std::string& body) {
        server.put("/" + repo + "/resolve/main/" + file, body);
    }
    void place(const std::filesystem::path& folder, const std::vector<std::string>& names) {
        for (const auto& name : names) write(folder / name, name);
    }
    std::vector<std::string> files_in(const std::filesystem::path& folder) {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder))
            names.push_back(entry.path().filename());
        std::sort(names.begin(), names.end());
        return names;
    }
    std::vector<int64_t> progress() {  // "done" of each event
        std::vector<int64_t> done;
        for (const auto& [event, payload] : events)
            if (event == "models:progress") done.push_back(base::json_int(payload, "done", -1));
        return done;
    }

    FileServer server;
    std::filesystem::path folder = data / "models";
    std::vector<std::string> log;
    std::vector<std::pair<std::string, base::Json>> events;
    models::Emit emit;
};
