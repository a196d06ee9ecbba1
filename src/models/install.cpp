#include <algorithm>
#include <map>
#include <set>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "config/config.h"
#include "models/fetch.h"
#include "models/tools.h"

namespace models {

namespace {

void emit_progress(const Emit& emit, std::string_view part, std::string_view file, uint64_t done,
                   uint64_t total) {
    emit("models:progress", {{"part", part}, {"file", file}, {"done", done}, {"total", total}});
}

// repo: at whose row the page shows it; a model that the user chose is no part of the components.
FileProgress progress_of(const Emit& emit, std::string part, std::string repo = "") {
    return [&emit, part = std::move(part), repo = std::move(repo)](std::string_view file, uint64_t done,
                                                                   uint64_t total) {
        emit("models:progress",
             {{"part", part}, {"repo", repo}, {"file", file}, {"done", done}, {"total", total}});
    };
}

PieceCallback tool_progress(const Emit& emit, std::string_view part, std::string_view file) {
    return [&emit, part, file](uint64_t received, uint64_t total) {
        emit_progress(emit, part, file, received, total);
    };
}

base::Result<> to_result(Fetched<> fetched) {
    if (!fetched) return base::fail_text(std::move(fetched.error().text));
    return {};
}

Fetched<> install_converter(const Emit& emit) {
    emit_progress(emit, "ffmpeg", "ffmpeg", 0, 0);
    auto installed =
        download_tool(tool_progress(emit, "ffmpeg", "ffmpeg"), tool_progress(emit, "ffmpeg", "ffprobe"));
    if (!installed) return final_error(installed.error().text);
    return {};
}

// Without it only links to media don't work, so its failure isn't one of the whole.
void install_downloader(const Emit& emit) {
    emit_progress(emit, "ytdlp", "yt-dlp", 0, 0);
    auto installed = install_ytdlp(tool_progress(emit, "ytdlp", "yt-dlp"));
    if (installed) return emit_progress(emit, "ytdlp", "yt-dlp", 1, 1);
    base::log_warn("yt-dlp не скачался: {}; ссылки пока не работают", installed.error().text);
    emit("models:progress", {{"part", "ytdlp"}, {"file", "yt-dlp"}, {"failed", true}});
}

base::Result<> choose_model(const std::string& repo) {
    return config::change([&](base::Json& settings) {
        config::set(settings, "model.asr_model", repo);
        base::Json known = base::json_member(base::json_member(settings, "model"), "custom_models");
        if (!known.is_array()) known = base::Json::array();
        if (std::find(known.begin(), known.end(), base::Json(repo)) == known.end()) known.push_back(repo);
        config::set(settings, "model.custom_models", std::move(known));
    });
}

}  // namespace

base::Result<> download_all(const Emit& emit, ComponentMask wanted) {
    const ComponentMask missing = wanted & ~components_status();
    std::map<std::string, std::set<std::string>> failed;  // the reason, and what it kept from coming
    bool offline = false;                                 // told once, and nothing else is tried
    auto install = [&](ComponentMask component, const char* label, auto fetch) {
        if (offline || !(missing & component)) return;
        const Fetched<> fetched = fetch();
        if (fetched) return;
        offline = fetched.error().offline;
        auto& labels = failed[fetched.error().text];
        if (!offline && *label) labels.insert(label);
    };
    // A packaged one that is missing is named by its error.
    install(kConverter, build_pins().tools.empty() ? "" : "ffmpeg", [&] { return install_converter(emit); });
    install(kSpeechModel, "модель распознавания речи", [&] {
        const std::string repo = active_asr_repo();
        return download_speech_model(repo, progress_of(emit, "asr", repo));
    });
    install(kSpeakerModels, "модель разделения по спикерам",
            [&] { return download_speaker_models(progress_of(emit, "diar")); });
    if (!offline && (missing & kDownloader)) install_downloader(emit);

    std::vector<std::string> problems;
    for (const auto& [reason, labels] : failed)
        problems.push_back(labels.empty() ? reason : fmt::format("{}: {}", fmt::join(labels, ", "), reason));
    if (problems.empty() && !components_ready(wanted))
        problems.emplace_back("после загрузки не все файлы появились на диске");
    if (problems.empty()) {
        emit("models:done", {{"ok", true}});
        return {};
    }
    std::ranges::sort(problems);
    std::string message = base::join(problems, "; ");
    base::log_warn("компоненты обработки не готовы: {}", message);
    base::Json done = {{"ok", false}, {"error", message}};
    if (offline) done["offline"] = true;
    emit("models:done", std::move(done));
    return base::fail_text(message);
}

void install_model(const Emit& emit, const std::string& repo) {
    base::Result<> installed = to_result(download_speech_model(repo, progress_of(emit, "", repo)));
    if (installed) installed = choose_model(repo);
    if (!installed)
        return emit("models:done", {{"ok", false}, {"repo", repo}, {"error", installed.error().text}});
    config::hooks().drop_pipeline();
    emit("models:done", {{"ok", true}, {"repo", repo}});
}

}  // namespace models
