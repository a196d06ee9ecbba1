#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "video_edit/video_edit.h"
#include "video_export/job.h"
#include "video_export/png.h"

// Any number of a job may be hostile: each is held against its limits before it takes part in a sum.
namespace video_export {

namespace {

constexpr const char* kPlanMismatch = "План выгрузки не сходится с правкой — откройте её заново.";
constexpr const char* kBadPicture = "Оформление не собралось — откройте правку заново.";
constexpr const char* kVideoChanged = "Ролик изменился после правки — откройте её заново.";
constexpr const char* kNothingLeft = "Нечего выгружать: всё вырезано.";

constexpr int64_t kLargestSide = 4096, kLargestSprite = 1024, kFarthestSprite = 65536;
constexpr Size kLargestWebcamFrame = {16384, 16384};
constexpr int64_t kMostFrames = 24 * 3600 * 60;
constexpr int64_t kOverhangMs = 1500;  // the page and the probe measure a video's length differently
constexpr int64_t kHighestSpeed = 8;
constexpr size_t kMostSegments = 2001, kMostRuns = 4000, kMostSlots = 4, kMostViews = 64, kMostMusic = 64;

constexpr const char* kFormatNames[] = {"mp4", "gif", "webp"};
constexpr const char* kAudioNames[] = {"mix", "mic", "sys", "none"};

template <class Choice, size_t count>
std::optional<Choice> choice_named(const char* const (&names)[count], std::string_view name) {
    for (size_t i = 0; i < count; ++i)
        if (name == names[i]) return static_cast<Choice>(i);
    return std::nullopt;
}

struct Refusal {
    const char* sentence;  // for the user
    std::string detail;    // for the log
};

template <class... Values>
void require(bool holds, const char* sentence, fmt::format_string<Values...> detail, Values&&... values) {
    if (!holds) throw Refusal{sentence, fmt::format(detail, std::forward<Values>(values)...)};
}

bool within(int64_t value, int64_t least, int64_t most) {
    return value >= least && value <= most;
}

// In 4:2:0 video two pixels share their colour: the converter would round an odd number and shift the
// picture.
template <class... Numbers>
bool even(Numbers... numbers) {
    return (... && (numbers % 2 == 0));
}

bool lies_in(const Rect& rect, const Size& size, int64_t least_side) {
    return within(rect.w, least_side, size.w) && within(rect.h, least_side, size.h) &&
           within(rect.x, 0, size.w - rect.w) && within(rect.y, 0, size.h - rect.h);
}

bool lies_evenly_in(const Rect& rect, const Size& size) {
    return lies_in(rect, size, 2) && even(rect.x, rect.y, rect.w, rect.h);
}

// ---- Pictures: each becomes its bytes.

PngHeader decode_picture(Png& png, std::string_view name) {
    auto bytes = sent_bytes(png);
    require(bytes.has_value(), kBadPicture, "{}: не base64", name);
    png = std::move(*bytes);
    auto header = read_png_header(png);
    require(header.has_value(), kBadPicture, "{}: не PNG", name);
    return *header;
}

PngHeader decode_sized(Png& png, std::string_view name, int64_t w, int64_t h) {
    const PngHeader header = decode_picture(png, name);
    require(header.size.w == w && header.size.h == h, kBadPicture, "{}: {}×{} вместо {}×{}", name,
            header.size.w, header.size.h, w, h);
    return header;
}

void decode_mask(Png& png, std::string_view name, const Rect& covered) {
    require(decode_sized(png, name, covered.w, covered.h).has_alpha(), kBadPicture, "{}: без альфы", name);
}

void decode_sprite(Png& png, std::string_view name) {
    const PngHeader header = decode_picture(png, name);
    require(header.size.w <= kLargestSprite && header.size.w == header.size.h && header.has_alpha(),
            kBadPicture, "{}: {}×{}, тип цвета {}", name, header.size.w, header.size.h, header.colour_type);
}

std::optional<Segment> segment_of(const std::vector<int64_t>& numbers, int64_t earliest) {
    if (numbers.size() < 2 || numbers.size() > 4 || numbers[0] < earliest || numbers[1] <= numbers[0])
        return std::nullopt;
    const int64_t length = numbers[1] - numbers[0];
    const int64_t out = numbers.size() > 2 ? numbers[2] : length, mute = numbers.size() > 3 ? numbers[3] : 0;
    const int64_t shortest = std::max<int64_t>((length - 1) / kHighestSpeed, 1);
    if (!within(out, shortest, length) || !within(mute, 0, 1)) return std::nullopt;
    return Segment{numbers[0], numbers[1], out, mute == 1};
}

class Checker {
public:
    Checker(RawJob& raw, const ffmpeg::MediaProbe& source)
        : raw_(raw), source_(source), frame_{source.width, source.height} {
        static_cast<Composition&>(job_) = std::move(static_cast<Composition&>(raw));
    }

    ExportJob run() {
        check_settings();
        check_segments();
        check_length();
        check_stage();
        check_zoom();
        check_sprites();
        check_webcam();
        check_blur();
        check_spot();
        check_music();
        return std::move(job_);
    }

private:
    void check_settings() {
        auto format = format_named(raw_.format);
        require(format.has_value(), kUnreadableJob, "формат {}", raw_.format);
        job_.format = *format;
        const std::string sound = *format == Format::mp4 ? raw_.audio.value_or("mix") : "none";
        auto audio = choice_named<Audio>(kAudioNames, sound);
        require(audio.has_value(), kUnreadableJob, "звук {}", sound);
        job_.audio = *audio;

        const auto [mic, sys, mix] = job_.volume;
        require(within(mic, 0, 200) && within(sys, 0, 200) && within(mix, 0, 200), kUnreadableJob,
                "громкость {} {} {}", mic, sys, mix);
        auto filters = video_defaults::parse_track_filters(raw_.filters);
        if (!filters) throw Refusal{kUnreadableJob, "фильтры звука: " + filters.error().text};
        job_.filters = std::move(*filters);

        require(within(job_.fps, 5, 60), kUnreadableJob, "fps {}", job_.fps);
        const auto [w, h] = job_.stage;
        require(within(w, 2, kLargestSide) && within(h, 2, kLargestSide) && even(w, h), kUnreadableJob,
                "сцена {}×{}", w, h);
    }

    void check_segments() {
        require(!raw_.segments.empty(), kNothingLeft, "отрезков нет");
        require(raw_.segments.size() <= kMostSegments, kJobTooLarge, "{} отрезков", raw_.segments.size());
        int64_t reached = 0;
        for (const std::vector<int64_t>& numbers : raw_.segments) {
            auto segment = segment_of(numbers, reached);
            require(segment.has_value(), kPlanMismatch, "отрезок {}: {} после {}", job_.segments.size(),
                    numbers, reached);
            job_.segments.push_back(*segment);
            job_.length_ms += segment->out_ms;
            reached = segment->to_ms;
        }
        require(std::cmp_less_equal(reached - kOverhangMs, source_.duration_ms), kVideoChanged,
                "правка до {} мс, ролик {} мс", reached, source_.duration_ms);
    }

    void check_length() {
        job_.frames = job_.first_frame_from(std::min(job_.length_ms, kMostFrames * 1000));
        require(job_.frames <= kMostFrames, kJobTooLarge, "{} кадров", job_.frames);
        const int64_t told = raw_.frames.value_or(job_.frames);
        require(told == job_.frames, kPlanMismatch, "кадров {}, по отрезкам {}", told, job_.frames);
    }

    void check_stage() {
        const Size& stage = job_.stage;
        const Rect& content = job_.content;
        require(lies_evenly_in(content, stage), kUnreadableJob, "видео на сцене {},{} {}×{}", content.x,
                content.y, content.w, content.h);
        if (job_.backdrop_png)
            decode_sized(*job_.backdrop_png, "фон", stage.w, stage.h);
        else
            require(content == Rect{0, 0, stage.w, stage.h}, kBadPicture,
                    "фона нет, а видео не на всю сцену");
        if (job_.chrome) {
            auto& [png, x, y] = *job_.chrome;
            const auto [w, h] = decode_picture(png, "рамка").size;
            require(lies_in({x, y, w, h}, stage, 1), kBadPicture, "рамка {}×{} в {},{}", w, h, x, y);
        }
        if (job_.mask_png) decode_mask(*job_.mask_png, "маска", content);
    }

    void check_zoom() const {
        require(!job_.camera.empty() && job_.camera.front().frame == 0, kPlanMismatch, "камера не с кадра 0");
        for (size_t i = 0; i < job_.camera.size(); ++i) {
            const auto& [frame, crop] = job_.camera[i];
            require(i == 0 || within(frame, job_.camera[i - 1].frame + 1, job_.frames - 1), kPlanMismatch,
                    "камера, строка {}: кадр {}", i, frame);
            require(lies_evenly_in(crop, frame_), kVideoChanged,
                    "камера, строка {}: {},{} {}×{} в кадре {}×{}", i, crop.x, crop.y, crop.w, crop.h,
                    frame_.w, frame_.h);
        }
    }

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // g++ 14 is wrong about the optional ripples
    void check_sprites() {
        check_sprite(job_.highlight, "ореол");
        if (job_.ripples && job_.ripples->slots.empty()) job_.ripples.reset();
        if (job_.ripples) {
            auto& [png, slots] = *job_.ripples;
            require(slots.size() <= kMostSlots, kPlanMismatch, "слотов кругов {}", slots.size());
            decode_sprite(png, "круг");
            for (size_t i = 0; i < slots.size(); ++i) check_track(slots[i], fmt::format("круги, слот {}", i));
        }
        check_sprite(job_.cursor, "курсор");
    }
#pragma GCC diagnostic pop

    void check_sprite(std::optional<Sprite>& sprite, std::string_view name) const {
        if (!sprite) return;
        decode_sprite(sprite->png, name);
        check_track(sprite->track, name);
    }

    // A hidden sprite waits beyond the stage's edge, as it was: hiding it then costs one command.
    void check_track(SpriteTrack& track, std::string_view name) const {
        track.insert(track.begin(),
                     {.frame = -1, .x = job_.stage.w, .side = track.empty() ? 2 : track[0].side});
        for (size_t i = 1; i < track.size(); ++i) {
            const SpriteRow& before = track[i - 1];
            SpriteRow& row = track[i];
            auto must = [&](bool holds, const char* what) {
                require(holds, kPlanMismatch, "{}, строка {}: {}", name, i - 1, what);
            };
            must(within(row.frame, before.frame + 1, job_.frames - 1), "кадр не по порядку или за концом");
            must(within(row.side, 2, kLargestSide) && even(row.side), "размер");
            must(within(row.x, -kFarthestSprite, kFarthestSprite) &&
                     within(row.y, -kFarthestSprite, kFarthestSprite) && row.alpha >= 0 && row.alpha <= 1,
                 "место или прозрачность");
            row.alpha = std::round(row.alpha * 1e4) / 1e4;
            if (row.alpha == 0) row = {row.frame, job_.stage.w, before.y, before.side, before.alpha};
        }
    }

    template <class Run>
    bool is_in_order(const std::vector<Run>& runs, size_t i) const {
        const auto [first, end] = runs[i].frames;
        return first >= (i == 0 ? 0 : runs[i - 1].frames.end) && first < end && end <= job_.frames;
    }

    void check_webcam() {
        if (job_.webcam) check_view(*job_.webcam);
        const auto& runs = job_.webcam_runs;
        require(job_.webcam_layouts.size() <= kMostViews && runs.size() <= kMostRuns, kJobTooLarge,
                "видов камеры слишком много");
        for (WebcamView& view : job_.webcam_layouts) check_view(view);
        for (size_t i = 0; i < runs.size(); ++i)
            require(is_in_order(runs, i) && within(runs[i].view, -1, std::ssize(job_.webcam_layouts) - 1),
                    kPlanMismatch, "вид камеры, отрезок {}: [{}, {}] вид {}", i, runs[i].frames.first,
                    runs[i].frames.end, runs[i].view);
    }

    void check_view(WebcamView& view) const {
        const Rect &place = view.place, &crop = view.crop;
        require(lies_in(place, job_.stage, 16) && even(place.w, place.h), kPlanMismatch,
                "камера {}×{} в {},{}", place.w, place.h, place.x, place.y);
        require(lies_in(crop, kLargestWebcamFrame, 16), kPlanMismatch, "кадр камеры {},{} {}×{}", crop.x,
                crop.y, crop.w, crop.h);
        decode_mask(view.mask_png, "маска камеры", place);
        if (view.ring_png) decode_mask(*view.ring_png, "обводка камеры", place);
    }

    void check_blur() const {
        const auto& runs = job_.blur;
        require(runs.size() <= kMostRuns, kJobTooLarge, "размытий {}", runs.size());
        for (size_t i = 0; i < runs.size(); ++i) {
            const auto& [frames, area, kind, size] = runs[i];
            const int64_t side = std::min(area.w, area.h);
            const bool suits = kind == 0 ? within(size, 1, std::max<int64_t>(side / 4, 2) - 1)
                                         : kind == 1 && within(size, 2, side);
            require(suits && lies_evenly_in(area, frame_) && is_in_order(runs, i), kPlanMismatch,
                    "размытие, отрезок {}", i);
        }
    }

    void check_spot() {
        auto& [masks, runs] = job_.spot;
        require(runs.size() <= kMostRuns && masks.size() <= kMostRuns, kJobTooLarge,
                "прожекторов слишком много");
        std::vector<Size> sizes;
        for (Png& mask : masks) {
            const std::string name = fmt::format("маска прожектора {}", sizes.size());
            const PngHeader header = decode_picture(mask, name);
            require(header.has_alpha(), kBadPicture, "{}: без альфы", name);
            sizes.push_back(header.size);
        }
        for (size_t i = 0; i < runs.size(); ++i) {
            const auto& [frames, area, dim, mask] = runs[i];
            require(lies_evenly_in(area, frame_) && is_in_order(runs, i) && within(dim, 10, 95) &&
                        within(mask, -1, std::ssize(masks) - 1),
                    kPlanMismatch, "прожектор, отрезок {}", i);
            require(mask < 0 || (sizes[mask].w == area.w && sizes[mask].h == area.h), kBadPicture,
                    "маска прожектора {}: не размером области", mask);
        }
    }

    void check_music() {
        constexpr int64_t kDayMs = 86'400'000, kLongestFadeMs = 10'000;
        if (job_.format != Format::mp4) job_.music.clear();
        require(job_.music.size() <= kMostMusic, kJobTooLarge, "блоков музыки {}", job_.music.size());
        for (size_t i = 0; i < job_.music.size(); ++i) {
            const Music& block = job_.music[i];
            require(video_edit::is_music_file_name(block.file), kUnreadableJob, "музыка, блок {}: имя файла",
                    i);
            require(within(block.len_ms, 1, job_.length_ms) &&
                        within(block.at_ms, 0, job_.length_ms - block.len_ms) &&
                        within(block.offset_ms, 0, kDayMs) && within(block.volume, 0, 100) &&
                        within(block.fade_in_ms, 0, kLongestFadeMs) &&
                        within(block.fade_out_ms, 0, kLongestFadeMs),
                    kPlanMismatch, "музыка, блок {}", i);
        }
    }

    const RawJob& raw_;
    const ffmpeg::MediaProbe& source_;
    const Size frame_;  // of the source
    ExportJob job_;
};

}  // namespace

std::optional<Format> format_named(std::string_view name) {
    return choice_named<Format>(kFormatNames, name);
}

const char* extension_of(Format format) {
    return kFormatNames[static_cast<size_t>(format)];
}

Result<ExportJob> check_job(RawJob raw, const ffmpeg::MediaProbe& source) {
    try {
        return std::make_unique<Checker>(raw, source)->run();
    } catch (const Refusal& refusal) {
        base::log_warn("выгрузка: отказ — {}", refusal.detail);
        return base::fail_text(refusal.sentence);
    }
}

}  // namespace video_export
