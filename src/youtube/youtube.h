#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "platform/emit.h"

// Media behind links: the downloader fetches the sound, then the file is a job like any other.
namespace youtube {

// The link as it is known everywhere, or what is wrong with it. What a page has normalised stays the same.
base::Result<std::string> normal_link(std::string_view text);

struct Hooks {
    platform::Emit emit;
    // For transcription; announces the file itself.
    std::function<void(const std::string& file, const std::string& link)> queue;
    std::function<bool(const std::string& file)> in_use;       // waits in the queue or is worked on
    std::function<void(const std::string&link)> begun, ended;  // the way from a link to its queued file
};

// Links that are being downloaded, each on a thread of its own. They report as "job:…" events under the link.
class LinkJobs {
public:
    explicit LinkJobs(Hooks hooks);

    // resumed: at the start of the program, which after a login comes earlier than the line.
    base::Result<> transcribe_url(std::string_view text, bool resumed = false);
    // The sound of a link's record, which is gone by now, into its old place. The page hears "sound:progress"
    // {key, pct, note} and "sound:done" {key, error}.
    base::Result<> fetch_sound(const std::string& file, const std::string& link);
    std::vector<std::string> fetched() const;    // links on their way to become jobs
    bool cancel(const std::string& key);         // the link or that file; false: no such download runs
    void forget(const std::string& file) const;  // the sound of a deleted record, with its link
    // Sounds of yesterday's links, unless a job still waits for one, and what came before one broke off.
    void remove_old_downloads() const;

private:
    struct State;
    std::shared_ptr<State> state_;  // a download may outlive its owner
};

bool is_download(const std::filesystem::path& file);  // the sound of a link: its folder will be deleted

struct Origin {
    std::string link, title;  // the title may be missing
};
std::optional<Origin> origin_of(const std::filesystem::path& file);  // of a link's sound

std::filesystem::path cookies_path();  // of the site's signed-in user

// The site's sign-in window, or the one that is open. Ends with "youtube:login" {ok, error}.
void login(platform::Emit emit);
base::Result<> log_out();

}  // namespace youtube
