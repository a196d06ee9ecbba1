#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "platform/emit.h"
#include "platform/media.h"

// Videos that the web view can't play as they are. They are converted while one watches, as an HLS stream in
// segments of two seconds; where that fails, once and for all into a copy. Both are kept in one folder.
namespace video_stream {

namespace fs = std::filesystem;

// From any thread.
class Playback {
public:
    explicit Playback(platform::Emit emit);
    ~Playback();

    // {copy} when there is a finished one, else {sid, ms}: the playlist is "<sid>/index.m3u8".
    base::Result<base::Json> open_stream(const std::string& file);
    platform::MediaAnswer serve(std::string_view path);  // may wait 30 s for a segment
    void leave_stream(const std::string& sid);           // lets go of the file
    void page_closed();                                  // lets go of all files

    // Browsers write their recordings without an end and without a table of places: the web view's seeks land
    // seconds away. Nor does it find its way in joined Ogg files, or in a WAV of many microphones.
    bool is_endless(const std::string& file) const;
    // Nor do they find a picture that stands for seconds. Where sound and picture end far apart, one from
    // between their ends may never end. Without a second only that is asked, which reads no more than the
    // head.
    bool needs_stream(const std::string& file, std::optional<double> second) const;

    // The copy's path, or null while it is made: "preview:progress", then "preview:ready" or "preview:error".
    base::Result<base::Json> make_preview(const std::string& file);

    std::vector<fs::path> in_use() const;  // what must stay when the folder is cleared
    void remove_copies(const std::string& file);

private:
    struct Parts;
    const std::unique_ptr<Parts> parts_;
};

void prune_preview_copies();  // at start: keeps the folder within its limits of age and size

}  // namespace video_stream
