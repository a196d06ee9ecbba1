#include "calls/calls.h"

#include "audio_in/wav.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "calls/ear.h"
#include "calls/finishing.h"
#include "calls/history.h"
#include "calls/lost_phrases.h"
#include "calls/mix.h"
#include "config/config.h"
#include "pipeline/pipeline.h"
#include "platform/desktop.h"
#include "platform/machine.h"
#include "record_files/record_files.h"
#include "shell/shell.h"
#include "store/store.h"

namespace calls {

using namespace std::chrono_literals;
using base::Json;

namespace {

constexpr auto kTurn = 100ms;
constexpr auto kSummaryLife = 60s;
constexpr size_t kLongestName = 120;  // bytes; the files of a recording add their endings to it

std::string sanitize_app_name(std::string_view name) {
    std::u32string kept = base::to_utf32(name);
    std::erase_if(kept, [](char32_t c) {
        return !base::is_alphabetic(c) && !base::is_numeric(c) && c != ' ' && c != '-' && c != '.';
    });
    std::string text = base::to_utf8(kept);
    return std::string(base::trim(base::first_bytes(text, kLongestName)));
}

bool is_taken(const Recording& recording) {
    return base::is_regular_file(recording.audio_path) || base::is_regular_file(recording.video_path) ||
           base::is_regular_file(audio_in::wav_track_path(recording.audio_path, kMySide.track));
}

}  // namespace

// What moves into the recording's thread.
struct Calls::Job {
    Job(std::shared_ptr<Recording> own, const Services& services)
        : recording(std::move(own)), recorder(std::in_place, *recording, services) {}

    std::shared_ptr<Recording> recording;
    std::optional<Recorder> recorder;
    std::optional<VideoOptions> video;
};

RecordingPrefs recording_prefs(const Json& settings) {
    auto on = [&](const std::string& name, bool otherwise) {
        return config::is_on(settings, "recording." + name, otherwise);
    };
    return {on("countdown", true), on("region_instant", true), on("system_audio", true), on("mic", true),
            on("camera", false),   on("open_editor", true),    on("one_file", false)};
}

Calls::Calls(pipeline::AppState& jobs, Services services) : jobs(jobs), services(std::move(services)) {
    jobs.call_tracks = {find_phrases, hear_lost_phrases};
}

Calls::~Calls() {
    if (is_recording()) stop();
    std::unique_lock lock(mutex_);
    finished_.wait(lock, [this] { return unfinished_ == 0; });
}

base::Result<> Calls::start(const CallApp& app, bool is_call, std::optional<VideoOptions> video,
                            const std::optional<NoticedCall>& noticed) {
    std::lock_guard change(change_mutex_);
    const std::optional<NoticedCall> call = noticed || app != offered_.first ? noticed : offered_.second;
    Beginning beginning = call ? beginning_of(*call) : Beginning{};
    if (call && call->mutes) beginning.mutes = call->mutes->all();
    return begin(app, is_call, std::move(video), beginning);
}

Calls::Beginning Calls::beginning_of(const NoticedCall& call) {
    auto running = recording();
    if (!call.last || !running || running->number != *call.last) {
        Beginning heard = std::exchange(ahead_, {});
        if (heard.instant)
            heard.instant = std::max({call.first_word, *heard.instant, services.now() - Ear::kMemory});
        return heard;
    }
    Beginning beginning{std::max(call.first_word, running->origin), running->ears()};
    end(running);
    // Calls that went on side by side for longer can't be told apart.
    if (services.now() - call.first_word > Ear::kMemory) beginning.instant = running->stopped_at();
    return beginning;
}

void Calls::listen_ahead(bool wanted) {
    std::lock_guard change(change_mutex_);
    if (!wanted || is_recording()) {
        ahead_ = {};
        offered_ = {};
    } else if (!ahead_.instant) {
        ahead_.instant = services.now();
        auto open = [&](audio_in::CaptureSource source) {
            return Ear::open(services, source, *ahead_.instant).value_or(nullptr);
        };
        ahead_.ears = {open({audio_in::CaptureSource::microphone}), open({audio_in::CaptureSource::system})};
    }
}

base::Result<> Calls::begin(const CallApp& app, bool is_call, std::optional<VideoOptions> video,
                            const Beginning& beginning) {
    {
        std::lock_guard lock(mutex_);
        if (recording_) return base::fail_as(base::ErrorKind::busy, "запись уже идёт");
        starting_ = true;
        last_saved_ = {};
    }
    base::ScopeGuard started([this] {
        std::lock_guard lock(mutex_);
        starting_ = false;
    });
    if (auto made = base::make_private_folder(record_files::calls_dir()); !made) return made;
    auto recording = plan(app, is_call, video, beginning);
    auto launched = launch(recording, std::move(video));
    if (!launched) remove_sound_files(recording->audio_path);
    return launched;
}

std::shared_ptr<Recording> Calls::plan(const CallApp& app, bool is_call,
                                       const std::optional<VideoOptions>& video, const Beginning& beginning) {
    auto recording = std::make_shared<Recording>();
    recording->app = app;
    recording->is_call = is_call;
    recording->only_my_side =
        video ? !video->system_sound : config::is_on(config::load(), "calls.only_my_side");
    if (video) {
        recording->target = video->target;
        recording->mic = video->mic;
        recording->separate = video->separate;
    }
    recording->on_warning = [this, own = recording.get()](const Warning& warning) {
        if (own->replaced) return;
        services.emit("call:warning", {{"kind", warning.kind}, {"text", warning.text}});
        badge.reshape(Badge::Shape::warning);
        if (!badge_shows(own->has_video())) platform::notify("Запись", warning.text);
    };

    const Instant now = services.now();
    recording->begun = base::unix_seconds() - (now - beginning.instant.value_or(now)) / 1s;
    recording->set_ears(beginning.ears);
    for (const audio_in::Pause& mute : beginning.mutes) recording->mutes.add(mute);
    std::string date = base::format_time(base::local_time(recording->begun), "%Y-%m-%d %H-%M-%S");
    std::string name = sanitize_app_name(app.name), stem = fmt::format("{} · {}", date, name);
    for (int n = 1; n == 1 || is_ours(recording->key()) || is_taken(*recording); ++n) {
        std::string count = n == 1 ? "" : fmt::format(" ({})", n);
        recording->audio_path = record_files::calls_dir() / (stem + count + ".wav");
        if (recording->has_video())
            recording->video_path = video->folder / ((name.empty() ? date : stem) + count + ".mp4");
    }
    std::lock_guard lock(mutex_);
    keys_.insert(recording->key());
    recording->number = keys_.size();
    recording->origin = beginning.instant.value_or(services.now());
    return recording;
}

base::Result<> Calls::launch(std::shared_ptr<Recording> recording, std::optional<VideoOptions> video) {
    auto job = std::make_shared<Job>(recording, services);
    if (recording->has_video()) job->video = std::move(video);
    if (auto opened = job->recorder->open(); !opened) return opened;
    auto record = write_unfinished_record(*recording);
    if (!record)
        return base::fail_because(record.error(), "не удалось создать запись в истории: {}",
                                  record.error().text);
    if (auto running = base::spawn_detached("kv-call-record", [this, job] { run(*job); }); !running) {
        (void)store::delete_history_entry(recording->key(), std::nullopt, false);
        return running;
    }
    {
        std::lock_guard lock(mutex_);
        ++unfinished_;
        if (auto previous = latest_.lock()) previous->replaced = true;
        latest_ = recording_ = recording;
        saving_ = false;
    }
    announce(*recording, std::move(*record));
    return {};
}

void Calls::announce(const Recording& recording, Json record) {
    base::log_info("созвон: запись начата ({})", recording.app.name);
    shell::play_ui_sound_if_on(shell::UiSound::start);
    services.emit("history:added", std::move(record));
    services.emit("call:started", {{"app", recording.app.name},
                                   {"mic", recording.mic},
                                   {"mode", recording.target.name()},
                                   {"video", recording.has_video()}});
    shell::show_recording_in_tray(recording.app.name, recording.has_video());
    badge.show_recording(recording.has_video());
    for (const Listener& listener : listeners) listener.started(recording);
}

// The recording's thread. Should it die half-way, the record stays unfinished and the next start mends it.
void Calls::run(Job& job) {
    Recording& recording = *job.recording;
    wait_for_change();  // the start's news come first
    Ending ending;
    if (!base::run_guarded("kv-call-record", [&] { ending = record(job); }))
        ending.summary = report_failure(*this, recording, base::kInternalError);
    stop(recording.number);
    show_end(recording, std::move(ending.summary));
    job.recorder.reset();
    if (ending.has_text) base::run_guarded("kv-call-record", [&] { hand_on(jobs, recording.key()); });
    services.emit("call:finished", Json::object());

    std::lock_guard lock(mutex_);
    --unfinished_;
    finished_.notify_all();
}

Ending Calls::record(Job& job) {
    Recording& recording = *job.recording;
    std::optional<base::BackgroundPause> compression_waits;
    std::unique_ptr<VideoSide> video;
    if (job.video) {
        compression_waits.emplace();
        base::run_guarded("kv-call-record", [&] { video = job.video->start(recording); });
    }
    std::optional<platform::Awake> awake;
    while (!recording.wait_for_stop(kTurn)) {
        if (recording.pauses.paused())
            awake.reset();
        else if (!awake)
            awake.emplace("Запись");
        if (!job.recorder->turn() || (video && video->wants_stop())) stop(recording.number);
    }
    awake.reset();
    wait_for_change();  // and so do the stop's
    return finish(*this, recording, *job.recorder, std::move(video));
}

void Calls::wait_for_change() {
    std::lock_guard change(change_mutex_);
}

void Calls::show_end(const Recording& recording, std::optional<Json> summary) {
    std::lock_guard change(change_mutex_);
    if (recording.replaced) {
        if (summary) base::log_info("созвон: итог на плашку не вывожу — уже идёт новая запись");
        return;
    }
    {
        std::lock_guard lock(mutex_);
        bool offer_came = !std::exchange(saving_, false);
        if (offer_came && !(summary && summary->contains("error"))) return;
        last_saved_ = summary.value_or(Json());
        saved_at_ = services.now();
    }
    if (!summary) return badge.hide();
    if (!summary->contains("error")) services.emit("call:saved", std::move(*summary));
    badge.show_card(recording.has_video() ? Badge::Card::saved_video : Badge::Card::saved_sound);
}

bool Calls::stop(std::optional<uint64_t> number, bool listens_on) {
    std::lock_guard change(change_mutex_);
    auto running = recording();
    if (number && (!running || running->number != *number)) return false;
    const Ears ears = running && listens_on ? running->ears() : Ears{};
    for (const auto& ear : {ears.mine, ears.theirs})
        if (ear) ear->stay_open();
    end(running, !number);
    if (running && listens_on) ahead_ = {running->stopped_at(), ears};
    return running != nullptr;
}

// Who stops it himself may have been speaking while the program played nothing.
void Calls::end(const std::shared_ptr<Recording>& running, bool by_hand) {
    if (running) {
        const auto ended = by_hand ? running->hung_up_at() : running->doubted_since();
        Instant end = ended.value_or(services.now());
        running->stop_at(end);
        std::chrono::duration<double> active = running->pauses.active_between(running->origin, end);
        base::log_info("созвон: запись остановлена ({}, {:.0f}с)", running->app.name, active.count());
        std::lock_guard lock(mutex_);
        recording_.reset();
        saving_ = true;
    }
    shell::show_recording_in_tray(std::nullopt, false);
    badge.set_region(std::nullopt);
    for (const Listener& listener : listeners) listener.stopped();
    if (!running) return;
    services.emit("call:stopping", Json::object());
    badge.show_saving();
    shell::play_ui_sound_if_on(shell::UiSound::stop);
}

base::Result<> Calls::set_paused(bool paused) {
    std::lock_guard change(change_mutex_);
    auto running = recording();
    if (!running) return base::fail("Запись не идёт.");
    Instant now = services.now();
    if (!running->pauses.set_paused(paused, now)) return {};
    services.emit(
        "call:paused",
        {{"paused", paused}, {"elapsed_sec", running->pauses.active_between(running->origin, now) / 1s}});
    shell::show_pause_in_tray(paused);
    for (const Listener& listener : listeners) listener.paused(paused);
    return {};
}

bool Calls::is_recording() const {
    std::lock_guard lock(mutex_);
    return starting_ || recording_;
}

bool Calls::is_active() const {
    std::lock_guard lock(mutex_);
    return starting_ || unfinished_ > 0;
}

bool Calls::is_saving() const {
    std::lock_guard lock(mutex_);
    return saving_;
}

std::shared_ptr<Recording> Calls::recording() const {
    std::lock_guard lock(mutex_);
    return recording_;
}

void Calls::start_from_tray() {
    if (is_recording() && stop()) return;
    if (auto started = start(current()))
        base::log_info("созвон: запись начата из трея");
    else
        report_failed_start(*this, "запись из трея", started.error());
}

void Calls::toggle_pause() {
    auto running = recording();
    if (auto changed = set_paused(!running || !running->pauses.paused()); !changed)
        base::log_warn("созвон: пауза из трея не сработала: {}", changed.error().text);
}

std::optional<CallApp> Calls::detected() const {
    std::lock_guard lock(mutex_);
    return detected_;
}

void Calls::set_detected(std::optional<CallApp> app, CallApp current) {
    std::lock_guard lock(mutex_);
    detected_ = std::move(app);
    current_ = std::move(current);
}

CallApp Calls::current() const {
    std::lock_guard lock(mutex_);
    return current_;
}

std::optional<std::string> Calls::take_declined() {
    std::lock_guard lock(mutex_);
    return std::exchange(declined_, std::nullopt);
}

void Calls::set_declined(std::string id) {
    std::lock_guard lock(mutex_);
    declined_ = std::move(id);
}

void Calls::offer(const CallApp& app, const std::optional<NoticedCall>& heard) {
    std::lock_guard change(change_mutex_);
    offered_ = {app, heard};
    {
        std::lock_guard lock(mutex_);
        saving_ = false;
        last_saved_ = {};  // a page that loads now must show the offer
    }
    services.emit("call:detected", {{"app", app.name}, {"exe", app.id}, {"ask", true}});
    badge.show_card(Badge::Card::offer);
}

Json Calls::last_saved() const {
    std::lock_guard lock(mutex_);
    bool shows = last_saved_.contains("error") || services.now() - saved_at_ < kSummaryLife;
    return shows ? last_saved_ : Json();
}

bool Calls::forget_last_saved() {
    std::lock_guard lock(mutex_);
    return !std::exchange(last_saved_, {}).is_null();
}

void Calls::request_editor(std::string key) {
    std::lock_guard lock(mutex_);
    editor_request_ = std::move(key);
}

std::optional<std::string> Calls::take_editor_request() {
    std::lock_guard lock(mutex_);
    return std::exchange(editor_request_, std::nullopt);
}

bool Calls::is_ours(const std::string& key) const {
    std::lock_guard lock(mutex_);
    return keys_.contains(key);
}

}  // namespace calls
