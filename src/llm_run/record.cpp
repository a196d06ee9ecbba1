#include "llm_run/llm_run.h"
#include "record_files/record_files.h"

namespace llm_run {

Result<> merge_record_ai(std::string_view key, const Json& patch) {
    auto written = record_files::modify_history_entry(key, [&](Json& record) {
        Json& ai = record["ai"];
        if (!ai.is_object()) ai = Json::object();
        for (const auto& [name, value] : patch.items()) {
            if (value.is_null())
                ai.erase(name);
            else
                ai[name] = value;
        }
        return true;
    });
    if (!written) return base::pass(written);
    if (!*written) return base::fail("запись не найдена");
    return {};
}

}  // namespace llm_run
