#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>

#include "base/disk.h"
#include "base/files.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "sinks/sinks.h"

namespace sinks {

namespace {

constexpr size_t kLongestName = 180;  // bytes: room for a number, the extension and temporary names

std::string safe_name(std::string_view text) {
    std::string name = base::portable_name(text);
    name.erase(0, name.find_first_not_of(". "));  // a dot would hide the file
    return std::string(base::trim(base::first_bytes(base::trim(name), kLongestName)));
}

// What stands in for a placeholder isn't looked through again: a file may be called "{date}".
std::string fill(std::string_view naming, std::string_view name) {
    const std::tm now = base::local_time(base::unix_seconds());
    const std::string date = base::format_time(now, "%Y-%m-%d");
    // Our own recordings are called by their day already.
    if (naming.find("{date}") != naming.npos && name.starts_with(date + ' '))
        name.remove_prefix(date.size() + 1);
    const std::pair<std::string_view, std::string> values[] = {
        {"{date}", date}, {"{time}", base::format_time(now, "%H-%M-%S")}, {"{name}", std::string(name)}};
    std::string filled;
    while (!naming.empty()) {
        auto placeholder =
            std::ranges::find_if(values, [&](const auto& entry) { return naming.starts_with(entry.first); });
        if (placeholder != std::end(values))
            filled += placeholder->second;
        else
            filled += naming.front();
        naming.remove_prefix(placeholder != std::end(values) ? placeholder->first.size() : 1);
    }
    return filled;
}

std::string file_name_of(const Transcript& transcript, std::string_view naming) {
    std::string name = safe_name(fill(naming, transcript.title));
    if (name.empty()) name = safe_name(transcript.title);
    return (name.empty() ? "transcript" : name) + ".md";
}

bool is_file_in(const fs::path& file, const fs::path& folder) {
    std::error_code error;
    return !file.empty() && base::is_regular_file(file) && fs::equivalent(file.parent_path(), folder, error);
}

// Two that end together must not take the same free name. A folder that doesn't answer holds up only itself.
std::mutex& lock_of(const fs::path& folder) {
    static std::mutex mutex;
    static auto& folders =
        *new std::map<fs::path, std::mutex>;  // the program may end while one is waited for
    std::lock_guard lock(mutex);
    return folders[folder];
}

base::Result<fs::path> save(const fs::path& folder, const std::string& name, const Transcript& transcript,
                            const fs::path& previous) {
    std::lock_guard lock(lock_of(folder));
    auto is_ours = [&](const fs::path& copy) {
        return record_files::is_untouched_copy_of(transcript.owner, copy);
    };
    base::Result<fs::path> path =
        is_file_in(previous, folder) ? previous : unique_path(folder, name, is_ours);
    if (!path) return path;
    const std::string text = render_markdown(transcript);
    if (auto claimed = record_files::claim_copy(*path, transcript.owner, text); !claimed)
        return base::pass(claimed);
    if (auto written = base::write_atomic(*path, text, 0666); !written) return base::pass(written);
    return path;
}

base::Result<> check_folder(const fs::path& folder) {
    // Never made here: the drive may be unplugged.
    if (!base::is_folder(folder)) return base::fail("папки нет: {}", base::path_text(folder));
    return {};
}

// Nobody waits long for a folder of the user's: it may lie on the network. What comes too late is an odd
// copy.
base::Result<fs::path> save_to_users(const fs::path& folder, const std::string& name,
                                     const Transcript& transcript,
                                     const std::function<fs::path()>& previous) {
    auto saving = base::Worker<base::Result<fs::path>>::start("kv-copy", [=]() -> base::Result<fs::path> {
        if (auto there = check_folder(folder); !there) return base::pass(there);
        return save(folder, name, transcript, previous());
    });
    if (!saving) return base::pass(saving);
    if (!saving->wait_for(base::kToWrite)) return base::fail("папка {} не отвечает", base::path_text(folder));
    return saving->take().value_or(base::fail_text(base::kInternalError));
}

// The user's folder for a further copy, if he wants one.
std::optional<fs::path> extra_folder(const base::Json& settings, const Transcript& transcript, bool hidden) {
    const bool to_folder = config::is_on(settings, "output.kb_enabled");
    const std::string where = config::get_str(settings, "output.dest", to_folder ? "folder" : "app");
    if (where == "near" && !hidden) return transcript.source.parent_path();
    std::string folder = where == "folder" ? config::get_str(settings, "output.kb_folder") : "";
    return folder.empty() ? std::nullopt : std::optional<fs::path>(folder);
}

}  // namespace

base::Result<fs::path> unique_path(const fs::path& folder, std::string_view name,
                                   const std::function<bool(const fs::path&)>& may_replace) {
    constexpr int kMost = 999;
    const fs::path wanted(name);
    fs::path path = folder / wanted;
    for (int number = 2; number <= kMost + 1; ++number) {
        std::error_code error;
        if (fs::symlink_status(path, error).type() == fs::file_type::not_found) return path;
        if (may_replace && may_replace(path)) return path;
        path = folder / fmt::format("{} ({}){}", wanted.stem().string(), number, wanted.extension().string());
    }
    return base::fail("в папке уже слишком много файлов с именем «{}»", name);
}

std::string naming_of_copies(const base::Json& settings) {
    return config::get_str(settings, "output.naming", "{date} · {name}");
}

base::Result<fs::path> save_transcript_md_default(const Transcript& transcript, std::string_view naming,
                                                  const fs::path& previous) {
    const fs::path folder = record_files::transcript_copies_dir();
    if (auto made = base::make_private_folder(folder); !made) return base::pass(made);
    return save(folder, file_name_of(transcript, naming), transcript, previous);
}

base::Result<fs::path> save_transcript_md_to_folder(const fs::path& folder, const Transcript& transcript) {
    return save_to_users(folder, file_name_of(transcript, "{name}"), transcript, [] { return fs::path(); });
}

Copies save_copies(const base::Json& settings, const Transcript& transcript, const base::Json& record,
                   bool hidden) {
    const std::string naming = naming_of_copies(settings);
    Copies copies;
    auto keep = [&](std::optional<fs::path>& kept, base::Result<fs::path> saved) {
        if (saved)
            kept = std::move(*saved);
        else
            copies.messages.push_back(
                {fmt::format("Копия расшифровки не сохранена: {}", saved.error().text), true});
    };
    keep(copies.app_md,
         save_transcript_md_default(transcript, naming, record_files::untouched_copy(record, "app_md")));
    if (auto folder = extra_folder(settings, transcript, hidden))
        keep(copies.saved_md, save_to_users(*folder, file_name_of(transcript, naming), transcript, [=] {
                 return record_files::untouched_copy(record, "saved_md");
             }));
    if (const auto& shown = copies.saved_md ? copies.saved_md : copies.app_md)
        copies.messages.push_back({"Markdown: " + base::path_text(*shown)});
    return copies;
}

}  // namespace sinks
