#include "commands/arguments.h"

namespace commands {

std::unexpected<base::Error> wrong_type(const base::Json& value, std::string_view expected) {
    constexpr size_t kShown = 60;
    std::string text = value.is_structured() ? value.type_name() : base::json_text(value);
    if (text.size() > kShown) text = value.type_name();
    return base::fail("invalid type: {}, expected {}", text, expected);
}

const base::Json* ArgumentReader::find(std::string_view key) const {
    auto found = arguments_.find(key);
    return found == arguments_.end() ? nullptr : &*found;
}

void ArgumentReader::fail(std::string_view key, std::string_view reason) {
    if (!error_) error_ = fmt::format("invalid args `{}` for command `{}`: {}", key, row_.name, reason);
}

}  // namespace commands
