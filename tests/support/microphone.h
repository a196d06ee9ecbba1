#pragma once

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

#include "base/process.h"

// Says a sound file (WAV, FLAC, Ogg) into the microphone of tools/session, in real time. None of it counts as
// the computer's sound. wait() for the end of it; the voice breaks off when it is destroyed.
inline base::Process speak(const std::filesystem::path& file) {
    const char* room = std::getenv("KORVEL_ROOM");
    if (!room) throw std::runtime_error("no microphone: run the test in tools/session");
    auto voice = base::Process::start(
        {.program = "paplay", .arguments = {std::string("--server=") + room, "--latency-msec=500", file}});
    if (!voice) throw std::runtime_error(voice.error().text);
    return std::move(*voice);
}
