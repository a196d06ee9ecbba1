#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "llm/llm.h"
#include "platform/emit.h"

// The local model server: another maker's program that runs language models on this computer. Everything but
// the pure functions waits for the network or the disk; never call it on the main thread.
namespace ollama {

using base::Json;
using base::Result;

// The server's root, as the settings name it; without white space, "/" or "/v1" at the end.
std::string base_url(const Json& settings);
std::string base_url();  // of the settings on the disk

bool is_up(std::string_view address, const base::CancelFlag& cancel = {});
bool is_installed();
std::string_view plain_name(std::string_view model);  // "small" and "small:latest" are one model
// Whether the server only passes requests for the model on to its makers. `model` is a row of "/api/tags".
bool is_in_cloud(const Json& model);
bool is_in_cloud(std::string_view address, std::string_view model, const base::CancelFlag& cancel = {});
// The models that work there, by their plain names; nothing when it's down.
std::optional<std::vector<std::string>> installed_names(std::string_view address);

// Starts a server on this computer that doesn't answer and waits until it does; one start serves all who ask.
// The server is nobody's child: it outlives the program.
Result<> ensure_running(std::string_view address, const base::CancelFlag& cancel = {});

// The machine as language models see it.
struct HwInfo {
    std::string name;   // of the video card, or else of the processor
    uint64_t vram = 0;  // bytes; 0 without a video card of its own memory
    uint64_t ram = 0;
    uint64_t cores = 1;
    bool unified = false;  // processor and graphics share the memory

    uint64_t budget() const;  // what a model may use
    bool local_ok() const;    // models run here at a bearable speed
};
HwInfo probe_hardware();
std::string gb_label(uint64_t bytes);  // "7,5 ГБ", "32 ГБ"

// What the server tells of a model that it holds in memory; null when it doesn't.
Json loaded_model(std::string_view address, std::string_view model, std::chrono::milliseconds limit,
                  const base::CancelFlag& cancel = {});
// How much of the loaded model lies in video memory: {total, vram, pct}; null when that can't be told.
Json placement(std::string_view address, std::string_view model);

// The commands of the settings pages.
using platform::Emit;
Json ollama_wake();
Json ollama_catalog();
Result<> ollama_pull(const Emit& emit, const std::string& model);  // at once; then "ollama:pull…" events
bool is_pulling();
Result<> ollama_remove(const std::string& model);
Json hw_probe();

// The parts of these that need neither server nor machine.
Json catalog(const HwInfo& machine, const Json* installed);  // null: the server doesn't answer
Json judge(const HwInfo& machine);                           // hw_probe's answer
std::string classify_pull_error(std::string_view text);

}  // namespace ollama
