#include <algorithm>
#include <mutex>

#include "base/text.h"
#include "base/time.h"
#include "config/config.h"
#include "screenrec/screenrec.h"

namespace screenrec {

namespace {

constexpr int64_t kListLife = 120'000;  // ms
constexpr size_t kLongestName = 80;

// The settings know a camera by its name, so of two with one name only the first can be had.
std::vector<platform::Camera> enumerate_cameras() {
    std::vector<platform::Camera> found;
    for (platform::Camera& camera : platform::cameras().list()) {
        camera.name = shorten_label(camera.name, kLongestName);
        if (!camera.name.empty() &&
            std::ranges::find(found, camera.name, &platform::Camera::name) == found.end())
            found.push_back(std::move(camera));
    }
    return found;
}

std::optional<platform::Camera> camera_called(const std::string& name, bool refresh) {
    for (platform::Camera& camera : camera_devices(refresh))
        if (name.empty() || camera.name == name) return std::move(camera);
    return std::nullopt;
}

}  // namespace

std::vector<platform::Camera> camera_devices(bool refresh) {
    static std::mutex mutex;
    static auto& known = *new std::vector<platform::Camera>;
    static std::optional<int64_t> listed_at;
    std::lock_guard lock(mutex);
    if (refresh || !listed_at || base::steady_millis() - *listed_at >= kListLife) {
        known = enumerate_cameras();
        listed_at = base::steady_millis();
    }
    return known;
}

Result<ChosenCamera> resolve_camera(const std::string& name) {
    auto camera = camera_called(name, false);
    if (!camera) camera = camera_called(name, true);  // plugged in a moment ago
    if (!camera) return base::fail("камера не найдена");
    const platform::CameraFormat* format = platform::best_format(camera->formats);
    if (!format) return base::fail("камера не сообщила ни одного режима");
    return ChosenCamera{camera->name, camera->id, *format};
}

fs::path preview_image_path() {
    return config::data_dir() / "work/camera-preview.jpg";
}

std::string shorten_label(std::string_view text, size_t max) {
    std::string label;
    for (char32_t c : base::to_utf32(base::trim(text)))
        if (!base::is_white_space(c))
            base::append_utf8(label, c);
        else if (!label.ends_with(' '))
            label += ' ';
    if (base::char_count(label) <= max) return label;
    return std::string(base::trim(base::first_chars(label, max - 1))) + "…";
}

}  // namespace screenrec
