#include "config/config.h"

#include <cstdlib>

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"

namespace config {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

Hooks joined;

fs::path settings_file() {
    return data_dir() / "config.json";
}

// Any one JSON value, or what is wrong with the text.
Result<Json> parse_settings(std::string_view text) {
    if (!base::is_utf8(text)) return base::fail("не в UTF-8 (неверная последовательность байтов)");
    while (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
    auto document = base::parse_json(text);
    if (!document) return base::fail("не разобран ({})", document.error().text);
    return document;
}

// Whoever saves next replaces the broken file, so its content must be safe first.
Result<> keep_copy(const fs::path& file, const std::string& bytes) {
    fs::path copy = fs::path(file).replace_extension(".json.broken");
    if (auto kept = base::read_file(copy); kept && *kept == bytes) return {};
    return base::write_atomic(copy, bytes);
}

std::mutex CONFIG_LOCK;
using Lock = std::lock_guard<std::mutex>;

Result<Json> read_json_file(const Lock&, const fs::path& file) {
    auto bytes = base::read_file(file);
    if (!bytes) {
        std::error_code ignored;
        if (fs::status(file, ignored).type() == fs::file_type::not_found) return Json::object();
        return base::fail("config.json сейчас не читается ({})", bytes.error().text);
    }
    auto document = parse_settings(*bytes);
    if (document) return document;
    base::log_error("config.json {} — читаю как пустой", document.error().text);
    if (auto kept = keep_copy(file, *bytes); !kept)
        return base::fail("config.json сейчас не читается (испорчен, а копия не сохранилась: {})",
                          kept.error().text);
    return Json::object();
}

Result<> write_document(const Lock&, const Json& document) {
    fs::path file = settings_file();
    std::string text = base::json_text(document, 2);
    // What can't be read back (nested too deeply) would cost the user all settings at the next start.
    auto readable = base::parse_json(text);
    auto written = readable ? base::write_atomic(file, text) : base::pass(readable);
    if (!written) return base::fail_to_write("не удалось сохранить", file, written.error());
    return {};
}

}  // namespace

fs::path data_dir() {
    if (const char* home = std::getenv("HOME")) return fs::path(home) / "Library/Application Support/Korvel";
    if (const char* local = std::getenv("LOCALAPPDATA")) return fs::path(local) / "Korvel";
    return "./Korvel";
}

Json load() {
    std::lock_guard lock(CONFIG_LOCK);
    auto document = read_json_file(lock, settings_file());
    if (document) return std::move(*document);
    base::log_warn("{}", document.error().text);
    return Json::object();
}

const Json* find(const Json& document, std::string_view key) {
    const Json* at = &document;
    for (std::string_view name : base::split(key, ".")) {
        if (!at->is_object()) return nullptr;
        auto member = at->find(name);
        if (member == at->end()) return nullptr;
        at = &*member;
    }
    return at;
}

double get_num(const Json& document, std::string_view key, double otherwise) {
    const Json* value = find(document, key);
    if (value && value->is_boolean()) return value->get<bool>() ? 1 : 0;
    return value && value->is_number() ? value->get<double>() : otherwise;
}

std::string get_str(const Json& document, std::string_view key, std::string_view otherwise) {
    const Json* value = find(document, key);
    if (value && value->is_string())
        if (std::string_view text = base::trim(value->get_ref<const std::string&>()); !text.empty())
            return std::string(text);
    return std::string(otherwise);
}

bool is_on(const Json& document, std::string_view key, bool otherwise) {
    return get_num(document, key, otherwise ? 1 : 0) >= 0.5;
}

WatchSettings watch_settings(const Json& document) {
    std::string folder = base::json_string(document, "watch_folder");
    bool decided = !base::json_member(document, "watch_enabled").is_null();
    bool enabled = decided ? is_on(document, "watch_enabled") : !folder.empty();
    return {std::move(folder), enabled};
}

void set(Json& document, std::string_view key, Json value) {
    Json* at = &document;
    for (std::string_view name : base::split(key, ".")) {
        if (!at->is_object()) *at = Json::object();
        at = &(*at)[std::string(name)];
    }
    *at = std::move(value);
}

Result<> save(const Json& document) {
    auto saved = write_document(Lock(CONFIG_LOCK), document);
    joined.changed();
    return saved;
}

Result<> change(const std::function<void(Json&)>& edit) {
    const base::ScopeGuard tell(joined.changed);  // once the lock is free
    std::lock_guard lock(CONFIG_LOCK);
    auto document = read_json_file(lock, settings_file());
    if (!document) return base::pass(document);
    edit(*document);
    return write_document(lock, *document);
}

void set_hooks(Hooks hooks) {
    joined = std::move(hooks);
}
const Hooks& hooks() {
    return joined;
}

bool is_damaged() {
    std::lock_guard lock(CONFIG_LOCK);
    std::error_code ignored;
    if (!fs::exists(settings_file(), ignored)) return false;
    auto bytes = base::read_file(settings_file());
    if (!bytes) return true;
    auto document = parse_settings(*bytes);
    return !document || !document->is_object() || document->empty();
}

}  // namespace config
