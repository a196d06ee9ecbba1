#include "whisper_onnx/encoder.h"

#include <fcntl.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "asr/graphs.h"
#include "base/files.h"
#include "base/log.h"

namespace whisper_onnx {

namespace {

using asr::Session;
using asr::Tensor;
using namespace std::literals;

constexpr int64_t kStates = 1500;  // of 30 s

// A file in memory, with room behind it. What is changed here doesn't reach the disk.
class Draft {
public:
    Draft(const fs::path& file, size_t room) {
        base::Fd fd(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
        const auto stamp = base::file_stamp(file);
        if (!fd || !stamp || stamp->size == 0) return;
        void* place =
            ::mmap(nullptr, stamp->size + room, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (place == MAP_FAILED) return;
        bytes_ = {static_cast<char*>(place), stamp->size + room};
        if (::mmap(place, stamp->size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_FIXED, fd.get(), 0) !=
            MAP_FAILED)
            file_ = bytes_.first(stamp->size);
    }
    ~Draft() {
        if (!bytes_.empty()) ::munmap(bytes_.data(), bytes_.size());
    }
    Draft(const Draft&) = delete;

    std::span<char> file() const { return file_; }  // empty when it can't be read
    std::string_view with(std::string_view addition) const {
        if (addition.size() > bytes_.size() - file_.size()) return {};
        std::ranges::copy(addition, bytes_.begin() + std::ssize(file_));
        return {bytes_.data(), file_.size() + addition.size()};
    }

private:
    std::span<char> bytes_, file_;
};

// ---- A graph's file is a row of numbered fields, some of which hold fields of their own (protocol buffers)

struct Field {
    uint64_t number;
    std::string_view content;  // of a plain number the bytes that it is written in
};

uint64_t read_number(std::string_view& rest) {
    uint64_t number = 0;
    for (int shift = 0; !rest.empty() && shift < 64; shift += 7) {
        const auto byte = static_cast<unsigned char>(rest.front());
        rest.remove_prefix(1);
        number |= uint64_t(byte & 0x7f) << shift;
        if (byte < 0x80) break;
    }
    return number;
}

std::vector<Field> fields_of(std::string_view message) {
    std::vector<Field> fields;
    while (!message.empty()) {
        const uint64_t tag = read_number(message);
        size_t length = 0;
        if (std::string_view rest = message; (tag & 7) == 0) {
            read_number(rest);
            length = message.size() - rest.size();
        } else if ((tag & 7) == 2) {
            length = read_number(message);
        } else {
            length = (tag & 7) == 1 ? 8 : 4;
        }
        fields.push_back({tag >> 3, message.substr(0, length)});
        message.remove_prefix(std::min(length, message.size()));
    }
    return fields;
}

// The first such field, in the first such field, and so on.
std::string_view field(std::string_view message, std::initializer_list<uint64_t> path) {
    for (uint64_t number : path) {
        const std::vector<Field> fields = fields_of(message);
        auto found = std::ranges::find(fields, number, &Field::number);
        if (found == fields.end()) return {};
        message = found->content;
    }
    return message;
}

std::string nested(char tag, std::string_view content) {
    std::string written{tag};
    size_t length = content.size();
    for (; length > 127; length >>= 7) written += static_cast<char>(length | 128);
    return (written += static_cast<char>(length)).append(content);
}

// Says that the graph takes the table as an input, too: 32-bit numbers in any rows and columns. Added to the
// file's end, it joins what the file says of the graph.
std::string table_as_input(std::string_view name) {
    const std::string shape = nested(0x0a, "\x12\x01m"sv) + nested(0x0a, "\x12\x01n"sv);
    const std::string type = nested(0x0a, "\x08\x01"s + nested(0x12, shape));
    return nested(0x3a, nested(0x5a, nested(0x0a, name) + nested(0x12, type)));
}

std::string node(std::string_view kind, std::initializer_list<std::string_view> inputs,
                 std::string_view output) {
    std::string content;
    for (std::string_view input : inputs) content += nested(0x0a, input);
    content += nested(0x12, output) + nested(0x22, kind);
    return nested(0x3a, nested(0x0a, content));
}

// The last product of each layer has 256 steps for all states together. Some that hear silence are twenty
// times as large as those that hear speech, which are left with a dozen steps. So each state is divided by
// its own size before this product, and multiplied by it afterwards. Its largest value tells it: none is far
// below 0 there. Gives what to add to the file for that.
std::string even_out(std::span<char> file) {
    constexpr uint64_t kGraph = 7, kNode = 1, kInput = 1, kOutput = 2, kKind = 4;
    constexpr auto kRaw = "_output_quantized"sv;
    const std::vector<Field> graph = fields_of(field({file.data(), file.size()}, {kGraph}));
    auto maker_of = [&](std::string_view output) {
        for (const Field& part : graph)
            if (part.number == kNode && field(part.content, {kOutput}) == output) return part.content;
        return std::string_view();
    };
    std::string added;
    for (const Field& part : graph) {
        if (part.number != kNode || field(part.content, {kKind}) != "MatMulInteger") continue;
        const std::string_view raw = field(part.content, {kOutput});
        if (!raw.contains("/fc2/") || !raw.ends_with(kRaw)) continue;
        const std::string_view taken = field(maker_of(field(part.content, {kInput})), {kInput});
        const std::string_view made = field(maker_of(raw.substr(0, raw.size() - kRaw.size())), {kOutput});
        if (taken.empty() || made.empty()) continue;
        const std::string states(taken), product(made), largest = "largest of " + states;
        const std::string size = "size of " + states;  // never 0
        for (std::string_view name : {taken, made})
            file[static_cast<size_t>(name.data() - file.data())] = '|';
        added += node("GlobalMaxPool", {states}, largest) + node("Softplus", {largest}, size) +
                 node("Div", {states, size}, taken) + node("Mul", {made, size}, product);
    }
    return added;
}

}  // namespace

// Lets the number of frames free, and gives the table.
Encoder::Positions Encoder::untie(std::span<char> file) {
    constexpr uint64_t kGraph = 7, kInput = 11, kConstant = 5;
    constexpr auto k3000Frames = "\x08\xb8\x17"sv, kAnyFrames = "\x12\x01n"sv, k32Bits = "\x01"sv;
    const std::vector<Field> graph = fields_of(field({file.data(), file.size()}, {kGraph}));
    bool free = false;
    for (const Field& input : graph) {
        if (input.number != kInput || field(input.content, {1}) != "input_features") continue;
        const std::vector<Field> shape = fields_of(field(input.content, {2, 1, 2}));
        if (shape.size() != 3) continue;
        if (shape[2].content == k3000Frames)
            std::ranges::copy(kAnyFrames, file.begin() + (shape[2].content.data() - file.data()));
        free = shape[2].content.starts_with(kAnyFrames.front());
    }
    for (const Field& constant : graph) {
        if (!free || constant.number != kConstant) continue;
        const std::string_view name = field(constant.content, {8}), values = field(constant.content, {9});
        if (!name.ends_with("embed_positions.weight")) continue;
        if (field(constant.content, {2}) != k32Bits || values.empty() || values.size() % (kStates * 4) != 0)
            continue;
        Positions positions{std::string(name), std::vector<float>(values.size() / 4)};
        std::memcpy(positions.values.data(), values.data(), values.size());
        return positions;
    }
    return {};
}

base::Result<Encoder> Encoder::open(const fs::path& file, bool accelerate) {
    if (!accelerate || !asr::accelerator_allowed()) {
        constexpr size_t kRoom = 100'000;
        const Draft draft(file, kRoom);
        Positions positions = untie(draft.file());
        if (!positions.values.empty()) {
            auto session =
                asr::make_session(draft.with(table_as_input(positions.name) + even_out(draft.file())));
            if (session) return Encoder(std::move(*session), std::move(positions));
            base::log_warn("{} слушает только по 30 с: {}", base::file_name(file), session.error().text);
        }
    }
    auto session = asr::open_graph(file, accelerate);
    if (!session) return base::pass(session);
    return Encoder(std::move(*session), {});
}

base::Result<Tensor> Encoder::run(const Tensor& features, const asr::RunStopper& stopper) const {
    if (session_.outputs().empty()) return base::fail("энкодер не вернул выход");
    if (features.shape().size() != 3) return base::fail("препроцессор вернул не три измерения");
    std::vector<Session::Input> inputs = {{"input_features", &features}};
    Tensor positions;
    if (const int64_t states = features.shape()[2] / 2; takes_any_length() && states < kStates) {
        const int64_t width = std::ssize(positions_.values) / kStates;
        positions = Tensor::view(std::span(positions_.values).first(static_cast<size_t>(states * width)),
                                 {states, width});
        inputs.push_back({positions_.name, &positions});
    }
    auto states = session_.run(inputs, {session_.outputs()[0].name}, &stopper);
    if (!states) return base::pass(states);
    Tensor& heard = states->front();
    if (heard.shape().size() != 3 || heard.shape()[0] != 1 || heard.element() == asr::Element::other)
        return base::fail("неожиданная форма выхода энкодера");
    return std::move(heard);
}

}  // namespace whisper_onnx
