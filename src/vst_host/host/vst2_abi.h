#pragma once

#include <cstddef>
#include <cstdint>

// The binary interface of VST2 plug-ins, as far as this host uses it.
namespace vst_host::vst2 {

struct Effect;

// The plug-in's dispatcher and the host's callback have the same form.
using Call = intptr_t(Effect* effect, int32_t opcode, int32_t index, intptr_t value, void* pointer,
                      float option);
using Entry = Effect*(Call* host);

inline constexpr int32_t kMagic = 0x56737450;

// The plug-in's own; gone after kClose.
struct Effect {
    int32_t magic;
    Call* dispatcher;
    void* accumulating_process;
    void (*set_parameter)(Effect*, int32_t index, float value);
    float (*get_parameter)(Effect*, int32_t index);
    int32_t programs;
    int32_t parameters;
    int32_t inputs;
    int32_t outputs;
    int32_t flags;
    int64_t reserved[2];
    int32_t initial_delay;
    int32_t unused[3];
    void* object;
    void* user;
    int32_t unique_id;
    int32_t version;
    void (*process_replacing)(Effect*, float** inputs, float** outputs, int32_t frames);
    void* process_doubles;
    uint8_t future[56];
};
static_assert(sizeof(Effect) == 192 && offsetof(Effect, dispatcher) == 8 &&
              offsetof(Effect, set_parameter) == 24 && offsetof(Effect, parameters) == 44 &&
              offsetof(Effect, flags) == 56 && offsetof(Effect, initial_delay) == 80 &&
              offsetof(Effect, unique_id) == 112 && offsetof(Effect, process_replacing) == 120);

enum Flag : int32_t { kHasEditor = 0x1, kSettingsAreChunk = 0x20, kIsSynth = 0x100 };
enum Category { kSynth = 2, kShell = 10, kGenerator = 11 };

struct TimeInfo {
    double sample_position;
    double sample_rate;
    double nanoseconds;
    double quarter_notes;
    double tempo;
    double bar_start, cycle_start, cycle_end;
    int32_t numerator, denominator;
    int32_t smpte_offset, smpte_rate, samples_to_next_clock;
    int32_t flags;
};
static_assert(sizeof(TimeInfo) == 88 && offsetof(TimeInfo, tempo) == 32 &&
              offsetof(TimeInfo, numerator) == 64 && offsetof(TimeInfo, flags) == 84);

enum TimeFlag : int32_t { kPlaying = 0x2, kTempoValid = 0x400, kSignatureValid = 0x2000 };

struct Rect {
    int16_t top, left, bottom, right;
};
static_assert(sizeof(Rect) == 8);

// Host to plug-in
enum Order : int32_t {
    kOpen = 0,
    kClose = 1,
    kSetProgram = 2,
    kGetProgram = 3,
    kSetSampleRate = 10,
    kSetBlockSize = 11,
    kMainsChanged = 12,
    kEditGetRect = 13,
    kEditOpen = 14,
    kEditClose = 15,
    kEditIdle = 19,
    kGetChunk = 23,
    kSetChunk = 24,
    kGetCategory = 35,
    kGetEffectName = 45,
    kGetVendor = 47,
    kGetProduct = 48,
    kShellGetNext = 70,
    kStartProcess = 71,
    kStopProcess = 72,
    kSetPrecision = 77,
};

// Plug-in to host
enum Question : int32_t {
    kAutomate = 0,
    kVersion = 1,
    kCurrentId = 2,
    kTime = 7,
    kIoChanged = 13,
    kSizeWindow = 15,
    kHostSampleRate = 16,
    kHostBlockSize = 17,
    kProcessLevel = 23,
    kAutomationState = 24,
    kHostVendor = 32,
    kHostProduct = 33,
    kHostVersion = 34,
    kCanDo = 37,
    kLanguage = 38,
    kUpdateDisplay = 42,
    kBeginEdit = 43,
    kEndEdit = 44,
};

enum ProcessLevel { kRealTime = 2, kOffline = 4 };

}  // namespace vst_host::vst2
