#include <algorithm>
#include <mutex>

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "base/time.h"
#include "config/config.h"
#include "screenrec/screenrec.h"

namespace screenrec {

namespace {

constexpr int64_t kListLife = 120'000, kPatience = 5000;  // ms
constexpr size_t kLongestName = 80;

using Cameras = std::vector<platform::Camera>;

// The settings know a camera by its name, so of two with one name only the first can be had.
Cameras enumerate_cameras() {
    Cameras found;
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
    struct List {
        std::mutex mutex;
        Cameras known;
        std::optional<int64_t> listed_at;
        std::optional<base::Worker<Cameras>> enquiry;
        int64_t asked_at = 0;
    };
    static auto& list = *new List;
    std::lock_guard lock(list.mutex);
    const int64_t now = base::steady_millis();
    if (!refresh && list.listed_at && now - *list.listed_at < kListLife) return list.known;
    if (!list.enquiry || list.enquiry->ended()) {
        auto started = base::Worker<Cameras>::start("kv-camera-list", enumerate_cameras);
        if (!started) return list.known;
        list.enquiry = std::move(*started);
        list.asked_at = now;
    }
    // A driver may hang for good. Whoever asks meanwhile waits no longer than the first did.
    const std::chrono::milliseconds patience(std::max<int64_t>(list.asked_at + kPatience - now, 0));
    if (list.enquiry->wait_for(patience)) {
        list.known = list.enquiry->take().value_or(Cameras());
        list.listed_at = base::steady_millis();
    } else if (patience.count() > 0) {
        base::log_warn("камеры: драйвер не ответил за {} с — остаётся прежний список", kPatience / 1000);
    }
    return list.known;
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
    // On a disk that would be 2 GB an hour.
    return base::user_memory_dir().value_or(config::data_dir() / "work") / "camera-preview.jpg";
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
