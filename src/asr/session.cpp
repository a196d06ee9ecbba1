#include "asr/session.h"

#include <onnxruntime_run_options_config_keys.h>
#include <onnxruntime_session_options_config_keys.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <mutex>
#include <numeric>
#include <thread>

#include "asr/runtime.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "config/config.h"
#include "platform/machine.h"

namespace asr {

namespace {

struct Kind {
    ONNXTensorElementDataType type;
    Element element;
    size_t size;  // bytes of a value
};
constexpr Kind kKinds[] = {
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT, Element::f32, 4},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT16, Element::f16, 2},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_INT32, Element::i32, 4},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_INT64, Element::i64, 8},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_UNDEFINED, Element::other, 0},
};

Element element_of(ONNXTensorElementDataType type) {
    auto kind = std::ranges::find(kKinds, type, &Kind::type);
    return kind == std::end(kKinds) ? Element::other : kind->element;
}

const Kind& kind_of(Element element) {
    return *std::ranges::find(kKinds, element, &Kind::element);
}

int64_t count_of(const std::vector<int64_t>& shape) {
    return std::accumulate(shape.begin(), shape.end(), int64_t{1}, std::multiplies<>());
}

// Calls on objects that exist fail only through a mistake of ours.
void must(OrtStatus* status) {
    if (auto done = checked(status); !done) base::panic(done.error().text);
}

void read_shape(const OrtTensorTypeAndShapeInfo* info, Element& element, std::vector<int64_t>& shape) {
    ONNXTensorElementDataType type;
    must(api().GetTensorElementType(info, &type));
    element = element_of(type);
    size_t dimensions = 0;
    must(api().GetDimensionsCount(info, &dimensions));
    shape.resize(dimensions);
    must(api().GetDimensions(info, shape.data(), dimensions));
}

using CountPorts = OrtStatus*(ORT_API_CALL*)(const OrtSession*, size_t*);
using NamePort = OrtStatus*(ORT_API_CALL*)(const OrtSession*, size_t, OrtAllocator*, char**);
using DescribePort = OrtStatus*(ORT_API_CALL*)(const OrtSession*, size_t, OrtTypeInfo**);

std::vector<Port> read_ports(const OrtSession* session, CountPorts count_ports, NamePort name_port,
                             DescribePort describe_port) {
    OrtAllocator* allocator = nullptr;
    must(api().GetAllocatorWithDefaultOptions(&allocator));
    size_t count = 0;
    must(count_ports(session, &count));
    std::vector<Port> ports(count);
    for (size_t i = 0; i < count; ++i) {
        char* name = nullptr;
        must(name_port(session, i, allocator, &name));
        ports[i].name = name;
        must(api().AllocatorFree(allocator, name));

        OrtTypeInfo* type = nullptr;
        must(describe_port(session, i, &type));
        base::ScopeGuard release([&] { api().ReleaseTypeInfo(type); });
        const OrtTensorTypeAndShapeInfo* tensor = nullptr;
        must(api().CastTypeInfoToTensorInfo(type, &tensor));
        ports[i].is_tensor = tensor != nullptr;
        if (tensor) read_shape(tensor, ports[i].element, ports[i].shape);
    }
    return ports;
}

struct ProviderOptions {
    const char* name;
    std::vector<std::pair<const char*, std::string>> values;
};

ProviderOptions coreml_options() {
    return {"CoreML",
            {{"ModelFormat", "NeuralNetwork"},
             {"MLComputeUnits", "ALL"},
             {"ModelCacheDirectory", base::path_text(config::data_dir() / "coreml")}}};
}

// A provider that this library doesn't know leaves the options as they are.
void append_provider(OrtSessionOptions* options, const ProviderOptions& provider) {
    std::vector<const char*> keys, values;
    for (const auto& [key, value] : provider.values) {
        keys.push_back(key);
        values.push_back(value.c_str());
    }
    (void)checked(api().SessionOptionsAppendExecutionProvider(options, provider.name, keys.data(),
                                                              values.data(), keys.size()));
}

const std::pair<const char*, const char*> kSettings[] = {
    // Threads that spin while they wait cost more than they save as soon as anything else runs.
    {kOrtSessionOptionsConfigAllowIntraOpSpinning, "0"},
    // The weights as they were read go back to the system once they are arranged for the processor.
    {kOrtSessionOptionsUseDeviceAllocatorForInitializers, "1"},
};

base::Result<> set_options(OrtSessionOptions* options, bool use_coreml, int threads) {
    for (auto [key, value] : kSettings)
        if (auto set = checked(api().AddSessionConfigEntry(options, key, value)); !set) return set;
    if (auto set = checked(api().SetSessionGraphOptimizationLevel(options, ORT_ENABLE_LAYOUT)); !set)
        return set;
    if (auto set = checked(api().SetSessionExecutionMode(options, ORT_SEQUENTIAL)); !set) return set;
    if (!use_coreml) return checked(api().SetIntraOpNumThreads(options, threads));
    if (auto set = checked(api().DisableMemPattern(options)); !set) return set;
    append_provider(options, coreml_options());
    return {};
}

}  // namespace

// ---- Tensor

void Tensor::Release::operator()(OrtValue* value) const {
    api().ReleaseValue(value);
}

Tensor Tensor::look_at(std::span<const std::byte> bytes, Element element, std::vector<int64_t> shape) {
    const Kind& kind = kind_of(element);
    if (count_of(shape) * static_cast<int64_t>(kind.size) != std::ssize(bytes))
        base::panic("tensor: the shape doesn't fit the values");
    OrtValue* value = nullptr;
    // The library only reads its inputs.
    must(api().CreateTensorWithDataAsOrtValue(loaded_runtime().in_memory,
                                              const_cast<std::byte*>(bytes.data()), bytes.size(),
                                              shape.data(), shape.size(), kind.type, &value));
    Tensor tensor;
    tensor.value_.reset(value);
    tensor.shape_ = std::move(shape);
    tensor.element_ = element;
    return tensor;
}

Tensor Tensor::view(std::span<const float> values, std::vector<int64_t> shape) {
    return look_at(std::as_bytes(values), Element::f32, std::move(shape));
}
Tensor Tensor::view(std::span<const int32_t> values, std::vector<int64_t> shape) {
    return look_at(std::as_bytes(values), Element::i32, std::move(shape));
}
Tensor Tensor::view(std::span<const int64_t> values, std::vector<int64_t> shape) {
    return look_at(std::as_bytes(values), Element::i64, std::move(shape));
}

Tensor Tensor::part(int64_t first, std::vector<int64_t> shape) const {
    const size_t size = kind_of(element_).size, count = static_cast<size_t>(count_of(shape));
    return look_at(bytes().subspan(static_cast<size_t>(first) * size, count * size), element_,
                   std::move(shape));
}

Tensor Tensor::joined(std::span<const Tensor> tensors, size_t dimension) {
    Tensor all;
    all.element_ = tensors.front().element_;
    all.shape_ = tensors.front().shape_;
    for (const Tensor& tensor : tensors.subspan(1)) all.shape_[dimension] += tensor.shape_[dimension];
    OrtAllocator* allocator = nullptr;
    must(api().GetAllocatorWithDefaultOptions(&allocator));
    OrtValue* value = nullptr;
    must(api().CreateTensorAsOrtValue(allocator, all.shape_.data(), all.shape_.size(),
                                      kind_of(all.element_).type, &value));
    all.value_.reset(value);
    auto into = all.bytes().begin();
    for (const Tensor& tensor : tensors) into = std::ranges::copy(tensor.bytes(), into).out;
    return all;
}

base::Result<Tensor> Tensor::take(OrtValue* value) {
    Tensor tensor;
    tensor.value_.reset(value);
    int is_tensor = 0;
    if (value) must(api().IsTensor(value, &is_tensor));
    if (!is_tensor) return base::fail("модель вернула не тензор");
    OrtTensorTypeAndShapeInfo* info = nullptr;
    must(api().GetTensorTypeAndShape(value, &info));
    base::ScopeGuard release([&] { api().ReleaseTensorTypeAndShapeInfo(info); });
    read_shape(info, tensor.element_, tensor.shape_);
    return tensor;
}

std::span<std::byte> Tensor::bytes() const {
    void* data = nullptr;
    must(api().GetTensorMutableData(value_.get(), &data));
    return {static_cast<std::byte*>(data), static_cast<size_t>(count_of(shape_)) * kind_of(element_).size};
}

template <class T>
std::span<const T> Tensor::values() const {
    return {reinterpret_cast<const T*>(bytes().data()), static_cast<size_t>(count_of(shape_))};
}

base::Result<std::span<const float>> Tensor::floats() const {
    if (element_ != Element::f32) return base::fail("модель вернула не 32-битные числа с плавающей точкой");
    return values<float>();
}

base::Result<std::span<const float>> Tensor::floats(std::vector<float>& widened) const {
    if (element_ != Element::f16) return floats();
    auto halves = values<uint16_t>();
    widened.resize(halves.size());
    std::ranges::transform(halves, widened.begin(), widen_half);
    return widened;
}

base::Result<std::span<const int64_t>> Tensor::integers() const {
    if (element_ != Element::i64) return base::fail("модель вернула не 64-битные целые числа");
    return values<int64_t>();
}

float widen_half(uint16_t half) {
    const uint32_t sign = (half & 0x8000u) << 16, exponent = half >> 10 & 0x1f, fraction = half & 0x3ffu;
    if (exponent == 0)
        return std::bit_cast<float>(sign | std::bit_cast<uint32_t>(std::ldexp(float(fraction), -24)));
    const uint32_t wide = exponent == 0x1f ? 0xff : exponent + 112;
    return std::bit_cast<float>(sign | wide << 23 | fraction << 13);
}

// ---- RunStopper

struct RunStopper::State {
    std::mutex mutex;
    bool stopped = false;
    OrtRunOptions* options[2] = {};  // of usual and of last runs, each made by the first of its runs

    ~State() {
        for (OrtRunOptions* made : options)
            if (made) api().ReleaseRunOptions(made);
    }
};

RunStopper::RunStopper() : state_(std::make_shared<State>()) {}

void RunStopper::stop() const {
    std::lock_guard lock(state_->mutex);
    state_->stopped = true;
    for (OrtRunOptions* made : state_->options)
        if (made) must(api().RunOptionsSetTerminate(made));
}

bool RunStopper::stopped() const {
    std::lock_guard lock(state_->mutex);
    return state_->stopped;
}

RunStopper RunStopper::for_last_runs() const {
    RunStopper last = *this;
    last.last_runs_ = true;
    return last;
}

const OrtRunOptions* RunStopper::options() const {
    std::lock_guard lock(state_->mutex);
    OrtRunOptions*& options = state_->options[last_runs_];
    if (options) return options;
    must(api().CreateRunOptions(&options));
    if (last_runs_)
        must(api().AddRunConfigEntry(options, kOrtRunOptionsConfigEnableMemoryArenaShrinkage, "cpu:0"));
    if (state_->stopped) must(api().RunOptionsSetTerminate(options));
    return options;
}

// ---- Session

void Session::Release::operator()(OrtSession* session) const {
    api().ReleaseSession(session);
}

Session::Session(OrtSession* session) : session_(session) {
    const OrtApi& a = api();
    inputs_ = read_ports(session, a.SessionGetInputCount, a.SessionGetInputName, a.SessionGetInputTypeInfo);
    outputs_ =
        read_ports(session, a.SessionGetOutputCount, a.SessionGetOutputName, a.SessionGetOutputTypeInfo);
}

const Port* Session::input(std::string_view name) const {
    auto found = std::ranges::find(inputs_, name, &Port::name);
    return found == inputs_.end() ? nullptr : &*found;
}

base::Result<std::vector<Tensor>> Session::run(const std::vector<Input>& inputs,
                                               const std::vector<std::string>& outputs,
                                               const RunStopper* stopper) const {
    std::vector<const char*> input_names, output_names;
    std::vector<const OrtValue*> values;
    for (const Input& input : inputs) {
        input_names.push_back(input.name.c_str());
        values.push_back(input.tensor->value_.get());
    }
    for (const std::string& name : outputs) output_names.push_back(name.c_str());

    if (stopper && stopper->stopped()) return base::fail_cancelled();
    std::vector<OrtValue*> results(outputs.size());
    auto done = checked(api().Run(session_.get(), stopper ? stopper->options() : nullptr, input_names.data(),
                                  values.data(), values.size(), output_names.data(), output_names.size(),
                                  results.data()));
    if (!done && stopper && stopper->stopped()) return base::fail_cancelled();
    if (!done) {
        const std::string& why = done.error().text;
        base::log_error("модель остановилась: {}", why);
        return base::fail("{}", why.contains("alloc")
                                    ? "модели не хватило памяти"
                                    : "модель остановилась с ошибкой — подробности в журнале");
    }

    std::vector<Tensor> tensors;
    std::optional<base::Error> error;
    for (OrtValue* result : results) {  // all of them, so that all are released
        auto tensor = Tensor::take(result);
        if (tensor)
            tensors.push_back(std::move(*tensor));
        else
            error = tensor.error();
    }
    if (error) return std::unexpected(*error);
    return tensors;
}

namespace {

using Create = std::function<OrtStatus*(const OrtEnv*, const OrtSessionOptions*, OrtSession**)>;

base::Result<OrtSession*> create_session(bool use_coreml, int threads, Scratch scratch,
                                         const Create& create) {
    auto ready = runtime();
    if (!ready) return base::pass(ready);
    OrtSessionOptions* options = nullptr;
    if (auto made = checked(api().CreateSessionOptions(&options)); !made) return base::pass(made);
    base::ScopeGuard release([&] { api().ReleaseSessionOptions(options); });
    if (auto set = set_options(options, use_coreml, threads); !set) return base::pass(set);
    if (scratch == Scratch::freed)
        if (auto set = checked(api().DisableCpuMemArena(options)); !set) return base::pass(set);
    OrtSession* session = nullptr;
    if (auto made = checked(create((*ready)->environment, options, &session)); !made) return base::pass(made);
    return session;
}

}  // namespace

base::Result<Session> make_session(const fs::path& model, bool use_coreml, int threads, Scratch scratch) {
    if (!base::is_regular_file(model))
        return base::fail("File at `{}` does not exist", base::path_text(model));
    auto session =
        create_session(use_coreml, threads, scratch, [&](auto environment, auto options, auto made) {
            return api().CreateSession(environment, model.c_str(), options, made);
        });
    if (!session) return base::pass(session);
    return Session(*session);
}

base::Result<Session> make_session(std::string_view graph, int threads) {
    auto session =
        create_session(false, threads, Scratch::kept, [&](auto environment, auto options, auto made) {
            return api().CreateSessionFromArray(environment, graph.data(), graph.size(), options, made);
        });
    if (!session) return base::pass(session);
    return Session(*session);
}

bool accelerator_allowed() {
    const char* value = std::getenv("KORVEL_ENABLE_COREML");
    return value && std::string_view(value) == "1";
}

base::Result<Session> make_session_accel(const fs::path& model, bool accelerate, int threads,
                                         Scratch scratch) {
    if (accelerate && accelerator_allowed()) {
        auto session = make_session(model, true, threads, scratch);
        if (session) return session;
        auto lines = base::split_lines(session.error().text);
        base::log_warn("{}: ускоритель не собрал модель ({}), считаю на процессоре", base::file_name(model),
                       lines.empty() ? "" : base::first_chars(lines.front(), 200));
    }
    return make_session(model, false, threads, scratch);
}

int cpu_threads_of(std::optional<int> performance_cores, std::optional<int> physical_cores, int available) {
    if (auto cores = performance_cores ? performance_cores : physical_cores) return std::clamp(*cores, 1, 16);
    if (available <= 0) return 2;  // can't be told
    return std::clamp(available - 1, 1, 4);
}

int cpu_threads() {
    static const int threads = cpu_threads_of(platform::performance_cores(), platform::physical_cores(),
                                              static_cast<int>(std::thread::hardware_concurrency()));
    return threads;
}

}  // namespace asr
