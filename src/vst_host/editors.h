#pragma once

#include <memory>
#include <string>

#include "base/result.h"
#include "platform/emit.h"

namespace vst_host {

// A plug-in filter, as the pages name it.
struct EditedFilter {
    std::string key;    // of a record, or of the defaults
    std::string track;  // "mic", "sys", "mix"
    std::string id;
    std::string path;
    std::string cid;
    std::string name;
};

// The plug-ins' own windows: a child for each, never two for one filter. The pages hear "vst:edit" with the
// state "open", any number of "saved", and at last "closed" or "error". The children are never killed: they
// save and end when told to, or when the program ends.
class Editors {
public:
    explicit Editors(platform::Emit emit);
    ~Editors();  // asks the windows to close

    base::Result<> open(
        const EditedFilter& filter);  // fine when it is open already; waits for one that closes
    void close_all();                 // returns at once

private:
    struct Shared;  // with the threads that watch the children
    std::shared_ptr<Shared> shared_;
};

}  // namespace vst_host
