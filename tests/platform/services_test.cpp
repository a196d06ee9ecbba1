#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <future>
#include <mutex>

#include "base/files.h"
#include "base/hash.h"
#include "base/text.h"
#include "platform/desktop.h"
#include "platform/instance.h"
#include "platform/machine.h"
#include "platform/secrets.h"
#include "platform/volumes.h"
#include "pretended_portal.h"

namespace fs = std::filesystem;

namespace {
std::atomic<int> lock_error = EWOULDBLOCK;
}

// The system's, in this program, as on other drives: some tell otherwise of a taken lock, some can't lock.
extern "C" int flock(int file, int operation) noexcept {
    if (lock_error != ENOLCK && ::syscall(SYS_flock, file, operation) == 0) return 0;
    errno = lock_error;
    return -1;
}

TEST(Instance, SecondLaunchHandsItsArgumentsOver) {
    // Deeper than a socket address is long.
    fs::path folder = *base::user_temp_dir() / base::random_hex(4) / std::string(120, 'd');
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<platform::Launch> seen;
    auto remember = [&](platform::Launch launch) {
        std::lock_guard lock(mutex);
        seen.push_back(std::move(launch));
        changed.notify_all();
        return true;
    };
    ASSERT_TRUE(platform::claim_instance(folder, {}, remember));
    EXPECT_FALSE(
        platform::claim_instance(folder, {{"korvel", "--ctx", "both", "Созвон.mp4"}, "/tmp"}, remember));
    std::unique_lock lock(mutex);
    ASSERT_TRUE(changed.wait_for(lock, std::chrono::seconds(60), [&] { return !seen.empty(); }));
    EXPECT_EQ(seen[0].arguments.at(3), "Созвон.mp4");
    EXPECT_EQ(seen[0].folder, "/tmp");
    lock.unlock();

    // A backup brings other files, also in the folder's place; the system clears temporary ones.
    const fs::path away = folder.parent_path() / "away";
    fs::rename(folder, away);
    EXPECT_FALSE(platform::claim_instance(folder, {}, remember));
    fs::remove_all(folder);
    fs::rename(away, folder);
    const fs::path other =
        *base::user_temp_dir() / fmt::format("{:016x}.sock", base::siphash13(folder.native()));
    EXPECT_TRUE(fs::remove(other));
    EXPECT_FALSE(platform::claim_instance(folder, {}, remember));

    // A launch while the program ends waits for its place.
    for (int taken : {EWOULDBLOCK, EACCES}) {
        lock_error = taken;
        platform::refuse_launches();
        auto next =
            std::async(std::launch::async, [&] { return platform::claim_instance(folder, {}, remember); });
        EXPECT_EQ(next.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
        platform::release_instance();
        EXPECT_TRUE(next.get());
    }
    platform::release_instance();

    // On a disk that holds no sockets, and on one that can't lock either.
    fs::create_directory(folder / "instance.sock");
    for (size_t launches : {4, 5}) {
        ASSERT_TRUE(platform::claim_instance(folder, {}, remember));
        EXPECT_FALSE(platform::claim_instance(folder, {{"korvel", "Звонок.mp4"}, "/tmp"}, remember));
        lock.lock();
        EXPECT_TRUE(
            changed.wait_for(lock, std::chrono::seconds(60), [&] { return seen.size() == launches; }));
        lock.unlock();
        platform::release_instance();
        lock_error = ENOLCK;
    }
    lock_error = EWOULDBLOCK;
    fs::remove_all(folder.parent_path());
}

TEST(Awake, IsHeldByTheDesktopUntilItsEndAlsoWhenThatAnswersTooLate) {
    std::mutex mutex;
    std::string asked, asker;
    std::optional<PretendedPortal::Call> late;
    const auto shared = platform::native::session_bus();  // which the program is on to its end
    const PretendedPortal session(
        "<interface name='org.gnome.SessionManager'><method name='Inhibit'><arg type='s'/><arg type='u'/>"
        "<arg type='s'/><arg type='u'/><arg type='u' direction='out'/></method></interface>",
        [&](const PretendedPortal::Call& call) {
            std::lock_guard lock(mutex);
            asked += call.method + " ";
            asker = g_dbus_method_invocation_get_sender(call.invocation);
            if (late)
                late = call;
            else
                call.answer(g_variant_new("(u)", 7));
        });
    const auto was_asked = [&](const char* all) {
        std::lock_guard lock(mutex);
        return asked == all;
    };
    const auto lets_go = [&] {
        return eventually([&] { return !platform::native::is_on_bus(asker.c_str()); });
    };
    {
        const platform::Awake awake("Запись");
        EXPECT_TRUE(was_asked("Inhibit "));
        EXPECT_TRUE(platform::native::is_on_bus(asker.c_str()));
    }
    EXPECT_TRUE(lets_go()) << "its connection is the hold";
    late.emplace();
    { const platform::Awake awake("Запись"); }
    EXPECT_TRUE(was_asked("Inhibit Inhibit "));
    late->answer(g_variant_new("(u)", 7));
    EXPECT_TRUE(lets_go());
}

TEST(Volumes, AreFoundAlsoForFoldersThatAreStillToBeMade) {
    EXPECT_GT(platform::free_bytes(*base::user_temp_dir() / "not" / "yet").value_or(0), 0u);
    EXPECT_EQ(platform::free_bytes("/proc/not/yet"), 0u);
    EXPECT_EQ(platform::largest_file("/proc/not/yet"), std::nullopt);
    EXPECT_EQ(platform::volume_name("/proc/sys/not/yet"), "proc");
    EXPECT_EQ(platform::mount_point("/proc/sys/not/yet"), "/proc");
}

TEST(Volumes, FoldersAreThoseThatTheDesktopNames) {
    fs::path home = std::getenv("HOME"), config = *base::user_temp_dir() / base::random_hex(4);
    ::setenv("XDG_CONFIG_HOME", config.c_str(), 1);
    EXPECT_EQ(platform::desktop_folder(), std::nullopt);
    const std::pair<const char*, std::optional<fs::path>> cases[] = {
        {"$HOME/Мои видео", home / "Мои видео"}, {"/mnt/video/", "/mnt/video"}, {"$HOME/", std::nullopt}};
    for (const auto& [value, folder] : cases) {
        ASSERT_TRUE(
            base::write_atomic(config / "user-dirs.dirs",
                               fmt::format("# XDG_VIDEOS_DIR=\"/x\"\nXDG_VIDEOS_DIR=\"{}\"\n", value)));
        EXPECT_EQ(platform::videos_folder(), folder) << value;
    }
    ::unsetenv("XDG_CONFIG_HOME");
    fs::remove_all(config);
}

TEST(Secrets, AreKeptReplacedAndDeleted) {
    std::string account = "test:" + base::random_hex(4);
    ASSERT_TRUE(platform::set_secret("app.korvel.test", account, "первый"));
    ASSERT_TRUE(platform::set_secret("app.korvel.test", account, "второй"));
    EXPECT_EQ(*platform::read_secret("app.korvel.test", account), "второй");
    ASSERT_TRUE(platform::delete_secret("app.korvel.test", account));
    EXPECT_EQ(*platform::read_secret("app.korvel.test", account), std::nullopt);
    EXPECT_TRUE(platform::delete_secret("app.korvel.test", account));
}

TEST(Secrets, AreReadAndKeptAfterTheServiceWasStartedAnew) {
    ASSERT_TRUE(platform::set_secret("app.korvel.test", "again", "первый"));
    ASSERT_EQ(
        std::system(
            "printf test | gnome-keyring-daemon --replace --unlock --components=secrets >/dev/null 2>&1"),
        0);
    auto kept = platform::read_secret("app.korvel.test", "again");
    ASSERT_TRUE(kept) << kept.error().text;
    EXPECT_EQ(*kept, "первый");
    EXPECT_TRUE(platform::set_secret("app.korvel.test", "again", "второй"));
}

TEST(Desktop, LoginEntryNamesThisProgramAndItsArgument) {
    ASSERT_TRUE(platform::write_login_entry({"--autostart"}));
    EXPECT_TRUE(platform::login_entry_exists());
    std::string text = *base::read_file(platform::login_entry_file());
    EXPECT_NE(text.find("Exec=\"" + base::own_program().native() + "\" --autostart\n"), std::string::npos)
        << text;
    ASSERT_TRUE(platform::remove_login_entry());
    EXPECT_FALSE(platform::login_entry_exists());
}

TEST(Desktop, TrashTakesFilesAndTellsOfFailures) {
    fs::path file = fs::path(getenv("HOME")) / ("trash-" + base::random_hex(4));
    ASSERT_TRUE(base::write_atomic(file, "x"));
    auto moved = platform::move_to_trash(file);
    ASSERT_TRUE(moved) << moved.error().text;
    EXPECT_FALSE(fs::exists(file));
    EXPECT_FALSE(platform::move_to_trash(file));
}

TEST(Desktop, OpensOnlyHarmlessAddresses) {
    for (const char* address :
         {"file:///etc/passwd", "javascript:alert(1)", "korvel://x", "smb://host/x", ""})
        EXPECT_EQ(platform::open_address(address).error().text,
                  "Not allowed to open url " + std::string(address));
}

TEST(Machine, TellsPlausibleValues) {
    EXPECT_GE(platform::logical_cores(), 1);
    EXPECT_LE(platform::physical_cores().value_or(1), platform::logical_cores());
    EXPECT_GT(platform::total_memory(), 1u << 28);
}
