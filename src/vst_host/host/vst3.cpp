#include <sys/utsname.h>

#include <algorithm>
#include <bit>

#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "vst_host/host/library.h"
#include "vst_host/host/state_file.h"
#include "vst_host/host/vst3_objects.h"
#include "vst_host/vst_host.h"

namespace vst_host::host {

namespace {

using namespace vst3;

constexpr int32_t kMostClasses = 1024;
constexpr int32_t kMostBuses = 256;
constexpr size_t kEditFrames = 32;  // of silence, which carry the editor's edits to the processor

// ---- The module

fs::path code_folder(const fs::path& bundle) {
    utsname system{};
    ::uname(&system);
    return bundle / "Contents" / fmt::format("{}-linux", system.machine);
}

class Module {
public:
    static Result<std::unique_ptr<Module>> load(const fs::path& bundle) {
        if (!base::is_folder(bundle)) return base::fail("Это не бандл плагина VST3.");
        auto library = Library::load_from_bundle(bundle, code_folder(bundle));
        if (!library) return base::pass(library);
        if (auto* enter = library->find<uint8_t(void*)>("ModuleEntry"); enter && !enter(library->handle()))
            return base::fail("Плагин отказался запускаться (ModuleEntry).");
        auto* get_factory = library->find<IPluginFactory*()>("GetPluginFactory");
        if (!get_factory) return base::fail("Это не плагин VST3: нет GetPluginFactory.");
        Ref<IPluginFactory> factory(get_factory());
        if (!factory) return base::fail("Плагин не отдал фабрику классов.");
        return std::make_unique<Module>(*library, std::move(factory));
    }

    Module(Library library, Ref<IPluginFactory> factory) : library_(library), factory_(std::move(factory)) {
        if (auto newest = query<IPluginFactory3>(*factory_)) newest->set_host_context(host_.get());
    }
    ~Module() {
        factory_.reset();
        if (auto* leave = library_.find<uint8_t()>("ModuleExit")) leave();
    }

    IPluginFactory& factory() const { return *factory_; }
    IHostApplication* host() const { return host_.get(); }

    template <class Interface>
    Ref<Interface> create(const Id& cid) const {
        void* object = nullptr;
        const bool created = factory_->create_instance(&cid, &Interface::kId, &object) == kOk;
        return Ref<Interface>(created ? static_cast<Interface*>(object) : nullptr);
    }

private:
    Library library_;
    Ref<IHostApplication> host_ = make_host_application();
    Ref<IPluginFactory> factory_;
};

std::optional<Id> parse_class_id(std::string_view cid) {
    if (!is_valid_cid(cid)) return std::nullopt;
    Id id;
    for (size_t i = 0; i < id.size(); ++i) id[i] = *base::parse_int<uint8_t>(cid.substr(2 * i, 2), 16);
    return id;
}

std::optional<ClassInfo2> describe_class(IPluginFactory& factory, int32_t index) {
    ClassInfo2 info{};
    if (auto newer = query<IPluginFactory2>(factory); newer && newer->get_class_info2(index, &info) == kOk)
        return info;
    info = {};
    return factory.get_class_info(index, &info.basic) == kOk ? std::optional(info) : std::nullopt;
}

// ---- Sound in one direction: the first bus carries it, the others are off and get silence

class Buses {
public:
    explicit Buses(const std::vector<Arrangement>& arrangements = {}) : described_(arrangements.size()) {
        for (Arrangement speakers : arrangements) ports_.emplace_back(std::max(std::popcount(speakers), 1));
    }

    int32_t count() const { return static_cast<int32_t>(ports_.size()); }
    Ports& main() { return ports_.front(); }

    BusBuffers* silent(size_t frames) {
        for (size_t bus = 0; bus < ports_.size(); ++bus) {
            ports_[bus].silence(frames);
            described_[bus] = {static_cast<int32_t>(ports_[bus].count()), 0, ports_[bus].pointers()};
        }
        return described_.data();
    }

private:
    std::vector<Ports> ports_;
    std::vector<BusBuffers> described_;
};

// ---- The plug-in

// Nothing when it is too large.
std::optional<std::string> state_of(auto& part) {
    auto stream = make<MemoryStream>();
    const Status status = part.get_state(stream.get());
    auto state = stream->take();
    if (state && status != kOk) state->clear();
    return state;
}

class Vst3Plugin final : public Plugin {
public:
    Vst3Plugin(std::unique_ptr<Module> module, Ref<IComponent> component)
        : module_(std::move(module)),
          component_(std::move(component)),
          processor_(query<IAudioProcessor>(*component_)) {}

    ~Vst3Plugin() override {
        if (active_) {
            processor_->set_processing(false);
            component_->set_active(false);
        }
        if (component_point_ && controller_point_) {
            component_point_->disconnect(controller_point_.get());
            controller_point_->disconnect(component_point_.get());
        }
        if (controller_) controller_->set_component_handler(nullptr);
        if (separate_controller_) controller_->terminate();
        component_->terminate();
    }

    bool is_effect() const { return processor_ != nullptr; }

    // The component itself, an object of its own, or none.
    void find_controller() {
        controller_ = query<IEditController>(*component_);
        if (!controller_) {
            controller_ = create_controller();
            separate_controller_ = controller_ != nullptr;
        }
        if (controller_) controller_->set_component_handler(handler_.get());
        if (!separate_controller_) return;
        component_point_ = query<IConnectionPoint>(*component_);
        controller_point_ = query<IConnectionPoint>(*controller_);
        if (component_point_ && controller_point_) {
            component_point_->connect(controller_point_.get());
            controller_point_->connect(component_point_.get());
        }
        if (auto state = state_of(*component_); state && !state->empty())
            controller_->set_component_state(make<MemoryStream>(std::move(*state)).get());
    }

    Result<> apply_state(std::string_view file) override {
        auto state = decode_vst3_state(file);
        if (!state) return base::pass(state);
        if (!state->component.empty()) {
            component_->set_state(make<MemoryStream>(state->component).get());
            if (controller_) controller_->set_component_state(make<MemoryStream>(state->component).get());
        }
        if (controller_ && !state->controller.empty())
            controller_->set_state(make<MemoryStream>(state->controller).get());
        return {};
    }

    std::string capture_state() override {
        auto component = state_of(*component_),
             controller = separate_controller_ ? state_of(*controller_) : "";
        if (component && controller) return encode(Vst3State{std::move(*component), std::move(*controller)});
        return std::string(kLargestState + 1, '\0');  // is refused: the saved settings stay
    }

    Result<> start(bool offline) override {
        if (!arrange_buses()) return base::fail_text(kNotAnEffect);
        if (processor_->can_process_sample_size(kFloat32) != kOk)
            return base::fail("Плагин не умеет обрабатывать звук в 32 битах.");
        mode_ = offline ? kOffline : kRealTime;
        ProcessSetup setup{mode_, kFloat32, kBlockFrames, kSampleRate};
        if (processor_->setup_processing(&setup) != kOk) return base::fail("Плагин не принял 48 кГц стерео.");
        if (component_->set_active(true) != kOk) return base::fail("Плагин не включился (setActive).");
        active_ = true;
        processor_->set_processing(true);
        return {};
    }

    Result<> process(StereoBlock& block, size_t frames) override {
        ProcessContext context = context_now();
        ProcessData data{.mode = mode_,
                         .sample_size = kFloat32,
                         .frames = static_cast<int32_t>(frames),
                         .input_buses = inputs_.count(),
                         .output_buses = outputs_.count(),
                         .inputs = inputs_.silent(frames),
                         .outputs = outputs_.silent(frames),
                         .input_changes = input_changes_.get(),
                         .output_changes = output_changes_.get(),
                         .input_events = events_.get(),
                         .context = &context};
        inputs_.main().take(block, block.right, frames);
        const Status status = processor_->process(&data);
        input_changes_->clear();
        output_changes_->clear();
        processed_frames_ += static_cast<int64_t>(frames);
        if (status != kOk) return base::fail("Плагин вернул ошибку обработки звука.");
        outputs_.main().give(block, frames);
        return {};
    }

    size_t latency() const override {
        return std::min<size_t>(processor_->get_latency_samples(), kLongestLatency);
    }

    Result<std::unique_ptr<Editor>> open_editor(const std::string& title) override {
        if (!controller_) return base::fail("У плагина нет настроек — его окно не открыть.");
        return open_view(Ref<IPlugView>(controller_->create_view(kEditorView)), title,
                         [this] { return flush_edits(); });
    }

private:
    Ref<IEditController> create_controller() const {
        Id cid{};
        if (component_->get_controller_class_id(&cid) != kOk || cid == Id{}) return nullptr;
        auto controller = module_->create<IEditController>(cid);
        return controller && controller->initialize(module_->host()) == kOk ? std::move(controller) : nullptr;
    }

    // Stereo everywhere, or else what the plug-in wants. False when a direction has no bus.
    bool arrange_buses() {
        std::vector<Arrangement> arranged[2];
        for (Direction side : {kInput, kOutput})
            arranged[side].assign(std::clamp(component_->get_bus_count(kAudio, side), 0, kMostBuses),
                                  kStereo);
        if (arranged[kInput].empty() || arranged[kOutput].empty()) return false;
        auto count = [&](Direction side) { return static_cast<int32_t>(arranged[side].size()); };
        auto each_bus = [&](auto work) {
            for (Direction side : {kInput, kOutput})
                for (int32_t bus = 0; bus < count(side); ++bus) work(side, bus);
        };
        auto propose = [&] {
            return processor_->set_bus_arrangements(arranged[kInput].data(), count(kInput),
                                                    arranged[kOutput].data(), count(kOutput));
        };
        if (propose() != kOk) {
            each_bus([&](Direction side, int32_t bus) {
                processor_->get_bus_arrangement(side, bus, &arranged[side][bus]);
            });
            propose();
        }
        each_bus([&](Direction side, int32_t bus) { component_->activate_bus(kAudio, side, bus, bus == 0); });
        inputs_ = Buses(arranged[kInput]);
        outputs_ = Buses(arranged[kOutput]);
        return true;
    }

    ProcessContext context_now() const {
        constexpr double kTempo = 120;
        return {.state = kPlaying | kTempoValid | kSignatureValid,
                .sample_rate = kSampleRate,
                .project_frames = processed_frames_,
                .continuous_frames = processed_frames_,
                .quarter_notes = static_cast<double>(processed_frames_) / kSampleRate * kTempo / 60,
                .tempo = kTempo,
                .numerator = 4,
                .denominator = 4};
    }

    // The component's state is what is saved, and it learns of edits only while it processes. True: changed.
    bool flush_edits() {
        const bool dirty = handler_->take_dirty();
        if (!handler_->move_edits_to(*input_changes_)) return dirty;
        StereoBlock silence;
        (void)process(silence, kEditFrames);
        return true;
    }

    // In the order of their making: they are released backwards.
    std::unique_ptr<Module> module_;
    Ref<ComponentHandler> handler_ = make<ComponentHandler>();
    Ref<ParameterChanges> input_changes_ = make<ParameterChanges>(),
                          output_changes_ = make<ParameterChanges>();
    Ref<IEventList> events_ = make_empty_event_list();
    Ref<IComponent> component_;
    Ref<IAudioProcessor> processor_;
    Ref<IEditController> controller_;
    Ref<IConnectionPoint> component_point_, controller_point_;
    bool separate_controller_ = false;

    Buses inputs_, outputs_;
    ProcessMode mode_ = kRealTime;
    int64_t processed_frames_ = 0;
    bool active_ = false;
};

}  // namespace

Result<> list_vst3_classes(const fs::path& bundle, const ClassReport& report) {
    auto module = Module::load(bundle);
    if (!module) return base::pass(module);
    IPluginFactory& factory = (*module)->factory();
    FactoryInfo maker{};
    if (factory.get_factory_info(&maker) != kOk) maker = {};
    std::vector<ClassRecord> classes;
    for (int32_t index = 0, count = std::min(factory.count_classes(), kMostClasses); index < count; ++index) {
        const auto info = describe_class(factory, index);
        if (!info) continue;
        const std::string vendor = text_of(info->vendor);
        classes.push_back({fmt::format("{:02X}", fmt::join(info->basic.cid, "")),
                           text_of(info->basic.category), text_of(info->basic.name),
                           vendor.empty() ? text_of(maker.vendor) : vendor, text_of(info->sub_categories)});
    }
    report(classes);
    return {};
}

Result<std::unique_ptr<Plugin>> open_vst3(const fs::path& bundle, std::string_view cid) {
    auto module = Module::load(bundle);
    if (!module) return base::pass(module);
    const auto id = parse_class_id(cid);
    if (!id) return base::fail("Неверный номер класса плагина.");
    auto component = (*module)->create<IComponent>(*id);
    if (!component)
        return base::fail(
            "Плагин не создал свой класс — возможно, нет лицензии или он требует другую программу.");
    if (component->initialize((*module)->host()) != kOk)
        return base::fail("Плагин не запустился (initialize).");
    auto plugin = std::make_unique<Vst3Plugin>(std::move(*module), std::move(component));
    if (!plugin->is_effect()) return base::fail("Это не звуковой эффект: у плагина нет обработки звука.");
    plugin->find_controller();
    return plugin;
}

}  // namespace vst_host::host
