#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "base/threads.h"
#include "record_files/record_files.h"

// Where finished transcripts go: files in several formats, the user's notes, his web services.
// Everything may be called from any thread; deliveries wait for the network.
namespace sinks {

namespace fs = std::filesystem;

struct Transcript {
    std::string title;  // for deliveries and copies the source's stem
    fs::path source;
    std::vector<record_files::Utterance> lines;  // in any order
    std::vector<std::string> names;              // by speaker; a missing one reads "Спикер 3"
    float duration_sec = 0;
    std::vector<record_files::Utterance> words = {};  // as they were heard, by start; subtitles follow them
    float video_start_sec = 0;                        // in the sound; subtitles go by the video
    std::string owner = source;                       // of its copies, see record_files::copies_owner
};
// For the user.
struct Message {
    std::string text;
    bool is_failure = false;
    bool operator==(const Message&) const = default;
};

Transcript transcript_of(const fs::path& source, std::vector<record_files::Utterance> lines,
                         std::vector<std::string> names, float duration_sec);

// ---- Formats

std::string render_markdown(const Transcript& transcript);
std::string render_srt(const Transcript& transcript);  // two rows of 42 letters for 7 s at most
std::string render_text(const Transcript& transcript, bool with_times);

struct ExportOptions {
    bool with_times = false;
    std::optional<std::string> summary;  // put before the text; alone in "summary-md"
};
// format: "srt", "txt", "md" or "summary-md". Answers the path, to which a missing extension was added.
base::Result<fs::path> export_transcript(std::string_view format, const fs::path& path,
                                         const Transcript& transcript, const ExportOptions& options);

// ---- Markdown files

// The name in the folder, else the first free one of "name (2).ext" to "name (999).ext".
base::Result<fs::path> unique_path(const fs::path& folder, std::string_view name,
                                   const std::function<bool(const fs::path&)>& may_replace = {});

std::string naming_of_copies(const base::Json& settings);  // a template like "{date} · {name}"

// A copy of the same record that still lies in the folder (previous) is written over, and so is another one
// of its own under the wanted name, unless the user has changed it. The first goes into the program's own
// folder, named by the template.
base::Result<fs::path> save_transcript_md_default(const Transcript& transcript, std::string_view naming,
                                                  const fs::path& previous = {});
base::Result<fs::path> save_transcript_md_to_folder(const fs::path& folder, const Transcript& transcript);

// Both copies of a finished job, as the settings want them.
struct Copies {
    std::optional<fs::path> app_md, saved_md;  // for the record's members of these names
    std::vector<Message> messages;             // once the record is saved
};
// record: the stored one of the same file, or null. hidden: the source lies in a folder of the program's own.
Copies save_copies(const base::Json& settings, const Transcript& transcript, const base::Json& record,
                   bool hidden = false);

// ---- Deliveries: notes folder, Notion, webhook

// Those that are switched on when their turn comes, one after another; a failure doesn't stop the next.
// Answers a message for each. Each gets the text that its source's record has by then; nothing: it is gone.
std::vector<Message> deliver(const std::function<std::optional<Transcript>()>& present_text,
                             const base::CancelFlag& cancel = {});

base::Result<std::string> notion_test(const std::string& parent_page);  // the page's title
base::Result<std::string> webhook_test(const std::string& url);         // that the address answered

}  // namespace sinks
