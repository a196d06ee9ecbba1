#include "vst_host/host/vst3_objects.h"

#include <algorithm>
#include <map>
#include <variant>

namespace vst_host::vst3 {

namespace {

constexpr size_t kLongestAttributeText = 1 << 20;  // units

// Results go through pointers that the plug-in may leave null.
template <class T, class Value>
Status give(T* into, Value value) {
    if (into) *into = static_cast<T>(value);
    return kOk;
}

class AttributeList final : public Object<IAttributeList> {
public:
    Status set_int(const char* id, int64_t value) override { return store(id, value); }
    Status get_int(const char* id, int64_t* value) override { return get_number(id, value); }
    Status set_float(const char* id, double value) override { return store(id, value); }
    Status get_float(const char* id, double* value) override { return get_number(id, value); }

    Status set_string(const char* id, const char16_t* text) override {
        if (!text) return kInvalidArgument;
        size_t length = 0;
        while (length < kLongestAttributeText && text[length]) ++length;
        return store(id, std::u16string(text, length));
    }
    Status get_string(const char* id, char16_t* text, uint32_t bytes) override {
        const auto* stored = find<std::u16string>(id);
        if (!stored) return kFalse;
        if (!text || bytes < sizeof(char16_t)) return kInvalidArgument;
        text[stored->copy(text, bytes / sizeof(char16_t) - 1)] = 0;
        return kOk;
    }

    Status set_binary(const char* id, const void* data, uint32_t bytes) override {
        if (bytes > host::kLargestState || (!data && bytes > 0)) return kInvalidArgument;
        return store(id, bytes > 0 ? std::string(static_cast<const char*>(data), bytes) : std::string());
    }
    Status get_binary(const char* id, const void** data, uint32_t* bytes) override {
        const auto* stored = find<std::string>(id);
        if (!stored) return kFalse;
        if (!data || !bytes) return kInvalidArgument;
        *data = stored->data();
        return give(bytes, stored->size());
    }

private:
    using Value = std::variant<int64_t, double, std::u16string, std::string>;

    Status store(const char* id, Value value) {
        if (!id) return kInvalidArgument;
        values_.insert_or_assign(id, std::move(value));
        return kOk;
    }
    template <class T>
    const T* find(const char* id) const {
        auto found = id ? values_.find(id) : values_.end();
        return found == values_.end() ? nullptr : std::get_if<T>(&found->second);
    }
    template <class T>
    Status get_number(const char* id, T* value) const {
        const T* stored = find<T>(id);
        return stored && value ? give(value, *stored) : kFalse;
    }

    std::map<std::string, Value, std::less<>> values_;
};

class Message final : public Object<IMessage> {
public:
    const char* get_message_id() override { return id_.c_str(); }
    void set_message_id(const char* id) override { id_ = id ? id : ""; }
    IAttributeList* get_attributes() override { return attributes_.get(); }

private:
    std::string id_;
    Ref<IAttributeList> attributes_ = make<AttributeList>();
};

class HostApplication final : public Object<IHostApplication> {
public:
    Status get_name(char16_t* name) override {
        if (!name) return kInvalidArgument;
        *std::ranges::copy(host::kHostName, name).out = 0;
        return kOk;
    }
    Status create_instance(const Id* cid, const Id* iid, void** object) override {
        give(object, nullptr);
        if (!cid || !iid || !object) return kInvalidArgument;
        if (*cid != *iid) return kFalse;
        if (*cid == IMessage::kId) *object = static_cast<IMessage*>(new Message);
        if (*cid == IAttributeList::kId) *object = static_cast<IAttributeList*>(new AttributeList);
        return *object ? kOk : kFalse;
    }
};

class EmptyEventList final : public Object<IEventList> {
public:
    int32_t get_event_count() override { return 0; }
    Status get_event(int32_t, void*) override { return kFalse; }
    Status add_event(void*) override { return kOk; }
};

class ValueQueue final : public Object<IValueQueue> {
public:
    explicit ValueQueue(uint32_t id) : id_(id) {}

    uint32_t get_parameter_id() override { return id_; }
    int32_t get_point_count() override { return static_cast<int32_t>(points_.size()); }
    Status get_point(int32_t index, int32_t* offset, double* value) override {
        if (index < 0 || index >= get_point_count() || !offset || !value) return kFalse;
        std::tie(*offset, *value) = points_[index];
        return kOk;
    }
    Status add_point(int32_t offset, double value, int32_t* index) override {
        points_.emplace_back(offset, value);
        return give(index, points_.size() - 1);
    }

private:
    const uint32_t id_;
    std::vector<std::pair<int32_t, double>> points_;
};

}  // namespace

Ref<IHostApplication> make_host_application() {
    return make<HostApplication>();
}

Ref<IEventList> make_empty_event_list() {
    return make<EmptyEventList>();
}

std::optional<std::string> MemoryStream::take() {
    return overflowed_ ? std::nullopt : std::optional(std::move(bytes_));
}

Status MemoryStream::read(void* buffer, int32_t bytes, int32_t* done) {
    position_ = std::min(position_, bytes_.size());
    const size_t count = std::min<size_t>(std::max(bytes, 0), bytes_.size() - position_);
    if (buffer) bytes_.copy(static_cast<char*>(buffer), count, position_);
    position_ += count;
    return give(done, count);
}

Status MemoryStream::write(void* buffer, int32_t bytes, int32_t* done) {
    if (!buffer || bytes < 0) return kInvalidArgument;
    const uint64_t end = position_ + static_cast<uint64_t>(bytes);
    if (end > host::kLargestState) {
        overflowed_ = true;
        return kOutOfMemory;
    }
    if (end > bytes_.size()) bytes_.resize(end);
    std::copy_n(static_cast<const char*>(buffer), bytes, bytes_.data() + position_);
    position_ = end;
    return give(done, bytes);
}

Status MemoryStream::seek(int64_t position, int32_t mode, int64_t* reached) {
    if (mode != kFromStart && mode != kFromPosition && mode != kFromEnd) return kInvalidArgument;
    const uint64_t from = mode == kFromStart ? 0 : mode == kFromPosition ? position_ : bytes_.size();
    int64_t target = 0;
    if (__builtin_add_overflow(from, position, &target) || target < 0) return kInvalidArgument;
    position_ = static_cast<uint64_t>(target);
    return give(reached, target);
}

Status MemoryStream::tell(int64_t* position) {
    return position ? give(position, position_) : kInvalidArgument;
}

IValueQueue* ParameterChanges::get_parameter_data(int32_t index) {
    return index >= 0 && index < get_parameter_count() ? queues_[index].get() : nullptr;
}

IValueQueue* ParameterChanges::add_parameter_data(const uint32_t* id, int32_t* index) {
    if (!id) return nullptr;
    const auto place = std::ranges::find(queues_, *id, &IValueQueue::get_parameter_id) - queues_.begin();
    if (place == std::ssize(queues_)) queues_.push_back(make<ValueQueue>(*id));
    give(index, place);
    return queues_[place].get();
}

Status ComponentHandler::perform_edit(uint32_t id, double value) {
    std::lock_guard lock(mutex_);
    if (auto known = std::ranges::find(edits_, id, &std::pair<uint32_t, double>::first);
        known != edits_.end())
        known->second = value;
    else
        edits_.emplace_back(id, value);
    return mark_dirty();
}

bool ComponentHandler::move_edits_to(IParameterChanges& changes) {
    std::lock_guard lock(mutex_);
    for (auto [id, value] : edits_) changes.add_parameter_data(&id, nullptr)->add_point(0, value, nullptr);
    return !std::exchange(edits_, {}).empty();
}

}  // namespace vst_host::vst3
