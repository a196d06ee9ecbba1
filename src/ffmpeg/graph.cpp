#include "ffmpeg/graph.h"

#include "ffmpeg/ffmpeg.h"
#include "ffmpeg/work_files.h"

namespace ffmpeg {

void append(Arguments& arguments, const Arguments& more) {
    arguments.insert(arguments.end(), more.begin(), more.end());
}

std::string seconds_text(int64_t ms) {
    return fmt::format("{:.3f}", static_cast<double>(ms) / 1000);
}

Arguments in_one_form(const std::vector<size_t>& tracks, unsigned rate) {
    // The converter's version 5 gives one frame before a change of the rate a stamp from far away, which
    // would cost all that lies between. So a leap counts when a second frame confirms it.
    constexpr const char* kWithoutLeaps =
        "aselect=not(n)+lt(abs(t-prev_t)\\,0.1+2*samples_n/sample_rate)"
        "+lt(abs(t-prev_selected_t)\\,0.1+2*samples_n/sample_rate)";
    Arguments arguments;
    for (size_t track : tracks) append(arguments, {"-map", fmt::format("0:a:{}", track)});
    append(arguments, {"-vn", "-af", kWithoutLeaps, "-ac", "2", "-ar", std::to_string(rate), "-c:a",
                       "pcm_f32le", "-avoid_negative_ts", "disabled", "-f", "nut"});
    return arguments;
}

size_t Graph::add_input(const fs::path& file, const Arguments& options) {
    append(inputs_, options);
    append(inputs_, {"-i", file_url(file)});
    return input_count_++;
}

size_t Graph::add_media(const fs::path& file, Part part, const Arguments& options) {
    append(inputs_, only(part));
    append(inputs_, options);
    append(inputs_, media_input(file));
    return input_count_++;
}

base::Result<Arguments> Graph::arguments(const fs::path& converter, const fs::path& folder,
                                         const std::string& script) const {
    Arguments all = inputs_;
    if (text_.empty()) return all;
    if (auto written = write_work_file(folder, script, text_); !written) return base::pass(written);
    append(all, {filter_script_option(converter), script});
    return all;
}

std::string labels(std::string_view pattern, size_t count) {
    std::string text;
    for (size_t i = 0; i < count; ++i) text += fmt::format(fmt::runtime(pattern), i);
    return text;
}

}  // namespace ffmpeg
