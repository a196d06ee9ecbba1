#include "video_export/workshop.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "ffmpeg/outputs.h"
#include "ffmpeg/work_files.h"

namespace video_export {

Report share_of(Report whole, double from, double share) {
    return [=](double fraction) { whole(from + share * std::clamp(fraction, 0.0, 1.0)); };
}

Result<uint64_t> Workshop::convert(const ffmpeg::Graph& graph, const std::string& script,
                                   const ffmpeg::Arguments& output, std::string_view complaint,
                                   const ffmpeg::ProgressCallback& on_progress) const {
    auto arguments = graph.arguments(converter, folder, script);
    if (!arguments) return base::pass(arguments);
    ffmpeg::append(*arguments, output);
    uint64_t counted = 0;
    const auto ran =
        ffmpeg::run_with_progress(converter, folder, *arguments, control, [&](uint64_t frames, uint64_t us) {
            counted = frames;
            if (on_progress) on_progress(frames, us);
        });
    // A disk that gives no more of the video leaves a picture that stands still, and silence.
    if (ran.kind == ran.finished && !ffmpeg::source_broke_off(ran.text)) return counted;
    if (ran.kind == ran.cancelled) return base::fail_cancelled();
    base::log_warn("выгрузка: {}: {}", complaint, base::first_chars(ran.text, 600));
    return base::fail_text(ran.kind == ran.not_started ? ffmpeg::kConverterMissing
                                                       : ffmpeg::export_error_text(ran.text));
}

}  // namespace video_export
