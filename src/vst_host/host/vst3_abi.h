#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The binary interface of VST3 plug-ins. An interface is a table of functions: the order of the declarations
// is that of the table, and a virtual destructor would shift it.
namespace vst_host::vst3 {

using Id = std::array<uint8_t, 16>;

consteval Id make_id(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    const uint32_t words[] = {a, b, c, d};
    Id id{};
    for (size_t i = 0; i < id.size(); ++i) id[i] = static_cast<uint8_t>(words[i / 4] >> (24 - 8 * (i % 4)));
    return id;
}

enum Status : int32_t { kNoInterface = -1, kOk = 0, kFalse = 1, kInvalidArgument = 2, kOutOfMemory = 6 };
enum Media : int32_t { kAudio = 0 };
enum Direction : int32_t { kInput = 0, kOutput = 1 };
enum ProcessMode : int32_t { kRealTime = 0, kOffline = 2 };
enum SampleSize : int32_t { kFloat32 = 0 };
enum SeekMode : int32_t { kFromStart = 0, kFromPosition = 1, kFromEnd = 2 };
enum ContextFlag : uint32_t { kPlaying = 0x2, kTempoValid = 0x400, kSignatureValid = 0x2000 };

using Arrangement = uint64_t;  // a bit for each speaker
inline constexpr Arrangement kStereo = 0x3;

inline constexpr const char* kEditorView = "editor";
inline constexpr const char* kX11Window = "X11EmbedWindowID";

// ---- Records

struct FactoryInfo {
    char vendor[64];
    char url[256];
    char email[128];
    int32_t flags;
};
static_assert(sizeof(FactoryInfo) == 452);

struct ClassInfo {
    Id cid;
    int32_t cardinality;
    char category[32];
    char name[64];
};
static_assert(sizeof(ClassInfo) == 116 && offsetof(ClassInfo, category) == 20 &&
              offsetof(ClassInfo, name) == 52);

struct ClassInfo2 {
    ClassInfo basic;
    uint32_t flags;
    char sub_categories[128];
    char vendor[64];
    char version[64];
    char sdk_version[64];
};
static_assert(sizeof(ClassInfo2) == 440 && offsetof(ClassInfo2, sub_categories) == 120 &&
              offsetof(ClassInfo2, vendor) == 248);

struct ProcessSetup {
    ProcessMode mode;
    SampleSize sample_size;
    int32_t most_frames;
    double sample_rate;
};
static_assert(sizeof(ProcessSetup) == 24 && offsetof(ProcessSetup, sample_rate) == 16);

struct BusBuffers {
    int32_t channels;
    uint64_t silence_flags;
    float** buffers;
};
static_assert(sizeof(BusBuffers) == 24 && offsetof(BusBuffers, buffers) == 16);

struct ProcessContext {
    uint32_t state;
    double sample_rate;
    int64_t project_frames;
    int64_t system_time;
    int64_t continuous_frames;
    double quarter_notes;
    double bar_start, cycle_start, cycle_end;
    double tempo;
    int32_t numerator, denominator;
    uint8_t chord[4];
    int32_t smpte_offset;
    uint32_t frame_rate[2];
    int32_t samples_to_next_clock;
};
static_assert(sizeof(ProcessContext) == 112 && offsetof(ProcessContext, continuous_frames) == 32 &&
              offsetof(ProcessContext, tempo) == 72 && offsetof(ProcessContext, numerator) == 80);

struct IParameterChanges;
struct IEventList;

struct ProcessData {
    ProcessMode mode;
    SampleSize sample_size;
    int32_t frames;
    int32_t input_buses, output_buses;
    BusBuffers *inputs, *outputs;
    IParameterChanges *input_changes, *output_changes;
    IEventList *input_events, *output_events;
    ProcessContext* context;
};
static_assert(sizeof(ProcessData) == 80 && offsetof(ProcessData, inputs) == 24 &&
              offsetof(ProcessData, input_changes) == 40 && offsetof(ProcessData, context) == 72);

struct ViewRect {
    int32_t left, top, right, bottom;
};
static_assert(sizeof(ViewRect) == 16);

// ---- Interfaces of both sides

struct IUnknown {
    static constexpr Id kId = make_id(0x00000000, 0x00000000, 0xC0000000, 0x00000046);
    virtual Status query_interface(const Id* iid, void** object) = 0;  // with a reference for the caller
    virtual uint32_t add_ref() = 0;
    virtual uint32_t release() = 0;
};
static_assert(sizeof(IUnknown) == sizeof(void*));

// ---- The host's

struct IHostApplication : IUnknown {
    static constexpr Id kId = make_id(0x58E595CC, 0xDB2D4969, 0x8B6AAF8C, 0x36A664E5);
    virtual Status get_name(char16_t* name128) = 0;
    virtual Status create_instance(const Id* cid, const Id* iid, void** object) = 0;
};

struct IComponentHandler : IUnknown {
    static constexpr Id kId = make_id(0x93A0BEA3, 0x0BD045DB, 0x8E890B0C, 0xC1E46AC6);
    virtual Status begin_edit(uint32_t id) = 0;
    virtual Status perform_edit(uint32_t id, double value) = 0;
    virtual Status end_edit(uint32_t id) = 0;
    virtual Status restart_component(int32_t flags) = 0;
};

struct IStream : IUnknown {
    static constexpr Id kId = make_id(0xC3BF6EA2, 0x30994752, 0x9B6BF990, 0x1EE33E9B);
    virtual Status read(void* buffer, int32_t bytes, int32_t* done) = 0;
    virtual Status write(void* buffer, int32_t bytes, int32_t* done) = 0;
    virtual Status seek(int64_t position, int32_t mode, int64_t* reached) = 0;
    virtual Status tell(int64_t* position) = 0;
};

struct IEventList : IUnknown {
    static constexpr Id kId = make_id(0x3A2C4214, 0x346349FE, 0xB2C4F397, 0xB9695A44);
    virtual int32_t get_event_count() = 0;
    virtual Status get_event(int32_t index, void* event) = 0;
    virtual Status add_event(void* event) = 0;
};

struct IValueQueue : IUnknown {
    static constexpr Id kId = make_id(0x01263A18, 0xED074F6F, 0x98C9D356, 0x4686F9BA);
    virtual uint32_t get_parameter_id() = 0;
    virtual int32_t get_point_count() = 0;
    virtual Status get_point(int32_t index, int32_t* offset, double* value) = 0;
    virtual Status add_point(int32_t offset, double value, int32_t* index) = 0;
};

struct IParameterChanges : IUnknown {
    static constexpr Id kId = make_id(0xA4779663, 0x0BB64A56, 0xB44384A8, 0x466FEB9D);
    virtual int32_t get_parameter_count() = 0;
    virtual IValueQueue* get_parameter_data(int32_t index) = 0;  // no reference, like the next
    virtual IValueQueue* add_parameter_data(const uint32_t* id, int32_t* index) = 0;
};

struct IAttributeList : IUnknown {
    static constexpr Id kId = make_id(0x1E5F0AEB, 0xCC7F4533, 0xA2544011, 0x38AD5EE4);
    virtual Status set_int(const char* id, int64_t value) = 0;
    virtual Status get_int(const char* id, int64_t* value) = 0;
    virtual Status set_float(const char* id, double value) = 0;
    virtual Status get_float(const char* id, double* value) = 0;
    virtual Status set_string(const char* id, const char16_t* text) = 0;
    virtual Status get_string(const char* id, char16_t* text, uint32_t bytes) = 0;
    virtual Status set_binary(const char* id, const void* data, uint32_t bytes) = 0;
    virtual Status get_binary(const char* id, const void** data, uint32_t* bytes) = 0;
};

struct IMessage : IUnknown {
    static constexpr Id kId = make_id(0x936F033B, 0xC6C047DB, 0xBB0882F8, 0x13C1E613);
    virtual const char* get_message_id() = 0;
    virtual void set_message_id(const char* id) = 0;
    virtual IAttributeList* get_attributes() = 0;  // no reference
};

struct IPlugView;
struct IEventHandler;
struct ITimerHandler;

struct IPlugFrame : IUnknown {
    static constexpr Id kId = make_id(0x367FAF01, 0xAFA94693, 0x8D4DA2A0, 0xED0882A3);
    virtual Status resize_view(IPlugView* view, ViewRect* size) = 0;
};

struct IRunLoop : IUnknown {
    static constexpr Id kId = make_id(0x18C35366, 0x97764F1A, 0x9C5B8385, 0x7A871389);
    virtual Status register_event_handler(IEventHandler* handler, int32_t fd) = 0;
    virtual Status unregister_event_handler(IEventHandler* handler) = 0;
    virtual Status register_timer(ITimerHandler* handler, uint64_t milliseconds) = 0;
    virtual Status unregister_timer(ITimerHandler* handler) = 0;
};

// ---- The plug-in's

struct IPluginFactory : IUnknown {
    static constexpr Id kId = make_id(0x7A4D811C, 0x52114A1F, 0xAED9D2EE, 0x0B43BF9F);
    virtual Status get_factory_info(FactoryInfo* info) = 0;
    virtual int32_t count_classes() = 0;
    virtual Status get_class_info(int32_t index, ClassInfo* info) = 0;
    virtual Status create_instance(const Id* cid, const Id* iid, void** object) = 0;
};

struct IPluginFactory2 : IPluginFactory {
    static constexpr Id kId = make_id(0x0007B650, 0xF24B4C0B, 0xA464EDB9, 0xF00B2ABB);
    virtual Status get_class_info2(int32_t index, ClassInfo2* info) = 0;
};

struct IPluginFactory3 : IPluginFactory2 {
    static constexpr Id kId = make_id(0x4555A2AB, 0xC1234E57, 0x9B122910, 0x36878931);
    virtual Status get_class_info_unicode(int32_t index, void* info) = 0;
    virtual Status set_host_context(IUnknown* host) = 0;
};

struct IPluginBase : IUnknown {
    static constexpr Id kId = make_id(0x22888DDB, 0x156E45AE, 0x8358B348, 0x08190625);
    virtual Status initialize(IUnknown* host) = 0;
    virtual Status terminate() = 0;
};

struct IComponent : IPluginBase {
    static constexpr Id kId = make_id(0xE831FF31, 0xF2D54301, 0x928EBBEE, 0x25697802);
    virtual Status get_controller_class_id(Id* cid) = 0;
    virtual Status set_io_mode(int32_t mode) = 0;
    virtual int32_t get_bus_count(Media media, Direction direction) = 0;
    virtual Status get_bus_info(Media media, Direction direction, int32_t index, void* info) = 0;
    virtual Status get_routing_info(void* input, void* output) = 0;
    virtual Status activate_bus(Media media, Direction direction, int32_t index, uint8_t on) = 0;
    virtual Status set_active(uint8_t on) = 0;
    virtual Status set_state(IStream* state) = 0;
    virtual Status get_state(IStream* state) = 0;
};

struct IAudioProcessor : IUnknown {
    static constexpr Id kId = make_id(0x42043F99, 0xB7DA453C, 0xA569E79D, 0x9AAEC33D);
    virtual Status set_bus_arrangements(Arrangement* inputs, int32_t input_count, Arrangement* outputs,
                                        int32_t output_count) = 0;
    virtual Status get_bus_arrangement(Direction direction, int32_t index, Arrangement* arrangement) = 0;
    virtual Status can_process_sample_size(SampleSize size) = 0;
    virtual uint32_t get_latency_samples() = 0;
    virtual Status setup_processing(ProcessSetup* setup) = 0;
    virtual Status set_processing(uint8_t on) = 0;
    virtual Status process(ProcessData* data) = 0;
    virtual uint32_t get_tail_samples() = 0;
};

struct IEditController : IPluginBase {
    static constexpr Id kId = make_id(0xDCD7BBE3, 0x7742448D, 0xA874AACC, 0x979C759E);
    virtual Status set_component_state(IStream* state) = 0;
    virtual Status set_state(IStream* state) = 0;
    virtual Status get_state(IStream* state) = 0;
    virtual int32_t get_parameter_count() = 0;
    virtual Status get_parameter_info(int32_t index, void* info) = 0;
    virtual Status get_string_by_value(uint32_t id, double value, char16_t* text128) = 0;
    virtual Status get_value_by_string(uint32_t id, char16_t* text, double* value) = 0;
    virtual double normalized_to_plain(uint32_t id, double value) = 0;
    virtual double plain_to_normalized(uint32_t id, double plain) = 0;
    virtual double get_normalized(uint32_t id) = 0;
    virtual Status set_normalized(uint32_t id, double value) = 0;
    virtual Status set_component_handler(IComponentHandler* handler) = 0;
    virtual IPlugView* create_view(const char* name) = 0;  // with a reference for the caller
};

struct IConnectionPoint : IUnknown {
    static constexpr Id kId = make_id(0x70A4156F, 0x6E6E4026, 0x989148BF, 0xAA60D8D1);
    virtual Status connect(IConnectionPoint* other) = 0;
    virtual Status disconnect(IConnectionPoint* other) = 0;
    virtual Status notify(IMessage* message) = 0;
};

struct IPlugView : IUnknown {
    static constexpr Id kId = make_id(0x5BC32507, 0xD06049EA, 0xA6151B52, 0x2B755B29);
    virtual Status is_platform_type_supported(const char* type) = 0;
    virtual Status attached(void* parent, const char* type) = 0;
    virtual Status removed() = 0;
    virtual Status on_wheel(float distance) = 0;
    virtual Status on_key_down(char16_t character, int16_t key, int16_t modifiers) = 0;
    virtual Status on_key_up(char16_t character, int16_t key, int16_t modifiers) = 0;
    virtual Status get_size(ViewRect* size) = 0;
    virtual Status on_size(ViewRect* size) = 0;
    virtual Status on_focus(uint8_t on) = 0;
    virtual Status set_frame(IPlugFrame* frame) = 0;
    virtual Status can_resize() = 0;
    virtual Status check_size_constraint(ViewRect* size) = 0;
};

struct IContentScale : IUnknown {
    static constexpr Id kId = make_id(0x65ED9690, 0x8AC44525, 0x8AADEF7A, 0x72EA703F);
    virtual Status set_content_scale_factor(float factor) = 0;
};

struct IEventHandler : IUnknown {
    static constexpr Id kId = make_id(0x561E65C9, 0x13A0496F, 0x813A2C35, 0x654D7983);
    virtual void on_fd_is_set(int32_t fd) = 0;
};

struct ITimerHandler : IUnknown {
    static constexpr Id kId = make_id(0x10BDD94F, 0x41424774, 0x821FAD8F, 0xECA72CA9);
    virtual void on_timer() = 0;
};

}  // namespace vst_host::vst3
