#include "video_export/video_graph.h"

#include <algorithm>
#include <cmath>

#include "ffmpeg/run_up.h"
#include "video_export/motion.h"

// Frames are counted, not timed: every branch is cut to its number of frames and stamped anew by that count.
namespace video_export {

namespace {

constexpr double kEndMarginSec = 0.3;   // a seek nearer to the end may find no frame
constexpr double kRoundingSec = 0.002;  // the page and some containers round times to milliseconds
constexpr double kWebcamLingersSec = 0.5;
constexpr int64_t kLeastBlurred = 6;  // pixels; the colours of a smaller area have no neighbours to blur with

std::string spot_mask_file(size_t index) {
    return fmt::format("spot-{}.png", index);
}

// A layout by its index, or the default view.
std::string webcam_file(const char* kind, std::optional<size_t> layout) {
    return layout ? fmt::format("webcam-{}-{}.png", kind, *layout) : fmt::format("webcam-{}.png", kind);
}

// How colours are coded. The source's are left alone, but for HDR: our pictures are coded like them and the
// result says so.
struct Matrix {
    const char *for_scale, *tag;
};
Matrix matrix_of(const ffmpeg::MediaProbe& source) {
    if (ffmpeg::is_hdr(source)) return {"bt709", "bt709:color_primaries=bt709:color_trc=bt709"};
    const bool guessed_by_players = source.color_space.empty() && source.height > 576;
    if (source.color_space == "bt709" || guessed_by_players) return {"bt709", "bt709"};
    if (source.color_space == "bt2020nc") return {"bt2020", "bt2020nc"};
    return {"bt601", "smpte170m"};
}

// A video that is read along the piece's stretches.
struct Footage {
    fs::path file;
    ffmpeg::Arguments options;
    double offset_sec;      // where it starts in the source
    double duration_sec;    // of its picture
    std::string size = "";  // a filter that gives all its pictures the same one
};

// The text always ends in the open chain of the picture so far, to which each step adds.
class GraphBuilder {
public:
    GraphBuilder(const Export& work, const Piece& piece, const ScriptFiles& scripts,
                 const base::CancelFlag& cancel)
        : work_(work),
          job_(work.job),
          piece_(piece),
          scripts_(scripts),
          cancel_(cancel),
          matrix_(matrix_of(work.probe)) {}

    ffmpeg::Graph build() {
        read_source();
        for (const BlurRun& run : job_.blur)
            if (touches_piece(run.frames)) blur(run);
        for (const SpotRun& run : job_.spot.runs)
            if (touches_piece(run.frames)) spotlight(run);
        zoom();
        put_on_stage();
        if (job_.chrome) draw_picture("chrome.png", job_.chrome->x, job_.chrome->y);
        for (const SpriteLayer& layer : sprite_layers(job_))
            if (shows_in_piece(layer.track)) draw_sprite(layer);
        draw_webcam();
        // The pieces of an animation keep all their colour for its one last encoding.
        graph_.add(",format={},setparams=colorspace={}[out]",
                   job_.format == Format::mp4 ? "yuv420p" : "yuv444p", matrix_.tag);
        return std::move(graph_);
    }

private:
    // ---- Chains

    // Closes the open chain; the answer is its label.
    std::string hold() {
        std::string label = new_label();
        graph_.add("{};", label);
        return label;
    }
    std::string new_label() { return fmt::format("[k{}]", labels_++); }

    // Opens a chain that shows a picture for ever. The filters come before the repeating, so they run once.
    void repeat_picture(const std::string& file, std::string_view filters) {
        graph_.add("[{}:v]{},loop=loop=-1:size=1:start=0,{}",
                   graph_.add_input(file, {"-framerate", std::to_string(job_.fps)}), filters, count_frames_);
    }
    std::string as_video() const { return fmt::format("scale=out_color_matrix={}", matrix_.for_scale); }

    void cut_out_with(const std::string& mask_file) {
        const std::string picture = hold();
        repeat_picture(mask_file, "format=rgba,alphaextract");
        const std::string mask = hold();
        graph_.add("{}{}alphamerge=shortest=1", picture, mask);
    }

    // Lays the open chain over that one.
    void lay_over(const std::string& below, int64_t x, int64_t y, std::string_view filter = "overlay") {
        const std::string above = hold();
        graph_.add("{}{}{}=x={}:y={}:format=yuv444:shortest=1", below, above, filter, x, y);
    }

    void take_commands(const std::string& branch) {
        if (auto script = scripts_.find(branch); script != scripts_.end())
            graph_.add(",sendcmd=f={}", script->second);
    }

    // ---- Reading

    // Each frame of the clip is the last one that the footage has shown by its moment, as in a player. So the
    // frames before the seek's target are kept, and the first and the last one stand in outside the footage.
    void read_stretch(const Footage& footage, const Stretch& stretch, double seek) {
        const double skip = stretch.start_sec - footage.offset_sec - seek + kRoundingSec;
        ffmpeg::Arguments options = footage.options;
        if (seek > 0) ffmpeg::append(options, {"-ss", fmt::format("{:.6f}", seek), "-noaccurate_seek"});
        graph_.add("[{}:v:0]settb=AVTB,tpad=stop_mode=clone:stop=-1,setpts=(PTS-({:.6f})/TB)/{:.9f}",
                   graph_.add_media(footage.file, ffmpeg::Part::picture, options), skip, stretch.speed);
        graph_.add(",fps={}:start_time=0:round=up,trim=end_frame={}{}", job_.fps, stretch.frames,
                   footage.size);
    }

    // Opens a chain of the piece's frames and one more, which lets the last one through the overlays.
    void read(const Footage& footage) {
        std::vector<double> places;
        for (const Stretch& stretch : piece_.stretches) {
            const double latest = footage.duration_sec - kEndMarginSec;
            places.push_back(std::min(stretch.start_sec - footage.offset_sec, latest));
        }
        const std::vector<double> seeks = ffmpeg::seek_targets(footage.file, places, cancel_);
        std::string stretches;
        for (size_t i = 0; i < seeks.size(); ++i) {
            read_stretch(footage, piece_.stretches[i], seeks[i]);
            stretches += hold();
        }
        graph_.add("{}concat=n={}:v=1:a=0,tpad=stop_mode=clone:stop=1,{}", stretches, piece_.stretches.size(),
                   count_frames_);
    }

    void read_source() {
        const ffmpeg::MediaProbe& probe = work_.probe;
        // In broadcast and disc streams the sound is some ms ahead. The editor's frames are counted from the
        // first one, and a cut between them would show one that it has removed.
        constexpr double kUsualLead = 0.1;
        const bool leads = ffmpeg::run_up_sec(work_.video) > 0 && probe.picture_late_sec < kUsualLead;
        // The pictures of a call in a browser grow and shrink with the line. The editor stretches them all.
        read({work_.video,
              {"-reinit_filter", "0"},
              leads ? -probe.picture_late_sec : 0,
              probe.video_duration_ms.value_or(probe.duration_ms) / 1000.0,
              fmt::format(",scale=w={}:h={}:flags=bicubic,setsar=1", probe.width, probe.height)});
        // The pictures around it are no HDR, nor are the encoders' 8 bits.
        graph_.add("{}", ffmpeg::usual_brightness(probe));
    }

    // ---- Areas of the source

    bool touches_piece(Frames run) const {
        return run.first < piece_.frames.end && run.end > piece_.frames.first;
    }

    std::string during(Frames run) const {
        return fmt::format("enable='between(n,{},{})'", std::max<int64_t>(run.first - piece_.frames.first, 0),
                           std::min(run.end, piece_.frames.end) - piece_.frames.first - 1);
    }

    // Opens a chain of the area alone; the answer is the label of the whole picture.
    std::string lift(const Rect& area) {
        const std::string whole = new_label(), copy = new_label();
        graph_.add(",split{0}{1};{1}crop={2}:{3}:{4}:{5}", whole, copy, area.w, area.h, area.x, area.y);
        return whole;
    }

    void blur(const BlurRun& run) {
        const auto& [frames, area, kind, size] = run;
        const std::string whole = lift(area);
        const int64_t side = std::min(area.w, area.h);
        if (kind == 0 && side >= kLeastBlurred) {
            // The colour planes are half as large, and a radius must be less than half of its plane.
            const int64_t luma = std::min(size, (side - 1) / 2);
            const int64_t chroma = std::max<int64_t>(std::min(size / 2, side / 4 - 1), 1);
            graph_.add(",boxblur=luma_radius={}:luma_power=2:chroma_radius={}:chroma_power=2:{}", luma,
                       chroma, during(frames));
        } else {
            const int64_t square = kind == 0 ? side : size;
            // In 4:2:0 four squares would share one colour. The first scale keeps this format to the area.
            graph_.add(",scale,format=yuv444p,scale={}:{}:flags=area,scale={}:{}:flags=neighbor",
                       (area.w + square - 1) / square, (area.h + square - 1) / square, area.w, area.h);
        }
        const std::string hidden = hold();
        graph_.add("{}{}overlay=x={}:y={}:{}", whole, hidden, area.x, area.y, during(frames));
    }

    void spotlight(const SpotRun& run) {
        graph_.add(",format=yuv420p");  // what the numbers for black and grey below are meant for
        const std::string whole = lift(run.area);
        if (run.mask >= 0) {
            graph_.add(",format=yuva420p");
            cut_out_with(spot_mask_file(run.mask));
        }
        const std::string bright = hold();
        graph_.add("{0}lutyuv=y=16+(val-16)*{1:.2f}:u=128+(val-128)*{1:.2f}:v=128+(val-128)*{1:.2f}:{2}",
                   whole, 1 - run.dim_percent / 100.0, during(run.frames));
        const std::string dimmed = hold();
        graph_.add("{}{}overlay=x={}:y={}:shortest=1:{}", dimmed, bright, run.area.x, run.area.y,
                   during(run.frames));
    }

    // ---- The stage

    void zoom() {
        take_commands(kVideoBranch);
        const Rect& crop = row_at(job_.camera, piece_.frames.first)->crop;
        // Without a filter between them the scale doesn't notice that the crop has another size.
        graph_.add(",crop@cam=w={}:h={}:x={}:y={}:exact=1,null,scale=w={}:h={}:flags=bicubic,setsar=1",
                   crop.w, crop.h, crop.x, crop.y, job_.content.w, job_.content.h);
    }

    void put_on_stage() {
        if (job_.mask_png) {
            graph_.add(",format=yuva444p");
            cut_out_with("mask.png");
        }
        if (!job_.backdrop_png && !job_.mask_png) return;
        const std::string content = hold();
        if (job_.backdrop_png)
            repeat_picture("bg.png", as_video() + ",format=yuv444p");
        else
            graph_.add("color=c=black:s={}x{}:r={},format=yuv444p", job_.stage.w, job_.stage.h, job_.fps);
        const std::string backdrop = hold();
        graph_.add("{}null", content);
        lay_over(backdrop, job_.content.x, job_.content.y);
    }

    void draw_picture(const std::string& file, int64_t x, int64_t y, std::string_view ending = {}) {
        const std::string below = hold();
        repeat_picture(file, fmt::format("format=rgba,{},format=yuva444p", as_video()));
        graph_.add("{}", ending);
        lay_over(below, x, y);
    }

    bool shows_in_piece(const SpriteTrack& track) const {
        return std::any_of(row_at(track, piece_.frames.first),
                           std::next(row_at(track, piece_.frames.end - 1)),
                           [&](const SpriteRow& row) { return row.x < job_.stage.w; });
    }

    void draw_sprite(const SpriteLayer& layer) {
        const SpriteRow& row = *row_at(layer.track, piece_.frames.first);
        const std::string below = hold();
        repeat_picture(layer.file, "format=rgba");
        take_commands(layer.name);
        graph_.add(
            ",colorchannelmixer@{0}=aa={1:.4f},scale@{0}=w={2}:h={2}:flags=bilinear:out_color_matrix={3}",
            layer.name, row.alpha, row.side, matrix_.for_scale);
        lay_over(below, row.x, row.y, "overlay@" + layer.name);
    }

    // ---- The webcam: one view for the whole piece

    void draw_webcam() {
        auto run = std::ranges::find_if(job_.webcam_runs,
                                        [&](const auto& run) { return touches_piece(run.frames); });
        if (run == job_.webcam_runs.end()) {
            if (job_.webcam) draw_view(*job_.webcam, std::nullopt);
        } else if (run->view >= 0) {
            draw_view(job_.webcam_layouts[run->view], run->view);
        }
    }

    // A camera may have been unplugged before the recording ended.
    int64_t frames_with_webcam() const {
        const double end_sec = work_.webcam->offset_sec + work_.webcam->duration_sec + kWebcamLingersSec;
        int64_t frames = 0;
        for (const Stretch& stretch : piece_.stretches) {
            const double left = std::floor((end_sec - stretch.start_sec) * job_.fps / stretch.speed);
            if (left < stretch.frames) return frames + static_cast<int64_t>(std::max(left, 0.0));
            frames += stretch.frames;
        }
        return frames;
    }

    void draw_view(const WebcamView& view, std::optional<size_t> layout) {
        const int64_t frames = frames_with_webcam();
        if (frames == 0) return;
        const std::string ending =
            frames == piece_.length()
                ? ""
                : fmt::format(",trim=end_frame={},tpad=stop_mode=add:stop=-1:color=black@0,{}", frames,
                              count_frames_);
        const Rect &crop = view.crop, &place = view.place;
        const WebcamSource& webcam = *work_.webcam;
        const std::string below = hold();
        read({webcam.file, {"-f", "mp4"}, webcam.offset_sec, webcam.duration_sec});
        graph_.add(",crop={}:{}:{}:{},scale={}:{}:flags=bicubic,setsar=1,format=rgba", crop.w, crop.h, crop.x,
                   crop.y, place.w, place.h);
        cut_out_with(webcam_file("mask", layout));
        graph_.add("{},{}", ending, as_video());
        lay_over(below, place.x, place.y);
        if (view.ring_png) draw_picture(webcam_file("ring", layout), place.x, place.y, ending);
    }

    const Export& work_;
    const ExportJob& job_;
    const Piece& piece_;
    const ScriptFiles& scripts_;
    const base::CancelFlag& cancel_;
    const Matrix matrix_;
    const std::string count_frames_ = fmt::format("settb=1/{},setpts=N", job_.fps);
    ffmpeg::Graph graph_;
    int labels_ = 0;
};

}  // namespace

std::map<std::string, std::string_view> picture_files(const ExportJob& job) {
    std::map<std::string, std::string_view> files;
    auto add_view = [&](const WebcamView& view, std::optional<size_t> layout) {
        files[webcam_file("mask", layout)] = view.mask_png;
        if (view.ring_png) files[webcam_file("ring", layout)] = *view.ring_png;
    };
    if (job.backdrop_png) files["bg.png"] = *job.backdrop_png;
    if (job.chrome) files["chrome.png"] = job.chrome->png;
    if (job.mask_png) files["mask.png"] = *job.mask_png;
    for (const SpriteLayer& layer : sprite_layers(job)) files[layer.file] = layer.png;
    if (job.webcam) add_view(*job.webcam, std::nullopt);
    for (size_t i = 0; i < job.webcam_layouts.size(); ++i) add_view(job.webcam_layouts[i], i);
    for (size_t i = 0; i < job.spot.masks.size(); ++i) files[spot_mask_file(i)] = job.spot.masks[i];
    return files;
}

ffmpeg::Graph build_video_graph(const Export& work, const Piece& piece, const ScriptFiles& scripts,
                                const base::CancelFlag& cancel) {
    return GraphBuilder(work, piece, scripts, cancel).build();
}

}  // namespace video_export
