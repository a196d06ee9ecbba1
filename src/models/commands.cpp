#include <atomic>
#include <mutex>

#include "base/files.h"
#include "base/new_file.h"
#include "base/threads.h"
#include "config/config.h"
#include "models/file_names.h"
#include "models/models.h"
#include "models/tools.h"

namespace models {

namespace {

constexpr int kDeepest = 4;  // "asr/<maker>/<model>/onnx"

std::atomic<bool> installing{false};

std::mutex wake_mutex;
std::function<void()> wake_waiting;  // guarded by wake_mutex

base::Result<> install_in_background(std::function<void()> work) {
    if (!claim_installation()) return base::fail("другая модель уже скачивается");
    auto started = base::spawn_detached("kv-install", [work = std::move(work)] {
        base::ScopeGuard end(end_installation);
        work();
    });
    if (started) return {};
    end_installation();
    return base::pass(started);
}

}  // namespace

void remove_unfinished_downloads() {
    base::remove_unfinished_files(models_dir(), kDeepest);
    base::remove_unfinished_files(tools_dir());
}

bool claim_installation() {
    if (installing.exchange(true)) return false;
    remove_unfinished_downloads();
    return true;
}

bool installation_runs() {
    return installing;
}

void end_installation() {
    installing = false;
    std::unique_lock lock(wake_mutex);
    auto wake = wake_waiting;
    lock.unlock();
    if (wake) wake();
}

void on_installation_end(std::function<void()> wake) {
    std::lock_guard lock(wake_mutex);
    wake_waiting = std::move(wake);
}

base::OrderedJson models_status() {
    ComponentMask ready = components_status();
    return {{"asr", (ready & kSpeechModel) != 0},
            {"diar", (ready & kSpeakerModels) != 0},
            {"ffmpeg", (ready & kConverter) != 0},
            {"ytdlp", (ready & kDownloader) != 0}};
}

base::Result<> download_models(const Emit& emit) {
    return install_in_background([emit] { (void)download_all(emit, kAllComponents); });
}

base::Result<> download_model(const Emit& emit, const std::string& repo) {
    if (auto problem = valid_repo_id(repo)) return base::fail_text(*problem);
    return install_in_background([emit, repo] { install_model(emit, repo); });
}

base::Result<> delete_model(const std::string& repo) {
    if (auto problem = valid_repo_id(repo)) return base::fail_text(*problem);
    std::string active = active_asr_repo();
    fs::path folder = model_dir_for_repo(repo);
    if (repo == active || folder == model_dir_for_repo(active))
        return base::fail("модель активна — сначала выберите другую");
    if (!is_present(folder)) return base::fail("модель не скачана");
    std::error_code problem;
    fs::remove_all(folder, problem);
    if (problem) return base::system_failure(problem.value());
    config::hooks().drop_pipeline();
    return {};
}

}  // namespace models
