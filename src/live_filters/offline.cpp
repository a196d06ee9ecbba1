#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "ffmpeg/graph.h"
#include "ffmpeg/work_files.h"
#include "live_filters/live_filters.h"
#include "live_filters/sound_format.h"
#include "vst_host/vst_host.h"

namespace live_filters {

namespace {

using Outcome = std::expected<void, RenderFailure>;

std::unexpected<RenderFailure> failure(base::Error error) {
    return std::unexpected(RenderFailure{std::move(error)});
}

std::unexpected<RenderFailure> failure_at(const AudioFilter& filter, std::string text, bool crashed = false) {
    return std::unexpected(RenderFailure{{std::move(text)}, filter.id, crashed});
}

std::unexpected<RenderFailure> cancelled() {
    return failure(base::fail_cancelled().error());
}

bool needs_denoise_model(const AudioFilter& filter) {
    const auto* noise = std::get_if<Noise>(&filter.effect);
    return noise && !noise->speex;
}

ffmpeg::Arguments stretch_of(const TrackSource& source) {
    if (!source.start_ms) return {};
    return ffmpeg::sound_from(source.file, static_cast<double>(*source.start_ms) / 1000,
                              static_cast<double>(source.length_ms) / 1000);
}

void read_source(ffmpeg::Graph& graph, const TrackSource& source) {
    ffmpeg::Arguments options = ffmpeg::kOneForm;
    ffmpeg::append(options, stretch_of(source));
    graph.add("[{}:a:{}]{}{}", graph.add_media(source.file, ffmpeg::Part::sound, options), source.stream,
              source.mono ? "pan=stereo|c0=c0|c1=c0," : "", ffmpeg::kInStep);
}

// Each step reads the file of the one before, which is deleted then: there are never more than two.
class Renderer {
public:
    Renderer(const OfflineRender& render, const ffmpeg::FfmpegControl& control)
        : render_(render), control_(control), steps_(split_runs(render.chain)) {}

    std::expected<std::string, RenderFailure> run() {
        Outcome outcome = place_denoise_model();
        // Only the converter reads media files.
        if (outcome && (steps_.empty() || steps_.front().front().plugin())) outcome = run_step({}, "src");
        for (; outcome && done_ < steps_.size(); ++done_)
            outcome = run_step(steps_[done_], std::to_string(done_));
        if (!outcome) return std::unexpected(std::move(outcome.error()));
        return latest_;
    }

private:
    Outcome place_denoise_model() const {
        if (std::ranges::none_of(render_.chain, needs_denoise_model)) return {};
        // Without a model it is the filter's step that fails, and says so.
        auto folder = ensure_denoise_model();
        auto model = folder ? base::read_file(*folder / kDenoiseModel) : base::pass(folder);
        auto written = ffmpeg::write_work_file(render_.folder, kDenoiseModel, model.value_or(""));
        return written ? Outcome() : failure(written.error());
    }

    Outcome run_step(FilterStep step, const std::string& name) {
        const std::string output = fmt::format("trk-{}-{}.f32", render_.track, name);
        const bool is_plugin = !step.empty() && step.front().plugin();
        Outcome outcome = is_plugin ? run_plugin(step.front(), output) : run_converter(step, name, output);
        if (!outcome) return outcome;
        report(step, 1);
        if (!latest_.empty()) base::remove_quietly(render_.folder / latest_);
        latest_ = output;
        return {};
    }

    // For sound that changes its form midway.
    ffmpeg::FfmpegOutcome make_even(const std::string& file) const {
        ffmpeg::Graph graph;
        graph.add_media(render_.source.file, ffmpeg::Part::sound, stretch_of(render_.source));
        auto arguments = graph.arguments(render_.converter, render_.folder, "");
        ffmpeg::append(*arguments, ffmpeg::in_one_form({render_.source.stream}, kSampleRate));
        // What was read before the place would have time stamps below 0, which this container can't hold.
        if (render_.source.start_ms)
            ffmpeg::append(*arguments, {"-ss", "0", "-t", ffmpeg::seconds_text(render_.source.length_ms)});
        arguments->push_back(ffmpeg::file_url(file));
        return ffmpeg::run_with_progress(render_.converter, render_.folder, *arguments, control_);
    }

    Outcome run_converter(FilterStep step, const std::string& name, const std::string& output) {
        ffmpeg::Graph graph;
        if (latest_.empty() && even_.empty())
            read_source(graph, render_.source);
        else if (latest_.empty())
            graph.add("[{}:a]{}", graph.add_input(even_, ffmpeg::kOneFormInput), ffmpeg::kInStep);
        else
            graph.add("[{}:a]anull", graph.add_input(latest_, raw_options()));
        graph.add("[src];{}", ffmpeg_graph(step));
        auto arguments = graph.arguments(render_.converter, render_.folder,
                                         fmt::format("f-{}-{}.txt", render_.track, name));
        if (!arguments) return failure(arguments.error());
        ffmpeg::append(*arguments,
                       {"-map", "[o]", "-c:a", "pcm_f32le", "-f", "f32le", ffmpeg::file_url(output)});
        const double total_us = static_cast<double>(std::max<uint64_t>(render_.source.length_ms, 1)) * 1000;
        auto ran = ffmpeg::run_with_progress(
            render_.converter, render_.folder, *arguments, control_, [&](uint64_t, uint64_t time_us) {
                report(step, std::min(static_cast<double>(time_us) / total_us, 1.0));
            });
        if (ran.kind == ran.failed && ffmpeg::export_error_text(ran.text) == ffmpeg::kSoundChanges) {
            const std::string even = fmt::format("trk-{}.nut", render_.track);
            const base::ScopeGuard tidy([&] { base::remove_quietly(render_.folder / even); });
            ran = make_even(even);
            if (ran.kind == ran.finished) {
                even_ = even;
                return run_converter(step, name, output);
            }
        }
        if (ran.kind == ran.finished) return {};
        if (ran.kind == ran.cancelled) return cancelled();
        if (ran.kind == ran.not_started) return failure({ffmpeg::kConverterMissing});

        base::log_warn("фильтры звука ({}) не прошли: {}", render_.track, base::first_chars(ran.text, 600));
        std::string sentence = ffmpeg::export_error_text(ran.text);
        if (sentence != ffmpeg::kConverterFailed || step.empty()) return failure({std::move(sentence)});
        return failure_at(step.front(), "Фильтры звука не сработали. Подробности — в журнале.");
    }

    Outcome run_plugin(const AudioFilter& filter, const std::string& output) const {
        if (!ffmpeg::watch_status_loop(control_)) return cancelled();
        const Plugin& plugin = *filter.plugin();
        const fs::path input = render_.folder / latest_;
        const uint64_t seconds = base::size_of(input) / (kSampleRate * kFrameBytes);
        auto ran = vst_host::run_host_job({
            .arguments = {"render", plugin.path, plugin.cid,
                          vst_host::state_argument(render_.anchor, filter.id), input,
                          render_.folder / output},
            .time_limit = std::chrono::seconds(120 + 2 * seconds),
            .cancel = control_.cancel,
            .on_progress =
                [&](double fraction) {
                    report({&filter, 1}, fraction);
                },
        });
        if (!ran && ran.error().cancelled()) return cancelled();
        if (ran && ran->done) return {};
        if (auto error = ran ? ran->error : ran.error().text)
            return failure_at(filter, fmt::format("Плагин «{}» не сработал: {}", plugin.name, *error));
        base::log_warn("фильтры звука: плагин {} ({}) упал: {}", plugin.name, render_.track,
                       vst_host::crash_text(ran->status));
        return failure_at(filter, fmt::format("Плагин «{}» упал при обработке звука.", plugin.name), true);
    }

    // Decoding for a plug-in has no share of its own: the progress would have to go back after it.
    void report(FilterStep step, double fraction) const {
        if (!render_.on_progress || (step.empty() && !steps_.empty())) return;
        render_.on_progress((static_cast<double>(done_) + fraction) / std::max<double>(steps_.size(), 1));
    }

    const OfflineRender& render_;
    const ffmpeg::FfmpegControl& control_;
    const std::vector<FilterChain> steps_;
    size_t done_ = 0;
    std::string latest_;  // name of the last step's output
    std::string even_;    // that of the source in one form, when it had to be made
};

}  // namespace

std::expected<std::string, RenderFailure> render_offline(const OfflineRender& render,
                                                         const ffmpeg::FfmpegControl& control) {
    return Renderer(render, control).run();
}

}  // namespace live_filters
