#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "platform/emit.h"

// The folders that the storage page shows: their sizes, opening and emptying them.
namespace storage {

using base::Json;
using base::Result;

struct Area {
    std::string id;
    std::filesystem::path folder;
    bool clearable = false;  // the program can make the content again
};
std::vector<Area> areas();

// Commands. The scan answers at once and sends "storage:area" for each folder, then "storage:done"; emit is
// called on a thread of the pool. Clearing may take long: never on the main thread.
using platform::Emit;
Json storage_quick();
Result<> storage_scan(Emit emit);
// The answer is the bytes freed. What is in use stays.
Result<uint64_t> storage_clear(const std::string& id, const std::vector<std::filesystem::path>& in_use = {});
Result<> storage_open(const std::string& id);

}  // namespace storage
