#include "youtube/youtube.h"

#include <sys/stat.h>

#include <condition_variable>

#include "base/disk.h"
#include "base/hash.h"
#include "base/process.h"
#include "base/time.h"
#include "models/models.h"
#include "support/eventually.h"
#include "support/file_server.h"
#include "support/temp_home.h"
#include "youtube/cookies.h"
#include "youtube/download.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

// A tenth of a second of silence.
std::string wave() {
    const std::string head(
        "RIFF\xa4\x0c\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x80\x3e\0\0\0\x7d\0\0\2\0\x10\0data\x80\x0c\0\0", 44);
    return head + std::string(3200, '\0');
}

class LinksTest : public TempHome {
protected:
    LinksTest() : old_path_(std::getenv("PATH")) {
        std::filesystem::create_directories(home / "tmp");
        write(home / "talk.wav", wave());
        ::setenv("TMPDIR", (home / "tmp").c_str(), 1);
        models::set_build_pins(models::default_pins(code_host.host, code_host.host));
    }
    ~LinksTest() override {
        ::setenv("PATH", old_path_.c_str(), 1);
        ::unsetenv("TMPDIR");
        EXPECT_EQ(base::running_children(), 0u);
    }

    // Stands in for the downloader; $folder is where the file belongs, $sound a file to copy there.
    void downloader(const std::string& script, const std::string& version = "2099.01.01") {
        auto file = home / "bin/yt-dlp";
        write(file, "#!/bin/sh\n[ $1 != --version ] || exec echo " + version +
                        "\n[ \"$*\" != '--ignore-config --verbose' ] || exec echo " + libraries +
                        " >&2\necho \"$@\" >" + (home / "arguments").string() + "\ncat >" +
                        (home / "links").string() + "\nsound=" + (home / "talk.wav").string() +
                        "\nwhile [ \"$1\" != -P ]; do shift; done; folder=$2; IFS=\n" +  // it holds a space
                        script);
        ::chmod(file.c_str(), 0755);
        ::setenv("PATH", ((home / "bin").string() + ":" + old_path_).c_str(), 1);
    }
    // The events of a link until one that holds the text.
    std::string wait_for(const std::string& text) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::seconds(120), [&] { return events_.contains(text); });
        return events_;
    }
    // All of them until the one that ends it.
    std::string wait_for_end() {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::seconds(120), [&] { return has_ended_; });
        has_ended_ = false;
        return std::exchange(events_, {});
    }
    void wait_until_idle(const std::string& link) {
        while (jobs.cancel(link)) base::sleep_ms(10);
        std::lock_guard lock(mutex_);
        events_.clear();
        has_ended_ = false;
    }

    FileServer code_host;
    std::string libraries = "yt_dlp_ejs-0.9.0";  // that the downloader has
    std::vector<std::string> queued;
    std::function<void()> while_told;  // runs while a page hears of 80 %
    youtube::LinkJobs jobs{
        {.emit =
             [this](std::string event, base::Json payload) {
                 if (while_told && payload.value("pct", base::Json()) == 0.8) while_told();
                 std::lock_guard lock(mutex_);
                 payload.erase("key");
                 events_ += event + " " + base::json_text(payload) + "\n";
                 has_ended_ |= !event.starts_with("job:st") && !event.starts_with("job:cancel-") &&
                               event != "job:log" && event != "sound:progress";
                 changed_.notify_all();
             },
         .queue = [this](const std::string& file, const std::string&) { queued.push_back(file); },
         .in_use = [this](const std::string& file) { return file.ends_with("waiting.m4a"); },
         .begun = [](const std::string&) {},
         .ended = [](const std::string&) {}}};

private:
    std::string old_path_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::string events_;
    bool has_ended_ = false;
};

constexpr const char* kLink = "https://example.org/talk";

}  // namespace

TEST(Links, AreNormalisedOnce) {
    EXPECT_EQ(youtube::normal_link("  HTTPS://Example.ORG:443 "), "https://example.org/");
    EXPECT_EQ(youtube::normal_link("http://a.b:8080?q=при вет#x"),
              "http://a.b:8080/?q=%D0%BF%D1%80%D0%B8%20%D0%B2%D0%B5%D1%82#x");
    for (const char* href : {"https://a.b/%D0%BF/?", "http://[::1]:81/a//b/../c?x='1'&y={}#",
                             "https://xn--e1afmkfd.xn--p1ai/?q=`"})
        EXPECT_EQ(youtube::normal_link(href), href);
    for (const auto& [text, error] : std::vector<std::pair<std::string, const char*>>{
             {" ", "ссылка пустая или слишком длинная"},
             {"https://a/" + std::string(4087, 'x'), "ссылка пустая или слишком длинная"},
             {"example.org/a", "нужна полная ссылка http(s)"},
             {"https:///a", "нужна полная ссылка http(s)"},
             {"ftp://example.org/", "поддерживаются только ссылки http:// и https://"},
             {"https://me:secret@example.org/", "ссылки с логином и паролем не поддерживаются"}}) {
        auto result = youtube::normal_link(text);
        ASSERT_FALSE(result) << text;
        EXPECT_EQ(result.error().text, error);
    }
}

TEST_F(LinksTest, DownloadBecomesAJob) {
    // The last of the figures that come together must be told while nothing else comes.
    downloader(
        "printf 'KV-MEDIA NA NA NA html5 \"%s (1)\"\\nKV 5000000 NA NA\\nKV 75 NA 100.0\\nKV 80 100 NA\\n' "
        "'24/7: \\u0451\\nлка'\n"
        "until [ -e " +
        (home / "go").string() +
        " ]; do sleep 0.02; done; cp $sound $folder/sound.m4a; touch $TMPDIR/unpacked\n"
        "echo $folder/sound.m4a");
    auto old = youtube::downloads_folder() / "old", waiting = youtube::downloads_folder() / "waiting";
    write(old / youtube::kWorkFolder / "x.part", "x");
    write(waiting / "waiting.m4a", "x");
    const auto yesterday = std::filesystem::file_time_type::clock::now() - std::chrono::hours(25);
    for (const auto& folder : {old, waiting}) std::filesystem::last_write_time(folder, yesterday);

    ASSERT_TRUE(jobs.transcribe_url(" HTTPS://Example.org/talk"));
    EXPECT_EQ(jobs.transcribe_url(kLink).error().text, "эта ссылка уже скачивается");
    EXPECT_THAT(
        wait_for("0.8"),
        AllOf(testing::StartsWith("job:start {\"name\":\"https://example.org/talk\"}\n"
                                  "job:stage {\"pct\":null,\"stage\":\"download\"}\n"),
              HasSubstr("job:stage {\"name\":\"24/7: ё лка\",\"pct\":0.8,\"stage\":\"download\"}\n")));
    for (const auto& folder : base::entries_of(youtube::downloads_folder()))
        std::filesystem::last_write_time(folder, yesterday);
    jobs.remove_old_downloads();
    write(home / "go", "");
    ASSERT_THAT(wait_for_end(), HasSubstr("job:gone {\"file\":"));
    ASSERT_EQ(queued.size(), 1u);
    EXPECT_THAT(queued[0], testing::EndsWith("/24-7: ё лка.m4a"));
    EXPECT_EQ(read(queued[0]), wave());
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(queued[0]).parent_path() / "work"));
    EXPECT_EQ(read(home / "links"), "https://example.org/talk\n");
    EXPECT_THAT(read(home / "arguments"),  // which every user of the computer can read
                AllOf(HasSubstr("--ignore-config"), HasSubstr("--retry-sleep"), HasSubstr("%(id)"),
                      testing::Not(HasSubstr("example.org")), testing::Not(HasSubstr("--cookies")),
                      testing::Not(HasSubstr("--js-runtimes"))));
    EXPECT_FALSE(std::filesystem::exists(old));
    EXPECT_TRUE(std::filesystem::exists(waiting / "waiting.m4a"));
    wait_until_idle(kLink);

    // The sound goes after a day. Its record brings it back to where it was.
    const auto origin = youtube::origin_of(queued[0]);
    ASSERT_TRUE(origin);
    EXPECT_EQ(origin->link, kLink);
    EXPECT_EQ(origin->title, "24/7: ё лка");
    for (const auto& file : {home / "talk.wav", waiting / "waiting.m4a", waiting}) {
        jobs.forget(file);
        EXPECT_TRUE(std::filesystem::exists(file)) << "is no link's, or is in use";
    }
    jobs.forget(queued[0]);
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(queued[0]).parent_path()));
    ASSERT_TRUE(jobs.fetch_sound(queued[0], origin->link));
    EXPECT_THAT(wait_for_end(), testing::EndsWith("sound:done {}\n"));
    EXPECT_EQ(read(queued[0]), wave());
    EXPECT_EQ(queued.size(), 1u);
    EXPECT_FALSE(jobs.fetch_sound((home / "other.m4a").string(), kLink));
}

TEST_F(LinksTest, AResumedLinkWaitsForTheLine) {
    const std::string tried = (home / "tried").string();
    downloader("[ -e " + tried + " ] || { touch " + tried +
               "; echo 'ERROR: <urlopen error [Errno -2] Name or service>' >&2; exit 1; }\n"
               "cp $sound $folder/a.wav; echo $folder/a.wav");
    ASSERT_TRUE(jobs.transcribe_url(kLink, true));
    EXPECT_THAT(wait_for_end(), HasSubstr("job:gone {\"file\":"));
}

// The newest of a podcast is another one tomorrow.
TEST_F(LinksTest, ARecordGetsItsOwnSoundAgain) {
    const auto say = [this](const std::string& title, const std::string& page) {
        downloader("echo 'KV-MEDIA 1 2 NA generic \"" + title + "\"'; echo 'KV-PAGE " + page +
                   "'; cp $sound $folder/a.wav; echo $folder/a.wav");
    };
    const auto link_after = [this](const std::string& link) {
        EXPECT_TRUE(jobs.transcribe_url(link));
        EXPECT_THAT(wait_for_end(), HasSubstr("job:gone"));
        wait_until_idle(link);
        return youtube::origin_of(queued.back())->link;
    };
    say("Первый", "1 https://example.org/1.wav#__youtubedl_smuggle=%7B%7D");
    EXPECT_EQ(link_after(kLink), "https://example.org/1.wav");
    for (const char* page : {"1 file:///etc/passwd", "NA https://example.org/the-link-itself"}) {
        say("Первый", page);
        EXPECT_EQ(link_after(kLink), kLink);
    }

    const std::string file = queued.back();
    jobs.forget(file);
    downloader("echo 'KV-MEDIA NA NA NA generic \"1\"'; cp $sound $folder/a.wav; echo $folder/a.wav");
    ASSERT_TRUE(jobs.fetch_sound(file, kLink));
    EXPECT_THAT(wait_for_end(), testing::EndsWith("sound:done {}\n"));
    EXPECT_EQ(youtube::origin_of(file)->title, "Первый");
    wait_until_idle(file);
    jobs.forget(file);
    say("Второй", std::string("1 ") + kLink);
    ASSERT_TRUE(jobs.fetch_sound(file, kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("по этой ссылке теперь другая запись"));
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(LinksTest, TheDownloadersLastWordsCount) {
    const auto go = home / "go";
    while_told = [&] {
        write(go, "");
        while (base::running_children() > 0) base::sleep_ms(10);
    };
    downloader("printf 'KV 75 100 NA\\nKV 80 100 NA\\n'; until [ -e " + go.string() +
               " ]; do sleep 0.02; done; cp $sound $folder/a.wav; echo $folder/a.wav");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("job:gone {\"file\":"));
}

TEST_F(LinksTest, FailuresAreToldAndTidiedUp) {
    code_host.once("/radio", FileServer::answer(200, "", "icy-name: Radio\r\n"));
    const auto error = [](const std::string& text) { return "echo 'ERROR: " + text + "' >&2; exit 1"; };
    for (const auto& [script, message] : std::vector<std::pair<std::string, std::string>>{
             {error("Sign in to confirm you are NOT A BOT"), "YouTube просит войти в аккаунт"},
             {error("Unsupported URL: x"), "по этой ссылке нет видео или звука"},
             {"exit 0", "по этой ссылке нет видео или звука"},
             {"echo 'KV-MEDIA NA NA True'", "это прямой эфир — его можно расшифровать, когда он закончится"},
             {"echo 'KV-FROM " + code_host.host + "/radio'; echo 'KV 1 NA NA'; sleep 3000",
              "это бесконечный эфир, как у радио, — расшифровать можно только готовую запись"},
             {"echo /etc/passwd", "по этой ссылке нет видео или звука"},
             {"echo text >$folder/a.mp4; echo $folder/a.mp4", "по этой ссылке нет видео или звука"},
             {error("x: HTTP Error 429: Too Many Requests"),
              "сайт просит подождать: запросов было слишком много"},
             {error("[site] 5: Video unavailable. The session has been rate-limited for up to an hour"),
              "сайт просит подождать до часа: запросов было слишком много"},
             {error("unable to write data: [Errno 28] No space left on device"),
              "на диске не осталось места"},
             {error("x: HTTP Error 302: Found (redirect loop detected)"),
              "сайт пересылает по кругу — скопируйте адрес из браузера, когда запись откроется"},
             {error("Unable to download webpage: <urlopen error [Errno -2] Name or service>"),
              "нет связи с сайтом — проверьте интернет и адрес"},
             {error("x (\"Connection aborted.\", ConnectionResetError(104, \"Connection reset by peer\"))"),
              "сайт оборвал связь — проверьте, открывается ли он в браузере, и попробуйте ещё раз"},
             {error("[site] 5: Видео удалено автором"), "сайт ответил: Видео удалено автором"},
             {"echo 'WARNING: a' >&2;" + error("Something new; please report this issue on"),
              "с этой ссылкой не вышло — если в браузере запись открывается, скачайте файл там и добавьте "
              "его "
              "сюда"}}) {
        downloader(script);
        ASSERT_TRUE(jobs.transcribe_url(kLink));
        EXPECT_THAT(wait_for_end(), HasSubstr("\"message\":\"" + message + "\"}\n")) << script;
        wait_until_idle(kLink);
        EXPECT_TRUE(std::filesystem::is_empty(youtube::downloads_folder()));
    }
    EXPECT_TRUE(queued.empty());
}

TEST_F(LinksTest, WhatCameBeforeTheLineBrokeIsGoneOnWith) {
    downloader("echo half >>$folder/sound.part; echo 'ERROR: x: Connection reset by peer' >&2; exit 1");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("сайт оборвал связь"));
    wait_until_idle(kLink);

    downloader("mv $folder/sound.part " + (home / "came").string() + "; exit 1");
    ASSERT_TRUE(jobs.transcribe_url("https://example.org/other"));
    wait_for_end();
    wait_until_idle("https://example.org/other");
    EXPECT_FALSE(std::filesystem::exists(home / "came")) << "it is another link's";
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    wait_for_end();
    wait_until_idle(kLink);
    EXPECT_EQ(read(home / "came"), "half\n");
    EXPECT_TRUE(std::filesystem::is_empty(youtube::downloads_folder())) << "nothing is left to go on with";
}

TEST_F(LinksTest, WhatCameOfAnotherFileIsLeftOut) {
    const std::string head = "echo 'KV 6 ", tail = " NA'; ";
    downloader(head + "5000" + tail + "echo old >$folder/a.wav; exit 1");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("job:error"));
    wait_until_idle(kLink);
    downloader(head + "9000" + tail +
               "[ ! -e $folder/a.wav ] || sleep 3000; cp $sound $folder/a.wav; echo $folder/a.wav");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("job:gone"));
    ASSERT_EQ(queued.size(), 1u);
    EXPECT_EQ(read(queued[0]), wave());
}

TEST_F(LinksTest, AStreamMayLackAPieceButNotForWantOfALine) {
    const auto fail_with = [&](const std::string& text) {
        downloader("if grep -q skip-unavailable " + (home / "arguments").string() +
                   "; then cp $sound $folder/a.wav; echo $folder/a.wav; exit; fi\n"
                   "echo 'ERROR: Got error: " +
                   text + ". Giving up after 10 retries' >&2; exit 1");
    };
    fail_with("HTTP Error 404: Not Found");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("job:gone"));
    wait_until_idle(kLink);
    fail_with("[Errno 111] Connection refused");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("нет связи с сайтом"));
    wait_until_idle(kLink);

    // It begins anew each time.
    downloader("for n in 1 2 3 4 5; do printf 'KV 90 100 NA\\nKV 1 100 NA\\n'; done; sleep 3000");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("связь с сайтом прервалась"));
}

TEST_F(LinksTest, APrivateVideoAsksForASignInOnce) {
    const std::string link = "https://www.youtube.com/watch?v=a";
    downloader(
        "echo 'ERROR: [youtube] a: Private video. Sign in if you have been granted access' >&2; exit 1");
    for (const auto& [cookie, event] : {std::pair("VISITOR", R"("code":"youtube_bot")"),
                                        {"LOGIN_INFO", "автор закрыл доступ к этому видео"}}) {
        write(youtube::cookies_path(), youtube::cookie_file({{.name = cookie, .domain = ".site.org"}}));
        ASSERT_TRUE(jobs.transcribe_url(link));
        EXPECT_THAT(wait_for_end(), HasSubstr(event));
        wait_until_idle(link);
    }
}

TEST_F(LinksTest, AnOldPackagedDownloaderIsOnlyTheFallBack) {
    downloader("echo 'ERROR: HTTP Error 403: Forbidden' >&2; exit 1", "2023.03.04");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("слишком старый"));
    wait_until_idle(kLink);

    const std::string release = "#!/bin/sh\necho \"$@\" >" + (home / "arguments").string();
    models::BuildPins pins = models::build_pins();
    pins.ytdlp.sha256 = base::sha256_hex(release);
    models::set_build_pins(pins);
    code_host.put(pins.ytdlp.url.substr(code_host.host.size()), release);
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    EXPECT_THAT(wait_for_end(), HasSubstr("нет видео или звука"));
    wait_until_idle(kLink);

    // Only the one site needs the script runtime.
    write(home / "bin/deno", "#!/bin/sh\necho 'deno 2.9.6 (stable)'");
    ::chmod((home / "bin/deno").c_str(), 0755);
    const std::string runtime = "--js-runtimes deno:" + (home / "bin/deno").string();
    EXPECT_THAT(read(home / "arguments"), testing::Not(HasSubstr("--js-runtimes")));
    const std::string video = "https://youtu.be/a";
    ASSERT_TRUE(jobs.transcribe_url(video));
    EXPECT_THAT(wait_for_end(), HasSubstr("нет видео или звука"));
    EXPECT_THAT(read(home / "arguments"), HasSubstr(runtime));
    wait_until_idle(video);
}

TEST_F(LinksTest, CancelEndsTheDownloaderAndItsChildren) {
    downloader("echo part >\"$folder/x.part\"; echo 'KV-FROM x'; sleep 3000 & touch " +
               (home / "started").string() + "; wait");
    ASSERT_TRUE(jobs.transcribe_url(kLink));
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(home / "started"); }));
    EXPECT_THAT(wait_for("ждём"), HasSubstr("Сайт не отвечает — ждём…"));
    EXPECT_TRUE(jobs.cancel(kLink));
    EXPECT_THAT(wait_for_end(), testing::EndsWith("job:cancel-requested {}\njob:cancelled {}\n"));
    EXPECT_TRUE(std::filesystem::is_empty(youtube::downloads_folder()));
    wait_until_idle(kLink);
    EXPECT_FALSE(jobs.cancel(kLink));
}

TEST_F(LinksTest, PackagedDownloaderFetchesFromAServer) {
    if (!base::find_program("yt-dlp")) GTEST_SKIP() << "yt-dlp isn't installed";
    auto made = base::run_process(
        {.program = "ffmpeg",
         .arguments = {"-v", "error", "-f", "lavfi", "-i", "sine=duration=2", (home / "talk.mp3").native()}});
    ASSERT_TRUE(made && made->status.ok()) << made->errors;
    FileServer server;
    std::string sound = read(home / "talk.mp3");
    server.put("/talk.mp3", sound);
    ASSERT_TRUE(jobs.transcribe_url(server.host + "/talk.mp3"));
    EXPECT_THAT(wait_for_end(), HasSubstr("job:gone {"));
    ASSERT_EQ(queued.size(), 1u);
    EXPECT_EQ(read(queued[0]), sound);

    // Of a podcast or a playlist only one.
    std::string feed = "<?xml version=\"1.0\"?><rss version=\"2.0\"><channel><title>a</title>";
    for (const char* title : {"Что/как?: «да» 🎙", "Второй"})
        feed += fmt::format("<item><title>{}</title><link>{}/talk.mp3</link></item>", title, server.host);
    server.put("/feed", feed + "</channel></rss>");
    ASSERT_TRUE(jobs.transcribe_url(server.host + "/feed"));
    EXPECT_THAT(wait_for_end(), HasSubstr("По ссылке несколько записей — взята первая"));
    wait_until_idle(server.host + "/feed");
    ASSERT_EQ(queued.size(), 2u);
    EXPECT_THAT(queued[1], HasSubstr("Что-как?: «да» 🎙"));
    EXPECT_EQ(read(queued[1]), sound);
    auto folder = std::filesystem::path(queued[1]).parent_path();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2)
        << "the sound and its origin";
}

TEST(Cookies, AreWrittenForTheDownloader) {
    EXPECT_EQ(youtube::cookie_file(
                  {{.name = "a", .value = "1", .domain = ".x.org", .path = "/", .expires = 9, .secure = true},
                   {.name = "b", .value = "", .domain = "x.org", .path = "/p", .http_only = true}}),
              "# Netscape HTTP Cookie File\n"
              ".x.org\tTRUE\t/\tTRUE\t9\ta\t1\n"
              "#HttpOnly_x.org\tFALSE\t/p\tFALSE\t0\tb\t\n");
}

TEST(Cookies, OnlyTheSiteOnesAreKept) {
    std::vector<platform::Cookie> cookies{{.name = "SID", .domain = ".account.org"},
                                          {.name = "a", .domain = "www.site.org"},
                                          {.name = "b", .domain = "notsite.org"}};
    EXPECT_TRUE(youtube::site_cookies(cookies).empty());
    cookies.push_back({.name = "LOGIN_INFO", .domain = ".site.org"});
    std::string names;
    for (const auto& cookie : youtube::site_cookies(cookies)) names += cookie.name + " ";
    EXPECT_EQ(names, "a LOGIN_INFO ");
}
