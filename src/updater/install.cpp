#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "platform/identity.h"
#include "updater/release.h"
#include "updater/updater.h"

namespace updater {

namespace {

namespace fs = std::filesystem;

constexpr const char* kTopFolder = "korvel";
constexpr const char* kProgram = "korvel";
constexpr const char* kPackageMark = "package.txt";  // only a folder that was a package holds it
constexpr const char* kVersion = "version.txt";

std::unexpected<base::Error> refused(const fs::path& name) {
    return base::fail("в пакете недопустимый файл {}", base::path_text(name));
}

std::unexpected<base::Error> unreadable(archive* reader) {
    const char* reason = archive_error_string(reader);
    return base::fail("пакет не читается: {}", reason ? reason : "повреждён");
}

bool leads_into(const fs::path& path, const fs::path& folder) {
    std::error_code error;
    const fs::path real = fs::weakly_canonical(path, error);
    return !error && base::lies_in(real, folder);
}

// Where the entry belongs in the folder that stands for the package's top folder.
base::Result<fs::path> place_of(const fs::path& name, const fs::path& folder) {
    if (name.empty() || *name.begin() != kTopFolder || std::ranges::count(name, fs::path("..")) > 0)
        return refused(name);
    fs::path place = (folder / name.lexically_relative(kTopFolder)).lexically_normal();
    if (!leads_into(place, folder)) return refused(name);  // through a link that came before
    return place;
}

base::Result<> unpack_file(archive* reader, archive_entry* entry, const fs::path& place) {
    std::string bytes;
    char block[64 << 10];
    for (la_ssize_t count; (count = archive_read_data(reader, block, sizeof block)) != 0;) {
        if (count < 0) return unreadable(reader);
        bytes.append(block, static_cast<size_t>(count));
    }
    return base::write_atomic(place, bytes, archive_entry_perm(entry) & 0100 ? 0755 : 0644);
}

base::Result<> unpack_entry(archive* reader, archive_entry* entry, const fs::path& folder) {
    const char* name = archive_entry_pathname(entry);
    auto place = place_of(name ? name : "", folder);
    if (!place) return base::pass(place);
    std::error_code error;
    const auto type = archive_entry_filetype(entry);
    if (type == AE_IFREG && !archive_entry_hardlink(entry)) return unpack_file(reader, entry, *place);
    if (type == AE_IFDIR)
        fs::create_directories(*place, error);
    else if (const char* link = archive_entry_symlink(entry); link && fs::path(link).is_relative())
        fs::create_symlink(link, *place, error);
    else
        return refused(name);
    if (error) return base::system_failure(error.value());
    return {};
}

// Where a link leads is known only when all others stand, too.
base::Result<> check_links(const fs::path& folder) {
    std::error_code error;
    for (const auto& entry : fs::recursive_directory_iterator(folder, error))
        if (entry.is_symlink() && !(fs::exists(entry.path(), error) && leads_into(entry.path(), folder)))
            return refused(entry.path().lexically_relative(folder));
    return {};
}

base::Result<> unpack(const std::string& package, const fs::path& folder) {
    std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(), archive_read_free);
    archive_read_support_filter_gzip(reader.get());
    archive_read_support_format_tar(reader.get());
    if (archive_read_open_memory(reader.get(), package.data(), package.size()) != ARCHIVE_OK)
        return unreadable(reader.get());
    archive_entry* entry = nullptr;
    for (int state; (state = archive_read_next_header(reader.get(), &entry)) != ARCHIVE_EOF;) {
        if (state < ARCHIVE_WARN) return unreadable(reader.get());
        if (auto done = unpack_entry(reader.get(), entry, folder); !done) return done;
    }
    if (!base::is_regular_file(folder / kProgram) || ::access((folder / kProgram).c_str(), X_OK) != 0)
        return base::fail("в пакете нет программы");
    // The signature covers only what is in the package: the host could offer an old one as the newest.
    auto version = base::read_file(folder / kVersion, 100);
    if (!version || !is_newer(base::trim(*version), platform::kVersion))
        return base::fail("в пакете не новая версия программы");
    return check_links(folder);
}

std::string joined(const char* variable, const fs::path& folder) {
    const char* now = std::getenv(variable);
    return now && *now ? fmt::format("{}:{}", now, folder.native()) : folder.native();
}

// One made for a later system doesn't start on this one, and nothing else would be left. What the user laid
// beside the old version, libraries and the converter say, will move on to it.
base::Result<> check_start(const fs::path& fresh, const fs::path& folder) {
    auto tried = base::run_process({.program = fresh / kProgram,
                                    .arguments = {"--help"},
                                    .variables = {{"LD_LIBRARY_PATH", joined("LD_LIBRARY_PATH", folder)},
                                                  {"PATH", joined("PATH", folder / "tools/ffmpeg/bin")}}},
                                   {}, {.time = std::chrono::minutes(1)});
    if (!tried) return base::pass(tried);
    if (tried->status.ok()) return {};
    base::log_error("updater: новая версия не запускается ({}): {}", tried->status.text(), tried->errors);
    if (!tried->output.empty()) return base::fail("{}", base::trim(tried->output));  // packages that it lacks
    return base::fail("новая версия здесь не запускается. Подробности — в журнале приложения.");
}

// Others may write to the folder that the program lies in, too: what bears our name there may be theirs. What
// was opened stays what it is.
base::Fd open_own(const fs::path& folder) {
    base::Fd opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat about {};
    const bool is_own = ::fstat(opened.get(), &about) == 0 && about.st_uid == ::geteuid();
    return is_own ? std::move(opened) : base::Fd();
}

// What the user laid beside the program moves on with it.
void remove_old_version(const fs::path& old, const fs::path& folder) {
    const base::Fd opened = open_own(old);
    if (!opened) return;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(base::path_of(opened), error)) {
        const fs::path place = folder / entry.path().filename();
        if (::renameat2(AT_FDCWD, entry.path().c_str(), AT_FDCWD, place.c_str(), RENAME_NOREPLACE) != 0 &&
            errno != EEXIST)
            return;
    }
    fs::remove_all(old, error);
}

fs::path place_beside(const fs::path& folder, std::string_view ending) {
    for (std::string number;; number += '+') {
        fs::path place =
            folder.parent_path() / fmt::format(".{}.{}{}", folder.filename().native(), ending, number);
        std::error_code error;
        if (!fs::exists(fs::symlink_status(place, error)) || open_own(place)) return place;
    }
}

base::Result<> replace_folder(const std::string& package, const fs::path& folder) {
    const fs::path fresh = place_beside(folder, "update"), old = place_beside(folder, "old");
    std::error_code error;
    remove_old_version(old, folder);  // both may be left by a kill
    fs::remove_all(fresh, error);
    if (!fs::create_directory(fresh, folder, error)) return base::system_failure(error.value());
    base::ScopeGuard tidy([&] { fs::remove_all(fresh, error); });
    if (auto unpacked = unpack(package, fresh); !unpacked) return unpacked;
    if (auto starts = check_start(fresh, folder); !starts) return starts;

    // Under the name of the old version first: whatever bears that name is never deleted unseen.
    if (::rename(fresh.c_str(), old.c_str()) != 0) return base::system_failure();
    if (::renameat2(AT_FDCWD, old.c_str(), AT_FDCWD, folder.c_str(), RENAME_EXCHANGE) != 0) {
        const int problem = errno;
        fs::remove_all(old, error);
        return base::system_failure(problem);
    }
    base::Fd parent(::open(folder.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::fsync(parent.get());
    remove_old_version(old, folder);
    return {};
}

}  // namespace

base::Result<> check_replaceable(const fs::path& folder) {
    struct stat about {};
    if (base::is_regular_file(folder / kPackageMark) && ::stat(folder.c_str(), &about) == 0 &&
        about.st_uid == ::geteuid() && ::access(folder.parent_path().c_str(), W_OK) == 0)
        return {};
    return base::fail("эта копия программы не обновляется сама — обновите её так же, как установили");
}

base::Result<> install(const std::string& package, const fs::path& folder) {
    if (auto ours = check_replaceable(folder); !ours) return ours;
    std::error_code error;
    auto replaced = replace_folder(package, fs::weakly_canonical(folder, error));
    if (!replaced) return base::fail("не удалось установить обновление: {}", replaced.error().text);
    return {};
}

}  // namespace updater
