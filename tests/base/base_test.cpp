#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

#include <cstdarg>
#include <fstream>

#include "base/disk.h"
#include "base/file_links.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/json.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "support/eventually.h"
#include "support/full_disk.h"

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

TEST(Time, FollowsTheZoneThatChangesUnderTheProgram) {
    for (auto [zone, hour] : {std::pair("MSK-3", 3), {"VLAT-10", 10}}) {
        ::setenv("TZ", zone, 1);
        EXPECT_EQ(local_time(0).tm_hour, hour);
    }
    ::unsetenv("TZ");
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
    fs::create_directory_symlink(folder / "unplugged", folder / "Созвоны");
    EXPECT_EQ(make_private_folder(folder / "Созвоны").error().text,
              "диск, на котором лежит папка «Созвоны», не подключён");
    {
        const FullDisk full(3);
        EXPECT_EQ(copy_via_part(file, folder / "copy").error().text, "файл слишком большой");
    }
    EXPECT_FALSE(fs::exists(folder / "copy.part"));
    EXPECT_EQ(std::distance(fs::directory_iterator(file.parent_path()), {}), 1);  // no temporary file stays
    struct stat status {};
    stat(file.parent_path().c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
    fs::remove_all(folder);
}

TEST(Files, WhatIsTakenAwayRightAfterItsMoveHadArrived) {
    const fs::path folder = *user_temp_dir();
    EXPECT_TRUE(flush_moved(folder / "part", folder / "sorted elsewhere by a script"));
    EXPECT_FALSE(flush_moved(folder / "part", folder / "unplugged disk" / "video"));
}

TEST(Files, APipeInPlaceOfAFileHoldsNobody) {
    const fs::path pipe = *user_temp_dir() / ("pipe-" + random_hex(4));
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_FALSE(read_file(pipe));
    EXPECT_FALSE(sha256_file(pipe));
    remove_quietly(pipe);
}

TEST(Files, LinksOfOtherPeopleLeadNobodyToTheUsersFiles) {
    const fs::path folder = *user_temp_dir() / ("shared-" + random_hex(4)), secret = folder / "secret";
    ASSERT_TRUE(write_atomic(secret, "слова"));
    auto read_by_child = [](const fs::path& file) {
        return run_process(
                   {.program = "sh", .arguments = {"-c", R"(cat "${0#file:}")", "file:" + file.native()}})
            ->output;
    };
    for (uid_t owner : {getuid(), 5u, 1001u}) {  // 5 is the system
        const fs::path link = folder / fmt::format("of {}", owner), above = link.native() + " above";
        fs::create_symlink("secret", link);
        fs::create_directory_symlink(folder, above);
        if (::lchown(link.c_str(), owner, getgid()) != 0) GTEST_SKIP() << "only root can";
        ASSERT_EQ(::lchown(above.c_str(), owner, getgid()), 0);
        const std::string expected = owner == 1001 ? "" : "слова";
        for (const fs::path& way : {link, above / "secret"}) {
            EXPECT_EQ(read_file(way).value_or(""), expected) << way;
            EXPECT_EQ(read_by_child(way), expected) << way;
            EXPECT_EQ(copy_via_part(way, folder / "copy").has_value(), !expected.empty()) << way;
        }
    }
    ASSERT_EQ(::chown(secret.c_str(), 1001, getgid()), 0);
    EXPECT_EQ(read_file(folder / "of 1001").value_or(""), "слова") << "it is his own";
    fs::remove_all(folder);
}

namespace {
bool drives_know_owners = true;
fs::path mounts;  // in place of the system's list
}  // namespace

// The system's, in this program.
extern "C" int fstatfs(int file, struct statfs* disk) noexcept {
    struct stat status {};
    EXPECT_FALSE(::fstat(file, &status) == 0 && S_ISLNK(status.st_mode))
        << "a drive that shows another folder may follow it to itself";
    const long failed = ::syscall(SYS_fstatfs, file, disk);
    if (!drives_know_owners && disk->f_type != PROC_SUPER_MAGIC) disk->f_type = FUSE_SUPER_MAGIC;
    return static_cast<int>(failed);
}

extern "C" int openat(int folder, const char* name, int flags, ...) {
    va_list rest;
    va_start(rest, flags);
    const mode_t rights = (flags & O_CREAT) != 0 ? va_arg(rest, mode_t) : 0;
    va_end(rest);
    const bool is_list = !mounts.empty() && name == std::string_view("mountinfo");
    return static_cast<int>(::syscall(SYS_openat, folder, is_list ? mounts.c_str() : name, flags, rights));
}

TEST(Files, ALinkThatMayBeAnybodysLeadsOnlyToItsOwnDrive) {
    const std::string name = "korvel-drive-" + random_hex(4);
    const fs::path drive = *user_temp_dir() / name, other = fs::path("/dev/shm") / name;
    ASSERT_TRUE(write_atomic(drive / "film", "общее"));
    ASSERT_TRUE(write_atomic(other, "личное"));
    fs::create_symlink("film", drive / "here");
    fs::create_symlink(other, drive / "elsewhere");
    struct stat status {};
    ASSERT_EQ(::stat(drive.c_str(), &status), 0);
    const std::string list = fmt::format(
        "53 32 0:0 / /mnt/other rw - fuse.sshfs host:/ rw,user_id=0,allow_other\n"
        "54 32 {}:{} / /mnt/drive rw - fuse.sshfs host:/ rw,user_id=0",
        major(status.st_dev), minor(status.st_dev));
    const char* of_own_group = getuid() == getgid() ? "личное" : "";
    for (auto [knows_owners, rights, options, expected] :
         {std::tuple(true, 0777, "", "личное"),
          {false, 0755, ",allow_other,default_permissions", "личное"},
          {false, 0775, "", of_own_group},
          {false, 0777, "", ""},
          {false, 0700, ",allow_other", ""},
          {false, 0700, ",noperm", ""}}) {
        drives_know_owners = knows_owners;
        ASSERT_TRUE(write_atomic(drive / "mounts", list + options + "\n"));
        mounts = drive / "mounts";
        ASSERT_EQ(::chmod(drive.c_str(), static_cast<mode_t>(rights)), 0);
        EXPECT_EQ(read_file(drive / "here").value_or(""), "общее");
        EXPECT_EQ(read_file(drive / "elsewhere").value_or(""), expected) << knows_owners << rights << options;
    }
    drives_know_owners = true;
    mounts.clear();
    fs::remove_all(drive);
    fs::remove(other);
}

TEST(Files, ADiskIsTheUsersWhereNobodyElseGetsToIt) {
    const fs::path above = "/dev/shm/korvel-media-" + random_hex(4), disk = above / "disk";
    fs::create_directories(disk);
    ScopeGuard clear_up([&] {
        mounts.clear();
        fs::remove_all(above);
    });
    struct stat status {};
    ASSERT_EQ(::stat(disk.c_str(), &status), 0);
    auto mounted = [&](const fs::path& at, const char* from) {
        return fmt::format("54 32 {}:{} / {} rw - fuseblk {} rw,allow_other\n", major(status.st_dev),
                           minor(status.st_dev), at.native(), from);
    };
    auto is_ours = [&](const std::string& list) {
        const fs::path file = *user_temp_dir() / "mounts";
        mounts.clear();
        EXPECT_TRUE(write_atomic(file, list));
        mounts = file;
        return keeps_others_from_writing(find(disk));
    };
    const std::string here = mounted(disk, "/dev/sdb1");
    for (auto [rights, expected] : {std::pair(0700, true), {0711, false}}) {
        ASSERT_EQ(::chmod(above.c_str(), static_cast<mode_t>(rights)), 0);
        ASSERT_EQ(::chmod(disk.c_str(), 0777), 0);
        EXPECT_EQ(is_ours(here), expected) << rights;
    }
    ASSERT_EQ(::chmod(above.c_str(), 0700), 0);
    EXPECT_FALSE(is_ours(here + mounted("/mnt/disk", "/dev/sdb1"))) << "it is mounted elsewhere, too";
    EXPECT_FALSE(is_ours(mounted(disk, "//host/share"))) << "others come there by the network";
}

TEST(Files, AConverterReadsNothingThatComesAfterItsStart) {
    const fs::path folder = *user_temp_dir() / ("late-" + random_hex(4));
    ASSERT_TRUE(write_atomic(folder / "secret", "слова"));
    std::vector<std::string> arguments = {"-i", "file:" + (folder / "film").native(),
                                          "file:" + (folder / "made").native()};
    FileLinks links;
    links.replace_files(arguments);
    fs::create_symlink("secret", folder / "film");
    EXPECT_FALSE(std::ifstream(arguments[1].substr(5)));
    EXPECT_TRUE(std::ofstream(arguments[2].substr(5)));
    EXPECT_TRUE(fs::exists(folder / "made"));
    fs::remove_all(folder);
}

TEST(Files, ANameStaysTheUsersWhenNoLinkCanBeMade) {
    const fs::path folder = *user_temp_dir() / ("full-" + random_hex(4)), file = folder / "слова";
    ASSERT_TRUE(write_atomic(file, "слова"));
    const std::string before = getenv("TMPDIR") ? getenv("TMPDIR") : "/tmp";
    setenv("TMPDIR", folder.c_str(), 1);
    ASSERT_TRUE(write_atomic(*user_temp_dir() / "files", "no folder"));
    std::vector<std::string> arguments = {"-i", "file:" + file.native()};
    FileLinks links;
    links.replace_files(arguments);
    setenv("TMPDIR", before.c_str(), 1);
    EXPECT_FALSE(arguments[1].contains("слова"));
    EXPECT_EQ(read_file(arguments[1].substr(5)).value_or(""), "слова");
    fs::remove_all(folder);
}

TEST(Files, AFileThatIsReplacedWhileItsChildStartsKeepsItsName) {
    const fs::path file = *user_temp_dir() / ("state-" + random_hex(4));
    ASSERT_TRUE(write_atomic(file, "old"));
    std::vector<std::string> arguments = {"file:" + file.native()};
    FileLinks links;
    links.replace_files(arguments);
    ASSERT_TRUE(write_atomic(file, "new"));
    EXPECT_EQ(linked_file(arguments[0]), file);
    remove_quietly(file);
}

TEST(Files, WhoTakesOurTemporaryFolderGetsNothingOfOurs) {
    const fs::path folder = *user_temp_dir() / ("taken-" + random_hex(4)), taken = folder / "somebody's";
    fs::create_directories(taken);
    const std::map<std::string, std::string> before{{"TMPDIR", getenv("TMPDIR") ? getenv("TMPDIR") : "/tmp"},
                                                    {"HOME", getenv("HOME")}};
    for (const auto& [name, value] : before) setenv(name.c_str(), folder.c_str(), 1);
    fs::create_directory_symlink(taken, folder / fmt::format("korvel-{}", getuid()));
    const fs::path other = user_temp_dir().value();
    for (const auto& [name, value] : before) setenv(name.c_str(), value.c_str(), 1);
    EXPECT_EQ(other, folder / ".cache/korvel");
    EXPECT_EQ(fs::status(other).permissions(), fs::perms::owner_all);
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

namespace {
std::atomic<bool> looks_late = false;
}

// The system's, in this program: on a busy machine, who has found nothing goes on later.
extern "C" int poll(pollfd* watched, nfds_t count, int milliseconds) {
    const timespec time{milliseconds / 1000, milliseconds % 1000 * 1'000'000};
    const int ready = ::ppoll(watched, count, milliseconds < 0 ? nullptr : &time, nullptr);
    if (ready == 0 && looks_late) sleep_ms(300);
    return ready;
}

TEST(Process, OtherAccountsSeeNoFilesNameInAChildsCommandLine) {
    const fs::path folder = *user_temp_dir() / ("names-" + random_hex(4));
    const fs::path read = folder / "Иванова.M4a", written = folder / "Сжато. Иванова";
    ASSERT_TRUE(write_atomic(read, "слова"));
    const char* script = R"(cat "${1#file:}" > "${2#file:}"; tr '\0' ' ' < /proc/$$/cmdline)";
    auto result =
        run_process({.program = "sh",
                     .arguments = {"-c", script, "sh", "file:" + read.native(), "file:" + written.native()}});
    ASSERT_TRUE(result);
    EXPECT_EQ(read_file(written), "слова");
    EXPECT_TRUE(result->output.contains(".m4a ")) << result->output;
    EXPECT_FALSE(result->output.contains("Иванова")) << result->output;
    std::error_code none;
    for (const fs::path& link : entries_of(*user_temp_dir() / "files"))
        EXPECT_NE(fs::read_symlink(link, none), read) << "it stays";
    fs::remove_all(folder);
}

TEST(Process, HearsWhatIsSaidRightAfterALook) {
    looks_late = true;
    auto result = run_process({.program = "sh", .arguments = {"-c", "sleep 0.15; echo so"}});
    looks_late = false;
    ASSERT_TRUE(result);
    EXPECT_EQ(result->output, "so\n");
}

TEST(Process, EndsOnCancelTimeAndFlood) {
    CancelFlag cancel;
    auto canceller = spawn("cancel", [&] { sleep_ms(150), cancel.set(); });
    auto cancelled = run_process({.program = "sleep", .arguments = {"3000"}}, {}, {.cancel = &cancel});
    ASSERT_FALSE(cancelled);
    EXPECT_TRUE(cancelled.error().cancelled());
    auto late = run_process({.program = "sh", .arguments = {"-c", "sleep 3000 & wait"}}, {}, {.time = 200ms});
    ASSERT_TRUE(late);
    EXPECT_TRUE(late->timed_out);
    EXPECT_EQ(late->status.text(), "signal: 9 (SIGKILL)");
    EXPECT_FALSE(run_process({.program = "yes"}, {}, {.output = 100000}));
}

namespace {

// The state letter of a process; '-' when it is gone.
char state_of(int pid) {
    auto text = read_file(fmt::format("/proc/{}/stat", pid));
    return text && !text->empty() ? (*text)[text->rfind(')') + 2] : '-';
}

Result<Process> shell(const std::string& script, ProcessOptions options = {}) {
    options.program = "sh";
    options.arguments = {"-c", script};
    return Process::start(options);
}

}  // namespace

TEST(Process, BackgroundChildrenPauseTogetherAndInheritNiceness) {
    auto child = shell("exec sleep 3000", {.niceness = 17, .background = true});
    ASSERT_TRUE(child);
    std::optional<BackgroundPause> first(std::in_place), second(std::in_place);
    EXPECT_TRUE(first->stopped_any());
    auto later = shell("exec sleep 3000", {.background = true});
    first.reset();
    EXPECT_TRUE(background_paused()) << "pauses add up";
    EXPECT_TRUE(eventually([&] { return state_of(child->id()) == 'T' && state_of(later->id()) == 'T'; }));
    second.reset();
    EXPECT_TRUE(eventually([&] { return state_of(child->id()) == 'S'; }));
    first.emplace();
    EXPECT_TRUE(end_background_pauses());
    EXPECT_FALSE(background_paused());

    std::string stat = *read_file(fmt::format("/proc/{}/stat", child->id()));
    EXPECT_EQ(split(stat, " ")[18], "17");
    child->pause();
    child->kill();
    EXPECT_EQ(child->wait().signal, SIGKILL);
}

TEST(Process, ChildrenFormAChainAndAreReadByLines) {
    fs::path errors = *user_temp_dir() / unique_temp_name();
    auto source =
        shell("echo oops >&2; cat", {.input = Stream::pipe, .output = Stream::pipe, .errors_file = errors});
    ASSERT_TRUE(source);
    auto sink = shell("cat", {.output = Stream::pipe, .input_from = &*source});
    ASSERT_TRUE(sink);
    using enum LineReader::Line::Kind;
    LineReader lines(sink->output_fd(), 5);
    ASSERT_TRUE(source->write("one\r\n" + std::string(40'000, 'x') + "\n\nla"));
    for (const char* expected : {"one", "xxxxx", ""}) EXPECT_EQ(lines.next().text, expected);
    EXPECT_EQ(lines.next({.time = 20ms}).kind, timed_out);
    CancelFlag cancel;
    cancel.set();
    EXPECT_EQ(lines.next({.cancel = &cancel}).kind, cancelled);
    ASSERT_TRUE(source->write("st", {.time = 60s}));
    source->close_input();
    EXPECT_EQ(lines.next().text, "last");
    EXPECT_EQ(lines.next().kind, end);
    EXPECT_EQ(*read_file(errors), "oops\n");
    fs::remove(errors);

    auto deaf = shell("exec sleep 3000", {.input = Stream::pipe});
    EXPECT_FALSE(deaf->write(std::string(1 << 20, 'x'), {.time = 50ms}));
    EXPECT_TRUE(deaf->write("x", {.cancel = &cancel}).error().cancelled());
    auto endless = shell("exec cat /dev/zero", {.output = Stream::pipe});
    EXPECT_EQ(LineReader(endless->output_fd(), 100).next({.time = 50ms}).kind, timed_out);
    EXPECT_FALSE(Process::start({.program = "/etc/passwd"})) << "can't be run";
}

TEST(ProcessDeathTest, OnlyAChildThatFinishesItsFileOutlivesAKill) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    fs::path pid_file = *user_temp_dir() / "killed-pid", finished = *user_temp_dir() / "killed-finished",
             tidied = *user_temp_dir() / "killed-tidied";
    fs::remove(finished);
    fs::remove(tidied);
    EXPECT_EXIT(
        {
            std::optional<Process> ours;
            // The thread that asks for a child may end long before it.
            (void)spawn("asks", [&] { ours = *shell("exec sleep 3000"); });
            auto converter = shell(fmt::format("cat; touch '{}'", finished.native()),
                                   {.input = Stream::pipe, .lifetime = Lifetime::until_input_ends});
            auto halves = shell(
                fmt::format("sleep 3000 & trap 'kill -9 $!; touch \"{}\"' INT; echo; wait", tidied.native()),
                {.output = Stream::pipe, .lifetime = Lifetime::asked_to_end});
            (void)LineReader(halves->output_fd(), 10).next();
            ::kill(ours->id(), SIGTERM);  // as at the end of a session; the program says when its work ends
            if (!ours->wait_for(100ms)) (void)write_atomic(pid_file, std::to_string(ours->id()));
            ours->pause();
            raise(SIGKILL);
        },
        testing::KilledBySignal(SIGKILL), "");
    int pid = std::stoi(read_file(pid_file).value());
    fs::remove(pid_file);
    EXPECT_TRUE(eventually([&] { return state_of(pid) == '-' || state_of(pid) == 'Z'; }));
    EXPECT_TRUE(eventually([&] { return fs::exists(finished); }));
    EXPECT_TRUE(eventually([&] { return fs::exists(tidied); }));
}

TEST(Threads, ADyingThreadHarmsNobody) {
    auto worker = Worker<int>::start("dies-at-once-with-a-long-name", []() -> int { panic("нет"); });
    ASSERT_TRUE(worker);
    EXPECT_EQ(worker->take(), std::nullopt);
    for (int i = 0; i < 20; ++i) run_on_pool([] { throw 1; });

    // Work on the pool never waits for other work.
    auto gate = std::make_shared<Channel<int>>();
    for (int i = 0; i < 20; ++i)
        run_on_pool([gate] { gate->send(0), eventually([&] { return gate->closed(); }); });
    EXPECT_TRUE(eventually([&] { return gate->size() == 20; }, 30'000));
    gate->close();
}

TEST(Threads, OwnersWaitForThem) {
    std::vector<int> order;
    {
        SerialQueue queue("queue");
        for (int i = 0; i < 100; ++i) queue.post([&, i] { order.push_back(i); });
    }
    EXPECT_EQ(order.size(), 100u);
    EXPECT_TRUE(std::ranges::is_sorted(order));

    bool woken = false;
    (void)spawn("sleeps", [&](const CancelFlag& stop) { woken = stop.wait_for(1h); });
    EXPECT_TRUE(woken);
}

TEST(Channel, HoldsTheSenderBackAndGivesAllBeforeItsEnd) {
    Channel<std::unique_ptr<int>> channel(2);
    EXPECT_FALSE(channel.receive_for(1ms));
    auto sender = spawn("sends", [&] {
        for (int i = 0; channel.send(std::make_unique<int>(i));) ++i;
    });
    for (int i = 0; i < 50; ++i) EXPECT_EQ(**channel.receive(), i);
    ASSERT_TRUE(eventually([&] { return channel.size() == 2; }));
    EXPECT_FALSE(channel.try_send(nullptr));
    channel.close();
    sender->join();
    EXPECT_EQ(**channel.receive(), 50);
    EXPECT_EQ(channel.drain().size(), 1u);
    EXPECT_FALSE(channel.receive());
}
