#pragma once

#include "base/http.h"
#include "sinks/sinks.h"

namespace sinks {

// Makes a page under the parent and answers its address.
base::Result<std::string> export_notion(const std::string& token, std::string_view parent_page,
                                        const Transcript& transcript, const base::Leave& leave,
                                        const base::CancelFlag& cancel);
base::Result<std::string> notion_page_title(const std::string& token, std::string_view page);

inline constexpr base::milliseconds kStallLimit{30'000};

}  // namespace sinks
