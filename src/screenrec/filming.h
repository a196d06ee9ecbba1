#pragma once

#include <memory>
#include <optional>
#include <string>

#include "audio_in/pauses.h"
#include "screenrec/frames.h"

// One segment in the making: a source, its slot and its converter. Starting one takes its time, and so does
// destroying it, which finishes the file.
namespace screenrec {

// One pipeline at a time should have the camera; the next one waits a while for this to go.
class CameraUse {
public:
    explicit CameraUse(const base::CancelFlag& cancel);
    ~CameraUse();
    CameraUse(const CameraUse&) = delete;
};

struct Filming {
    std::unique_ptr<CameraUse> camera_use;
    std::shared_ptr<FrameSlot> slot;
    std::unique_ptr<platform::PictureStream> stream;
    std::unique_ptr<FrameConverter> converter;
    fs::path output;
    std::string encoder;
    ChosenCamera camera;
};
using FilmingStart = Result<std::shared_ptr<Filming>>;

// Segments are joined as they are, so the later ones keep what the first one had.
struct SegmentFormat {
    std::string encoder;
    FrameSize size;
};

FrameSize video_size(FrameSize source, int max_height);  // never taller than the source

struct ScreenJob {
    fs::path output;
    ScreenSource source;
    QualityPreset preset;
    std::optional<SegmentFormat> format;
    uint64_t own_window = 0;  // the one of ours that is filmed like any other
    bool pointer = false;     // drawn into the frames
    base::CancelFlag cancel;
};
FilmingStart start_screen_video(const ScreenJob& job);

struct CameraJob {
    fs::path output;
    std::variant<std::string, ChosenCamera> camera;  // a name, or what the first segment had
    int quality = 0;
    std::optional<std::string> encoder;
    base::CancelFlag cancel;
};
FilmingStart start_camera_recorder(const CameraJob& job);  // renews the preview still, too

// Nothing but the preview still.
FilmingStart start_camera_preview(const ChosenCamera& camera, const base::CancelFlag& cancel);

std::string tidy_error_text(std::string_view text);  // without device paths

// Milliseconds of the recording from one instant to another, without its pauses; negative when it goes back.
int64_t timeline_ms(const audio_in::PauseList& pauses, Instant from, Instant to);

// Finishes the file on a thread of its own, which the answer joins.
base::Thread finish_in_background(const char* name, std::shared_ptr<Filming> filming);

// Tells when a number has stopped growing.
class Progress {
public:
    explicit Progress(int64_t now_ms = 0) : since_(now_ms) {}
    int64_t still_for(uint64_t value, int64_t now_ms) {
        if (value > value_) since_ = now_ms;
        value_ = std::max(value, value_);
        return now_ms - since_;
    }

private:
    uint64_t value_ = 0;
    int64_t since_;
};

}  // namespace screenrec
