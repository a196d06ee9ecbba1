#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/json.h"
#include "base/result.h"

// The data folder and the settings: one JSON document, "config.json", whose members are named by dotted keys
// ("recording.countdown"). Nothing is kept in memory: every read sees the last write of any thread.
namespace config {

using base::Json;
using base::Result;

std::filesystem::path data_dir();  // not created here; private to the user once it is

// Reading. Missing or unusable settings are an empty object.
Json load();
const Json* find(const Json& document, std::string_view key);                      // null when absent
double get_num(const Json& document, std::string_view key, double otherwise = 0);  // true is 1, false is 0
std::string get_str(const Json& document, std::string_view key, std::string_view otherwise = {});  // trimmed
bool is_on(const Json& document, std::string_view key, bool otherwise = false);  // a switch: at least 0.5

// The watched folder, on by itself as soon as one is chosen.
struct WatchSettings {
    std::string folder;  // as stored; "" is none
    bool enabled = false;
};
WatchSettings watch_settings(const Json& document);

// Changing: one locked read, edit and save. An unreadable file is an error and stays as it is.
Result<> change(const std::function<void(Json& document)>& edit);
void set(Json& document, std::string_view key, Json value);  // makes the objects on the way
Result<> save(const Json& document);                         // in place of all that is stored

// "config.json" is there but holds no settings (broken or unreadable): whoever tidies settings up at start
// leaves it alone. Call before anything is saved.
bool is_damaged();

// First run: the set-up wizard is due and background services wait.
bool is_first_run(const Json& document);
bool has_history_files();
bool has_models();
void note_ctx_launch();  // started for a context action: never a first run in this process
bool ctx_launched();

// Secrets lie in the desktop's secret service; the settings hold only this mark.
inline constexpr const char* KEYCHAIN_MARKER = "keychain:v1";
Result<> keychain_set(std::string_view account, std::string_view secret);
Result<> keychain_delete(std::string_view account);  // an error: it may still be there
Result<std::string> read_protected_secret(std::string_view scope, std::string_view marker);
const Json* notion_settings(const Json& document);       // the object integrations.notion, or null
Result<std::string> notion_token(const Json& document);  // "" when there is none

// Commands of the settings pages. They may wait for the secret service or the disk: never on the main thread.
Json get_config();  // the document without the Notion secret's members
Result<> set_config_value(const std::string& key, const Json& value);
// Deletes the secrets that the settings named, too. Those that can't be deleted now stay named for the next
// time, and are told as an error.
Result<> reset_config();
// Until the user sets them: how far apart a speaker's phrases may lie, and how near a saved voice must be.
inline constexpr double kSpeakerCut = 0.3, kMatchThreshold = 0.75;
Json get_settings();  // {clarity, match_threshold, num_speakers}, and "damaged" while the file is
Result<> set_setting(const std::string& key, double value);
Result<bool> set_notion_key(const std::string& key);  // true: a key is stored now
Result<> check_folder(const std::string& folder);  // a folder setting: "" or an absolute folder that exists

// What the settings ask of the parts that stand above. Joined at start, before other threads run.
struct Hooks {
    std::function<bool()> has_models = [] { return false; };           // a speech model or the speaker models
    std::function<std::string()> active_asr_repo = [] { return ""; };  // id of the active speech model
    std::function<void()> drop_pipeline = [] {};    // the loaded models are stale: after a change of them
    std::function<void()> restart_watcher = [] {};  // of the watched folder
    std::function<void()> changed = [] {};          // after every change of the settings
};
void set_hooks(Hooks hooks);
const Hooks& hooks();

}  // namespace config
