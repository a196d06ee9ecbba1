#include "storage/storage.h"

#include <condition_variable>

#include "config/config.h"
#include "support/temp_home.h"

using base::Json;
namespace fs = std::filesystem;

namespace {

class Storage : public TempHome {
protected:
    Storage() { ::unsetenv("OLLAMA_MODELS"); }

    std::vector<std::string> ids() {
        std::vector<std::string> list;
        for (const storage::Area& area : storage::areas()) list.push_back(area.id);
        return list;
    }
};

TEST_F(Storage, AreasIncludeALocalModelServer) {
    EXPECT_THAT(ids(), testing::ElementsAre("logs", "bugreports", "words", "transcripts", "exports",
                                            "updates", "preview", "models", "calls"));
    fs::create_directories(home / ".ollama/models");
    EXPECT_EQ(storage::areas().back().folder, home / ".ollama/models");
    ASSERT_TRUE(config::set_config_value("ai.ollama.base_url", "http://models.example:11434"));
    EXPECT_EQ(ids().size(), 9u);
}

TEST_F(Storage, ScansOnceAtATimeAndRemembersTheSizes) {
    write(home / "big", std::string(100'000, 'x'));
    write(data / "models/a/b", "12345");
    fs::create_symlink(home / "big", data / "models/link");
    Json before = storage::storage_quick();
    EXPECT_EQ(before["known"].size(), 9u);
    before.erase("known");
    EXPECT_EQ(before.dump(), R"({"areas":[],"at":0,"off":[],"scanning":false})");

    std::mutex mutex;
    std::condition_variable changed;
    bool may_go_on = false;
    std::vector<std::pair<std::string, Json>> events;
    auto emit = [&](std::string event, Json payload) {
        std::unique_lock lock(mutex);
        events.emplace_back(std::move(event), std::move(payload));
        changed.notify_all();
        changed.wait(lock, [&] { return may_go_on; });
    };
    ASSERT_TRUE(storage::storage_scan(emit));
    EXPECT_EQ(storage::storage_scan(emit).error().text, "Замер уже идёт");
    EXPECT_EQ(storage::storage_quick()["scanning"], true);
    {
        std::unique_lock lock(mutex);
        may_go_on = true;
        changed.notify_all();
        ASSERT_TRUE(changed.wait_for(lock, std::chrono::seconds(60), [&] { return events.size() == 10; }));
    }
    while (storage::storage_quick()["scanning"] == true) std::this_thread::yield();

    uint64_t link = (home / "big").native().size();
    Json models = {
        {"bytes", 5 + link}, {"files", 2}, {"id", "models"}, {"partial", false}, {"path", data / "models"}};
    EXPECT_EQ(events[7].first, "storage:area");
    EXPECT_EQ(events[7].second, Json({{"area", models}, {"index", 7}, {"total", 9}}));
    EXPECT_EQ(events[9].first, "storage:done");
    EXPECT_EQ(events[9].second["areas"][7], models);
    models.erase("path");
    EXPECT_EQ(storage::storage_quick()["areas"][7], models);
    EXPECT_EQ(storage::storage_quick()["at"], events[9].second["at"]);
}

TEST_F(Storage, ClearsOnlyWhatCanBeMadeAgain) {
    for (const char* id : {"transcripts", "models", "ollama", "x"})
        EXPECT_EQ(storage::storage_clear(id).error().text, "Эту папку приложение не чистит") << id;
    EXPECT_EQ(storage::storage_clear("preview").value(), 0u);

    write(home / "kept/file", "x");
    write(data / "Копии для просмотра/a/b.mp4", std::string(1000, 'x'));
    fs::create_directory_symlink(home / "kept", data / "Копии для просмотра/link");
    EXPECT_EQ(storage::storage_clear("preview").value(), 1000 + (home / "kept").native().size());
    EXPECT_TRUE(fs::is_empty(data / "Копии для просмотра"));
    EXPECT_TRUE(fs::exists(home / "kept/file"));

    EXPECT_EQ(storage::storage_open("x").error().text, "Неизвестная папка");
    EXPECT_EQ(storage::storage_open("logs").error().text, "Папки пока нет — приложение её ещё не создавало");
}

}  // namespace
