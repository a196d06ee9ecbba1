#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include <fstream>

#include "base/files.h"
#include "base/hash.h"
#include "base/json.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"

using namespace base;
using namespace std::chrono_literals;

TEST(Text, CutsAndTrimsAtCharacterBorders) {
    EXPECT_EQ(trim("\u00a0 \tСозвон\u2003\n"), "Созвон");
    EXPECT_EQ(trim(" \xff "), "\xff");
    EXPECT_EQ(first_bytes("ёж", 3), "ё");
    EXPECT_EQ(last_bytes("ёж", 3), "ж");
    EXPECT_EQ(first_chars("привет", 3), "при");
    EXPECT_EQ(last_chars("привет", 9), "привет");
    EXPECT_EQ(lower("ПРИВЕТ, İ"), "привет, i̇");
    EXPECT_EQ(repair_utf8("a\xd0z\xff"), "a\ufffdz\ufffd");
    EXPECT_FALSE(is_utf8("\xed\xa0\x80"));  // half of a surrogate pair
}

TEST(Text, Encodings) {
    for (auto [text, encoded] : {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"\xff\xefz", "/+96"}})
        EXPECT_EQ(base64_encode(text), encoded);
    EXPECT_EQ(percent_decode("%D0%B9%zz%4"), "й%zz%4");
    EXPECT_EQ(percent_decode(percent_encode("a b/й%")), "a b/й%");
}

TEST(Numbers, IgnoreTheLocaleAndKeepFloatsShort) {
    setlocale(LC_ALL, "ru_RU.UTF-8");
    EXPECT_EQ(number_text(0.1235f), "0.1235");
    EXPECT_EQ(number_text(3.0), "3");
    EXPECT_EQ(parse_number("3.5"), 3.5);
    EXPECT_EQ(parse_number("3,5"), std::nullopt);
    EXPECT_EQ(json_text(Json(json_number(12.3f))), "12.3");
    EXPECT_EQ(saturate<int>(1e20), std::numeric_limits<int>::max());
    EXPECT_EQ(saturate<unsigned>(-1.5), 0u);
    EXPECT_EQ(saturate<int>(std::nan("")), 0);
}

TEST(Json, DepthIsLimitedAndBracketsInTextsDontCount) {
    std::string deep(200, '[');
    EXPECT_FALSE(parse_json(deep + std::string(200, ']')));
    EXPECT_TRUE(parse_json("[\"" + deep + "\\\"" + deep + "\"]"));
    EXPECT_FALSE(parse_json("{"));
    EXPECT_EQ(json_text(Json("a\xff")), "\"a\ufffd\"");
}

TEST(Hash, KnownValues) {
    EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(crc32("123456789"), 0xCBF43926u);
    EXPECT_EQ(fmt::format("{:016x}", siphash13("/tmp/a.mp4\xff")), "b983aa8cc69c16be");
    EXPECT_EQ(fmt::format("{:016x}", siphash13("\xff")), "30406ea523c53def");
}

TEST(Files, AtomicWriteReplacesWholeFilesOnly) {
    fs::path folder = *user_temp_dir() / ("test-" + random_hex(4));
    fs::path file = folder / "новая папка" / (std::string(250, 'x'));
    ASSERT_TRUE(write_atomic(file, "first"));
    ASSERT_TRUE(write_atomic(file, "second"));
    EXPECT_EQ(*read_file(file), "second");
    EXPECT_FALSE(read_file(file, 3));
    EXPECT_FALSE(write_atomic(file.parent_path(), "a folder is in the way"));
    EXPECT_EQ(std::distance(fs::directory_iterator(file.parent_path()), {}), 1);  // no temporary file stays
    struct stat status {};
    stat(file.parent_path().c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
    fs::remove_all(folder);
}

TEST(Files, SearchPathSkipsRelativeEntriesAndFolders) {
    fs::path folder = *user_temp_dir() / ("path-" + random_hex(4));
    fs::create_directories(folder / "a" / "korvel-tool");
    fs::create_directories(folder / "b");
    std::ofstream(folder / "korvel-tool") << "#!/bin/sh\n";
    fs::permissions(folder / "korvel-tool", fs::perms::owner_all);
    fs::copy(folder / "korvel-tool", folder / "b" / "korvel-tool");
    std::string before = getenv("PATH");
    fs::path home = fs::current_path();
    fs::current_path(folder);
    setenv("PATH", (":.:" + (folder / "a").native()).c_str(), 1);
    EXPECT_EQ(find_program("korvel-tool"), std::nullopt);
    setenv("PATH", ((folder / "a").native() + ":" + (folder / "b").native()).c_str(), 1);
    EXPECT_EQ(find_program("korvel-tool"), folder / "b" / "korvel-tool");
    setenv("PATH", before.c_str(), 1);
    fs::current_path(home);
    fs::remove_all(folder);
}

TEST(Process, ReadsBothOutputsAndKeepsTheEnd) {
    auto result =
        run_process({.program = "sh", .arguments = {"-c", "cat; seq 200000 >&2; exit 3"}}, "привет");
    ASSERT_TRUE(result) << result.error().text;
    EXPECT_EQ(result->output, "привет");
    EXPECT_TRUE(result->errors.ends_with("199999\n200000\n"));
    EXPECT_EQ(result->errors.size(), 2000u);
    EXPECT_EQ(result->status.text(), "exit status: 3");
    EXPECT_FALSE(run_process({.program = "no-such-program"}));
    EXPECT_TRUE(run_process({.program = "true"}, std::string(1 << 20, 'x'))) << "it doesn't listen";
}

TEST(Process, EndsOnCancelTimeAndFlood) {
    std::atomic<bool> cancel = false;
    auto canceller = spawn("cancel", [&] { sleep_ms(150), cancel = true; });
    int64_t start = steady_millis();
    auto cancelled = run_process({.program = "sleep", .arguments = {"30"}}, {}, {.cancel = &cancel});
    ASSERT_FALSE(cancelled);
    EXPECT_TRUE(cancelled.error().cancelled());
    auto late = run_process({.program = "sh", .arguments = {"-c", "sleep 30 & wait"}}, {}, {.time = 200ms});
    ASSERT_TRUE(late);
    EXPECT_TRUE(late->timed_out);
    EXPECT_EQ(late->status.text(), "signal: 9 (SIGKILL)");
    EXPECT_FALSE(run_process({.program = "yes"}, {}, {.output = 100000}));
    EXPECT_LT(steady_millis() - start, 3000);
    canceller->join();
}

TEST(Process, BackgroundChildrenPauseTogetherAndInheritNiceness) {
    auto state_of = [](const Process& process) {
        std::string text = *read_file(fmt::format("/proc/{}/stat", process.id()));
        return text[text.rfind(')') + 2];
    };
    auto child = Process::start({.program = "sleep", .arguments = {"30"}, .niceness = 7, .background = true});
    ASSERT_TRUE(child);
    pause_background_children();
    auto later = Process::start({.program = "sleep", .arguments = {"30"}, .background = true});
    sleep_ms(50);
    EXPECT_EQ(state_of(*child), 'T');
    EXPECT_EQ(state_of(*later), 'T');
    resume_background_children();
    sleep_ms(50);
    EXPECT_EQ(state_of(*child), 'S');
    auto fields = split(*read_file(fmt::format("/proc/{}/stat", child->id())), " ");
    EXPECT_EQ(std::string(fields[18]), "7");
    child->pause();
    child->kill();
    EXPECT_EQ(child->wait().signal, SIGKILL);
}

TEST(Threads, ADyingThreadHarmsNobody) {
    auto worker = Worker<int>::start("dies-at-once-with-a-long-name", []() -> int { panic("нет"); });
    ASSERT_TRUE(worker);
    EXPECT_EQ(worker->take(), std::nullopt);
    std::atomic<int> sum = 0;
    SerialQueue queue("queue");
    for (int i = 1; i <= 100; ++i) queue.post([&, i] { sum = sum * 0 + i; });
    for (int i = 0; i < 20; ++i) run_on_pool([] { throw 1; });
    for (int wait = 0; wait < 100 && sum != 100; ++wait) sleep_ms(10);
    EXPECT_EQ(sum, 100);
}
