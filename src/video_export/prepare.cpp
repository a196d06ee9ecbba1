#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "screenrec/screenrec.h"
#include "video_edit/video_edit.h"
#include "video_export/export.h"
#include "vst_host/vst_host.h"

namespace video_export {

namespace {

using record_files::RecordFiles;

std::optional<WebcamSource> usable_webcam(const ExportJob& job, const RecordFiles& record) {
    std::vector<Rect> crops;
    if (job.webcam) crops.push_back(job.webcam->crop);
    for (const WebcamView& view : job.webcam_layouts) crops.push_back(view.crop);
    if (crops.empty()) return std::nullopt;
    if (record.imported) {
        base::log_warn("выгрузка: у загруженного видео нет камеры — выгружаю без неё");
        return std::nullopt;
    }
    auto camera = video_edit::find_camera(record);
    auto probe = camera ? ffmpeg::probe_media(camera->file, "mp4") : base::fail("камеры нет");
    if (!probe) {
        base::log_warn("выгрузка: файла камеры нет или он битый — выгружаю без камеры");
        return std::nullopt;
    }
    for (const auto& [x, y, w, h] : crops) {
        if (x + w <= probe->width && y + h <= probe->height) continue;
        base::log_warn("выгрузка: кусок кадра камеры {},{} {}×{} за кадром {}×{} — без камеры", x, y, w, h,
                       probe->width, probe->height);
        return std::nullopt;
    }
    if (probe->video_duration_ms.value_or(0) == 0) return std::nullopt;
    return WebcamSource{camera->file, camera->offset_ms / 1000.0, *probe->video_duration_ms / 1000.0};
}

void find_webcam(Export& work, const RecordFiles& record) {
    work.webcam = usable_webcam(work.job, record);
    if (work.webcam) return;
    work.job.webcam.reset();
    work.job.webcam_layouts.clear();
    work.job.webcam_runs.clear();
}

std::optional<fs::path> find_clean_mic(const RecordFiles& record) {
    if (record.imported) return std::nullopt;
    if (fs::path file = screenrec::clean_mic_path(record.source); record_files::has_companion(file))
        return file;
    base::log_warn("выгрузка: чистой копии микрофона нет — беру микрофон из ролика");
    return std::nullopt;
}

// Of tracks that the clip hasn't got or leaves out.
void drop_unheard_filters(ExportJob& job, bool has_sides) {
    auto& [mic, sys, mix] = job.filters;
    if (!has_sides || job.audio == Audio::sys || job.audio == Audio::none) mic.clear();
    if (!has_sides || job.audio == Audio::mic || job.audio == Audio::none) sys.clear();
    if (has_sides || job.audio == Audio::none) mix.clear();
}

Result<> find_plugins(video_defaults::TrackFilters& filters) {
    for (auto [chain, track] :
         {std::pair{&filters.mic, "mic"}, {&filters.sys, "sys"}, {&filters.mix, "mix"}}) {
        const live_filters::FilterChain missing = live_filters::resolve_plugins(*chain);
        if (missing.empty()) continue;
        return base::fail(
            "Плагин «{}» на дорожке «{}» не найден — его удалили или перенесли. Откройте фильтры дорожки.",
            missing.front().plugin()->name, *vst_host::track_title(track));
    }
    return {};
}

Result<> find_music(std::vector<Music>& blocks, const fs::path& anchor) {
    for (Music& block : blocks) {
        auto file = video_edit::find_music(anchor, block.file);
        if (!file) {
            base::log_warn("выгрузка: файла музыки нет рядом с записью");
            return base::fail("Файл музыки не найден — выберите его на дорожке заново.");
        }
        block.file = *file;
    }
    return {};
}

// Nothing of ours is left in the folder of a file that the user brought.
Result<fs::path> export_work_folder(const RecordFiles& record) {
    const fs::path& beside = record.imported ? record.work : record.source;
    if (!beside.has_relative_path() || !beside.has_parent_path()) return base::fail("У ролика нет папки.");
    if (auto made = video_edit::ensure_edit_dir(record); !made) return base::pass(made);
    return beside.parent_path();
}

Result<> find_folders(Export& work, const RecordFiles& record, const fs::path& chosen) {
    // The key of an imported file is its original, where the video may be a compressed copy.
    auto destination = chosen.empty()
                           ? default_destination(record, work.job.format)
                           : chosen_destination(chosen, work.job.format, {record.source, work.key});
    if (!destination) return base::pass(destination);
    work.destination = std::move(*destination);
    auto parent = export_work_folder(record);
    if (!parent) return base::pass(parent);
    work.work_parent = std::move(*parent);
    auto tried = make_work_folder(work);
    return tried ? Result<>() : base::pass(tried);
}

}  // namespace

Result<Export> prepare_export(Json sent) {
    auto raw = parse_job(std::move(sent));
    if (!raw) return base::pass(raw);
    auto source = video_edit::open_source(raw->key, "выгрузка");
    if (!source) return base::pass(source);
    const RecordFiles& record = source->record;
    const std::string chosen = raw->dest_path.value_or("");

    Export work{.key = raw->key, .video = record.source, .probe = source->probe, .anchor = record.work};
    const bool wants_clean_mic = raw->mic_clean;
    auto job = check_job(std::move(*raw), work.probe);
    if (!job) return base::pass(job);
    work.job = std::move(*job);

    find_webcam(work, record);
    if (wants_clean_mic) work.clean_mic = find_clean_mic(record);
    work.has_sides = !record.imported && work.probe.audio_channels.size() >= 3;  // the mix and two sides
    drop_unheard_filters(work.job, work.has_sides);
    if (auto found = find_plugins(work.job.filters); !found) return base::pass(found);
    if (auto found = find_music(work.job.music, record.work); !found) return base::pass(found);
    if (auto found = find_folders(work, record, base::trim(chosen)); !found) return base::pass(found);
    return work;
}

}  // namespace video_export
