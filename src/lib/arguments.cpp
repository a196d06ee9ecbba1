#include "lib/arguments.h"

#include <algorithm>

#include "base/numbers.h"
#include "shell/shell.h"

namespace lib {

namespace {

constexpr const char* kAutostart = "--autostart";
constexpr const char* kContext = "--ctx";

bool is_action(std::string_view text) {
    constexpr std::string_view kCompress = "compress_";
    if (text == "transcribe" || text == "both") return true;
    if (!text.starts_with(kCompress)) return false;
    text.remove_prefix(kCompress.size());
    if (text.starts_with('+')) text.remove_prefix(1);
    auto height = base::parse_int<uint32_t>(text);
    return height && *height >= 240 && *height <= 2160;
}

}  // namespace

std::optional<Answer> answer_at_once(const Arguments& arguments) {
    constexpr const char* kUsage = R"(korvel                       открывает окно
korvel ФАЙЛ…                 и расшифровывает эти файлы
korvel --ctx ДЕЙСТВИЕ ФАЙЛ   transcribe расшифровывает, compress_720 сжимает видео, both делает и то и другое
korvel --autostart           ждёт в трее, как при входе в систему
)";
    for (size_t i = 1; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == kContext)
            i += 2;
        else if (argument == "--help" || argument == "-h")
            return Answer{kUsage};
        else if (argument.starts_with('-') && argument != kAutostart)
            return Answer{fmt::format("Нет такого ключа: {}\n{}", argument, kUsage), 2};
    }
    return std::nullopt;
}

bool has_autostart(const Arguments& arguments) {
    return std::ranges::find(arguments, kAutostart) != arguments.end();
}

std::optional<ContextAction> context_action(const Arguments& arguments, const std::filesystem::path& folder) {
    auto at = std::ranges::find(arguments, kContext);
    if (arguments.end() - at < 3 || !is_action(at[1])) return std::nullopt;
    std::filesystem::path file = folder / at[2];  // an absolute path replaces the folder
    std::error_code error;
    if (at[2].empty() || !std::filesystem::exists(file, error) || !shell::is_supported_media(file))
        return std::nullopt;
    return ContextAction{at[1], file};
}

std::vector<std::string> files_to_open(const Arguments& arguments, const std::filesystem::path& folder) {
    std::vector<std::string> files;
    for (size_t i = 1; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == kContext)
            i += 2;
        else if (argument.find("://") != std::string::npos)
            files.push_back(argument);
        else if (!argument.empty() && !argument.starts_with('-'))
            files.push_back((folder / argument).native());
    }
    return files;
}

Arguments restart_arguments(const Arguments& arguments) {
    Arguments kept;
    for (size_t i = 1; i < arguments.size(); ++i) {
        if (arguments[i] == kContext)
            i += 2;
        else if (arguments[i] != kAutostart && arguments[i].starts_with('-'))  // files were done once
            kept.push_back(arguments[i]);
    }
    return kept;
}

}  // namespace lib
