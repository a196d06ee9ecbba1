#include "ffmpeg/work_files.h"

#include <fcntl.h>

#include <cerrno>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

namespace ffmpeg {

std::string export_error_text(std::string_view error) {
    static constexpr std::pair<const char*, const char*> kCauses[] = {
        {"no space left", kDiskFull},
        {"not enough space", kDiskFull},
        {"disk full", kDiskFull},
        {"permission denied", kFolderNotWritable}};
    const std::string lowered = base::lower_ascii(error);
    for (auto [words, sentence] : kCauses)
        if (lowered.contains(words)) return sentence;
    return kConverterFailed;
}

base::Result<> write_work_file(const base::fs::path& folder, std::string_view name, std::string_view bytes) {
    const base::Fd file(::open((folder / name).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    auto written =
        file ? base::write_all(file.get(), bytes) : base::fail_text(base::system_error_text(errno));
    if (written) return {};
    const std::string& cause = written.error().text;
    base::log_warn("выгрузка: {} не записался: {}", name, cause);
    const bool full = cause == base::system_error_text(ENOSPC) || cause == base::system_error_text(EDQUOT);
    return base::fail_text(full ? kDiskFull : kFolderNotWritable);
}

}  // namespace ffmpeg
