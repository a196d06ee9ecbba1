#pragma once

#include <string>

#include "base/json.h"

namespace feedback {

struct BackendRequest {
    std::string method = "POST";
    std::string path;  // with its query
    std::string type;  // of the body
    std::string body;
    bool wants_answer = false;
    int also_success = 0;  // a status beside those of 2xx
};

base::Result<> need_backend();  // an error where the build names none

base::Result<std::string> ask_backend(BackendRequest request);  // the answer's body; never repeated
base::Result<> insert_row(std::string_view table, const base::OrderedJson& row, int also_success = 0);

}  // namespace feedback
