#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

struct OrtRunOptions;
struct OrtSession;
struct OrtValue;

// Models are run by onnxruntime. Its library is loaded when the first session is asked for, so that a program
// that doesn't recognise anything neither waits for it nor keeps it in memory.
namespace asr {

namespace fs = std::filesystem;

enum class Element { f32, f16, i32, i64, other };

// An input or output of a model.
struct Port {
    std::string name;
    bool is_tensor = false;
    Element element = Element::other;
    std::vector<int64_t> shape;  // -1: free
};

class Tensor {
public:
    // Looks at values that must stay where they are as long as the tensor is used.
    static Tensor view(std::span<const float> values, std::vector<int64_t> shape);
    static Tensor view(std::span<const int32_t> values, std::vector<int64_t> shape);
    static Tensor view(std::span<const int64_t> values, std::vector<int64_t> shape);
    // So many of the values from the given one on, whatever their kind; this tensor must outlive the part.
    Tensor part(int64_t first, std::vector<int64_t> shape) const;
    // One after another in a dimension, before which all are 1. They are of one kind.
    static Tensor joined(std::span<const Tensor> tensors, size_t dimension = 0);

    const std::vector<int64_t>& shape() const { return shape_; }
    Element element() const { return element_; }

    // An error when the tensor holds another kind. floats() widens 16-bit floats into the given buffer.
    base::Result<std::span<const float>> floats() const;
    base::Result<std::span<const float>> floats(std::vector<float>& widened) const;
    base::Result<std::span<const int64_t>> integers() const;

private:
    friend class Session;
    struct Release {
        void operator()(OrtValue* value) const;
    };
    static base::Result<Tensor> take(OrtValue* value);
    static Tensor look_at(std::span<const std::byte> bytes, Element element, std::vector<int64_t> shape);
    std::span<std::byte> bytes() const;
    template <class T>
    std::span<const T> values() const;

    std::unique_ptr<OrtValue, Release> value_;
    std::vector<int64_t> shape_;
    Element element_ = Element::other;
};

// Ends the runs it was given to, from any thread; they end with the cancelled error.
class RunStopper {
public:
    RunStopper();
    void stop() const;
    bool stopped() const;

    // Stopped together with this one. Its runs give the memory they worked in back to the system, which costs
    // time: for the last runs of a long recording.
    RunStopper for_last_runs() const;

private:
    friend class Session;
    struct State;
    const OrtRunOptions* options() const;
    std::shared_ptr<State> state_;
    bool last_runs_ = false;
};

float widen_half(uint16_t half);  // a 16-bit float's value

// The memory that a run works in: kept for the next one, or freed at once where many run side by side.
enum class Scratch { kept, freed };

// A loaded model. Several threads may run it at once.
class Session {
public:
    struct Input {
        std::string name;
        const Tensor* tensor;
    };

    const std::vector<Port>& inputs() const { return inputs_; }
    const std::vector<Port>& outputs() const { return outputs_; }
    const Port* input(std::string_view name) const;  // null when there is none

    // The outputs come in the order of their names.
    base::Result<std::vector<Tensor>> run(const std::vector<Input>& inputs,
                                          const std::vector<std::string>& outputs,
                                          const RunStopper* stopper = nullptr) const;

private:
    friend base::Result<Session> make_session(const fs::path& model, bool use_coreml, int threads,
                                              Scratch scratch);
    friend base::Result<Session> make_session(std::string_view graph, int threads);
    struct Release {
        void operator()(OrtSession* session) const;
    };
    explicit Session(OrtSession* session);

    std::unique_ptr<OrtSession, Release> session_;
    std::vector<Port> inputs_, outputs_;
};

// Threads of a session on the processor.
int cpu_threads();
int cpu_threads_of(std::optional<int> performance_cores, std::optional<int> physical_cores, int available);

// Small graphs that run once a word piece are fastest on one thread.
constexpr int kStepThreads = 1;

base::Result<Session> make_session(const fs::path& model, bool use_coreml = false,
                                   int threads = cpu_threads(), Scratch scratch = Scratch::kept);
base::Result<Session> make_session(std::string_view graph, int threads = cpu_threads());  // a file's content

// On the accelerator if it is allowed (KORVEL_ENABLE_COREML is "1") and takes the model, else without it.
base::Result<Session> make_session_accel(const fs::path& model, bool accelerate, int threads = cpu_threads(),
                                         Scratch scratch = Scratch::kept);
bool accelerator_allowed();

}  // namespace asr
