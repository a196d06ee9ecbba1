#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "vst_host/host/plugin.h"
#include "vst_host/host/vst3_abi.h"

// What the host hands to a VST3 plug-in.
namespace vst_host::vst3 {

// One counted reference.
struct Release {
    void operator()(IUnknown* object) const { object->release(); }
};
template <class T>
using Ref = std::unique_ptr<T, Release>;

template <class T, class... Arguments>
Ref<T> make(Arguments&&... arguments) {
    return Ref<T>(new T(std::forward<Arguments>(arguments)...));
}

// Null when the object doesn't offer the interface.
template <class Interface>
Ref<Interface> query(IUnknown& object) {
    void* found = nullptr;
    const bool offered = object.query_interface(&Interface::kId, &found) == kOk;
    return Ref<Interface>(offered ? static_cast<Interface*>(found) : nullptr);
}

// An object of ours with one interface. It starts with one reference and lives on the heap.
template <class Interface>
class Object : public Interface {
public:
    Status query_interface(const Id* iid, void** object) override {
        if (!iid || !object) return kInvalidArgument;
        *object = *iid == Interface::kId || *iid == IUnknown::kId ? static_cast<Interface*>(this) : nullptr;
        if (*object) add_ref();
        return *object ? kOk : kNoInterface;
    }
    uint32_t add_ref() override { return ++references_; }
    uint32_t release() override {
        const uint32_t left = --references_;
        if (left == 0) delete this;
        return left;
    }

protected:
    virtual ~Object() = default;

private:
    std::atomic<uint32_t> references_ = 1;
};

Ref<IHostApplication> make_host_application();  // makes the messages between component and controller
Ref<IEventList> make_empty_event_list();

class MemoryStream final : public Object<IStream> {
public:
    explicit MemoryStream(std::string bytes = {}) : bytes_(std::move(bytes)) {}
    std::optional<std::string> take();  // nothing when it didn't all fit

    Status read(void* buffer, int32_t bytes, int32_t* done) override;
    Status write(void* buffer, int32_t bytes, int32_t* done) override;
    Status seek(int64_t position, int32_t mode, int64_t* reached) override;
    Status tell(int64_t* position) override;

private:
    std::string bytes_;
    uint64_t position_ = 0;  // may lie beyond the end
    bool overflowed_ = false;
};

class ParameterChanges final : public Object<IParameterChanges> {
public:
    void clear() { queues_.clear(); }

    int32_t get_parameter_count() override { return static_cast<int32_t>(queues_.size()); }
    IValueQueue* get_parameter_data(int32_t index) override;
    IValueQueue* add_parameter_data(const uint32_t* id, int32_t* index) override;

private:
    std::vector<Ref<IValueQueue>> queues_;
};

// Hears what the user does in the editor, on any of the plug-in's threads.
class ComponentHandler final : public Object<IComponentHandler> {
public:
    bool move_edits_to(IParameterChanges& changes);  // the latest value of each parameter; false: none
    bool take_dirty() { return dirty_.exchange(false); }

    Status begin_edit(uint32_t) override { return kOk; }
    Status perform_edit(uint32_t id, double value) override;
    Status end_edit(uint32_t) override { return mark_dirty(); }
    Status restart_component(int32_t) override { return mark_dirty(); }

private:
    Status mark_dirty() {
        dirty_ = true;
        return kOk;
    }

    std::mutex mutex_;
    std::vector<std::pair<uint32_t, double>> edits_;
    std::atomic<bool> dirty_ = false;
};

// The controller's view, if it has one, in a window. after_turn tells whether the settings changed.
base::Result<std::unique_ptr<host::Editor>> open_view(Ref<IPlugView> view, const std::string& title,
                                                      std::function<bool()> after_turn);

}  // namespace vst_host::vst3
