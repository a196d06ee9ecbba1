#include "vst_host/host/state_file.h"

#include <bit>

#include "base/files.h"

namespace vst_host::host {

namespace {

static_assert(std::endian::native == std::endian::little);

constexpr std::string_view kVst2Magic = "KVV2", kVst3Magic = "KVV3";
enum Vst2Kind : uint8_t { kChunk = 1, kParameters = 2 };

constexpr const char* kTooLarge = "Файл настроек плагина слишком большой.";

template <class T>
void append(std::string& bytes, T value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// Takes a file apart from the front. Reading past its end gives zeros and is remembered.
class Reader {
public:
    explicit Reader(std::string_view bytes) : rest_(bytes) {}

    std::string_view bytes(uint64_t count) {
        cut_short_ |= count > rest_.size();
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(taken.size());
        return taken;
    }
    template <class T>
    T number() {
        T value{};
        bytes(sizeof value).copy(reinterpret_cast<char*>(&value), sizeof value);
        return value;
    }
    std::string_view rest() { return bytes(rest_.size()); }
    bool ended_exactly() const { return !cut_short_ && rest_.empty(); }

private:
    std::string_view rest_;
    bool cut_short_ = false;
};

std::vector<float> read_parameters(Reader& read) {
    const std::string_view bytes = read.bytes(uint64_t{read.number<uint32_t>()} * sizeof(float));
    std::vector<float> values(bytes.size() / sizeof(float));
    bytes.copy(reinterpret_cast<char*>(values.data()), values.size() * sizeof(float));
    return values;
}

}  // namespace

std::string encode(const Vst2State& state) {
    const auto* chunk = std::get_if<std::string>(&state.settings);
    std::string bytes(kVst2Magic);
    append(bytes, chunk ? kChunk : kParameters);
    append(bytes, state.program);
    if (chunk) return bytes += *chunk;
    const auto& values = std::get<std::vector<float>>(state.settings);
    append(bytes, static_cast<uint32_t>(values.size()));
    for (float value : values) append(bytes, value);
    return bytes;
}

Result<Vst2State> decode_vst2_state(std::string_view file) {
    Reader read(file);
    const bool ours = read.bytes(kVst2Magic.size()) == kVst2Magic;
    const auto kind = read.number<uint8_t>();
    Vst2State state{.program = read.number<int32_t>()};
    if (kind == kChunk) state.settings = std::string(read.rest());
    if (kind == kParameters) state.settings = read_parameters(read);
    if (ours && (kind == kChunk || kind == kParameters) && read.ended_exactly()) return state;
    return base::fail("Файл настроек плагина повреждён.");
}

std::string encode(const Vst3State& state) {
    std::string bytes(kVst3Magic);
    for (const std::string* part : {&state.component, &state.controller}) {
        append(bytes, static_cast<uint32_t>(part->size()));
        bytes += *part;
    }
    return bytes;
}

Result<Vst3State> decode_vst3_state(std::string_view file) {
    Reader read(file);
    const bool ours = read.bytes(kVst3Magic.size()) == kVst3Magic;
    Vst3State state;
    for (std::string* part : {&state.component, &state.controller})
        *part = read.bytes(read.number<uint32_t>());
    if (ours && read.ended_exactly()) return state;
    return base::fail("Сохранённые настройки плагина повреждены.");
}

Result<std::optional<std::string>> load_state_file(const fs::path& file) {
    const auto stamp = base::file_stamp(file);
    if (!stamp) return std::nullopt;
    if (stamp->size > kLargestState) return base::fail_text(kTooLarge);
    auto bytes = base::read_file(file);
    if (!bytes) return base::fail("Настройки плагина не читаются: {}", bytes.error().text);
    return std::move(*bytes);
}

Result<> save_state_file(const fs::path& file, std::string_view bytes) {
    // What couldn't be loaded again must not replace what can.
    auto saved = bytes.size() > kLargestState ? base::fail_text(kTooLarge) : base::write_atomic(file, bytes);
    if (!saved) return base::fail("Настройки плагина не сохранились: {}", saved.error().text);
    return {};
}

}  // namespace vst_host::host
