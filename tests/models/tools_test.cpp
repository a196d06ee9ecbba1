#include <sys/stat.h>

#include "base/process.h"
#include "fixture.h"
#include "models/file_names.h"

using testing::ElementsAre;

namespace {

// A search path of its own.
class ToolsTest : public ModelsTest {
protected:
    ToolsTest() : old_path_(std::getenv("PATH")) { ::setenv("PATH", (home / "packaged").c_str(), 1); }
    ~ToolsTest() override { ::setenv("PATH", old_path_.c_str(), 1); }

    static void program(const std::filesystem::path& file, const std::string& content) {
        write(file, content);
        ::chmod(file.c_str(), 0755);
    }
    void pin_tools(const std::string& archive, const std::string& ffmpeg, const std::string& ffprobe) {
        server.put("/tools.zip", archive);
        std::string digest = base::sha256_hex(archive);
        models::BuildPins pins = models::build_pins();
        pins.tools = {{"ffmpeg", server.host + "/tools.zip", digest, base::sha256_hex(ffmpeg)},
                      {"ffprobe", server.host + "/tools.zip", digest, base::sha256_hex(ffprobe)}};
        models::set_build_pins(pins);
    }
    std::string zip(const std::string& script) {
        auto file = home / "made.zip";
        auto made =
            base::run_process({.program = "/usr/bin/python3",
                               .arguments = {"-c",
                                             "import sys, zipfile\n"
                                             "z = zipfile.ZipFile(sys.argv[1], 'w', zipfile.ZIP_DEFLATED)\n" +
                                                 script + "\nz.close()",
                                             file.native()}});
        EXPECT_TRUE(made && made->status.ok()) << made->errors;
        return read(file);
    }

    std::string old_path_;
    std::filesystem::path bin = data / "bin";
};

}  // namespace

TEST_F(ToolsTest, PackagedToolsAnswerWhereNoneArePinned) {
    EXPECT_FALSE(models::ffmpeg_installed());
    constexpr const char* kMissing = "FFmpeg не найден — установите пакет ffmpeg";
    EXPECT_EQ(models::resolve_tool("ffmpeg").error().text, kMissing);
    EXPECT_EQ(models::download_all([](auto, auto) {}, models::kConverter).error().text, kMissing);

    // Neither a folder of that name, nor a file that can't run, nor the current folder will do.
    auto packaged = home / "packaged";
    std::filesystem::create_directories(packaged / "ffmpeg");
    write(packaged / "yt-dlp", "text");
    program(home / "here/ffmpeg", "#!/bin/sh\n");
    auto before = std::filesystem::current_path();
    std::filesystem::current_path(home / "here");
    ::setenv("PATH", (":.:" + packaged.string()).c_str(), 1);
    EXPECT_FALSE(models::ffmpeg_installed());
    EXPECT_FALSE(models::ytdlp_path());
    std::filesystem::current_path(before);

    std::filesystem::remove(packaged / "ffmpeg");
    program(packaged / "ffmpeg", "#!/bin/sh\n");
    EXPECT_EQ(models::resolve_tool("ffmpeg"), packaged / "ffmpeg");
    EXPECT_TRUE(models::ffmpeg_installed());
}

TEST_F(ToolsTest, NothingIsTakenFromAboveTheProgram) {
    const auto above = base::own_program().parent_path().parent_path();  // may be another user's
    base::ScopeGuard clean_up([&] {
        for (const char* name : {"tools", "models"}) std::filesystem::remove_all(above / name);
    });
    program(above / "tools/ffmpeg/bin/ffmpeg", "#!/bin/sh\n");
    place(above / "models/diarization",
          {models::kSegmentation, models::kEmbedder3dspeaker, models::kEmbedderWespeaker});
    EXPECT_FALSE(models::ffmpeg_installed());
    EXPECT_FALSE(models::diarization_files());
}

TEST_F(ToolsTest, UncheckableDownloaderIsNotFetched) {
    models::BuildPins pins = models::build_pins();
    pins.ytdlp.sha256 = "";
    models::set_build_pins(pins);
    EXPECT_TRUE(models::download_all(emit, models::kDownloader));
    EXPECT_EQ(events[1].second, base::Json({{"part", "ytdlp"}, {"file", "yt-dlp"}, {"failed", true}}));
    EXPECT_THAT(server.requests(), testing::IsEmpty());

    pins.ytdlp = {server.host + "/yt-dlp", base::sha256_hex("#!/bin/sh\n")};
    models::set_build_pins(pins);
    server.put("/yt-dlp", "#!/bin/sh\n");
    EXPECT_TRUE(models::download_all(emit, models::kDownloader));
    EXPECT_EQ(models::ytdlp_path(), bin / "yt-dlp");
}

TEST_F(ToolsTest, ScriptRuntimeIsFetchedAndCheckedBeforeItRuns) {
    models::BuildPins pins = models::build_pins();
    pins.script_runtime = {"deno", server.host + "/deno.zip", "", base::sha256_hex("runtime")};
    models::set_build_pins(pins);
    server.put("/deno.zip", zip("z.writestr('deno', 'another')"));
    EXPECT_EQ(models::script_runtime().error().text, "deno в папке приложения изменён");
    EXPECT_THAT(files_in(bin), testing::IsEmpty());
    server.put("/deno.zip", zip("z.writestr('deno', 'runtime')"));
    EXPECT_EQ(models::script_runtime(), bin / "deno");

    // One of an older release is replaced; a packaged one must be new enough.
    program(bin / "deno", "an older one");
    program(home / "packaged/deno", "#!/bin/sh\necho 'deno 2.2.12 (stable)'");
    EXPECT_EQ(models::script_runtime(), bin / "deno");
    EXPECT_EQ(read(bin / "deno"), "runtime");
    program(home / "packaged/deno", "#!/bin/sh\necho 'deno 2.10.0 (stable)'");
    EXPECT_EQ(models::script_runtime(), home / "packaged/deno");
}

TEST_F(ToolsTest, TheNewerDownloaderWinsAndThePinnedOneRenewsBoth) {
    auto answers = [](const std::string& release, const std::string& libraries = "none") {
        return "#!/bin/sh\n[ $1 = --version ] && echo " + release + " || echo " + libraries + " >&2\n";
    };
    auto pin_release = [&](const std::string& release, const std::string& content) {
        models::BuildPins pins = models::build_pins();
        pins.ytdlp = {server.host + "/" + release, base::sha256_hex(content), release};
        models::set_build_pins(pins);
        server.put("/" + release, content);
    };
    auto found = [](bool solves_riddles) {
        auto downloader = models::find_downloader(solves_riddles);
        return downloader ? downloader->release + (downloader->outdated ? " outdated" : "")
                          : downloader.error().text;
    };
    const auto packaged = home / "packaged/yt-dlp";
    pin_release("2026.08.19", answers("2026.08.19"));
    EXPECT_EQ(found(false), "2026.08.19");
    program(packaged, answers("2026.12.12"));
    EXPECT_EQ(found(false), "2026.12.12");
    EXPECT_EQ(found(true), "2026.08.19") << "the packaged one lacks the solver";
    program(packaged, answers("2026.12.12", "yt_dlp_ejs-0.9.0"));
    EXPECT_EQ(found(true), "2026.12.12");

    pin_release("2027.01.31", answers("2027.01.31"));
    EXPECT_EQ(found(false), "2027.01.31");
    EXPECT_EQ(read(bin / "yt-dlp"), answers("2027.01.31"));

    // Out of reach: what there is goes on working, and doesn't wait for the host again at once.
    pin_release("2027.03.01", answers("2027.03.01"));
    server.put("/2027.03.01", "damaged");
    (void)server.requests();
    for (int i = 0; i < 2; ++i) EXPECT_EQ(found(true), "2027.01.31 outdated");
    EXPECT_THAT(server.requests(), ElementsAre("/2027.03.01"));
}

TEST_F(ToolsTest, PinnedToolIsCheckedAndReplaced) {
    std::string big = "converter " + std::string(300'000, 'c');
    pin_tools(zip("z.writestr('bin/ffmpeg', 'converter ' + 'c' * 300000)\n"
                  "z.writestr('x\\\\ffprobe', 'probe', zipfile.ZIP_STORED)\n"
                  "z.writestr('../../evil', 'x')\n"
                  "link = zipfile.ZipInfo('ffprobe')\n"
                  "link.external_attr = 0o120777 << 16\n"
                  "z.writestr(link, '../../evil')"),
              big, "probe");
    EXPECT_EQ(models::resolve_tool("ffmpeg").error().text, "ffmpeg ещё не скачан");
    auto installed = models::download_all(emit, models::kConverter);
    ASSERT_TRUE(installed) << installed.error().text;
    EXPECT_THAT(files_in(bin), ElementsAre("ffmpeg", "ffprobe"));
    EXPECT_EQ(read(bin / "ffmpeg"), big);
    struct stat status {};
    ::stat((bin / "ffmpeg").c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0755u);
    EXPECT_EQ(models::resolve_tool("ffmpeg"), bin / "ffmpeg");

    program(bin / "ffmpeg", "another");
    EXPECT_EQ(models::resolve_tool("ffmpeg").error().text, "ffmpeg в папке приложения изменён");
    EXPECT_EQ(models::resolve_tool("ffmpeg").error().text, "ffmpeg ещё не скачан");
}

TEST_F(ToolsTest, ArchivesThatWontDo) {
    std::string good = zip("z.writestr('ffmpeg', 'converter')");
    std::string cut = good.substr(0, good.size() / 2);
    std::string changed = good;
    changed[38] ^= 1;  // in the packed content, right behind the entry's header
    for (const auto& [archive, error] : {std::pair(good, "ffprobe не найден в скачанном архиве"),
                                         {cut, "архив повреждён"},
                                         {changed, "архив повреждён"}}) {
        std::filesystem::remove_all(bin);
        pin_tools(archive, "converter", "probe");
        auto result = models::download_all(emit, models::kConverter);
        ASSERT_FALSE(result);
        EXPECT_EQ(result.error().text, std::string("ffmpeg: ") + error);
    }
    EXPECT_FALSE(std::filesystem::exists(bin) && !files_in(bin).empty());
}
