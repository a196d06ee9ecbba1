#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>

#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "platform/plugin_window.h"
#include "record_files/record_files.h"
#include "vst_host/host/library.h"
#include "vst_host/host/state_file.h"
#include "vst_host/host/vst2_abi.h"
#include "vst_host/protocol.h"

namespace vst_host::host {

namespace {

using namespace vst2;
using platform::PluginWindow;

constexpr size_t kMostShellClasses = 2000;
constexpr int32_t kMostParameters = 100'000;
constexpr Channel kSilence{};         // for side chains
constexpr int32_t kMostPorts = 4096;  // more is a broken record, not a plug-in

// ---- What the plug-in asks, from any of its threads. The callback has no context: these are the process's.

std::atomic<int32_t> current_id = 0;  // what a shell is to create
std::atomic<bool> offline = false;
std::atomic<bool> settings_changed = false;
std::atomic<PluginWindow::Size> wanted_size = PluginWindow::Size{};

intptr_t host_callback(Effect*, int32_t question, int32_t index, intptr_t value, void* pointer, float) {
    static TimeInfo time{.sample_rate = kSampleRate,
                         .tempo = 120,
                         .numerator = 4,
                         .denominator = 4,
                         .flags = kPlaying | kTempoValid | kSignatureValid};
    char* const text = static_cast<char*>(pointer);
    switch (question) {
        case kVersion:
            return 2400;
        case kCurrentId:
            return current_id;
        case kTime:
            return reinterpret_cast<intptr_t>(&time);
        case kHostSampleRate:
            return kSampleRate;
        case kHostBlockSize:
            return kBlockFrames;
        case kProcessLevel:
            return offline ? kOffline : kRealTime;
        case kCanDo:
            return text &&
                   (std::strcmp(text, "sendVstTimeInfo") == 0 || std::strcmp(text, "sizeWindow") == 0);
        case kAutomate:
        case kUpdateDisplay:
        case kEndEdit:
            settings_changed = true;
            return question != kAutomate;
        case kSizeWindow:
            if (index >= 1 && value >= 1)
                wanted_size = {index, static_cast<int>(std::min<intptr_t>(value, INT32_MAX))};
            return 1;
        case kHostVendor:
        case kHostProduct:
            if (text) text[kHostName.copy(text, kHostName.size())] = '\0';
            return 1;
        case kIoChanged:
        case kAutomationState:
        case kHostVersion:
        case kLanguage:
        case kBeginEdit:
            return 1;
        default:
            return 0;
    }
}

// ---- An effect between kOpen and kClose

intptr_t tell(Effect& effect, Order order, intptr_t value = 0, void* pointer = nullptr, float option = 0) {
    return effect.dispatcher(&effect, order, 0, value, pointer, option);
}

using OpenEffect = std::unique_ptr<Effect, decltype([](Effect* effect) { tell(*effect, kClose); })>;

Result<Library> load_module(const fs::path& module) {
    if (base::is_folder(module)) return Library::load_from_bundle(module, module);
    if (base::extension(module) == "so" && base::is_regular_file(module)) return Library::load(module);
    return base::fail("Это не бандл плагина VST2.");
}

Result<OpenEffect> open_effect(const fs::path& module, int32_t id) {
    auto library = load_module(module);
    if (!library) return base::pass(library);
    Entry* entry = library->find<Entry>("VSTPluginMain");
    if (!entry) entry = library->find<Entry>("main");
    if (!entry) return base::fail_text(protocol::kNoVst2Entry);
    current_id = id;
    Effect* effect = entry(host_callback);
    if (!effect) return base::fail("Плагин не создался.");
    if (effect->magic != kMagic || !effect->dispatcher) return base::fail("Это не плагин VST2.");
    tell(*effect, kOpen);
    return OpenEffect(effect);
}

// ---- Classes

std::string class_id(int32_t unique_id) {
    return fmt::format("56535432{:08X}0000000000000000", static_cast<uint32_t>(unique_id));  // "VST2" first
}

std::optional<int32_t> unique_id_of(std::string_view cid) {
    auto id = cid.size() == 32 ? base::parse_int<uint32_t>(cid.substr(8, 8), 16) : std::nullopt;
    if (!id || class_id(static_cast<int32_t>(*id)) != base::upper(cid)) return std::nullopt;
    return static_cast<int32_t>(*id);
}

struct TextAnswer {
    intptr_t value;
    std::string text;
};

TextAnswer ask_text(Effect& effect, Order order) {
    char buffer[256] = {};
    const intptr_t value = tell(effect, order, 0, buffer);
    return {value, text_of(buffer)};
}

std::vector<ClassRecord> classes_of(Effect& effect, const fs::path& module) {
    const std::string vendor = ask_text(effect, kGetVendor).text;
    std::vector<ClassRecord> classes;
    auto add = [&](int32_t id, std::string name, bool instrument) {
        if (name.empty()) name = record_files::display_stem(module, protocol::kUnnamed);
        classes.push_back({class_id(id), std::string(protocol::kAudioClass), std::move(name), vendor,
                           instrument ? "Instrument" : "Fx"});
    };

    const intptr_t category = tell(effect, kGetCategory);
    if (category != kShell) {
        std::string name = ask_text(effect, kGetEffectName).text;
        add(effect.unique_id, name.empty() ? ask_text(effect, kGetProduct).text : name,
            category == kSynth || category == kGenerator || (effect.flags & kIsSynth) || effect.inputs < 1);
        return classes;
    }
    while (classes.size() < kMostShellClasses) {
        auto [id, name] = ask_text(effect, kShellGetNext);
        if (static_cast<int32_t>(id) == 0) break;
        add(static_cast<int32_t>(id), std::move(name), false);
    }
    return classes;
}

// ---- The editor

class Vst2Editor final : public Editor {
public:
    static Result<std::unique_ptr<Editor>> open(Effect& effect, const std::string& title) {
        if (!(effect.flags & kHasEditor)) return base::fail_text(kNoEditor);
        auto window =
            PluginWindow::open(title, editor_size(effect).value_or(PluginWindow::kUsualSize), false);
        if (!window) return base::pass(window);
        return std::make_unique<Vst2Editor>(effect, std::move(*window));
    }

    Vst2Editor(Effect& effect, std::unique_ptr<PluginWindow> window)
        : effect_(effect), window_(std::move(window)) {
        tell(effect_, kEditOpen, 0, window_->handle());
        if (auto size = editor_size(effect_)) window_->resize(*size);  // some know it only now
        settings_changed = false;
    }
    ~Vst2Editor() override { tell(effect_, kEditClose); }

    PluginWindow& window() override { return *window_; }
    bool tells_of_changes() const override { return false; }

    bool turn() override {
        window_->wait(PluginWindow::kTurn, {});
        tell(effect_, kEditIdle);
        if (auto size = wanted_size.exchange({}); size.width > 0) window_->resize(size);
        return settings_changed.exchange(false);
    }

private:
    static std::optional<PluginWindow::Size> editor_size(Effect& effect) {
        Rect* rect = nullptr;
        tell(effect, kEditGetRect, 0, &rect);
        if (!rect || rect->right <= rect->left || rect->bottom <= rect->top) return std::nullopt;
        return PluginWindow::Size{rect->right - rect->left, rect->bottom - rect->top};
    }

    Effect& effect_;
    std::unique_ptr<PluginWindow> window_;
};

// ---- The plug-in

class Vst2Plugin final : public Plugin {
public:
    explicit Vst2Plugin(OpenEffect effect) : effect_(std::move(effect)) {}
    ~Vst2Plugin() override {
        if (!started_) return;
        tell(*effect_, kStopProcess);
        tell(*effect_, kMainsChanged, 0);
    }

    Result<> apply_state(std::string_view file) override {
        auto state = decode_vst2_state(file);
        if (!state) return base::pass(state);
        tell(*effect_, kSetProgram, state->program);
        if (auto* chunk = std::get_if<std::string>(&state->settings))
            tell(*effect_, kSetChunk, std::ssize(*chunk), chunk->data());
        else
            set_parameters(std::get<std::vector<float>>(state->settings));
        return {};
    }

    std::string capture_state() override {
        const auto program = static_cast<int32_t>(tell(*effect_, kGetProgram));
        char* chunk = nullptr;
        const intptr_t size = effect_->flags & kSettingsAreChunk ? tell(*effect_, kGetChunk, 0, &chunk) : 0;
        if (!chunk || size < 1) return encode(Vst2State{program, parameters()});
        // A byte too many is enough to have it refused; parameters in its place would lose what they don't
        // hold.
        return encode(Vst2State{program, std::string(chunk, std::min<size_t>(size, kLargestState + 1))});
    }

    Result<> start(bool is_offline) override {
        offline = is_offline;
        tell(*effect_, kSetSampleRate, 0, nullptr, kSampleRate);
        tell(*effect_, kSetBlockSize, kBlockFrames);
        tell(*effect_, kSetPrecision, 0);
        tell(*effect_, kMainsChanged, 1);
        tell(*effect_, kStartProcess);
        started_ = true;
        return {};
    }

    Result<> process(StereoBlock& block, size_t frames) override {
        fit(inputs_, effect_->inputs);
        fit(outputs_, effect_->outputs);
        inputs_.take(block, kSilence, frames);
        outputs_.silence(frames);
        effect_->process_replacing(effect_.get(), inputs_.pointers(), outputs_.pointers(),
                                   static_cast<int32_t>(frames));
        outputs_.give(block, frames);
        return {};
    }

    size_t latency() const override {
        return std::clamp<int32_t>(effect_->initial_delay, 0, kLongestLatency);
    }

    Result<std::unique_ptr<Editor>> open_editor(const std::string& title) override {
        return Vst2Editor::open(*effect_, title);
    }

private:
    // Its settings may give a plug-in other ports than it was opened with.
    static void fit(Ports& ports, int32_t count) {
        if (const size_t wanted = std::clamp(count, 1, kMostPorts); wanted != ports.count())
            ports = Ports(wanted);
    }

    std::vector<float> parameters() const {
        std::vector<float> values(std::clamp(effect_->parameters, 0, kMostParameters));
        for (int32_t i = 0; effect_->get_parameter && i < std::ssize(values); ++i)
            values[i] = effect_->get_parameter(effect_.get(), i);
        return values;
    }

    void set_parameters(const std::vector<float>& values) {
        for (int32_t i = 0; effect_->set_parameter && i < effect_->parameters && i < std::ssize(values); ++i)
            if (!std::isnan(values[i]))
                effect_->set_parameter(effect_.get(), i, std::clamp(values[i], 0.0f, 1.0f));
    }

    OpenEffect effect_;
    Ports inputs_{0}, outputs_{0};
    bool started_ = false;
};

}  // namespace

Result<> list_vst2_classes(const fs::path& module, const ClassReport& report) {
    auto opened = open_effect(module, 0);
    if (!opened) return base::pass(opened);
    report(classes_of(**opened, module));
    return {};
}

Result<std::unique_ptr<Plugin>> open_vst2(const fs::path& module, std::string_view cid) {
    const auto id = unique_id_of(cid);
    if (!id) return base::fail("Плагин не найден — выберите его заново.");
    auto opened = open_effect(module, *id);
    if (!opened) return base::pass(opened);
    Effect& effect = **opened;
    if (tell(effect, kGetCategory) == kShell)
        return base::fail("Набор плагинов не отдал выбранный плагин — выберите его заново.");
    if (effect.unique_id != *id) return base::fail("Плагин не создал выбранный класс — выберите его заново.");
    if (!effect.process_replacing)
        return base::fail("Плагин слишком старый: не умеет обрабатывать звук без накопления.");
    if (effect.inputs < 1 || effect.outputs < 1) return base::fail_text(kNotAnEffect);
    return std::make_unique<Vst2Plugin>(std::move(*opened));
}

}  // namespace vst_host::host
