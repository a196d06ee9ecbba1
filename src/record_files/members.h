#pragma once

#include "record_files/record_files.h"

namespace record_files {

// Lets a new text of the same recording have what stays of the stored record; see the page in members.cpp.
void keep_members(const Json& stored, Json& entry);

// The same of what tells about its smaller copy. Whoever calls this has found that there.
void keep_copy_members(const Json& stored, Json& entry);

// For test builds, which end here when somebody gives the file a member that isn't on the page.
void check_members(const fs::path& file, const Json& record) noexcept;

}  // namespace record_files
