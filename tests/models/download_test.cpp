#include <unistd.h>

#include <fstream>

#include "base/time.h"
#include "fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;

static const std::string kForeignPage =
    FileServer::answer(200, "<title>Wi-Fi</title>", "Content-Type: text/html; charset=utf-8\r\n");

TEST_F(ModelsTest, FailedDownloadLeavesWhatWasThere) {
    struct Case {
        std::string answer, digest, error;
    };
    const std::string good_digest = base::sha256_hex("new"), page = "/f.bin";
    const std::vector<Case> cases = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\n" + std::string(600, 'x'), "",
         "загрузка оборвалась: получено 600 из 1000 байт"},
        {FileServer::answer(404, "new"), good_digest, "сервер ответил ошибкой 404"},
        {FileServer::answer(200, "changed"), good_digest,
         "контрольная сумма не совпала — компонент не установлен; повторите загрузку"},
        {FileServer::answer(304, ""), "", "сервер ответил ошибкой 304"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 900000000000000\r\n\r\nx", "",
         "на диске не хватает места, нужно 900000100 МБ"},
        {kForeignPage, "", "вместо файла ответила чужая страница — возможно, сеть просит войти"},
    };
    for (const auto& test : cases) {
        write(folder / "f.bin", "old");
        server.once(page, test.answer);
        auto result = models::download_verified(server.host + page, folder / "f.bin", test.digest);
        ASSERT_FALSE(result);
        EXPECT_EQ(result.error().text, test.error);
        EXPECT_THAT(server.requests(), ElementsAre(page));
        EXPECT_EQ(read(folder / "f.bin"), "old");
        EXPECT_THAT(files_in(folder), ElementsAre("f.bin"));
    }
    EXPECT_EQ(models::download_verified(server.host + page, folder / "f.bin", "12ab").error().text,
              "некорректная контрольная сумма компонента");
    EXPECT_THAT(server.requests(), testing::IsEmpty());
}

TEST_F(ModelsTest, BusyServerIsAskedAgain) {
    server.once("/f.bin", FileServer::answer(503, ""));
    server.once("/f.bin", "");  // closes without a word
    server.put("/f.bin", "new");
    int64_t start = base::steady_millis();
    EXPECT_TRUE(models::download_verified(server.host + "/f.bin", folder / "f.bin", ""));
    EXPECT_GE(base::steady_millis() - start, 6000) << "it pauses in between";
    EXPECT_THAT(log,
                ElementsAre(HasSubstr("загрузка f.bin: сервер ответил ошибкой 503 — пробую ещё раз (2 из 3)"),
                            HasSubstr("пробую ещё раз (3 из 3)")));

    server.once("/g.bin", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nabc");  // breaks off
    server.put("/g.bin", "new");
    EXPECT_TRUE(models::download_verified(server.host + "/g.bin", folder / "g.bin", ""));
    EXPECT_EQ(read(folder / "g.bin"), "new");
}

TEST_F(ModelsTest, ATornDownloadGoesOnWhereItBroke) {
    const std::string body = "0123456789", page = "/m.bin";
    auto piece = [&](int status, size_t from, size_t to, const char* tag = "\"a\"") {
        const std::string range =
            status == 206 ? fmt::format("Content-Range: bytes {}-9/10\r\n", from) : std::string();
        return fmt::format("HTTP/1.1 {} X\r\nContent-Length: {}\r\nETag: {}\r\n{}\r\n{}", status,
                           body.size() - from, tag, range, body.substr(from, to - from));
    };
    server.once(page, piece(200, 0, 4));
    server.once(page, piece(206, 4, 10));
    std::vector<uint64_t> told;
    std::vector<bool> line_gone;
    models::on_line([&](bool gone) { line_gone.push_back(gone); });
    ASSERT_TRUE(models::download_verified(server.host + page, folder / "m.bin", base::sha256_hex(body),
                                          [&](uint64_t now, uint64_t all) {
                                              told.push_back(now);
                                              EXPECT_EQ(all, 10u);
                                          }));
    EXPECT_EQ(read(folder / "m.bin"), body);
    EXPECT_TRUE(std::ranges::is_sorted(told));
    models::on_line({});
    EXPECT_THAT(line_gone, ElementsAre(true, false));
    const auto requests = server.whole_requests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_THAT(requests[1], testing::AllOf(HasSubstr("Range: bytes=4-"), HasSubstr("If-Range: \"a\"")));

    // A server that can only begin anew is soon given up.
    for (size_t got : {2, 4}) server.once(page, piece(200, 0, got));
    EXPECT_FALSE(models::download_verified(server.host + page, folder / "m.bin", ""));
    EXPECT_EQ(server.requests().size(), 2u);

    // The server has another file by now and sends it from its beginning.
    server.once(page, piece(200, 0, 4));
    server.put(page, "another");
    ASSERT_TRUE(models::download_verified(server.host + page, folder / "m.bin", ""));
    EXPECT_EQ(read(folder / "m.bin"), "another");
    EXPECT_THAT(files_in(folder), ElementsAre("m.bin", "m.bin.sha256"));
}

TEST_F(ModelsTest, WhatHasComeStaysForTheNextTry) {
    const std::string body = "0123456789", page = "/m.bin", digest = base::sha256_hex(body);
    const auto part = folder / "m.bin.part";
    const auto break_off = [&](const std::string& answer =
                                   "HTTP/1.1 200 X\r\nContent-Length: 10\r\nETag: \"a\"\r\n\r\n0123") {
        base::CancelFlag cancel;
        base::set_log_sink([&](base::LogLevel, std::string_view) { cancel.set(); });
        server.once(page, answer);
        EXPECT_FALSE(
            models::download_verified(server.host + page, folder / "m.bin", digest, {}, 0666, cancel));
        base::set_log_sink({});
        EXPECT_EQ(read(part), "0123");
    };
    const auto go_on = [&] {
        server.once(page, "HTTP/1.1 206 X\r\nContent-Length: 6\r\nContent-Range: bytes 4-9/10\r\n\r\n456789");
        ASSERT_TRUE(models::download_verified(server.host + page, folder / "m.bin", digest));
        EXPECT_EQ(read(folder / "m.bin"), body);
        EXPECT_THAT(files_in(folder), ElementsAre("m.bin", "m.bin.sha256"));
    };
    break_off();
    break_off(kForeignPage);
    go_on();
    EXPECT_EQ(server.requests().size(), 3u);

    // Damaged meanwhile, it fails its check and comes anew.
    break_off();
    write(part, "012x");
    server.put(page, body);
    go_on();
    EXPECT_EQ(server.requests().size(), 3u);

    // A newer build wants another file from there.
    break_off();
    server.put(page, "newer");
    ASSERT_TRUE(models::download_verified(server.host + page, folder / "m.bin", base::sha256_hex("newer")));
    EXPECT_EQ(read(folder / "m.bin"), "newer");

    // Whole already: only its check was missing.
    break_off();
    write(part, body);
    server.requests();
    go_on();
    EXPECT_THAT(server.requests(), testing::IsEmpty());

    // The line is silent until the user calls it off.
    const base::CancelFlag cancel, called_off;
    models::on_line([&](bool gone) {
        if (gone) cancel.set();
    });
    server.after_each_line([&](std::string_view line) {
        if (line == "0\n") called_off.wait_for(std::chrono::seconds(60));
    });
    server.once(page, "HTTP/1.1 200 X\r\nContent-Length: 10\r\nETag: \"a\"\r\n\r\n0\n23456789");
    EXPECT_FALSE(models::download_verified(server.host + page, folder / "m.bin", digest, {}, 0666, cancel));
    models::on_line({});
    called_off.set();
    server.after_each_line({});
    EXPECT_EQ(read(part), "0\n");
}

TEST_F(ModelsTest, ADigestThatTheHostNamesIsChecked) {
    for (const std::string body : {"the model", "another"}) {
        server.once("/m", FileServer::answer(302, "",
                                             "Location: /moved\r\nX-Linked-ETag: \"" +
                                                 base::sha256_hex("the model") + "\"\r\n"));
        server.once("/moved", FileServer::answer(200, body));
        EXPECT_EQ(models::download_verified(server.host + "/m", folder / "m.onnx", "").has_value(),
                  body == "the model");
    }
    EXPECT_EQ(read(folder / "m.onnx"), "the model");

    // It is remembered, so that a later damage shows.
    EXPECT_TRUE(models::verify_model_file(folder / "m.onnx"));
    write(folder / "m.onnx", "the mod");
    EXPECT_FALSE(models::verify_model_file(folder / "m.onnx"));
    EXPECT_THAT(files_in(folder), ElementsAre("m.onnx.corrupt"));
}

TEST_F(ModelsTest, GoodDownloadTidiesUp) {
    std::string body(200'000, 'm');
    write(folder / "m.onnx.corrupt", "damaged");

    // The length isn't told, the address is another one, the digest is written in capitals.
    server.once("/m", FileServer::answer(302, "", "Location: /moved\r\n"));
    server.once("/moved", "HTTP/1.1 200 OK\r\n\r\n" + body);
    std::string digest = base::sha256_hex(body);
    std::transform(digest.begin(), digest.end(), digest.begin(), ::toupper);
    uint64_t received = 0, total = 1;
    auto result = models::download_verified(server.host + "/m", folder / "m.onnx", digest,
                                            [&](uint64_t now, uint64_t all) {
                                                received = now;
                                                total = all;
                                            });
    ASSERT_TRUE(result) << result.error().text;
    EXPECT_EQ(received, body.size());
    EXPECT_EQ(total, 0u);
    EXPECT_EQ(read(folder / "m.onnx"), body);
    EXPECT_THAT(files_in(folder), ElementsAre("m.onnx", "m.onnx.sha256"));
}

TEST_F(ModelsTest, InstallationTidiesUpAfterRunsThatWereEnded) {
    const std::string ours = fmt::format(".{}-7.tmp", ::getpid());  // is being written
    for (const std::string& name : {std::string(".1-7.tmp"), ours, std::string(".notes.tmp")})
        write(folder / "asr/velmora/onnx" / name, "");
    ASSERT_TRUE(models::claim_installation());
    models::end_installation();
    EXPECT_THAT(files_in(folder / "asr/velmora/onnx"), testing::UnorderedElementsAre(ours, ".notes.tmp"));
}

TEST_F(ModelsTest, DamagedModelIsSetAside) {
    const char* local_path = "diarization/wespeaker_en_voxceleb_resnet34_LM.onnx";
    auto file = folder / local_path;
    pin(local_path, "model");
    write(file, "model");
    ASSERT_TRUE(models::verify_model_file(file));
    auto sidecar = read(file.string() + ".sha256");
    EXPECT_THAT(sidecar, testing::EndsWith("\n" + base::sha256_hex("model") + "\n"));

    // Remembered by size and time: the content isn't read again.
    auto time = std::filesystem::last_write_time(file);
    { std::ofstream(file) << "MODEL"; }
    std::filesystem::last_write_time(file, time);
    EXPECT_TRUE(models::verify_model_file(file));

    std::filesystem::last_write_time(file, time + std::chrono::seconds(1));
    EXPECT_EQ(models::verify_model_file(file).error().text,
              "Файл модели повреждён или подменён: wespeaker_en_voxceleb_resnet34_LM.onnx. Скачайте модель "
              "заново в настройках — "
              "повреждённая копия убрана в сторону.");
    EXPECT_THAT(files_in(file.parent_path()), ElementsAre("wespeaker_en_voxceleb_resnet34_LM.onnx.corrupt"));

    write(home / "elsewhere.onnx", "x");
    write(home / "elsewhere.onnx.sha256", sidecar);  // copied along with another one
    write(folder / "asr/mine/x.onnx", "x");
    EXPECT_TRUE(models::verify_model_file(home / "elsewhere.onnx"));
    EXPECT_TRUE(models::verify_model_file(folder / "asr/mine/x.onnx"));
}
