#pragma once

#include <string>
#include <vector>

#include "ffmpeg/graph.h"

namespace ffmpeg {

struct Encoder {
    std::string name;  // for the log
    Arguments arguments;
};

// H.264 in 4:2:0, to be tried in this order: the video card's where there is one, then the processor's with
// these options. Less is better in quality.
std::vector<Encoder> h264_encoders(int quality, const Arguments& processor_options);

std::string encoder_threads();  // leaves a core to the windows

}  // namespace ffmpeg
