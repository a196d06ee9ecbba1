#include "screenrec/filming.h"

#include <algorithm>
#include <atomic>

#include "base/disk.h"
#include "base/log.h"
#include "base/text.h"
#include "ffmpeg/graph.h"
#include "screenrec/encoders.h"
#include "screenrec/sources.h"

namespace screenrec {

using namespace std::chrono_literals;

namespace {

constexpr auto kFirstFrame = 6s, kAllEncoders = 20s, kOneEncoder = 8s;
constexpr auto kCameraAnswer = 10s, kCameraRelease = 12s;
constexpr auto kLastEncoder = 30s;  // giving that one up costs the whole video
constexpr int kPreviewRate = 24, kPreviewWidth = 640, kStandbyHeight = 360;

std::atomic<int> camera_users = 0;

int even(int64_t side) {
    return static_cast<int>(std::max<int64_t>(side, 2)) & ~1;
}

platform::PictureHandler handler_for(const std::shared_ptr<FrameSlot>& slot) {
    return {.picture = [slot](const platform::Picture& picture) { slot->publish(picture); },
            .lost = [slot](base::Error reason) { slot->lose(std::move(reason)); }};
}

// ---- The encoder

// An encoder works when it has written something.
Result<> wait_for_output(FrameConverter& converter, const fs::path& output, Instant::duration time) {
    for (const Instant end = now() + time; now() < end; base::sleep_ms(20)) {
        if (auto failure = converter.failure()) return base::fail_text(*failure);
        if (base::size_of(output) > 0) return {};
    }
    return base::fail("за {} с ни байта", millis(time) / 1000);
}

// The error lists what each encoder said.
Result<> start_encoder(Filming& filming, const fs::path& converter, const std::vector<std::string>& encoders,
                       int quality, const std::vector<std::string>& more_outputs = {}) {
    std::vector<std::string> reasons;
    const Instant end = now() + kAllEncoders;
    for (const std::string& encoder : encoders) {
        const Instant::duration time = &encoder == &encoders.back()
                                           ? kLastEncoder
                                           : std::min<Instant::duration>(end - now(), kOneEncoder);
        if (time <= 0s) continue;
        base::remove_quietly(filming.output);
        ffmpeg::Arguments outputs = encoder_arguments(encoder, quality, filming.output);
        ffmpeg::append(outputs, more_outputs);
        auto started = FrameConverter::start(converter, outputs, filming.output, filming.slot);
        if (!started) return base::pass(started);
        auto works = wait_for_output(**started, filming.output, time);
        if (works) {
            filming.converter = std::move(*started);
            filming.encoder = encoder;
            return {};
        }
        (*started)->kill();
        reasons.push_back(fmt::format("{}: {}", encoder, works.error().text));
    }
    base::remove_quietly(filming.output);
    return base::fail_text(base::join(reasons, "; "));
}

// ---- The screen

Result<> open_screen(Filming& filming, const platform::ScreenRequest& request,
                     const base::CancelFlag& cancel) {
    filming.slot = std::make_shared<FrameSlot>(FrameSize{request.width, request.height});
    auto stream = platform::screen().record(request, handler_for(filming.slot));
    if (!stream)
        return base::fail_because(stream.error(), "захват экрана не начал запись ({})", stream.error().text);
    filming.stream = std::move(*stream);
    for (const Instant end = now() + kFirstFrame; now() < end && !cancel.is_set() && !filming.slot->error();)
        if (filming.slot->wait_first(100ms)) return {};
    if (auto error = filming.slot->error())
        return base::fail_because(*error, "захват экрана остановился: {}", error->text);
    return base::fail_as(base::ErrorKind::no_answer,
                         fmt::format("захват экрана не дал ни кадра за {} с", kFirstFrame.count()));
}

// ---- The camera

bool is_dark(const platform::Picture& picture) {
    constexpr size_t kStep = 97, kDark = 24;
    const size_t luma = std::min(picture.bytes.size(), static_cast<size_t>(picture.width * picture.height));
    size_t sum = 0, count = 0;
    for (size_t i = 0; i < luma; i += kStep, ++count) sum += picture.bytes[i];
    return count == 0 || sum < kDark * count;
}

// A driver may hang for good, and the end of the recording would wait for it.
Result<std::unique_ptr<platform::PictureStream>> ask_camera(const ChosenCamera& camera, FrameSize size,
                                                            const platform::PictureHandler& handler) {
    using Stream = Result<std::unique_ptr<platform::PictureStream>>;
    auto opening = base::Worker<Stream>::start("kv-camera-open", [=] {
        return platform::cameras().open(camera.id, camera.format, size.width, size.height, handler);
    });
    if (!opening) return base::pass(opening);
    if (!opening->wait_for(kCameraAnswer))
        return base::fail("камера не ответила за {} с", kCameraAnswer.count());
    return opening->take().value_or(base::fail("поток камеры упал"));
}

Result<> open_camera(Filming& filming, FrameSize size) {
    filming.slot = std::make_shared<FrameSlot>(size);
    platform::PictureHandler handler = handler_for(filming.slot);
    // Cameras start black, until they have found their exposure.
    handler.picture = [slot = filming.slot, patience = now() + 1s](const platform::Picture& picture) {
        if (slot->generation() > 0 || now() >= patience || !is_dark(picture)) slot->publish(picture);
    };
    auto stream = ask_camera(filming.camera, size, handler);
    if (!stream) return base::fail_because(stream.error(), "камера не открылась: {}", stream.error().text);
    filming.stream = std::move(*stream);
    if (filming.slot->wait_first(kFirstFrame)) return {};
    if (auto lost = filming.slot->error())
        return base::fail_because(*lost, "камера не открылась: {}", lost->text);
    return base::fail("камера не открылась: ни кадра за {} с", kFirstFrame.count());
}

// Where the picture finds no room the converter goes on without it, as it may also record the camera.
std::vector<std::string> preview_output_args() {
    (void)base::make_private_folder(preview_image_path().parent_path());
    ffmpeg::Arguments arguments = {
        "-vf",
        fmt::format("setpts=PTS-STARTPTS,fps={},scale={}:-2,format=yuvj420p", kPreviewRate, kPreviewWidth)};
    ffmpeg::append(arguments, {"-map", "0:v", "-c:v", "mjpeg", "-q:v", "4", "-f", "fifo", "-attempt_recovery",
                               "1", "-drop_pkts_on_overflow", "1", "-fifo_format", "image2", "-format_opts",
                               "update=1:atomic_writing=1", preview_image_path()});
    return arguments;
}

}  // namespace

CameraUse::CameraUse(const base::CancelFlag& cancel) {
    for (const Instant end = now() + kCameraRelease; camera_users > 0 && now() < end;)
        if (cancel.wait_for(20ms)) break;
    ++camera_users;
}

CameraUse::~CameraUse() {
    --camera_users;
}

FrameSize video_size(FrameSize source, int max_height) {
    if (source.width <= 0 || source.height <= 0) return {even(16 * max_height / 9), even(max_height)};
    const int height = std::min(max_height, source.height);
    return {even(int64_t{source.width} * height / source.height), even(height)};
}

FilmingStart start_screen_video(const ScreenJob& job) {
    const Instant begun = now();
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::pass(converter);
    auto request = screen_request(job.source);
    if (!request) return base::pass(request);
    const platform::Size pixels = platform::screen().pixels(*request);
    const FrameSize source{static_cast<int>(pixels.width), static_cast<int>(pixels.height)};
    const FrameSize size = job.format ? job.format->size : video_size(source, job.preset.max_height);
    auto encoders =
        ordered_encoders(*converter, job.format ? std::optional(job.format->encoder) : std::nullopt);
    if (!encoders) return base::pass(encoders);
    const int64_t prepared = millis(now() - begun);

    auto filming = std::make_shared<Filming>();
    filming->output = job.output;
    request->width = size.width;
    request->height = size.height;
    request->own_window = job.own_window;
    request->pointer = job.pointer;
    if (auto opened = open_screen(*filming, *request, job.cancel); !opened) return base::pass(opened);
    const int64_t first_frame = millis(now() - begun);
    base::log_info("запись экрана: источник {}×{} пикселей, ролик {}×{}", source.width, source.height,
                   size.width, size.height);

    if (auto started = start_encoder(*filming, *converter, *encoders, job.preset.quality); !started)
        return base::fail("видео не запустилось ({})", started.error().text);
    remember_good_encoder(filming->encoder);
    base::log_info("запись экрана: видео {}×{} через {}, старт {} мс (подготовка {}, первый кадр {})",
                   size.width, size.height, filming->encoder, millis(now() - begun), prepared, first_frame);
    return filming;
}

FilmingStart start_camera_recorder(const CameraJob& job) {
    auto filming = std::make_shared<Filming>();
    filming->camera_use = std::make_unique<CameraUse>(job.cancel);
    if (job.cancel.is_set()) return base::fail_cancelled();
    const auto* name = std::get_if<std::string>(&job.camera);
    auto camera = name ? resolve_camera(*name) : std::get<ChosenCamera>(job.camera);
    if (!camera) return base::pass(camera);
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::pass(converter);
    auto encoders = ordered_encoders(*converter, job.encoder);
    if (!encoders) return base::fail("нет кодировщика H.264");

    filming->output = job.output;
    filming->camera = *camera;
    if (auto opened = open_camera(*filming, {even(camera->format.width), even(camera->format.height)});
        !opened)
        return base::pass(opened);
    if (auto started = start_encoder(*filming, *converter, *encoders, job.quality, preview_output_args());
        !started)
        return base::fail("камера не пошла ({})", started.error().text);
    return filming;
}

FilmingStart start_camera_preview(const ChosenCamera& camera, const base::CancelFlag& cancel) {
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::pass(converter);
    auto filming = std::make_shared<Filming>();
    filming->camera_use = std::make_unique<CameraUse>(cancel);
    if (cancel.is_set()) return base::fail_cancelled();
    filming->camera = camera;
    if (auto opened =
            open_camera(*filming, video_size({camera.format.width, camera.format.height}, kStandbyHeight));
        !opened)
        return base::pass(opened);
    auto started =
        FrameConverter::start(*converter, preview_output_args(), preview_image_path(), filming->slot);
    if (!started) return base::pass(started);
    filming->converter = std::move(*started);
    return filming;
}

int64_t timeline_ms(const audio_in::PauseList& pauses, Instant from, Instant to) {
    return from <= to ? millis(pauses.active_between(from, to)) : -millis(pauses.active_between(to, from));
}

base::Thread finish_in_background(const char* name, std::shared_ptr<Filming> filming) {
    // Whoever holds it last finishes it: that must be the thread, or without one this call.
    auto held = std::make_shared<std::shared_ptr<Filming>>(std::move(filming));
    auto thread = base::spawn(name, [held] { held->reset(); });
    return thread ? std::move(*thread) : base::Thread();
}

std::string tidy_error_text(std::string_view text) {
    constexpr std::string_view kDevice = "@device";
    std::string tidy(text);
    for (size_t at = 0; (at = tidy.find("@device_", at)) != std::string::npos;) {
        at += kDevice.size();
        tidy.erase(at, tidy.find_first_of(" \t\r\n\"']", at) - at);
    }
    return tidy;
}

}  // namespace screenrec
