#pragma once

#include <nlohmann/json.hpp>
#include <string>
#include <string_view>

#include "base/result.h"

namespace base {

using Json = nlohmann::json;                 // members in ascending key order
using OrderedJson = nlohmann::ordered_json;  // members as inserted

constexpr int kJsonDepthLimit = 128;

// For everything that comes from outside: nesting deeper than the limit is an error, never a crash.
Result<Json> parse_json(std::string_view text);

// Never throws: bytes that aren't UTF-8 become U+FFFD. indent -1 is one line.
std::string json_text(const Json& value, int indent = -1);
std::string json_text(const OrderedJson& value, int indent = -1);

// A 32-bit float as the number that prints in the float's own shortest form (0.1235, not 0.12349999696).
double json_number(float value);

// Reading without surprises: a missing member, another kind or a non-object gives the default.
std::string json_string(const Json& object, const char* key, std::string_view otherwise = {});
double json_double(const Json& object, const char* key);
int64_t json_int(const Json& object, const char* key, int64_t otherwise = 0);
bool json_bool(const Json& object, const char* key, bool otherwise = false);
const Json& json_member(const Json& object, const char* key);  // null when missing

}  // namespace base
