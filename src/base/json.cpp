#include "base/json.h"

#include <charconv>
#include <cmath>

namespace base {

namespace {

// The parser itself works without recursion; copying, writing and deleting a value do recurse.
bool deeper_than_allowed(std::string_view text) {
    int depth = 0;
    bool in_string = false;
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (in_string) {
            if (c == '\\') ++i;
            if (c == '"') in_string = false;
        } else if (c == '"') {
            in_string = true;
        } else if (c == '{' || c == '[') {
            if (++depth > kJsonDepthLimit) return true;
        } else if (c == '}' || c == ']') {
            --depth;
        }
    }
    return false;
}

template <class J>
std::string write(const J& value, int indent) {
    return value.dump(indent, ' ', false, J::error_handler_t::replace);
}

}  // namespace

Result<Json> parse_json(std::string_view text) {
    if (deeper_than_allowed(text)) return fail("вложенность больше {}", kJsonDepthLimit);
    try {
        return Json::parse(text);
    } catch (const Json::parse_error& error) {
        return fail("это не JSON: ошибка в байте {}", error.byte);
    } catch (const Json::exception&) {
        return fail("это не JSON");
    }
}

std::string json_text(const Json& value, int indent) {
    return write(value, indent);
}
std::string json_text(const OrderedJson& value, int indent) {
    return write(value, indent);
}

double json_number(float value) {
    if (!std::isfinite(value)) return 0;
    char buffer[64];
    auto written = std::to_chars(buffer, buffer + sizeof buffer, value);
    double exact = 0;
    std::from_chars(buffer, written.ptr, exact);
    return exact;
}

const Json& json_member(const Json& object, const char* key) {
    static const Json nothing;
    if (!object.is_object()) return nothing;
    auto found = object.find(key);
    return found == object.end() ? nothing : *found;
}

std::string json_string(const Json& object, const char* key, std::string_view otherwise) {
    const Json& value = json_member(object, key);
    return value.is_string() ? value.get<std::string>() : std::string(otherwise);
}

double json_double(const Json& object, const char* key) {
    const Json& value = json_member(object, key);
    return value.is_number() ? value.get<double>() : 0;
}

int64_t json_int(const Json& object, const char* key, int64_t otherwise) {
    const Json& value = json_member(object, key);
    return value.is_number_integer() ? value.get<int64_t>() : otherwise;
}

bool json_bool(const Json& object, const char* key, bool otherwise) {
    const Json& value = json_member(object, key);
    return value.is_boolean() ? value.get<bool>() : otherwise;
}

}  // namespace base
