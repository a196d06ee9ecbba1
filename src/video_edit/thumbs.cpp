#include <algorithm>
#include <atomic>
#include <cmath>
#include <span>

#include "base/cache.h"
#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/threads.h"
#include "base/time.h"
#include "ffmpeg/graph.h"
#include "platform/media.h"
#include "video_edit/video_edit.h"

namespace video_edit {

namespace {

constexpr uint32_t kMostStills = 120;
constexpr int kTileHeight = 90;
constexpr size_t kStillsInBatch = 12;  // share one run of the converter
constexpr size_t kBatchesAtOnce = 3;
constexpr std::chrono::days kKeptFor{7};
constexpr std::string_view kStemOtherwise = "video";

int tile_width(const ffmpeg::MediaProbe& probe) {
    double width = static_cast<double>(probe.width) * kTileHeight / probe.height;
    return static_cast<int>(std::clamp(2 * std::round(width / 2), 16.0, 320.0));
}

// The middles of equal stretches, in seconds; none so late that no frame follows.
std::vector<double> still_times(const ffmpeg::MediaProbe& probe, uint32_t count) {
    double last = std::max(probe.video_duration_ms.value_or(probe.duration_ms) / 1000.0 - 0.3, 0.0);
    std::vector<double> times;
    for (uint32_t i = 0; i < count; ++i)
        times.push_back(std::min((i + 0.5) * probe.duration_ms / 1000 / count, last));
    return times;
}

// Makes "strip.jpg" in a folder of its own.
struct StripMaker {
    fs::path converter, folder;
    const Source& source;
    std::vector<double> times;

    size_t batches() const { return (times.size() + kStillsInBatch - 1) / kStillsInBatch; }

    Result<> make() const {
        std::vector<Result<>> outcomes(batches());
        std::atomic<bool> failed = false;
        base::side_by_side("kv-thumbs", kBatchesAtOnce, batches(), [&](size_t batch) {
            if (!failed) outcomes[batch] = make_batch(batch);
            if (!outcomes[batch]) failed = true;
        });
        for (const Result<>& outcome : outcomes)
            if (!outcome) return outcome;
        return join_batches();
    }

    Result<> make_batch(size_t batch) const {
        // Of even size, so that none holds the last still alone.
        const size_t first = batch * times.size() / batches(),
                     count = (batch + 1) * times.size() / batches() - first;
        ffmpeg::Graph graph;
        for (double time : std::span(times).subspan(first, count)) {
            // The key frame before that time will do, and costs no decoding of others.
            size_t input =
                graph.add_media(source.record.source, ffmpeg::Part::picture,
                                {"-ss", fmt::format("{:.3f}", time), "-noaccurate_seek", "-threads", "1"});
            graph.add(
                "[{0}:v]trim=end_frame=1,scale=w={1}:h={2}:flags=bilinear{3},setsar=1,setpts=PTS-STARTPTS[t{"
                "0}]"
                ";",
                input, tile_width(source.probe), kTileHeight, ffmpeg::usual_brightness(source.probe));
        }
        // After its last key frame a broadcast stream has nothing to show: the still before stands in.
        graph.add("{0}concat=n={1}:v=1:a=0,tpad=stop_mode=clone:stop=-1,tile={1}x1[s]",
                  ffmpeg::labels("[t{}]", count), count);
        return draw(graph, {"-c:v", "png"}, fmt::format("b{:03}.png", batch));
    }

    Result<> join_batches() const {
        ffmpeg::Graph graph;
        for (size_t batch = 0; batch < batches(); ++batch) graph.add_input(fmt::format("b{:03}.png", batch));
        graph.add("{}{}[s]", ffmpeg::labels("[{}:v]", batches()),
                  batches() == 1 ? "null" : fmt::format("hstack=inputs={}", batches()));
        return draw(graph, {"-q:v", "4", "-pix_fmt", "yuvj420p", "-c:v", "mjpeg"}, "strip.jpg");
    }

    Result<> draw(const ffmpeg::Graph& graph, const ffmpeg::Arguments& encoder,
                  const std::string& picture) const {
        auto arguments = graph.arguments(converter, folder, picture + ".txt");
        if (!arguments) return base::pass(arguments);
        ffmpeg::append(*arguments, {"-map", "[s]", "-frames:v", "1", "-update", "1"});
        ffmpeg::append(*arguments, encoder);
        ffmpeg::append(*arguments, {"-f", "image2", ffmpeg::file_url(picture)});
        return ffmpeg::run_ffmpeg_timed(converter, folder, *arguments);
    }
};

Result<> build_strip(const Source& source, uint32_t count, const fs::path& strip) {
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::pass(converter);
    const fs::path folder = strip.parent_path() / ("tmp-" + base::unique_temp_name(""));
    if (auto made = base::make_private_folder(folder); !made) return made;
    auto made = StripMaker{*converter, folder, source, still_times(source.probe, count)}.make();
    if (made) made = base::move_durably(folder / "strip.jpg", strip);
    base::remove_with_contents(folder);
    return made;
}

Result<fs::path> strips_folder() {
    auto temporary = base::user_temp_dir();
    if (!temporary) return temporary;
    return *temporary / "thumbs";
}

Result<fs::path> cached_strip(const Source& source, uint32_t count) {
    auto folder = strips_folder();
    if (!folder) return folder;
    fs::path strip =
        *folder / (base::cache_name(source.record.source, kStemOtherwise, std::to_string(count)) + ".jpg");
    if (base::is_regular_file(strip)) return strip;

    for (const fs::path& entry : base::entries_of(*folder))
        if (base::age_of(entry) > kKeptFor) base::remove_with_contents(entry);
    int64_t started = base::steady_millis();
    if (auto built = build_strip(source, count, strip); !built) return base::pass(built);
    base::log_info("миниатюры: {} за {} мс", count, base::steady_millis() - started);
    return strip;
}

}  // namespace

Result<Json> video_thumbs(const std::string& key, uint32_t count) {
    if (count < 1 || count > kMostStills) return base::fail("Миниатюр нужно от 1 до {}.", kMostStills);
    auto source = open_source(key, "миниатюры");
    if (!source) return base::pass(source);
    auto strip = cached_strip(*source, count);
    if (!strip) {
        base::log_warn("миниатюры не собрались: {}", strip.error().text);
        return base::fail("Миниатюры не собрались — подробности в журнале.");
    }
    platform::allow_file(*strip);
    const ffmpeg::MediaProbe& probe = source->probe;
    return Json{{"path", base::path_text(*strip)},
                {"count", count},
                {"interval_ms", static_cast<double>(probe.duration_ms) / count},
                {"tile_w", tile_width(probe)},
                {"tile_h", kTileHeight},
                {"duration_ms", probe.duration_ms},
                {"video_ms", probe.video_duration_ms ? Json(*probe.video_duration_ms) : Json()}};
}

void remove_thumbs(const fs::path& video) {
    const auto folder = strips_folder();
    if (!folder) return;
    for (const fs::path& strip : base::entries_of(*folder))
        if (base::may_come_from(strip, video, kStemOtherwise)) base::remove_quietly(strip);
}

}  // namespace video_edit
