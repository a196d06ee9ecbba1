#pragma once

#include <span>

#include "vst_host/host/plugin.h"

// What both formats need of a plug-in's code.
namespace vst_host::host {

// A loaded shared object. It is never unloaded: plug-ins leave threads behind.
class Library {
public:
    static Result<Library> load(const fs::path& file);
    // "Name.so" in the folder; the only library there when the bundle was renamed.
    static Result<Library> load_from_bundle(const fs::path& bundle, const fs::path& folder);

    template <class Function>
    Function* find(const char* name) const {
        return reinterpret_cast<Function*>(address_of(name));
    }
    void* handle() const { return handle_; }

private:
    explicit Library(void* handle) : handle_(handle) {}
    void* address_of(const char* name) const;
    void* handle_;
};

std::string text_of(std::span<const char> field);  // a plug-in's text: may lack its zero, needn't be UTF-8

// The buffers of one side of a plug-in, or of one of its buses: as many as it says it has.
class Ports {
public:
    explicit Ports(size_t count);

    size_t count() const { return channels_.size(); }
    float** pointers();

    void silence(size_t frames);
    // One port gets the mix; those after the second get the other channel.
    void take(const StereoBlock& block, const Channel& other, size_t frames);
    void give(StereoBlock& block, size_t frames) const;  // one port gives both sides

private:
    std::vector<Channel> channels_;
    std::vector<float*> pointers_;
};

}  // namespace vst_host::host
