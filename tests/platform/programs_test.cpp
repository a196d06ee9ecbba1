#include "platform/programs.h"

#include <gio/gdesktopappinfo.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files.h"
#include "base/process.h"
#include "desktop_session.h"
#include "platform/desktop.h"
#include "platform/resources.h"

namespace fs = std::filesystem;
using namespace platform;

namespace {

void install(const std::string& id, const std::string& name, const fs::path& command,
             const std::string& more = "") {
    fs::path entries = fs::path(getenv("HOME")) / ".local/share/applications";
    ASSERT_TRUE(base::write_atomic(
        entries / (id + ".desktop"),
        "[Desktop Entry]\nType=Application\nName=" + name + "\nExec=" + command.native() + " %U\n" + more));
    // The desktop's list of programs learns of it a moment later.
    ASSERT_TRUE(eventually([&] {
        GDesktopAppInfo* entry = g_desktop_app_info_new((id + ".desktop").c_str());
        const bool is_known = entry;
        g_clear_object(&entry);
        return is_known;
    }));
}

TEST(Programs, AreFoundByTheirProcessesAndKeepTheirKnownIds) {
    fs::path folder = fs::path(getenv("HOME")) / "opt";
    fs::create_directories(folder / "zoom");
    fs::create_directories(folder / "chat");
    fs::copy_file("/bin/sleep", folder / "zoom/zoom", fs::copy_options::overwrite_existing);
    fs::copy_file("/bin/sh", folder / "chat/chat", fs::copy_options::overwrite_existing);
    ASSERT_TRUE(base::write_atomic(folder / "zoom/ZoomLauncher", "#!/bin/sh\n", 0700));
    std::string picture = platform::resource("icons/korvel-32.png");
    install("Zoom", "Zoom Workplace", folder / "zoom/ZoomLauncher", "Icon=" + picture + "\n");
    install("org.example.Chat", "Интернет-браузер Chat", folder / "chat/chat",
            "Name[ru]=Чат\nX-GNOME-FullName=Chat and calls\nCategories=Network;WebBrowser;\n");

    auto call = base::Process::start({.program = folder / "zoom/zoom", .arguments = {"3000"}});
    auto program = program_of(call->id());
    ASSERT_TRUE(program);
    EXPECT_EQ(program->id, "us.zoom.xos");
    EXPECT_EQ(program->name, "Zoom");
    DesktopSession::get();
    EXPECT_TRUE(program_icon("us.zoom.xos", 32));

    // A helper without an entry of its own belongs to the program that started it.
    auto chat =
        base::Process::start({.program = folder / "chat/chat", .arguments = {"-c", "sleep 3000; true"}});
    std::string helper;
    ASSERT_TRUE(eventually([&] {
        helper = *base::read_file(fmt::format("/proc/{0}/task/{0}/children", chat->id()));
        return !helper.empty();
    }));
    program = program_of(std::stoi(helper));
    ASSERT_TRUE(program);
    EXPECT_EQ(program->id, "org.example.chat");
    EXPECT_TRUE(program->browser);
    EXPECT_EQ(program->name, "Chat");
    EXPECT_TRUE(is_part_of(std::stoi(helper), ::getpid()));
    EXPECT_FALSE(is_part_of(::getpid(), chat->id()));

    // But a terminal's child is a program of its own.
    fs::copy_file("/bin/sh", folder / "console", fs::copy_options::overwrite_existing);
    install("console", "Console", folder / "console", "Categories=System;TerminalEmulator;\n");
    auto console =
        base::Process::start({.program = folder / "console", .arguments = {"-c", "sleep 3000; true"}});
    ASSERT_TRUE(eventually([&] {
        helper = *base::read_file(fmt::format("/proc/{0}/task/{0}/children", console->id()));
        return !helper.empty() && program_of(std::stoi(helper)).value_or(Program{}).name == "sleep";
    }));
    EXPECT_EQ(program_of(console->id()).value_or(Program{}).name, "Console");

    // An update replaces its file while it runs; the entry only names a script of the same name elsewhere.
    fs::create_directories(folder / "lib");
    fs::copy_file("/bin/sleep", folder / "lib/chat", fs::copy_options::overwrite_existing);
    auto updated = base::Process::start({.program = folder / "lib/chat", .arguments = {"3000"}});
    ASSERT_TRUE(base::write_atomic(folder / "lib/chat", "newer", 0700));
    EXPECT_EQ(program_of(updated->id()).value_or(Program{}).id, "org.example.chat");

    EXPECT_EQ(program_of_file(fs::path(getenv("HOME")) / ".local/share/applications/org.example.Chat.desktop")
                  ->name,
              "Chat");
    // Servers and helpers of many programs lie in one folder, and some entries are for single tasks only.
    const fs::path shared = fs::path(getenv("HOME")) / ".local/lib";
    fs::create_directories(shared);
    for (const char* name : {"notes-server", "prompter"})
        fs::copy_file("/bin/sleep", shared / name, fs::copy_options::overwrite_existing);
    ASSERT_TRUE(base::write_atomic(folder / "notes", "#!/bin/sh\n", 0700));
    install("prompter", "Access", shared / "prompter", "NoDisplay=true\n");
    install("notes-import", "Import", folder / "notes", "NoDisplay=true\n");
    install("notes", "Notes", folder / "notes --all", "StartupWMClass=suite\n");
    EXPECT_EQ(program_of_file(shared / "notes-server").value_or(Program{}).name, "Notes");

    // A suite's one process shows the windows of all its programs.
    install("letters", "Letters", folder / "notes --letters and more", "StartupWMClass=suite-letters\n");
    auto suite = base::Process::start({.program = shared / "notes-server", .arguments = {"3000"}});
    EXPECT_EQ(program_of(suite->id(), "suite-letters").value_or(Program{}).name, "Letters");

    install("letter", "Letter", "/bin/sh -c true");
    EXPECT_FALSE(program_of_file("/bin/sh"));

    EXPECT_FALSE(program_of(1));
    EXPECT_EQ(program_of(::getpid())->name, "Korvel");
    EXPECT_EQ(desktop_id("org.example.chat"), "org.example.Chat");
    EXPECT_EQ(desktop_id("org.example.other"), "org.example.other");
}

}  // namespace
