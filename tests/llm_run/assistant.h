#pragma once

#include <condition_variable>
#include <mutex>

#include "base/time.h"
#include "llm_run/llm_run.h"
#include "support/file_server.h"
#include "support/manual_clock.h"
#include "support/temp_home.h"

using base::Json;

// A stored record, a server that runs language models, and the events that a page would get.
class Assistant : public TempHome {
protected:
    Assistant() {
        use("custom");
        save_record({{"utterances", {line(0, "Привет")}}});
    }

    void use(const std::string& provider, const Json& more = Json::object()) {
        if (provider == "ollama") server.put("/api/tags", R"({"models":[]})");
        Json ai{{"provider", provider},
                {"model", "m"},
                {"base_url", server.host + "/v1"},
                {"ollama", {{"base_url", server.host + "/v1/"}, {"model", "m"}}}};
        ai.update(more);
        write(data / "config.json", Json{{"ai", ai}}.dump());
    }
    static Json line(double start, const std::string& text, const Json& speaker = nullptr) {
        return {{"start", start}, {"end", start + 1}, {"text", text}, {"speaker", speaker}};
    }
    void save_record(Json record) {
        record.update({{"key", "/a.wav"}, {"created_at", 1}});
        write(data / "transcripts/a.json", record.dump());
    }
    Json stored() const { return Json::parse(read(data / "transcripts/a.json")).value("ai", Json()); }

    // What the next chat requests get: events as they stand, then the end of the connection.
    void stream(const std::string& lines) {
        server.once("/v1/chat/completions", "HTTP/1.1 200 X\r\n\r\n" + lines);
    }
    static std::string piece(const std::string& text) {
        return "data: " + Json{{"choices", {{{"delta", {{"content", text}}}}}}}.dump() + "\n\n";
    }
    static std::string local_answer(const std::string& text, uint64_t tokens = 0,
                                    const char* reason = "stop") {
        return FileServer::answer(200, Json{{"message", {{"content", text}}},
                                            {"done", true},
                                            {"done_reason", reason},
                                            {"prompt_eval_count", tokens}}
                                           .dump());
    }
    std::vector<Json> chat_bodies() {
        std::vector<Json> bodies;
        for (const std::string& request : server.whole_requests())
            if (request.starts_with("POST"))
                bodies.push_back(Json::parse(request.substr(request.find("\r\n\r\n") + 4)));
        return bodies;
    }

    // Waits for the run's end.
    Json done(const base::Result<>& started) {
        EXPECT_TRUE(started) << started.error().text;
        std::unique_lock lock(mutex_);
        auto ended = [&] { return !events_.empty() && events_.back().first == "ai:done"; };
        EXPECT_TRUE(changed_.wait_for(lock, std::chrono::seconds(60), ended));
        for (const auto& [name, payload] : std::exchange(events_, {})) {
            if (name == "ai:delta") deltas += payload.value("text", "") + payload.value("reasoning", "");
            if (name == "ai:progress") progress.push_back(payload);
            if (name == "ai:done") return payload;
        }
        return nullptr;
    }
    Json chat(const std::string& question = "Что?", const llm_run::SummaryOpts& options = {}) {
        return done(llm_run::start_chat(
            emit, {.key = "/a.wav", .gen = 7, .options = options, .clock = &clock}, question));
    }
    Json summary(const std::string& own = "Кратко", const llm_run::SummaryOpts& options = {}) {
        return done(llm_run::start_summary(
            emit, {.key = "/a.wav", .gen = 7, .options = options, .clock = &clock}, own));
    }
    Json edit(const std::string& instruction = "Поправь") {
        return done(llm_run::start_edit(emit, {.key = "/a.wav", .gen = 7, .clock = &clock}, instruction));
    }

    std::vector<std::string> notes() {  // of the progress since the last call
        std::vector<std::string> notes;
        for (const Json& one : std::exchange(progress, {}))
            notes.push_back(one["phase"].get<std::string>() + ": " + one["note"].get<std::string>());
        return notes;
    }

    FileServer server;
    ManualClock clock;  // goes on when a run says that it waits
    std::string deltas;
    std::vector<Json> progress;
    llm_run::Emit emit = [this](const std::string& name, const Json& payload) {
        const std::string note = payload.value("note", "");
        if (note.starts_with("Сервис просит подождать") || note.contains("повторю через"))
            clock.advance(std::chrono::minutes(1));
        std::lock_guard lock(mutex_);
        events_.emplace_back(name, payload);
        changed_.notify_all();
    };

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::pair<std::string, Json>> events_;
};
