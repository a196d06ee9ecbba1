#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/result.h"
#include "base/threads.h"

namespace youtube {

std::filesystem::path downloads_folder();  // one folder in it for each link

// The folder of a download that hasn't ended, or broke off, holds this one with what has come.
inline constexpr const char* kWorkFolder = "work";

struct Progress {
    std::optional<double> part = {};  // nothing: it can't be told
    std::string note = {};            // for the user, in place of the usual words
    std::string title = {};           // once it is known
};

struct Sound {
    std::filesystem::path file;     // named after the title
    std::string title;              // "": the site gave none
    std::string link = {};          // its own, where the given one led to a list that may change
    bool is_first_of_many = false;  // the link leads to a playlist, a podcast or a page with several
};

// Runs the media downloader for the sound behind a link. The file lies in the folder. What has come before a
// failure stays there, and the next call goes on with it.
base::Result<Sound> download_sound(const std::string& link, const std::filesystem::path& folder,
                                   const base::CancelFlag& cancel,
                                   const std::function<void(const Progress&)>& on_progress);

}  // namespace youtube
