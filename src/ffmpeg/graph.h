#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <filesystem>
#include <iterator>
#include <string>
#include <vector>

#include "base/result.h"
#include "ffmpeg/ffmpeg.h"

namespace ffmpeg {

using Arguments = std::vector<std::string>;
void append(Arguments& arguments, const Arguments& more);
std::string seconds_text(int64_t ms);  // "1.250"

// Where the sound's channels or its rate change, in a broadcast or in joined files, filters begin anew, and
// their times with them. Before an input of sound: the converter fails there instead.
inline const Arguments kOneForm = {"-reinit_filter:a", "0"};
// After the input: such sound as stereo throughout, with its time stamps. The output's name follows.
Arguments in_one_form(const std::vector<size_t>& tracks, unsigned rate);
inline const Arguments kOneFormInput = {"-copyts", "-f", "nut"};  // before that as an input

// What keeps an export's sound in step with its picture: samples are counted from here on, so silence stands
// in where the file has none. Browsers' time stamps stray by 20 ms, those of discs by a frame of 32.
inline constexpr const char* kInStep = "aresample=async=1:min_hard_comp=0.04:first_pts=0";

// A filter graph together with the inputs that it names by their index.
class Graph {
public:
    // Both answer the index: of a file that we made, and of the user's, which must be what it seems.
    size_t add_input(const std::filesystem::path& file, const Arguments& options = {});
    size_t add_media(const std::filesystem::path& file, Part part, const Arguments& options);

    template <class... Values>
    void add(fmt::format_string<Values...> filters, Values&&... values) {
        fmt::format_to(std::back_inserter(text_), filters, std::forward<Values>(values)...);
    }

    // The inputs and the graph, if there is one. It goes as a script in the converter's folder: it may be
    // longer than an argument can be.
    base::Result<Arguments> arguments(const std::filesystem::path& converter,
                                      const std::filesystem::path& folder, const std::string& script) const;

private:
    Arguments inputs_;
    size_t input_count_ = 0;
    std::string text_;
};

std::string labels(std::string_view pattern, size_t count);  // "[a{}]" and 2 give "[a0][a1]"

}  // namespace ffmpeg
