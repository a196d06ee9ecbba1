#include "vst_host/classes.h"

#include <algorithm>
#include <csignal>

#include "base/files.h"
#include "base/text.h"
#include "vst_host/folders.h"
#include "vst_host/protocol.h"
#include "vst_host/vst_host.h"

namespace vst_host {

namespace {

using base::Json;
using Classes = std::vector<Class>;

constexpr uint64_t kLargestModuleInfo = 4 << 20;

bool is_effect_class(std::string_view category, std::string_view sub) {
    auto is_instrument = [](std::string_view piece) {
        return base::lower_ascii(base::trim(piece)) == "instrument";
    };
    return category == protocol::kAudioClass && std::ranges::none_of(base::split(sub, "|"), is_instrument);
}

// The tools that write the descriptions leave a comma after every last member.
std::string strip_trailing_commas(std::string_view text) {
    std::string stripped;
    bool in_string = false, escaped = false;
    for (size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '"' && !escaped) in_string = !in_string;
        escaped = in_string && c == '\\' && !escaped;
        if (c == ',' && !in_string) {
            const size_t next = text.find_first_not_of(" \t\r\n", at + 1);
            if (next != text.npos && (text[next] == '}' || text[next] == ']')) continue;
        }
        stripped += c;
    }
    return stripped;
}

std::string sub_categories(const Json& described) {
    const Json& list = base::json_member(described, "Sub Categories");
    if (!list.is_array()) return base::json_string(described, "Sub Categories");
    std::vector<std::string> names;
    for (const Json& name : list)
        if (name.is_string()) names.push_back(name);
    return base::join(names, "|");
}

std::optional<Classes> read_module_info(const fs::path& bundle) {
    auto text = base::read_file(bundle / "Contents/Resources/moduleinfo.json", kLargestModuleInfo);
    if (!text) return std::nullopt;
    const Json info = base::parse_json(strip_trailing_commas(*text)).value_or(Json());
    const Json& listed = base::json_member(info, "Classes");
    if (!listed.is_array()) return std::nullopt;
    Classes classes;
    for (const Json& described : listed) {
        Class found{base::upper(base::json_string(described, "CID")),
                    base::json_string(described, "Name", protocol::kUnnamed),
                    base::json_string(described, "Vendor"), sub_categories(described)};
        if (found.vendor.empty())
            found.vendor = base::json_string(base::json_member(info, "Factory Info"), "Vendor");
        if (is_valid_cid(found.cid) && is_effect_class(base::json_string(described, "Category"), found.sub))
            classes.push_back(std::move(found));
    }
    return classes;
}

Result<Classes> parse_classes(std::string_view text) {
    auto answer = base::parse_json(text);
    if (!answer) return base::fail("Плагин ответил непонятно.");
    const Json& listed = base::json_member(*answer, "classes");
    Classes classes;
    if (!listed.is_array()) return classes;
    for (const Json& record : listed) {
        Class found{base::json_string(record, "cid"), base::json_string(record, "name", protocol::kUnnamed),
                    base::json_string(record, "vendor"), base::json_string(record, "sub")};
        if (!found.cid.empty() && is_effect_class(base::json_string(record, "category"), found.sub))
            classes.push_back(std::move(found));
    }
    return classes;
}

Result<Classes> ask_host(const fs::path& plugin, std::chrono::milliseconds time_limit) {
    auto scanned = run_host_job({.arguments = {"scan", plugin}, .time_limit = time_limit});
    if (!scanned) return base::fail_cancelled(scanned.error().text);
    if (scanned->classes) return parse_classes(*scanned->classes);
    // Makers put their support libraries among the plug-ins: nothing that the user should hear of.
    if (scanned->error == protocol::kNoVst2Entry && base::extension(plugin) == "so") return Classes{};
    if (scanned->error) return base::fail_text(*scanned->error);
    const std::string crash = crash_text(scanned->status);
    return scanned->status.signal == SIGKILL ? base::fail_cancelled(crash) : base::fail_text(crash);
}

}  // namespace

Result<Classes> read_classes(const fs::path& plugin, std::chrono::milliseconds time_limit) {
    if (auto described = is_vst2(plugin) ? std::nullopt : read_module_info(plugin))
        return std::move(*described);
    return ask_host(plugin, time_limit);
}

}  // namespace vst_host
