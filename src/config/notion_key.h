#pragma once

#include <mutex>

#include "config/config.h"

namespace config {

// Held while the key in the secret service and its mark in the settings change together. Settings may be
// changed under it, never the other way round.
class NotionKeyLock {
public:
    NotionKeyLock();

private:
    std::lock_guard<std::mutex> held_;
};

Result<> store_notion_token(const NotionKeyLock&, std::string_view token);  // "" removes it

}  // namespace config
