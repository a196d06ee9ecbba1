#include "live_filters/previews.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <set>

#include "base/disk.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "config/config.h"
#include "ffmpeg/graph.h"
#include "ffmpeg/work_files.h"
#include "live_filters/sound_format.h"
#include "live_filters/test_recording.h"
#include "platform/media.h"
#include "record_files/record_files.h"
#include "record_files/side_files.h"
#include "vst_host/vst_host.h"

namespace live_filters {

namespace {

using base::Json;

constexpr std::string_view kFolderPrefix = "filter-preview-", kPiecePrefix = "preview-";
constexpr size_t kKeptPieces = 8;
constexpr uint64_t kShortestMs = 500, kLongestMs = 10'000;
constexpr uint64_t kLastStartMs = 1000;  // before the end

// ---- Files

fs::path preview_folder() {
    return config::data_dir() / "work" / fmt::format("{}{}", kFolderPrefix, ::getpid());
}

// The pieces of one record begin alike.
std::string piece_prefix(std::string_view key) {
    return fmt::format("{}{:016x}-", kPiecePrefix, base::siphash13(key));
}

std::vector<fs::path> entries_named(const fs::path& folder, std::string_view prefix) {
    std::vector<fs::path> found = base::entries_of(folder);
    std::erase_if(found,
                  [&](const fs::path& entry) { return !entry.filename().native().starts_with(prefix); });
    return found;
}

void remove_older_pieces() {
    std::set<std::pair<int64_t, fs::path>> by_age;
    for (fs::path& piece : entries_named(preview_folder(), kPiecePrefix))
        if (auto stamp = base::file_stamp(piece)) by_age.emplace(stamp->modified_ns, std::move(piece));
    for (; by_age.size() > kKeptPieces; by_age.erase(by_age.begin()))
        base::remove_with_contents(by_age.begin()->second);
}

int64_t unix_nanoseconds() {
    return std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
}

// ---- What is rendered

Result<TrackSource> track_of_video(const fs::path& video, std::string_view track) {
    auto probe = ffmpeg::probe_media(video);
    if (!probe) return base::fail("Ролик не читается — возможно, запись оборвалась.");
    const auto& channels = probe->audio_channels;
    if (channels.empty()) return base::fail("У ролика нет звука.");
    // A recording with separate tracks holds the mix, the computer's sound and the microphone.
    const size_t stream = channels.size() < 3 || track == "mix" ? 0 : track == "sys" ? 1 : 2;
    return TrackSource{
        .file = video, .stream = stream, .mono = channels[stream] == 1, .length_ms = probe->duration_ms};
}

TrackSource piece_of(TrackSource whole, uint64_t at_ms) {
    whole.start_ms = std::min(at_ms, whole.length_ms - std::min(whole.length_ms, kLastStartMs));
    whole.length_ms = std::clamp(whole.length_ms - *whole.start_ms, kShortestMs, kLongestMs);
    return whole;
}

// Everything but the converter and the folder.
Result<OfflineRender> plan(const PreviewRequest& request) {
    if (!vst_host::track_title(request.track)) return base::fail("Дорожка не найдена.");
    const bool of_defaults = request.key == record_files::kDefaultsKey;
    auto files = of_defaults ? record_files::RecordFiles{.work = record_files::defaults_anchor_path()}
                             : record_files::resolve_record(request.key);
    if (!files) return base::pass(files);
    auto source = of_defaults ? test_recording(request.track) : track_of_video(files->source, request.track);
    if (!source) return base::pass(source);
    auto chain = parse_chain(request.filters);
    if (!chain) {
        base::log_warn("прослушать: фильтры не разобрались: {}", chain.error().text);
        return base::fail("Фильтры не читаются — откройте правку заново.");
    }
    return OfflineRender{.source = piece_of(std::move(*source), request.at_ms),
                         .chain = switched_on(std::move(*chain)),
                         .anchor = files->work,
                         .track = request.track};
}

// ---- Rendering

// The playable piece, among the others.
std::expected<fs::path, RenderFailure> render_piece(const OfflineRender& render, const std::string& key,
                                                    const ffmpeg::FfmpegControl& control) {
    auto refuse = [](std::unexpected<base::Error> why) {
        return std::unexpected(RenderFailure{std::move(why.error())});
    };
    if (auto made = base::make_private_folder(render.folder); !made)
        return refuse(base::fail("Папка для прослушивания не создалась: {}", made.error().text));
    const base::ScopeGuard tidy([&] { base::remove_with_contents(render.folder); });
    auto raw = render_offline(render, control);
    if (!raw) return std::unexpected(std::move(raw.error()));

    const std::string name = fmt::format("{}{}.wav", piece_prefix(key), unix_nanoseconds());
    auto arguments = raw_options();
    ffmpeg::append(arguments,
                   {"-i", ffmpeg::file_url(*raw), "-c:a", "pcm_s16le", "-f", "wav", ffmpeg::file_url(name)});
    const auto converted = ffmpeg::run_with_progress(render.converter, render.folder, arguments, control);
    if (control.cancel.is_set()) return refuse(base::fail_cancelled());
    if (converted.kind != converted.finished) return refuse(base::fail_text(ffmpeg::kConverterFailed));

    std::error_code error;
    fs::rename(render.folder / name, preview_folder() / name, error);
    if (error)
        return refuse(
            base::fail("Кусок для прослушивания не сохранился: {}", base::system_error_text(error.value())));
    return preview_folder() / name;
}

Result<Json> answer_for(const RenderFailure& failure) {
    if (failure.error.cancelled()) return Json{{"cancelled", true}};
    if (failure.filter_id.empty()) return std::unexpected(failure.error);
    return Json{{"error", failure.error.text}, {"id", failure.filter_id}};
}

}  // namespace

Result<Json> Previews::render(const PreviewRequest& request) {
    // Before the probe, whose time varies: it is the request that came last that wins.
    const ffmpeg::FfmpegControl control{.cancel = supersede()};
    auto render = plan(request);
    if (!render) return base::pass(render);
    if (const FilterChain missing = resolve_plugins(render->chain); !missing.empty())
        return answer_for(
            {{fmt::format("Плагин «{}» не найден в папке плагинов.", missing[0].plugin()->name)},
             missing[0].id});
    auto converter = ffmpeg::ffmpeg_path();
    if (!converter) return base::fail_text(ffmpeg::kConverterMissing);
    render->converter = *converter;
    render->folder = preview_folder() / fmt::format("run-{}", unix_nanoseconds());

    auto piece = render_piece(*render, request.key, control);
    if (!piece) return answer_for(piece.error());
    remove_older_pieces();
    platform::allow_file(*piece);
    return Json{{"path", base::path_text(*piece)}};
}

base::CancelFlag Previews::supersede() {
    std::lock_guard lock(mutex_);
    newest_.set();
    return newest_ = base::CancelFlag();
}

void remove_previews(std::string_view key) {
    for (const fs::path& piece : entries_named(preview_folder(), piece_prefix(key)))
        base::remove_with_contents(piece);
}

void remove_test_recording() {
    remove_previews(record_files::kDefaultsKey);
    base::remove_with_contents(test_recording_folder());
}

void remove_old_previews() {
    remove_test_recording();
    const fs::path ours = preview_folder();
    for (const fs::path& folder : entries_named(ours.parent_path(), kFolderPrefix))
        if (folder != ours) base::remove_with_contents(folder);
}

}  // namespace live_filters
