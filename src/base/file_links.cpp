#include "base/file_links.h"

#include <algorithm>
#include <utility>

#include "base/disk.h"
#include "base/files.h"
#include "base/text.h"

namespace base {

namespace {

constexpr std::string_view kScheme = "file:";

// A program may go by it. What is long, or holds other letters, is a part of the name.
std::string usual_extension(const fs::path& file) {
    std::string text = extension(file);
    const bool is_usual = !text.empty() && text.size() <= 5 && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
    });
    return is_usual ? "." + text : "";
}

}  // namespace

FileLinks::~FileLinks() {
    for (const fs::path& link : links_) remove_quietly(link);
}

void FileLinks::replace_files(std::vector<std::string>& arguments) {
    bool is_next_read = false;
    for (std::string& argument : arguments) {
        const bool is_read = std::exchange(is_next_read, argument == "-i");
        if (!argument.starts_with(kScheme) || !argument.substr(kScheme.size()).starts_with('/')) continue;
        const fs::path folder = user_temp_dir().value_or("/dev/null") / "files";
        (void)make_private_folder(folder);  // without it no link can be made, as on a full disk
        [[maybe_unused]] static const bool cleared = (remove_leavings(folder, ""), true);
        const fs::path file = argument.substr(kScheme.size());
        const fs::path link = folder / unique_temp_name(usual_extension(file));
        // What is there already is this file, whatever another person puts in its place. What we refuse to
        // open, the child doesn't find, nor what comes only now, unless it makes that itself.
        Fd found = find_file(file);
        const fs::path target = found ? path_of(found) : file;
        std::error_code error;
        if (found || (errno != EPERM && !is_read)) fs::create_symlink(target, link, error);
        links_.push_back(link);
        found_.push_back(std::move(found));
        argument = std::string(kScheme) + (error ? target : link).native();
    }
}

fs::path linked_file(std::string_view argument) {
    if (!argument.starts_with(kScheme)) return argument;
    fs::path file = argument.substr(kScheme.size());
    for (fs::path next = file; !next.empty(); next = read_link(file)) file = next;
    return file;
}

}  // namespace base
