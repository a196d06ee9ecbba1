#include "video_export/sound.h"

#include <algorithm>
#include <fstream>
#include <numbers>
#include <span>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "ffmpeg/work_files.h"
#include "live_filters/sound_format.h"

namespace video_export {

namespace {

using ffmpeg::seconds_text;

constexpr int64_t kSamplesPerMs = 48, kBytesPerMs = 4 * kSamplesPerMs;
constexpr size_t kSegmentsInChunk = 16;
constexpr int64_t kRunUpMs = 100, kRunOutMs = 500;    // the decoder's first samples after a seek are wrong
constexpr int64_t kLongestFade = 10 * kSamplesPerMs;  // against clicks at cuts
constexpr const char* kAsMix = "aformat=sample_fmts=s16:sample_rates=48000:channel_layouts=stereo";
// The converter would make all quieter, so that nothing can ever be too loud: films lost 11 dB of their
// speech.
constexpr const char* kSurround =
    "aformat=sample_fmts=fltp:channel_layouts=stereo,alimiter=limit=0.95:level=0:latency=1,";
constexpr const char* kAsFloats = "aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=stereo";

// The streams of a recording with separate sides.
constexpr size_t kMixStream = 0, kSysStream = 1, kMicStream = 2;

ffmpeg::Arguments stretch_options(int64_t from_ms, int64_t length_ms) {
    return {"-ss", seconds_text(from_ms), "-t", seconds_text(length_ms + kRunOutMs)};
}

std::string cut_to(int64_t samples) {
    return fmt::format("apad=whole_len={0},atrim=end_sample={0}", samples);
}

// ---- The plan

SoundTrack track_of(const Export& work, const char* name, size_t stream, int64_t percent,
                    const live_filters::FilterChain& chain) {
    return {name,
            {.file = work.video,
             .stream = stream,
             .mono = work.probe.audio_channels[stream] == 1,
             .length_ms = work.probe.duration_ms,
             .surround = work.probe.audio_channels[stream] > 2},
            percent / 100.0,
            chain,
            live_filters::split_runs(chain).size()};
}

SoundTrack mic_track(const Export& work) {
    SoundTrack mic = track_of(work, "mic", kMicStream, work.job.volume.mic, work.job.filters.mic);
    if (!work.clean_mic) return mic;
    mic.source = {*work.clean_mic, 0, true, work.probe.duration_ms};
    mic.filter_steps = std::max<size_t>(mic.filter_steps, 1);
    return mic;
}

bool is_untouched(const SoundTrack& track) {
    return track.level == 1 && track.filter_steps == 0;
}

// ---- The mix

// One filter keeps the pitch up to twice the speed.
std::string tempo_filters(const Segment& segment) {
    std::string filters;
    double speed = static_cast<double>(segment.source_ms()) / segment.out_ms;
    for (; speed >= 1.999999999; speed /= 2) filters += "atempo=2,";
    if (speed > 1.000001) filters += fmt::format("atempo={:.6f},", speed);
    return filters;
}

// Leaves the chain of one segment's sound open.
void add_segment(ffmpeg::Graph& graph, const Segment& segment, size_t number,
                 const std::vector<SoundTrack>& tracks) {
    const int64_t run_up = std::min(segment.from_ms, kRunUpMs);
    const ffmpeg::Arguments stretch = stretch_options(segment.from_ms - run_up, run_up + segment.source_ms());
    const int64_t samples = segment.out_ms * kSamplesPerMs, fade = std::min(samples / 2, kLongestFade);
    const bool is_single = tracks.size() == 1 && tracks[0].level == 1;

    std::optional<size_t> video;  // one input for all tracks that are read from it
    std::string mixed;
    for (const SoundTrack& track : tracks) {
        if (track.rendered.empty()) {
            if (!video) {
                ffmpeg::Arguments options = ffmpeg::kOneForm;
                ffmpeg::append(options,
                               ffmpeg::sound_from(
                                   track.source.file, static_cast<double>(segment.from_ms - run_up) / 1000,
                                   static_cast<double>(run_up + segment.source_ms() + kRunOutMs) / 1000));
                video = graph.add_media(track.source.file, ffmpeg::Part::sound, options);
            }
            graph.add("[{}:a:{}]{}{},", *video, track.source.stream,
                      track.source.mono ? "pan=stereo|c0=c0|c1=c0," : "", ffmpeg::kInStep);
        } else {
            ffmpeg::Arguments options = live_filters::raw_options();
            ffmpeg::append(options, stretch);
            graph.add("[{}:a:0]", graph.add_input(track.rendered, options));
        }
        graph.add("{}{},atrim=start_sample={},asetpts=N/SR/TB,{}", track.source.surround ? kSurround : "",
                  kAsMix, run_up * kSamplesPerMs, tempo_filters(segment));
        if (segment.mute || !is_single) graph.add("volume={:.2f},", segment.mute ? 0 : track.level);
        graph.add("{0},afade=t=in:start_sample=0:nb_samples={1},afade=t=out:start_sample={2}:nb_samples={1}",
                  cut_to(samples), fade, samples - fade);
        if (is_single) return;
        const std::string label = fmt::format("[a{}{}]", number, track.name);
        graph.add("{};", label);
        mixed += label;
    }
    graph.add("{}amix=inputs={}:normalize=0,alimiter=limit=0.95:latency=1,{},{}", mixed, tracks.size(),
              kAsMix, cut_to(samples));
}

Result<fs::path> render_chunk(const Workshop& shop, std::span<const Segment> segments, size_t number,
                              const std::vector<SoundTrack>& tracks) {
    ffmpeg::Graph graph;
    for (size_t i = 0; i < segments.size(); ++i) {
        add_segment(graph, segments[i], i, tracks);
        graph.add("[a{}];", i);
    }
    graph.add("{}concat=n={}:v=0:a=1[aout]", ffmpeg::labels("[a{}]", segments.size()), segments.size());
    const std::string file = fmt::format("a{:04}.pcm", number);
    auto ran = shop.convert(graph, fmt::format("a{:04}.txt", number),
                            {"-map", "[aout]", "-c:a", "pcm_s16le", "-f", "s16le", ffmpeg::file_url(file)},
                            "звук не собрался");
    if (!ran) return base::pass(ran);
    if (!base::is_regular_file(shop.folder / file)) return base::fail_text(ffmpeg::kConverterFailed);
    return shop.folder / file;
}

// Whatever the chunk holds, it takes exactly its time: else all that follows would be out of step.
Result<> append_chunk(const fs::path& mix, const fs::path& chunk, uint64_t bytes) {
    if (uint64_t held = base::size_of(chunk); held < bytes)
        base::log_warn("выгрузка: звука меньше на {} байт — тишина", bytes - held);
    std::error_code failure;
    fs::resize_file(chunk, bytes, failure);
    if (!failure && !base::is_regular_file(mix)) {
        fs::rename(chunk, mix, failure);
    } else if (!failure) {
        std::ofstream stream(mix, std::ios::binary | std::ios::app);
        stream << std::ifstream(chunk, std::ios::binary).rdbuf() << std::flush;
        if (!stream) failure = std::make_error_code(std::errc::no_space_on_device);
    }
    base::remove_quietly(chunk);
    if (failure) return base::fail_text(ffmpeg::kDiskFull);
    return {};
}

// ---- Music

// Leaves the chain of one block open.
void add_music_block(ffmpeg::Graph& graph, const Music& block) {
    const int64_t samples = block.len_ms * kSamplesPerMs;
    const int64_t fade_in = std::min(samples, block.fade_in_ms * kSamplesPerMs);
    const int64_t fade_out = std::min(samples, block.fade_out_ms * kSamplesPerMs);
    graph.add(
        "[{}:a:0]{},atrim=end_sample={},asetpts=N/SR/TB,{},volume={:.2f}",
        graph.add_media(block.file, ffmpeg::Part::sound, stretch_options(block.offset_ms, block.len_ms)),
        kAsFloats, samples, cut_to(samples), block.volume / 100.0);
    if (fade_in > 0) graph.add(",afade=t=in:start_sample=0:nb_samples={}", fade_in);
    if (fade_out > 0) graph.add(",afade=t=out:start_sample={}:nb_samples={}", samples - fade_out, fade_out);
    graph.add(",adelay=delays={}:all=1", block.at_ms);
}

void build_music_graph(ffmpeg::Graph& graph, const ExportJob& job, std::optional<size_t> voice) {
    std::string mixed = ffmpeg::labels("[md{}]", job.music.size());
    if (voice) {
        // One copy is heard, and one steers each block that gives way.
        const size_t copies = 1 + std::ranges::count_if(job.music, &Music::duck);
        graph.add("[{}:a]{},asplit={}{};", *voice, kAsFloats, copies, ffmpeg::labels("[vo{}]", copies));
        mixed = "[vo0]" + mixed;
    }
    for (size_t i = 0, copy = 1; i < job.music.size(); ++i) {
        add_music_block(graph, job.music[i]);
        if (voice && job.music[i].duck)
            graph.add("[mu{0}];[mu{0}][vo{1}]sidechaincompress=threshold=0.03:ratio=6:attack=20:release=400",
                      i, copy++);
        graph.add("[md{}];", i);
    }
    graph.add("{}amix=inputs={}:normalize=0:duration={}:dropout_transition=0,{}[aout]", mixed,
              job.music.size() + voice.has_value(), voice ? "first" : "longest",
              cut_to(job.length_ms * kSamplesPerMs));
}

}  // namespace

std::vector<SoundTrack> plan_sound(const Export& work) {
    const ExportJob& job = work.job;
    const std::vector<uint32_t>& channels = work.probe.audio_channels;
    if (channels.empty() || job.audio == Audio::none) return {};
    if (!work.has_sides) return {track_of(work, "mix", kMixStream, job.volume.mix, job.filters.mix)};

    SoundTrack sys = track_of(work, "sys", kSysStream, job.volume.sys, job.filters.sys),
               mic = mic_track(work);
    if (job.audio == Audio::sys) return {sys};
    if (job.audio == Audio::mic) return {mic};
    if (is_untouched(sys) && is_untouched(mic)) return {track_of(work, "mix", kMixStream, 100, {})};
    // In both ears it would be louder than in the recording's own mix.
    if (channels[kMicStream] == 1) mic.level /= std::numbers::sqrt2;
    return {sys, mic};
}

Result<> render_sound(const Workshop& shop, const std::vector<Segment>& segments,
                      const std::vector<SoundTrack>& tracks, const Report& report) {
    for (size_t first = 0; first < segments.size(); first += kSegmentsInChunk) {
        const auto chunk =
            std::span(segments).subspan(first, std::min(kSegmentsInChunk, segments.size() - first));
        auto file = render_chunk(shop, chunk, first / kSegmentsInChunk, tracks);
        if (!file) return base::pass(file);
        uint64_t bytes = 0;
        for (const Segment& segment : chunk) bytes += segment.out_ms * kBytesPerMs;
        if (auto appended = append_chunk(shop.folder / kMixFile, *file, bytes); !appended) return appended;
        report(static_cast<double>(first + chunk.size()) / segments.size());
    }
    return {};
}

Result<> encode_sound(const Workshop& shop, const ExportJob& job, bool with_mix, const Report& report) {
    ffmpeg::Graph graph;
    std::optional<size_t> mix;
    if (with_mix) mix = graph.add_input(kMixFile, live_filters::raw_options("s16le"));
    if (!job.music.empty()) build_music_graph(graph, job, mix);
    auto ran =
        shop.convert(graph, "mx.txt",
                     {"-map", job.music.empty() ? "0:a:0" : "[aout]", "-c:a", "aac", "-b:a", "160k", "-f",
                      "mp4", ffmpeg::file_url(kSoundFile)},
                     "звук не собрался", [&](uint64_t, uint64_t us) { report(us / 1000.0 / job.length_ms); });
    if (!ran) return base::pass(ran);
    return {};
}

}  // namespace video_export
