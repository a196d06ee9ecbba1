#include "ffmpeg/work_files.h"

#include <fcntl.h>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

namespace ffmpeg {

std::string export_error_text(std::string_view error) {
    static constexpr std::pair<const char*, const char*> kCauses[] = {
        {"no space left", kDiskFull},
        {"not enough space", kDiskFull},
        {"disk full", kDiskFull},
        {"file too large", kFileTooLarge},
        {"permission denied", kFolderNotWritable},
        {"changing audio frame properties on the fly", kSoundChanges}};
    const std::string lowered = base::lower_ascii(error);
    for (auto [words, sentence] : kCauses)
        if (lowered.contains(words)) return sentence;
    return kConverterFailed;
}

base::Result<> write_work_file(const base::fs::path& folder, std::string_view name, std::string_view bytes) {
    const base::Fd file(::open((folder / name).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    auto written = file ? base::write_all(file.get(), bytes) : base::system_failure();
    if (written) return {};
    base::log_warn("выгрузка: {} не записался: {}", name, written.error().text);
    return base::fail_text(written.error().full_disk() ? kDiskFull : kFolderNotWritable);
}

}  // namespace ffmpeg
