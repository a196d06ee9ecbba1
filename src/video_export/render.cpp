#include "video_export/render.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <numeric>

#include "base/disk.h"
#include "base/log.h"
#include "base/threads.h"
#include "ffmpeg/work_files.h"
#include "video_export/motion.h"
#include "video_export/pieces.h"
#include "video_export/sound.h"
#include "video_export/video_graph.h"
#include "video_export/webp.h"

namespace video_export {

namespace {

using ffmpeg::Arguments;

// Of the whole time; the last conversion takes the rest.
struct Shares {
    double pieces = 0, filters = 0, mix = 0, palette = 0;
};

Shares shares_of(Format format, const std::vector<SoundTrack>& tracks) {
    if (format == Format::gif) return {.pieces = 0.60, .palette = 0.12};
    if (format == Format::webp) return {.pieces = 0.45};
    if (tracks.empty()) return {.pieces = 0.94};
    if (std::ranges::none_of(tracks, &SoundTrack::filter_steps)) return {.pieces = 0.88, .mix = 0.05};
    return {.pieces = 0.72, .filters = 0.16, .mix = 0.04};
}

std::string piece_file(size_t number) {
    return fmt::format("v{:04}.mp4", number);
}

// The converter can end well and have written too little.
Result<> expect_frames(std::string_view file, std::optional<uint64_t> found, int64_t wanted) {
    if (found && std::cmp_equal(*found, wanted)) return {};
    base::log_warn("выгрузка: в {} кадров {} вместо {}", file, found.value_or(0), wanted);
    return base::fail_text(ffmpeg::kConverterFailed);
}

class Renderer {
public:
    Renderer(const Export& work, const Workshop& shop, const Report& report)
        : work_(work), job_(work.job), shop_(shop), report_(report) {}

    Result<fs::path> run(const std::vector<ffmpeg::Encoder>& encoders) {
        const Shares shares = shares_of(job_.format, tracks_);
        report_(0);
        Result<> done = write_pictures();
        if (done) done = make_picture_and_sound(encoders, shares);
        if (done) done = write_piece_list();
        if (done && job_.format == Format::gif) done = make_palette(stage(shares.palette));
        if (done) done = finish(stage(1 - planned_));
        if (!done) return base::pass(done);
        // They make room for a copy to another folder of this disk.
        for (size_t i = 0; i < pieces_.size(); ++i) base::remove_quietly(shop_.folder / piece_file(i));
        return shop_.folder / result_;
    }

    std::optional<FailedFilter> blamed;

private:
    // What each stage has done adds up: some run side by side.
    Report stage(double share) {
        std::lock_guard lock(mutex_);
        planned_ += share;
        return [this, share, &done = done_.emplace_back()](double fraction) {
            std::lock_guard lock(mutex_);
            done = share * std::clamp(fraction, 0.0, 1.0);
            report_(std::accumulate(done_.begin(), done_.end(), 0.0));
        };
    }

    // The sound is encoded on one processor, the picture leaves one free.
    Result<> make_picture_and_sound(const std::vector<ffmpeg::Encoder>& encoders, const Shares& shares) {
        // When one side fails, the other has nothing left to do.
        auto settle = [&](Result<> side) {
            if (!side) shop_.control.cancel.set();
            return side;
        };
        Result<> picture, sound = base::fail_text(base::kInternalError);
        {
            auto thread = base::spawn("kv-export-sound", [&] { sound = settle(make_sound(shares)); });
            if (!thread) return base::pass(thread);
            picture = settle(encode_picture(encoders, stage(shares.pieces)));
        }
        return picture || (picture.error().cancelled() && !sound) ? sound : picture;
    }

    Result<> write_pictures() const {
        for (const auto& [name, bytes] : picture_files(job_))
            if (auto written = ffmpeg::write_work_file(shop_.folder, name, bytes); !written) return written;
        return {};
    }

    // ---- The picture

    // Pieces of two encoders can't be joined, so the next one starts from the beginning.
    Result<> encode_picture(const std::vector<ffmpeg::Encoder>& encoders, const Report& report) const {
        Result<> encoded;
        for (const ffmpeg::Encoder& encoder : encoders) {
            encoded = {};
            for (size_t i = 0; encoded && i < pieces_.size(); ++i) encoded = encode_piece(i, encoder, report);
            if (encoded)
                base::log_info("выгрузка: {} кусков, кодировщик {}, распаковка на процессоре", pieces_.size(),
                               encoder.name);
            if (encoded || encoded.error().text != ffmpeg::kConverterFailed) break;
        }
        return encoded;
    }

    Result<ScriptFiles> write_scripts(size_t number) const {
        ScriptFiles files;
        for (const auto& [branch, text] : command_scripts(job_, pieces_[number].frames)) {
            files[branch] = fmt::format("c{:04}-{}.cmd", number, branch);
            if (auto written = ffmpeg::write_work_file(shop_.folder, files[branch], text); !written)
                return base::pass(written);
        }
        return files;
    }

    Result<> encode_piece(size_t number, const ffmpeg::Encoder& encoder, const Report& report) const {
        const Piece& piece = pieces_[number];
        auto scripts = write_scripts(number);
        if (!scripts) return base::pass(scripts);
        Arguments output = {
            "-map",      "[out]", "-frames:v", std::to_string(piece.length()), "-an", "-sn", "-dn",
            "-fps_mode", "cfr",   "-r",        std::to_string(job_.fps)};
        ffmpeg::append(output, encoder.arguments);
        ffmpeg::append(
            output, {"-g", std::to_string(2 * job_.fps), "-f", "mp4", ffmpeg::file_url(piece_file(number))});
        auto frames = shop_.convert(build_video_graph(work_, piece, *scripts, shop_.control.cancel),
                                    fmt::format("g{:04}.txt", number), output,
                                    fmt::format("кусок {} ({}) не закодировался", number, encoder.name),
                                    [&](uint64_t done, uint64_t) {
                                        report(static_cast<double>(piece.frames.first + done) / job_.frames);
                                    });
        if (!frames) return base::pass(frames);
        return expect_frames(piece_file(number), *frames, piece.length());
    }

    // A piece's own length is rounded to milliseconds: over many joints the picture would fall behind the
    // sound.
    Result<> write_piece_list() const {
        auto us_at = [&](int64_t frame) { return frame * 1'000'000 / job_.fps; };
        std::string list;
        for (size_t i = 0; i < pieces_.size(); ++i)
            list += fmt::format("file '{}'\nduration {}us\n", piece_file(i),
                                us_at(pieces_[i].frames.end) - us_at(pieces_[i].frames.first));
        return ffmpeg::write_work_file(shop_.folder, "list.txt", list);
    }

    // ---- The sound

    bool has_sound() const { return !tracks_.empty() || !job_.music.empty(); }

    Result<> make_sound(const Shares& shares) {
        if (!has_sound()) return {};
        Result<> done = filter_tracks(stage(shares.filters));
        const Report report = stage(shares.mix);
        const Report mixing = share_of(report, 0, 0.5);
        if (done && !tracks_.empty()) done = render_sound(shop_, job_.segments, tracks_, mixing);
        if (!done && done.error().text == ffmpeg::kSoundChanges) {
            // No stretch can be read by itself then.
            for (SoundTrack& track : tracks_) {
                track.filter_steps = std::max<size_t>(track.filter_steps, 1);
                track.source.surround = true;
            }
            base::remove_quietly(shop_.folder / kMixFile);
            done = filter_tracks([](double) {});
            if (done) done = render_sound(shop_, job_.segments, tracks_, mixing);
        }
        if (done) done = encode_sound(shop_, job_, !tracks_.empty(), share_of(report, 0.5, 0.5));
        return done;
    }

    Result<> filter_tracks(const Report& report) {
        double steps = 0, done = 0;
        for (const SoundTrack& track : tracks_) steps += track.filter_steps;
        for (SoundTrack& track : tracks_) {
            if (track.filter_steps == 0 || !track.rendered.empty()) continue;
            auto file = live_filters::render_offline(
                {shop_.converter, shop_.folder, track.source, track.chain, work_.anchor, track.name,
                 share_of(report, done / steps, track.filter_steps / steps)},
                shop_.control);
            if (!file) return blame(track, file.error());
            track.rendered = *file;
            done += track.filter_steps;
        }
        return {};
    }

    Result<> blame(const SoundTrack& track, const live_filters::RenderFailure& failure) {
        if (!failure.filter_id.empty()) blamed = {track.name, failure.filter_id, failure.plugin_crashed};
        return std::unexpected(failure.error);
    }

    // ---- The pieces become one file

    ffmpeg::Graph joined_pieces() const {
        ffmpeg::Graph graph;
        graph.add_input("list.txt", {"-reinit_filter", "0", "-f", "concat"});
        return graph;
    }

    Result<> join(const ffmpeg::Graph& graph, const std::string& script, Arguments output,
                  const std::string& file, const Report& report) const {
        output.push_back(ffmpeg::file_url(file));
        auto ran =
            shop_.convert(graph, script, output, "склейка не прошла", [&](uint64_t frames, uint64_t us) {
                report(std::max(static_cast<double>(frames) / job_.frames, us / 1000.0 / job_.length_ms));
            });
        if (!ran) return base::pass(ran);
        return {};
    }

    // The palette is written at the very end: an output of nothing tells how far it is.
    Result<> make_palette(const Report& report) const {
        ffmpeg::Graph graph = joined_pieces();
        graph.add("[0:v]split[n][c];[c]palettegen=stats_mode=diff[p]");
        return join(
            graph, "pg.txt",
            {"-map", "[n]", "-f", "null", "-", "-map", "[p]", "-update", "1", "-c:v", "png", "-f", "image2"},
            "palette.png", report);
    }

    Result<> make_gif(const Report& report) const {
        ffmpeg::Graph graph = joined_pieces();
        graph.add("[0:v][{}:v]paletteuse=dither=bayer:diff_mode=rectangle[g]",
                  graph.add_input("palette.png"));
        return join(graph, "pu.txt",
                    {"-map", "[g]", "-frames:v", std::to_string(job_.frames), "-r", std::to_string(job_.fps),
                     "-loop", "0", "-f", "gif"},
                    result_, report);
    }

    // The encoder for whole animations leaves out whatever differs little from the frame before, so slow
    // changes leave traces that stay. This one leaves out only squares that are equal; their edges may show
    // as faint lines, hence large ones. It takes no colours but those coded in the old way.
    Result<> make_webp(const Report& report) const {
        Arguments output = {"-map", "0:v:0", "-r", std::to_string(job_.fps), "-vf"};
        ffmpeg::append(output, {"scale=out_color_matrix=bt601:flags=accurate_rnd", "-c:v", "libwebp",
                                "-cr_threshold", "1"});
        ffmpeg::append(output, {"-cr_size", "128", "-compression_level", "2", "-quality", "70"});
        ffmpeg::append(output, {"-loop", "0", "-f", "webp"});
        return join(joined_pieces(), {}, output, result_, report);
    }

    Result<> make_mp4(const Report& report) const {
        ffmpeg::Graph graph = joined_pieces();
        Arguments output = {"-map", "0:v:0"};
        if (has_sound()) ffmpeg::append(output, {"-map", fmt::format("{}:a:0", graph.add_input(kSoundFile))});
        ffmpeg::append(output, {"-c", "copy", "-movflags", "+faststart", "-f", "mp4"});
        return join(graph, {}, output, result_, report);
    }

    Result<> finish(const Report& report) const {
        const Result<> made = job_.format == Format::mp4   ? make_mp4(report)
                              : job_.format == Format::gif ? make_gif(report)
                                                           : make_webp(report);
        if (!made) return made;
        auto frames = job_.format == Format::webp
                          ? count_webp_frames(shop_.folder / result_)
                          : ffmpeg::count_frames(shop_.folder / result_, shop_.control.cancel);
        if (shop_.control.cancel.is_set()) return base::fail_cancelled();
        return expect_frames(result_, frames, job_.frames);
    }

    const Export& work_;
    const ExportJob& job_;
    const Workshop& shop_;
    const Report& report_;
    const std::vector<Piece> pieces_ = plan_pieces(job_);
    std::vector<SoundTrack> tracks_ = plan_sound(work_);
    const std::string result_ = fmt::format("out.{}", extension_of(job_.format));
    std::mutex mutex_;
    std::deque<double> done_;  // by each stage, of the whole
    double planned_ = 0;       // what these stages have in all
};

}  // namespace

std::vector<ffmpeg::Encoder> encoders_for(const ExportJob& job) {
    const std::string threads = ffmpeg::encoder_threads();
    if (job.format != Format::mp4)
        return {{"libx264 без потерь",
                 {"-c:v", "libx264", "-preset", "ultrafast", "-qp", "0", "-pix_fmt", "yuv444p", "-threads",
                  threads}}};
    return ffmpeg::h264_encoders(20, {"-preset", "veryfast", "-profile:v", "high"});
}

Rendered render(const Export& work, const Workshop& shop, const std::vector<ffmpeg::Encoder>& encoders,
                const Report& report) {
    Renderer renderer(work, shop, report);
    auto file = renderer.run(encoders);
    return {std::move(file), renderer.blamed};
}

}  // namespace video_export
