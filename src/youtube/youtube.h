#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "platform/emit.h"

// Media behind links: the downloader fetches the sound, then the file is a job like any other.
namespace youtube {

// The link as it is known everywhere, or what is wrong with it. What a page has normalised stays the same.
base::Result<std::string> normal_link(std::string_view text);

struct Hooks {
    platform::Emit emit;
    std::function<void(const std::string& file)> queue;   // for transcription; announces the file itself
    std::function<bool(const std::string& file)> in_use;  // waits in the queue or is worked on
};

// Links that are being downloaded, each on a thread of its own. They report as "job:…" events under the link.
class LinkJobs {
public:
    explicit LinkJobs(Hooks hooks);

    base::Result<> transcribe_url(std::string_view text);
    bool cancel(const std::string& link);  // false: no such download runs
    void remove_old_downloads() const;     // sounds of yesterday's links, unless a job still waits for one

private:
    struct State;
    std::shared_ptr<State> state_;  // a download may outlive its owner
};

bool is_download(const std::filesystem::path& file);  // the sound of a link: its folder will be deleted

std::filesystem::path cookies_path();  // of the site's signed-in user

// The site's sign-in window, or the one that is open. Ends with "youtube:login" {ok, error}.
void login(platform::Emit emit);

}  // namespace youtube
