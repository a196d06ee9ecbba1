#include "base/json.h"
#include "base/threads.h"
#include "base/time.h"
#include "sinks/sinks.h"
#include "support/eventually.h"
#include "support/silent_file.h"
#include "support/temp_home.h"

namespace fs = std::filesystem;
using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;

class MarkdownFilesTest : public TempHome {
protected:
    MarkdownFilesTest() { fs::create_directories(home / "Видео"); }
    sinks::Transcript transcript =
        sinks::transcript_of(home / "Видео" / "Встреча: 1.mp4", {{0, 1, "да", 0}}, {"Анна"}, 15);
    fs::path own = data / "Расшифровки";
    std::string today = base::format_time(base::local_time(base::unix_seconds()), "%Y-%m-%d");
};

TEST_F(MarkdownFilesTest, NamesFollowTheTemplateAndNeverHitAnotherFile) {
    EXPECT_EQ(*sinks::save_transcript_md_default(transcript, "{date} · {name}"),
              own / (today + " · Встреча_ 1.md"));
    auto other = transcript;
    other.owner = home / "Встреча: 1.mp4";
    for (int run : {1, 2})  // an untouched copy of the same source is written over
        EXPECT_EQ(*sinks::save_transcript_md_default(other, "{date} · {name}"),
                  own / (today + " · Встреча_ 1 (2).md"))
            << run;
    for (auto [naming, name] : {std::pair{" ", "Встреча_ 1.md"}, {"../{x}/{name}?", "_{x}_Встреча_ 1_.md"}})
        EXPECT_EQ(*sinks::save_transcript_md_default(transcript, naming), own / name);
    transcript.title = today + " 14-05-00 · Zoom";  // as a recorded call is called
    EXPECT_EQ(*sinks::save_transcript_md_default(transcript, "{date} · {name}"),
              own / (today + " · 14-05-00 · Zoom.md"));
    EXPECT_EQ(*sinks::save_transcript_md_default(transcript, "{name}"), own / (transcript.title + ".md"));
    transcript.title = "{date}";
    EXPECT_EQ(*sinks::save_transcript_md_default(transcript, "{name}"), own / "{date}.md");
    transcript.title.clear();
    for (int i = 0; i < 100; ++i) transcript.title += "ёж";
    auto longest = sinks::save_transcript_md_default(transcript, "{name}");
    EXPECT_EQ(longest->filename().string().size(), 183u);
    EXPECT_TRUE(fs::exists(*longest));
}

TEST_F(MarkdownFilesTest, FreeNamesEndSomewhere) {
    fs::create_symlink("nowhere", home / "a.b.md");
    EXPECT_EQ(*sinks::unique_path(home, "a.b.md"), home / "a.b (2).md");
    for (int i = 2; i <= 999; ++i) write(home / fmt::format("a.b ({}).md", i), "");
    EXPECT_FALSE(sinks::unique_path(home, "a.b.md"));
}

TEST_F(MarkdownFilesTest, ASecondCopyGoesWhereTheUserWantsIt) {
    const fs::path notes = home / "notes";
    auto settings = [&](const char* where) {
        return Json{{"output", {{"dest", where}, {"kb_folder", notes.string()}, {"naming", "{name}"}}}};
    };
    auto only_own = sinks::save_copies(settings("app"), transcript, {});
    EXPECT_FALSE(only_own.saved_md);
    EXPECT_THAT(only_own.messages, ElementsAre(sinks::Message{"Markdown: " + only_own.app_md->string()}));

    auto near = sinks::save_copies(settings("near"), transcript, {});
    EXPECT_EQ(*near.saved_md, home / "Видео/Встреча_ 1.md");
    EXPECT_THAT(near.messages, ElementsAre(sinks::Message{"Markdown: " + near.saved_md->string()}));
    EXPECT_FALSE(sinks::save_copies(settings("near"), transcript, {}, true).saved_md);

    auto unplugged = sinks::save_copies(settings("folder"), transcript, {});
    EXPECT_THAT(
        unplugged.messages,
        ElementsAre(sinks::Message{"Копия расшифровки не сохранена: папки нет: " + notes.string(), true},
                    sinks::Message{"Markdown: " + unplugged.app_md->string()}));
    fs::create_directory(notes);
    const Json older{{"output", {{"kb_enabled", 1}, {"kb_folder", notes.string()}}}};
    EXPECT_EQ(sinks::save_copies(older, transcript, {}).saved_md, notes / (today + " · Встреча_ 1.md"));

    // The copies of the same record are written over, but only where the settings still want them.
    transcript.lines[0].text = "нет";
    const Json record{{"file", transcript.source.string()},
                      {"app_md", near.app_md->string()},
                      {"saved_md", near.saved_md->string()}};
    auto again = sinks::save_copies(settings("near"), transcript, record);
    EXPECT_EQ(again.app_md, near.app_md);
    EXPECT_EQ(again.saved_md, near.saved_md);
    EXPECT_THAT(read(*again.saved_md), HasSubstr("нет"));
    EXPECT_EQ(sinks::save_copies(settings("folder"), transcript, record).saved_md, notes / "Встреча_ 1.md");

    write(*again.saved_md, "с пометками");
    EXPECT_EQ(sinks::save_copies(settings("near"), transcript, record).saved_md,
              home / "Видео/Встреча_ 1 (2).md");
    EXPECT_EQ(read(*again.saved_md), "с пометками");
}

TEST_F(MarkdownFilesTest, AFolderThatDoesNotAnswerCostsOnlyItsCopy) {
    const Json settings{{"output", {{"dest", "near"}, {"naming", "{name}"}}}};
    const auto copies = sinks::save_copies(settings, transcript, {});
    write(*copies.saved_md, "с пометками");
    std::optional<SilentFile> disk(*copies.saved_md);
    const Json record{{"file", transcript.source.string()}, {"saved_md", copies.saved_md->string()}};
    auto saving = base::Worker<sinks::Copies>::start(
        "saving", [&] { return sinks::save_copies(settings, transcript, record); });
    EXPECT_TRUE(eventually([&] { return saving->ended(); }));
    disk.reset();
    EXPECT_TRUE(eventually([&] { return fs::exists(home / "Видео/Встреча_ 1 (2).md"); }))
        << "what comes too late is an odd copy";
    EXPECT_THAT(saving->take()->messages,
                ElementsAre(testing::Field(&sinks::Message::text, HasSubstr("не отвечает")),
                            sinks::Message{"Markdown: " + copies.app_md->string()}));
}
