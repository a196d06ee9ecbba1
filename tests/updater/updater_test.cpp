#include "updater/updater.h"

#include <archive.h>
#include <archive_entry.h>
#include <unistd.h>

#include "platform/machine.h"
#include "support/file_server.h"
#include "support/temp_home.h"
#include "updater/release.h"

namespace fs = std::filesystem;

TEST(Versions, OnlyAGreaterOneIsNewer) {
    const char* rising[] = {"3.7.9",       "3.8.0-2", "3.8.0-10", "3.8.0-rc", "3.8.0-rc.1",
                            "3.8.0+build", "v3.8.1",  "3.10.0",   "10.0.0"};
    for (size_t a = 0; a < std::size(rising); ++a)
        for (size_t b = 0; b < std::size(rising); ++b)
            EXPECT_EQ(updater::is_newer(rising[a], rising[b]), a > b) << rising[a] << " " << rising[b];
    for (const char* odd : {"", "4", "4.0", "4.0.x", "4.0.0.1"})
        EXPECT_FALSE(updater::is_newer(odd, "3.8.0")) << odd;
}

class InstallTest : public TempHome {
protected:
    struct Entry {
        std::string name;
        std::string link = {};  // "" for a file
        std::string text = "new";
    };

    InstallTest() : folder(home / "apps/korvel") {
        for (const char* name : {"korvel", "package.txt", "resources/old", "notes of the user"})
            write(folder / name, "old");
    }

    static std::string pack(const std::vector<Entry>& entries) {
        std::string package(1 << 16, '\0');
        size_t size = 0;
        archive* writer = archive_write_new();
        archive_write_add_filter_gzip(writer);
        archive_write_set_format_pax_restricted(writer);
        archive_write_set_bytes_in_last_block(writer, 1);
        archive_write_open_memory(writer, package.data(), package.size(), &size);
        for (const auto& [name, link, text] : entries) {
            archive_entry* entry = archive_entry_new();
            archive_entry_set_pathname(entry, name.c_str());
            archive_entry_set_mode(entry, (link.empty() ? AE_IFREG : AE_IFLNK) | 0755);
            if (link.empty())
                archive_entry_set_size(entry, std::ssize(text));
            else
                archive_entry_set_symlink(entry, link.c_str());
            archive_write_header(writer, entry);
            if (link.empty()) archive_write_data(writer, text.data(), text.size());
            archive_entry_free(entry);
        }
        archive_write_free(writer);
        return package.substr(0, size);
    }

    static inline const Entry program = {"korvel/korvel", "", "#!/bin/true"};
    static Entry version(const std::string& text) { return {"korvel/version.txt", "", text}; }

    std::vector<std::string> all_files() const {
        std::vector<std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator(home))
            if (!entry.is_directory())
                files.push_back(entry.path().lexically_relative(folder).native() + "=" + read(entry.path()));
        std::ranges::sort(files);
        return files;
    }

    fs::path folder;
};

TEST_F(InstallTest, TheFolderIsExchangedAndKeepsWhatTheUserPutThere) {
    const fs::path tool = folder / "tools/ffmpeg/bin/laid-beside";
    write(tool, "#!/bin/true");
    fs::permissions(tool, fs::perms::owner_all);
    write(home / "apps/.korvel.update/half", "of an installation that was killed");
    write(home / "apps/theirs/ffmpeg", "another account's");
    fs::create_directory_symlink("theirs", home / "apps/.korvel.old");
    auto done = updater::install(pack({{"korvel/korvel", "", "#!/bin/sh\nlaid-beside"},
                                       {"korvel/package.txt"},
                                       version("99.0.0\n"),
                                       {"korvel/resources/a"},
                                       {"korvel/b", "resources/a"}}),
                                 folder);
    ASSERT_TRUE(done) << done.error().text;
    EXPECT_THAT(
        all_files(),
        testing::ElementsAre("../theirs/ffmpeg=another account's", "b=new", "korvel=#!/bin/sh\nlaid-beside",
                             "notes of the user=old", "package.txt=new", "resources/a=new",
                             "tools/ffmpeg/bin/laid-beside=#!/bin/true", "version.txt=99.0.0\n"));
}

TEST_F(InstallTest, AnotherAccountsFolderIsLeftAlone) {
    const fs::path theirs = home / "apps/.korvel.old";
    write(theirs / "tools/ffmpeg", "another account's");
    if (::chown(theirs.c_str(), 1001, 1001) != 0) GTEST_SKIP() << "only root can give a folder away";
    ASSERT_TRUE(updater::install(pack({program, version("99.0.0")}), folder));
    EXPECT_FALSE(fs::exists(folder / "tools"));
    EXPECT_TRUE(fs::exists(theirs / "tools/ffmpeg"));
}

TEST_F(InstallTest, WhatIsRefusedChangesNothing) {
    const auto before = all_files();
    const std::string good = pack({program, version("99.0.0")});
    for (const std::string& package : {
             pack({program, {"korvel/../escaped"}, version("99.0.0")}),
             pack({program, {(home / "absolute").native()}, version("99.0.0")}),
             pack({program, {"other/file"}, version("99.0.0")}),
             pack({program, {"korvel/out", ".."}, version("99.0.0")}),
             pack({program, {"korvel/out", home.native()}, version("99.0.0")}),
             pack({program, {"korvel/out", ".."}, {"korvel/out/escaped"}, version("99.0.0")}),
             pack({program, {"korvel/out", "here/.."}, {"korvel/here", "."}, version("99.0.0")}),
             pack({{"korvel/readme"}, version("99.0.0")}),
             pack({{"korvel/korvel", "", "#!/bin/false"}, version("99.0.0")}),
             pack({program}),
             pack({program, version("3.7.9")}),  // signed once, but no longer the newest
             good.substr(0, good.size() / 2),
         }) {
        EXPECT_FALSE(updater::install(package, folder));
        EXPECT_EQ(all_files(), before);
    }
    fs::remove(folder / "package.txt");  // as in a source tree or among the system's programs
    EXPECT_THAT(updater::install(good, folder).error().text, testing::HasSubstr("не обновляется сама"));
    EXPECT_EQ(read(folder / "korvel"), "old");
}

class UpdateHost : public TempHome {
protected:
    UpdateHost() {
        write(home / "endpoints.json",
              base::json_text(base::Json{{"updates", host.host}, {"update_key", "key"}}));
        ::setenv("KORVEL_ENDPOINTS", (home / "endpoints.json").c_str(), 1);
    }
    ~UpdateHost() override { ::unsetenv("KORVEL_ENDPOINTS"); }

    void answer(const std::string& manifest) {
        host.put("/korvel/updates/latest-linux-" + platform::architecture() + ".json", manifest);
    }
    void offer(const std::string& signature) {
        answer(base::json_text(
            base::Json{{"version", "99.0.0"}, {"url", host.host + "/package"}, {"signature", signature}}));
    }

    FileServer host;
};

TEST_F(UpdateHost, AWronglySignedPackageIsFetchedAndToldOnce) {
    std::vector<std::string> errors;
    updater::PendingUpdate pending([&](const std::string& event, const base::Json& payload) {
        if (event == "update:error") errors.push_back(base::json_string(payload, "message"));
    });
    const auto packages = [&] { return std::ranges::count(host.requests(), "/package"); };
    host.put("/package", "a package");
    offer("one");
    for (int i = 0; i < 3; ++i) pending.check(false);
    EXPECT_EQ(packages(), 1);
    EXPECT_EQ(errors.size(), 1u);
    pending.check(true);
    EXPECT_EQ(packages(), 1) << "the user asked";
    offer("another");
    pending.check(false);
    EXPECT_EQ(packages(), 1);
    EXPECT_EQ(errors.size(), 3u);

    answer("<title>Wi-Fi</title>");
    pending.check(true);
    EXPECT_THAT(errors.back(), testing::HasSubstr("сеть просит войти"));
}

TEST_F(UpdateHost, AFailedDownloadIsTriedAgainInSilence) {
    std::vector<std::string> events;
    updater::PendingUpdate pending(
        [&](const std::string& event, const base::Json&) { events.push_back(event); });
    offer("one");
    for (int i = 0; i < 3; ++i) pending.check(false);
    EXPECT_EQ(std::ranges::count(host.requests(), "/package"), 3);
    EXPECT_THAT(std::exchange(events, {}), testing::ElementsAre("update:downloading", "update:error"));
    ui_close::Coordinator close({});
    updater::install_from_tray(pending, close, [] { return updater::Work(); });
    EXPECT_EQ(events.back(), "update:error") << "the user asked";
}

TEST(BusyReason, CallsOnlyACallSo) {
    EXPECT_THAT(updater::busy_reason({.in_call = true, .recording = true}), testing::HasSubstr("созвон"));
    const std::string screen = updater::busy_reason({.recording = true});
    EXPECT_THAT(screen, testing::AllOf(testing::StartsWith("Идёт запись"),
                                       testing::Not(testing::HasSubstr("созвон"))));
}

TEST_F(UpdateHost, AVersionThatWaitsForItsInstallationIsNoNews) {
    std::vector<std::string> events;
    updater::PendingUpdate pending(
        [&](const std::string& event, const base::Json&) { events.push_back(event); });
    pending.put_back(std::make_shared<updater::Update>(updater::Update{"99.0.0"}));
    offer("one");
    pending.check(false);
    EXPECT_THAT(events, testing::IsEmpty()) << "there is a check every five minutes";
    pending.check(true);
    EXPECT_THAT(events, testing::ElementsAre("update:checking", "update:ready"));
}

TEST_F(UpdateHost, WhoAsksDuringACheckHearsOfItsOutcome) {
    std::vector<std::string> events;
    updater::PendingUpdate pending(
        [&](const std::string& event, const base::Json&) { events.push_back(event); });
    host.otherwise([&](const std::string&) {
        EXPECT_EQ(pending.status().stage, "idle") << "a page would wait for its end, of which nobody tells";
        pending.check(true);
        EXPECT_EQ(pending.status().stage, "checking");
        return FileServer::answer(200, R"({"version":"0.0.1","url":"u","signature":"s"})");
    });
    pending.check(false);
    EXPECT_THAT(events, testing::ElementsAre("update:checking", "update:none"));
    EXPECT_EQ(pending.status().stage, "idle");
}

TEST(PendingUpdate, AFailedInstallationDoesNotDropANewerDownload) {
    updater::PendingUpdate pending([](auto&&...) {});
    for (const char* version : {"3.9.0", "3.8.1"})
        pending.put_back(std::make_shared<updater::Update>(updater::Update{version}));
    EXPECT_EQ(pending.status().stage, "ready");
    EXPECT_EQ(pending.take()->version, "3.9.0");
}
