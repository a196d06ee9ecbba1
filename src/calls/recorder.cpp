#include "calls/recorder.h"

#include <fcntl.h>

#include <algorithm>
#include <cmath>
#include <iterator>

#include "base/files.h"
#include "base/log.h"
#include "config/config.h"
#include "platform/desktop.h"
#include "record_files/working_files.h"

namespace calls {

using namespace std::chrono_literals;
using audio_in::CaptureSource;

namespace {

constexpr auto kTick = 900ms;
constexpr auto kCheckpoint = 5s;
constexpr auto kMicPatience = 3s;
constexpr auto kFarSidePatience = 60s;
constexpr int kMostReopenings = 2;
constexpr auto kLongestSilence = 30min;

bool is_due(Instant& last, Instant now, Instant::duration period) {
    if (now - last < period) return false;
    last = now;
    return true;
}

// Which of a program's sounds is the call can't be told, so a call takes them all whatever the setting says.
void note_whole_system(const CallApp& app, bool again) {
    if (!config::is_on(config::load(), "calls.app_audio_only")) return;
    if (again)
        base::log_warn("созвон: звук {} молчит — пишем весь звук системы", app.id);
    else if (!app.id.empty())
        base::log_warn("созвон: у {} нет активной сессии вывода — пишем весь звук системы", app.id);
}

// The system keeps half a minute of it in memory, which a dead battery would take along.
bool flush_files_of(const fs::path& recording) {
    std::vector<fs::path> paths = record_files::working_files(recording);
    std::ranges::move(record_files::sound_files(recording), std::back_inserter(paths));
    paths.push_back(record_files::cursor_trail_path(recording));
    for (const fs::path& path : paths)
        if (base::Fd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC)); file) base::flush(file.get());
    return true;
}

}  // namespace

Recorder::Recorder(Recording& recording, const Services& services)
    : recording_(recording), services_(services), transcriber_(recording, services) {
    last_tick_ = last_checkpoint_ = last_phrase_ = far_side_since_ = mic_seen_ = recording.origin;
    recording.user_spoke = recording.origin;
}

Recorder::~Recorder() {
    let_go();
}

base::Result<> Recorder::open() {
    if (auto made = make_track(mine_, kMySide); !made) return made;
    if (!recording_.only_my_side)
        if (auto made = make_track(theirs_, kFarSide); !made) return made;
    if (!recording_.mic)
        base::log_info("запись: микрофон выключен — пишу тишину вместо него");
    else if (auto opened = open_microphone(); !opened)
        return opened;
    if (theirs_) open_far_side(recording_.origin, false);
    return transcriber_.start();
}

bool Recorder::turn() {
    Instant now = services_.now();
    watch_pauses(now);
    watch_microphone(now);
    if (!microphone_) mine_->fill_up_to(now);
    if (microphone_ && !paused_)
        services_.emit("call:mic_level", {{"level", std::round(mine_->state().level * 100.0) / 100}});
    if (recording_.audio_fallback && !std::exchange(told_fallback_, true))
        recording_.warn("audio_fallback", "Звук программы не взялся — пишется весь звук компьютера.");
    if (is_due(last_checkpoint_, now, kCheckpoint)) checkpoint();
    if (!paused_ && is_due(last_tick_, now, kTick)) {
        auto progress = transcriber_.progress();
        watch_far_side(now, progress);
        emit_state(progress);
        if (is_abandoned(now, progress)) return false;
    }
    return !error();
}

Recorder::Sound Recorder::close() {
    if (!microphone_) mine_->fill_up_to(recording_.stopped_at().value_or(services_.now()));
    let_go();
    mine_->close();
    if (theirs_) theirs_->close();
    put_on_disk();
    if (theirs_ && !theirs_->state().heard)
        base::log_warn(
            "созвон: за всю запись с устройства вывода не пришло ни одного звука — в файле только ваш "
            "микрофон");
    uint64_t samples = std::max(mine_->state().samples, theirs_ ? theirs_->state().samples : 0);
    return {audio_in::seconds_of(samples), error()};
}

Transcriber::Transcript Recorder::transcript() {
    auto transcript = transcriber_.finish();
    if (!recording_.replaced) emit_state(transcriber_.progress());
    return transcript;
}

base::Result<> Recorder::make_track(std::optional<Track>& track, Side side) {
    auto writer = audio_in::WavWriter::create(audio_in::wav_track_path(recording_.audio_path, side.track));
    if (!writer) return base::pass(writer);
    track.emplace(side, std::move(*writer), recording_, transcriber_);
    return {};
}

base::Result<> Recorder::open_microphone() {
    microphone_ = recording_.ears().mine;
    if (!microphone_) {
        auto opened = Ear::open(services_, {CaptureSource::microphone}, recording_.origin);
        if (!opened) return base::pass(opened);
        microphone_ = std::move(*opened);
    }
    microphone_->add(recording_, recording_.origin, without_mutes(mine_->sink_from(recording_.origin)));
    recording_.set_ears({microphone_, recording_.ears().theirs});
    return {};
}

audio_in::CaptureSink Recorder::without_mutes(audio_in::CaptureSink sink) const {
    return [this, sink = std::move(sink), first = uint64_t{0}](std::span<const float> block) mutable {
        std::vector<float> heard(block.size());
        for (auto part :
             recording_.mutes.kept_frames(recording_.origin, base::kSpeechRate, first, block.size()))
            std::copy(block.begin() + part.first, block.begin() + part.last, heard.begin() + part.first);
        first += block.size();
        sink(heard);
    };
}

// After the stop: once they have given all that was heard until then.
void Recorder::let_go() {
    if (microphone_) microphone_->remove(recording_);
    if (far_side_) far_side_->remove(recording_);
    recording_.set_ears({});
    microphone_.reset();
    far_side_.reset();
}

void Recorder::open_far_side(Instant origin, bool again) {
    if (!recording_.has_video()) note_whole_system(recording_.app, again);
    if (recording_.target.kind == CaptureTarget::window) {
        auto opened =
            recording_.target.pid > 0 ? listen_to_program(origin) : base::fail("неизвестно, чьё это окно");
        if (opened) return;
        base::log_warn("созвон: звук программы не открылся ({}) — пишем весь звук системы",
                       opened.error().text);
        recording_.audio_fallback = true;
    }
    if (auto heard = recording_.ears().theirs; heard && !again) {
        far_side_ = std::move(heard);
        return far_side_->add(recording_, origin, theirs_->sink_from(origin));
    }
    if (auto opened = listen_to_computer(origin); !opened)
        base::log_warn("созвон: системный звук недоступен: {}", opened.error().text);
}

base::Result<> Recorder::listen_to_computer(Instant origin) {
    auto opened = Ear::open(services_, {CaptureSource::system}, origin);
    if (!opened) return base::pass(opened);
    far_side_ = std::move(*opened);
    far_side_->add(recording_, origin, theirs_->sink_from(origin));
    recording_.set_ears({microphone_, far_side_});
    return {};
}

// What was said before is only known from the whole computer's sound, which the next call may need as well.
base::Result<> Recorder::listen_to_program(Instant origin) {
    const Instant now = services_.now();
    auto opened = Ear::open(services_, {CaptureSource::application, recording_.target.pid}, now);
    if (!opened) return base::pass(opened);
    auto whole = recording_.ears().theirs;
    if (whole) {
        whole->add(recording_, origin, theirs_->sink_from(origin));
        whole->remove(recording_);
    } else if (recording_.is_call) {
        whole = Ear::open(services_, {CaptureSource::system}, now).value_or(nullptr);
    }
    recording_.set_ears({microphone_, whole});
    far_side_ = std::move(*opened);
    far_side_->add(recording_, now, theirs_->sink_from(now));
    return {};
}

// Paused time is no silence.
void Recorder::watch_pauses(Instant now) {
    bool paused = recording_.pauses.paused();
    if (paused || paused_) last_phrase_ = far_side_since_ = recording_.user_spoke = now;
    if (std::exchange(paused_, paused) != paused)
        base::log_info("созвон: {}", paused ? "пауза" : "продолжаю после паузы");
}

// Without a device or a sound server the capture goes on with silence; so does a muted microphone.
void Recorder::watch_microphone(Instant now) {
    if (!microphone_) return;
    if (mine_->state().level > 0) {
        mic_seen_ = now;
        if (std::exchange(told_mic_lost_, false))
            recording_.warn("mic_back", "Микрофон пропадал, но снова пишется.");
    } else if (!told_mic_lost_ && is_due(mic_seen_, now, kMicPatience)) {
        if (auto present = audio_in::list_input_devices(); present && !present->empty()) return;
        told_mic_lost_ = true;
        base::log_warn("созвон: микрофон пропал — пишу тишину вместо него");
        recording_.warn("mic_lost", "Микрофон пропал\u00a0— пока его нет, ваш голос не пишется.");
    }
}

// The user talks and nobody ever answers: most likely we listen in the wrong place. Whoever narrates his
// screen expects no answer, nor does who records a room or a note.
void Recorder::watch_far_side(Instant now, const Transcriber::Progress& progress) {
    if (!recording_.is_call || recording_.app.id.empty()) return;
    if (!theirs_ || theirs_->state().heard || progress.own_lines < 2 || told_far_silent_) return;
    if (!is_due(far_side_since_, now, kFarSidePatience)) return;
    if (reopened_ < kMostReopenings) {
        if (far_side_) far_side_->remove(recording_);
        recording_.set_ears({microphone_, nullptr});
        open_far_side(now, true);
        base::log_info("созвон: с вывода тишина — переоткрыл захват (попытка {})", ++reopened_);
        return;
    }
    told_far_silent_ = true;
    base::log_warn(
        "созвон: с устройства вывода тишина и переоткрытие не помогло — собеседник в запись не попадает");
    recording_.on_warning({"far_silent",
                           "Собеседника не слышно: запись идёт с другого устройства вывода. Проверьте, куда "
                           "играет звук созвона."});
}

bool Recorder::is_abandoned(Instant now, const Transcriber::Progress& progress) {
    if (std::exchange(phrases_, progress.phrases) != progress.phrases) last_phrase_ = now;
    if (recording_.has_video() || now - last_phrase_ < kLongestSilence) return false;
    base::log_info("созвон: 30 минут тишины — останавливаю запись");
    // Most likely nobody is there to see the badge's summary, and whoever comes back believes that it
    // records.
    platform::notify("Запись остановлена", "Полчаса никто не говорил. Записанное сохранено.");
    return true;
}

void Recorder::checkpoint() {
    auto written = mine_->checkpoint();
    if (written && theirs_) written = theirs_->checkpoint();
    if (!written) base::log_warn("созвон: контрольная точка не записалась: {}", written.error().text);
    if (!disk_ || disk_->ended()) put_on_disk();  // it may be a slow one
}

void Recorder::put_on_disk() {
    if (auto disk =
            base::Worker<bool>::start("kv-call-disk", std::bind_front(flush_files_of, recording_.audio_path)))
        disk_ = std::move(*disk);
}

void Recorder::emit_state(const Transcriber::Progress& progress) {
    auto active = recording_.pauses.active_between(recording_.origin,
                                                   recording_.stopped_at().value_or(services_.now()));
    services_.emit("call:state", {{"elapsed_sec", active / 1s},
                                  {"video_bytes", recording_.video_bytes.load()},
                                  {"lines", progress.lines},
                                  {"last", progress.last},
                                  {"last_side", progress.last_side},
                                  {"voices", progress.voices},
                                  {"muted", recording_.mutes.paused()}});
}

std::optional<base::Error> Recorder::error() const {
    auto error = mine_->state().error;
    return error || !theirs_ ? error : theirs_->state().error;
}

}  // namespace calls
