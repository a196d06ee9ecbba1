#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/pictures.h"

// Cameras, their formats and their pictures.
namespace platform {

struct CameraFormat {
    std::string pixels;  // "nv12", "uyvy422", "yuyv422", "mjpeg"
    int width = 0, height = 0;
    double max_rate = 0;  // pictures a second
    bool operator==(const CameraFormat&) const = default;
};

struct Camera {
    std::string id;  // while it is plugged in
    std::string name;
    std::vector<CameraFormat> formats;  // those that we can read
};

// For a recording: about 30 pictures a second, then 720 lines, rather more than less, then the narrowest; the
// first of equals. nullptr when there is none.
const CameraFormat* best_format(const std::vector<CameraFormat>& formats);

// From any thread but the main one: cameras take their time.
class Cameras {
public:
    virtual ~Cameras() = default;
    virtual std::vector<Camera> list() = 0;
    // Comes back when the camera runs, or with the reason why it doesn't: it is gone, another program holds
    // it, no permission. Pictures of width × height come as fast as the camera makes them; late ones are left
    // out. Lost when the camera is unplugged.
    virtual base::Result<std::unique_ptr<PictureStream>> open(const std::string& id,
                                                              const CameraFormat& format, int width,
                                                              int height, PictureHandler handler) = 0;
};

// In test builds KORVEL_TEST_CAMERA=<video file> is the only camera: it plays the file in real time, at its
// size, over and over. Deleting the file unplugs it.
Cameras& cameras();
void replace_cameras(Cameras* other);  // for tests; nullptr: the system's again

}  // namespace platform
