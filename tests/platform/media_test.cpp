#include "platform/media.h"

#include <arpa/inet.h>
#include <poll.h>

#include <filesystem>

#include "base/files.h"
#include "base/hash.h"
#include "base/http.h"
#include "base/process.h"
#include "desktop_session.h"
#include "platform/web_view.h"
#include "platform/windows.h"

namespace fs = std::filesystem;
using namespace platform;

namespace {

// As the page API's fileUrl(path, 'asset') has it.
std::string media_address(const fs::path& file) {
    return media_root() + "file/" + base::percent_encode(file.native());
}

class Media : public testing::Test {
protected:
    Media() { fs::create_directories(folder); }
    ~Media() override { fs::remove_all(folder); }

    static base::HttpResponse ask(const std::string& url, const std::string& range = "",
                                  const std::string& method = "GET",
                                  std::vector<std::pair<std::string, std::string>> headers = {}) {
        if (!range.empty()) headers.emplace_back("Range", range);
        auto response = base::http_send({.method = method, .url = url, .headers = headers});
        EXPECT_TRUE(response) << response.error().text;
        return response.value_or(base::HttpResponse{});
    }

    fs::path folder = *base::user_temp_dir() / ("media " + base::random_hex(4));
};

TEST_F(Media, GivesRangesOfAllowedFilesOnly) {
    fs::path file = folder / "Созвон №1 100%.wav", other = folder / "secret.wav";
    ASSERT_TRUE(base::write_atomic(file, "0123456789"));
    ASSERT_TRUE(base::write_atomic(other, "secret"));
    EXPECT_EQ(ask(media_address(file)).status, 404);
    allow_file(file);
    std::string address = media_address(file);

    struct Case {
        const char* range;
        int status;
        const char *body, *content_range;
    };
    for (const Case& c : {Case{"", 200, "0123456789", ""},
                          {"bytes=2-4", 206, "234", "bytes 2-4/10"},
                          {"bytes=7-", 206, "789", "bytes 7-9/10"},
                          {"bytes=-3", 206, "789", "bytes 7-9/10"},
                          {"bytes=8-99", 206, "89", "bytes 8-9/10"},
                          {"bytes=10-", 416, "", "bytes */10"},
                          {"bytes=x-", 200, "0123456789", ""}}) {
        auto response = ask(address, c.range);
        EXPECT_EQ(response.status, c.status) << c.range;
        EXPECT_EQ(response.body, c.body) << c.range;
        EXPECT_EQ(response.header("content-range"), c.content_range) << c.range;
    }
    auto head = ask(address, "", "HEAD");
    EXPECT_EQ(head.header("content-length") + head.header("content-type") + head.body, "10audio/wav");

    fs::create_symlink(other, folder / "link.wav");
    EXPECT_EQ(ask(media_address(folder / "link.wav")).status, 404);
    EXPECT_EQ(ask(media_address(folder / "x" / ".." / "secret.wav")).status, 404);
    fs::remove(file);
    fs::create_symlink(other, file);  // the allowed name now leads to another file
    EXPECT_EQ(ask(address).status, 404);

    EXPECT_EQ(ask(address, "", "GET", {{"Host", "example.org"}}).status, 403);
    std::string guessed = address;
    guessed[media_root().size() - 2] ^= 1;
    EXPECT_EQ(ask(guessed).status, 403);
}

TEST_F(Media, LiveStreamsAreAnsweredByTheirOwner) {
    serve_prefix("test", [](const MediaRequest& request) {
        return request.path == "7/index.m3u8" ? MediaAnswer{200, "application/vnd.apple.mpegurl", "#EXTM3U"}
                                              : MediaAnswer{};
    });
    EXPECT_EQ(ask(media_root() + "test/7/index.m3u8?x=1").body, "#EXTM3U");
    auto part = ask(media_root() + "test/7/index.m3u8", "bytes=1-3");
    EXPECT_EQ(fmt::format("{} {} {}", part.status, part.body, part.header("content-range")),
              "206 EXT bytes 1-3/7");
    EXPECT_EQ(ask(media_root() + "test/7/index.m3u8", "bytes=7-").body, "#EXTM3U");
    EXPECT_EQ(ask(media_root() + "test/8").status, 404);
    EXPECT_EQ(ask(media_root() + "nothing/8").status, 404);
}

TEST_F(Media, IdleStrangersAreSentAway) {
    std::string root = media_root();
    auto port = static_cast<uint16_t>(std::stoi(root.substr(root.rfind(':') + 1)));
    sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    std::vector<base::Fd> strangers;
    for (int i = 0; i < 200; ++i) {
        int socket = strangers.emplace_back(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)).get();
        ASSERT_EQ(::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    }
    EXPECT_EQ(ask(root + "nothing/8").status, 404) << "the pages still get through";
    auto is_open = [](const base::Fd& socket) {
        pollfd end{socket.get(), POLLIN, 0};
        return ::poll(&end, 1, 0) == 0;
    };
    EXPECT_LE(std::ranges::count_if(strangers, is_open), 32);
}

TEST_F(Media, PagesPlayAndSeekAllowedFilesOnly) {
    DesktopSession::get();
    fs::path video = folder / "Ролик.mp4", sound = folder / "Звук.m4a";
    auto make = [&](std::vector<std::string> arguments) {
        auto made = base::run_process({.program = "ffmpeg", .arguments = std::move(arguments)});
        ASSERT_TRUE(made && made->status.ok()) << made->errors;
    };
    make({"-v", "error", "-f", "lavfi", "-i", "testsrc=duration=20:size=320x180:rate=25", "-f", "lavfi", "-i",
          "sine=duration=20", "-c:v", "libx264", "-pix_fmt", "yuv420p", "-c:a", "aac", video});
    make({"-v", "error", "-f", "lavfi", "-i", "sine=duration=20", "-c:a", "aac", sound});
    fs::path secret = folder / "secret.m4a", picture = folder / "Фон.png";
    fs::copy_file(sound, secret);
    make({"-v", "error", "-f", "lavfi", "-i", "color=white", "-frames:v", "1", picture});
    fs::copy_file(picture, folder / "secret.png");
    allow_file(picture);
    allow_file(video);
    allow_file(sound);

    set_page_service({[](std::string_view) {
                          return PageFile{"<body>", "text/html"};
                      },
                      [](PageCall call) { run_page_api(call); }});
    DesktopSession::open({.label = "player", .page = "index.html", .size = {400, 300}});
    for (auto [kind, file] : {std::pair{"video", video}, {"audio", sound}}) {
        std::string script = fmt::format(R"((async () => {{
            const player = document.body.appendChild(document.createElement('{}'));
            const next = (name) => new Promise((done, fail) => {{
                player.addEventListener(name, done, {{ once: true }});
                player.onerror = () => fail(player.error.message);
            }});
            player.src = korvel.fileUrl('{}', 'kvvideo');
            await next('loadedmetadata');
            player.muted = true;
            player.play();
            await next('timeupdate');
            player.currentTime = 15;
            await next('seeked');
            return [Math.round(player.duration), player.currentTime >= 15, player.videoWidth ?? 0];
        }})())",
                                         kind, file.native());
        EXPECT_EQ(DesktopSession::eval("player", script),
                  std::string("[20,true,") + (std::string_view(kind) == "video" ? "320]" : "0]"));
    }
    DesktopSession::eval("player", fmt::format("window.folder = '{}/'", folder.native()));
    DesktopSession::eval("player", R"(
        window.link = (name) => korvel.fileUrl(folder + name, 'kvvideo');
        window.load = (kind, src) => new Promise((done) => {
            const element = document.body.appendChild(document.createElement(kind));
            element.onload = element.onloadedmetadata = () => done(element);
            element.onerror = () => done(null);
            if (src.startsWith('http')) element.crossOrigin = 'anonymous';
            element.src = src;
        });
        window.pixel = (element) => {
            const canvas = document.createElement('canvas').getContext('2d');
            canvas.drawImage(element, 0, 0);
            return canvas.getImageData(0, 0, 1, 1).data[3];
        }; 0)");
    const std::pair<const char*, const char*> cases[] = {
        {"link('Ролик.mp4').startsWith('file:')", "true"},  // any other address is copied whole
        {"load('img', korvel.fileUrl(folder + 'Фон.png', 'asset')).then(pixel)", "255"},
        {"fetch(korvel.fileUrl(folder + 'Фон.png', 'asset')).then((answer) => answer.status)", "200"},
        {"load('audio', link('secret.m4a'))", "null"},
        {"load('audio', `file://${folder}secret.m4a`)", "null"},
        {"load('audio', `${link('Звук.m4a')}/../../../../../../../../..${folder}secret.m4a`)", "null"},
        {"load('img', `file://${folder}secret.png`)", "null"},
        {"fetch(`file://${folder}secret.png`).then(() => 1, () => null)", "null"},
        {"fetch(link('Звук.m4a')).then(() => 1, () => null)", "null"},
    };
    for (auto [script, answer] : cases) EXPECT_EQ(DesktopSession::eval("player", script), answer) << script;
    destroy_window("player");
}

}  // namespace
