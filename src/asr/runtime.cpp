#include "asr/runtime.h"

#include <dlfcn.h>

#include <cstdlib>
#include <mutex>

#include "base/files.h"

namespace asr {

namespace {

constexpr int kApiVersion = 24;
constexpr const char* kLibrary = "libonnxruntime.so.1";

Runtime loaded{};

// Left alone, the library gives the computer a number and reports to its maker on every model it runs. Set
// before main, while no thread reads the environment.
[[gnu::constructor]] void forbid_telemetry() {
    ::setenv("ORT_DISABLE_TELEMETRY", "1", 1);
}

// Beside the program, in its "lib" folder, in the system's places.
void* open_library() {
    const base::fs::path folder = base::own_program().parent_path();
    for (const base::fs::path& place :
         {folder / kLibrary, folder / "lib" / kLibrary, base::fs::path(kLibrary)})
        if (void* library = dlopen(place.c_str(), RTLD_NOW | RTLD_LOCAL)) return library;
    return nullptr;
}

base::Result<> load() {
    void* library = open_library();
    if (!library) return base::fail("библиотека распознавания {} не найдена рядом с приложением", kLibrary);
    auto entry = reinterpret_cast<const OrtApiBase* (*)()>(dlsym(library, "OrtGetApiBase"));
    const OrtApi* table = entry ? entry()->GetApi(kApiVersion) : nullptr;
    if (!table)
        return base::fail("библиотека распознавания {} не подходит: нужна версия 1.{} или новее", kLibrary,
                          kApiVersion);
    loaded.api = table;
    if (auto made = checked(table->CreateEnv(ORT_LOGGING_LEVEL_ERROR, "korvel", &loaded.environment)); !made)
        return made;
    return checked(table->CreateCpuMemoryInfo(OrtArenaAllocator, OrtMemTypeDefault, &loaded.in_memory));
}

}  // namespace

base::Result<const Runtime*> runtime() {
    static std::mutex mutex;
    static bool ready = false;
    std::lock_guard lock(mutex);
    if (!ready) {
        if (auto done = load(); !done) return base::pass(done);
        ready = true;
    }
    return &loaded;
}

const Runtime& loaded_runtime() {
    return loaded;
}

base::Result<> checked(OrtStatus* status) {
    if (!status) return {};
    std::string text = loaded.api->GetErrorMessage(status);
    loaded.api->ReleaseStatus(status);
    return base::fail_text(std::move(text));
}

}  // namespace asr
