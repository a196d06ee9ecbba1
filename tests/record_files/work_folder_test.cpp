#include "record_files/work_folder.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/fanotify.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/disk.h"
#include "base/process.h"
#include "base/threads.h"
#include "support/drive_without_rights.h"
#include "support/eventually.h"
#include "support/temp_home.h"

namespace fs = std::filesystem;
using record_files::WorkFolder;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

class WorkFolders : public TempHome {
protected:
    WorkFolders() {
        write(users / "letter", "the user's");
        fs::create_directory(shared);
    }

    // In one that anybody may write to, as other accounts do.
    const fs::path shared = home / "shared", users = home / "private";
};

TEST_F(WorkFolders, LeadWhereTheyWereMadeWhoeverMovesThem) {
    fs::path place;
    {
        const auto work = WorkFolder::make(shared);
        ASSERT_TRUE(work) << work.error().text;
        place = base::entries_of(shared).at(0);
        EXPECT_EQ(fs::status(place).permissions(), fs::perms::owner_all);
        fs::rename(place, shared / "moved");
        fs::create_directory_symlink(users, place);
        write(work->path() / "letter", "whole");
        EXPECT_TRUE(
            base::run_process({.program = "cp", .arguments = {"letter", "copy"}, .folder = work->path()}));
        EXPECT_TRUE(base::move_durably(work->path() / "copy", shared / "done"));
    }
    EXPECT_EQ(read(shared / "done"), "whole");
    EXPECT_EQ(read(users / "letter"), "the user's");
    EXPECT_THAT(base::entries_of(shared), UnorderedElementsAre(shared / "done", place));
}

TEST_F(WorkFolders, OnADriveWithoutRightsLieAmongOurFiles) {
    const DriveWithoutRights without_rights;
    const fs::path& drive = without_rights.folder;
    write(drive / "film", "another");
    {
        const auto work = WorkFolder::make(drive);
        ASSERT_TRUE(work) << work.error().text;
        EXPECT_THAT(base::entries_of(drive), ElementsAre(drive / "film"));
        write(work->path() / "part", "whole");
        std::vector<fs::path> names = {drive / "film 2", drive / "film", drive / "film 1"};
        auto next_name = [&] {
            fs::path name = names.back();
            names.pop_back();
            return base::Result<fs::path>(name);
        };
        // The first name leads to the copy.
        EXPECT_EQ(record_files::place(work->path() / "part", next_name).value(), drive / "film 2");
        write(work->path() / "part", "corrected");
        EXPECT_TRUE(record_files::place_over(work->path() / "part", drive / "film 2"));
    }
    EXPECT_EQ(read(drive / "film"), "another");
    EXPECT_EQ(read(drive / "film 2"), "corrected");
    EXPECT_THAT(base::entries_of(drive), UnorderedElementsAre(drive / "film", drive / "film 2"));
    EXPECT_THAT(base::entries_of(data), ElementsAre(data / "unfinished"));
}

TEST_F(WorkFolders, LieOnADriveThatOthersMayOnlyRead) {
    const DriveWithoutRights drive(0755);
    const auto work = WorkFolder::make(drive.folder);
    EXPECT_EQ(base::entries_of(drive.folder).size(), 1u);
}

bool is_odd_drive = false;

}  // namespace

// The system's, in this program.
extern "C" int fsync(int file) {
    struct stat status {};
    if (is_odd_drive && ::fstat(file, &status) == 0 && S_ISDIR(status.st_mode)) return errno = EIO, -1;
    return static_cast<int>(::syscall(SYS_fsync, file));
}
extern "C" int rename(const char* from, const char* to) noexcept {
    if (is_odd_drive && ::access(to, F_OK) == 0) return errno = EEXIST, -1;
    return ::renameat(AT_FDCWD, from, AT_FDCWD, to);
}

namespace {

TEST_F(WorkFolders, OnADriveThatFlushesNoFoldersAndReplacesNothing) {
    write(home / "part", "whole");
    is_odd_drive = true;
    int asked = 0;
    auto place = [&](const char* name, bool sources_stay) {
        auto target = [&]() -> base::Result<fs::path> {
            if (++asked > 3) return base::fail("asked for ever");
            return shared / name;
        };
        return record_files::place(home / "part", target, {.replaces = true, .sources_stay = sources_stay})
            .has_value();
    };
    EXPECT_TRUE(place("film", true));
    write(home / "part", "whole");
    EXPECT_FALSE(place("recording", false)) << "its sources would go";
    write(home / "part", "whole");
    EXPECT_FALSE(place("film", true));
    EXPECT_EQ(asked, 3);
    is_odd_drive = false;
}

TEST_F(WorkFolders, OfAKilledRunGoAtTheNextStart) {
    for (int run = 0; run < 2; ++run) {
        const pid_t killed = ::fork();
        if (killed == 0) {
            auto work = WorkFolder::make(shared);
            write(work->path() / "part", "half");
            ::_exit(0);
        }
        ::waitpid(killed, nullptr, 0);
    }
    const auto left = base::entries_of(shared);
    ASSERT_EQ(left.size(), 2u);
    fs::remove_all(left[0]);
    fs::rename(users, left[0]);
    const auto ours = WorkFolder::make(shared);
    record_files::remove_abandoned_work();
    EXPECT_EQ(read(left[0] / "letter"), "the user's") << "somebody else has called it so";
    EXPECT_FALSE(fs::exists(left[1]));
    EXPECT_EQ(base::entries_of(shared).size(), 2u);
    EXPECT_EQ(base::entries_of(data / "unfinished").size(), 1u);
}

// The notes were copied to a second one, and both work in the same shared folder.
TEST_F(WorkFolders, OfAnotherComputerStayAsLongAsItWorks) {
    const pid_t other = ::fork();
    if (other == 0) {
        auto work = WorkFolder::make(shared);
        write(work->path() / "part", "half");
        ::raise(SIGSTOP);
        ::_exit(0);
    }
    ::waitpid(other, nullptr, WUNTRACED);
    record_files::remove_abandoned_work();
    ASSERT_EQ(base::entries_of(shared).size(), 1u);
    EXPECT_EQ(read(base::entries_of(shared)[0] / "part"), "half");
    ::kill(other, SIGKILL);
    ::waitpid(other, nullptr, 0);
    record_files::remove_abandoned_work();
    EXPECT_TRUE(base::entries_of(shared).empty());
}

TEST_F(WorkFolders, OnADiskThatCeasedToAnswerHoldUpNobody) {
    auto work = std::make_shared<std::optional<WorkFolder>>(*WorkFolder::make(shared));
    // Who opens it waits until somebody allows that, or nobody is asked any more.
    base::Fd silence(::fanotify_init(FAN_CLASS_CONTENT | FAN_CLOEXEC, O_RDONLY));
    if (::fanotify_mark(silence.get(), FAN_MARK_ADD, FAN_OPEN_PERM | FAN_ONDIR, AT_FDCWD,
                        base::entries_of(shared).at(0).c_str()) != 0)
        GTEST_SKIP() << "only root can";
    auto end = base::Worker<bool>::start("end", [work] { return work->reset(), true; });
    EXPECT_TRUE(end->wait_for(std::chrono::minutes(1)));
    EXPECT_EQ(base::entries_of(shared).size(), 1u);
    silence.reset();
    EXPECT_TRUE(eventually([&] { return base::entries_of(shared).empty(); }));
}

}  // namespace
