#include "asr/graphs.h"

#include <algorithm>

#include "base/files.h"
#include "models/models.h"

namespace asr {

namespace {
// As the library says it.
constexpr std::string_view kDamaged[] = {"Protobuf parsing failed", "ModelProto does not have a graph"};
}  // namespace

base::Result<std::vector<Session>> open_graphs(const std::vector<fs::path>& graphs, bool accelerate,
                                               int threads) {
    std::vector<Session> sessions;
    for (const fs::path& graph : graphs) {
        auto session = make_session_accel(graph, accelerate, threads);
        if (session) {
            sessions.push_back(std::move(*session));
            continue;
        }
        const std::string& why = session.error().text;
        if (std::ranges::any_of(kDamaged, [&](std::string_view sign) { return why.contains(sign); }))
            return std::unexpected(models::reject_model_file(graph, why));
        return base::fail("модель {} не открылась: {}", base::file_name(graph), why);
    }
    return sessions;
}

}  // namespace asr
