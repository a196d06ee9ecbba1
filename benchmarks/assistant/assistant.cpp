// bench_assistant: what a streamed answer costs the back end, and how soon a cancelled one lets go.

#include <ctime>

#include "base/time.h"
#include "config/config.h"
#include "llm_run/llm_run.h"
#include "measure.h"
#include "record_files/record_files.h"
#include "support/file_server.h"

using base::Json;
using measure::need;

namespace {

// A question that the server answers with 200 pieces, a hundred a second.
struct Chat {
    explicit Chat(FileServer& server) {
        std::string answer = "HTTP/1.1 200 X\r\n\r\n";
        for (int i = 0; i < 200; ++i)
            answer += "data: {\"choices\":[{\"delta\":{\"content\":\"слово \"}}]}\n";
        server.once("/v1/chat/completions", answer + "data: [DONE]\n");
        auto hear = [began = began, ended = ended](const std::string& event, const Json&) {
            if (event == "ai:delta") began.set();
            if (event == "ai:done") ended.set();
        };
        need(llm_run::start_chat(hear, {.key = "/a.wav"}, "О чём речь?"));
    }
    base::CancelFlag began, ended;
};

double milliseconds_until(const base::CancelFlag& flag) {
    return 1000 * measure::seconds([&] { flag.wait_for(std::chrono::seconds(60)); });
}

}  // namespace

int main() {
    FileServer server;
    server.after_each_line([](std::string_view line) { base::sleep_ms(line.starts_with("data") ? 10 : 0); });
    const auto home = need(base::user_temp_dir()) / "bench-assistant";
    ::setenv("HOME", home.c_str(), 1);
    need(config::save({{"ai", {{"provider", "custom"}, {"model", "m"}, {"base_url", server.host + "/v1"}}}}));
    need(record_files::upsert_history_entry({{"key", "/a.wav"}}));

    const std::clock_t before = std::clock();
    const Chat whole(server);
    const double first = milliseconds_until(whole.began), rest = milliseconds_until(whole.ended);
    const double busy = 1000.0 * static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
    measure::value("assistant: first piece of an answer", first, "ms", 150);
    measure::value("a core, at 100 pieces a second", 100 * busy / (first + rest), "%", 15);

    const Chat cancelled(server);
    milliseconds_until(cancelled.began);
    llm_run::ai_cancel();
    measure::value("a cancelled answer lets go", milliseconds_until(cancelled.ended), "ms", 200);
    std::filesystem::remove_all(home);
    return measure::all_met ? 0 : 1;
}
