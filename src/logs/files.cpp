#include <algorithm>

#include "base/hash.h"
#include "base/text.h"
#include "logs/logs.h"

namespace logs {

namespace {

constexpr std::string_view kSystemFolders[] = {"/usr/", "/opt/", "/lib", "/bin/", "/etc/", "/proc/", "/dev/"};
constexpr std::string_view kOwnFolders[] = {"/models/", "/bin/"};  // in the data folder

bool is_letter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool starts_with_any(std::string_view text, auto& beginnings) {
    return std::ranges::any_of(beginnings, [&](auto beginning) { return text.starts_with(beginning); });
}

// "24/7" is no path, and nor are the strokes of "https://".
bool begins_path(std::string_view before, std::string_view rest) {
    const bool apart = before.empty() || std::string_view(" \"'(=:").contains(before.back()) ||
                       before.ends_with("«") || before.ends_with("//");
    return apart && rest.size() > 1 && rest[1] != ' ' && rest[1] != '/';
}

// A name may hold blanks and marks of all kinds: only the last extension before the next path, or in the
// line, tells where it ends.
std::string_view path_at_start(std::string_view line) {
    for (size_t slash = line.find('/', 1); slash != std::string_view::npos; slash = line.find('/', slash + 1))
        if (begins_path(line.substr(0, slash), line.substr(slash))) line = line.substr(0, slash);
    for (size_t dot = line.rfind('.'); dot != std::string_view::npos; dot = line.rfind('.', dot - 1)) {
        const std::string_view extension = line.substr(dot + 1);
        size_t length = 0;
        while (length < extension.size() &&
               (is_letter(extension[length]) || (extension[length] >= '0' && extension[length] <= '9')))
            ++length;
        const bool is_folder = extension.substr(length).starts_with('/');
        if (length >= 2 && length <= 5 && is_letter(extension[0]) && !is_folder)
            return line.substr(0, dot + 1 + length);
    }
    return line;
}

std::string hide_in_line(std::string_view line, const std::string& data_folder) {
    std::string shown;
    auto show = [&](size_t count) {
        shown += line.substr(0, count);
        line.remove_prefix(count);
    };
    for (size_t slash; (slash = line.find('/')) != std::string_view::npos;) {
        show(slash);
        if (line.starts_with("//") && shown.ends_with(':') && !shown.ends_with("file:")) {
            const size_t end = std::min(line.find_first_of(" \"')"), line.size());
            const size_t host = std::min(line.find('/', 2), end);
            show(host);
            if (host < end) shown += "/…";
            line.remove_prefix(end - host);
        } else if (!begins_path(shown, line)) {
            show(1);
        } else if (starts_with_any(line, kSystemFolders)) {
            show(std::min(line.find(' '), line.size()));
        } else if (line.starts_with(data_folder) &&
                   starts_with_any(line.substr(data_folder.size()), kOwnFolders)) {
            line.remove_prefix(data_folder.size() + 1);
        } else {
            const std::string_view path = path_at_start(line);
            const std::string_view name = path.substr(path.rfind('/') + 1);
            const size_t dot = name.rfind('.');
            shown += fmt::format("‹{}›{}", base::sha256_hex(path).substr(0, 4),
                                 dot == std::string_view::npos ? "" : name.substr(dot));
            line.remove_prefix(path.size());
        }
    }
    return shown.append(line);
}

}  // namespace

std::string hide_files(std::string_view text, const std::filesystem::path& data_folder) {
    std::string hidden;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        hidden += hide_in_line(text.substr(0, end), data_folder.native());
        if (end < text.size()) hidden += '\n';
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return hidden;
}

}  // namespace logs
