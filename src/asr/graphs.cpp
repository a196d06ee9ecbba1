#include "asr/graphs.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "models/models.h"

namespace asr {

namespace {
// As the library says it.
constexpr std::string_view kDamaged[] = {"Protobuf parsing failed", "ModelProto does not have a graph"};
}  // namespace

base::Result<Session> open_graph(const fs::path& graph, bool accelerate, int threads, Scratch scratch) {
    auto session = make_session_accel(graph, accelerate, threads, scratch);
    if (session) return session;
    const std::string& why = session.error().text;
    if (std::ranges::any_of(kDamaged, [&](std::string_view sign) { return why.contains(sign); }))
        return std::unexpected(models::reject_model_file(graph, why));
    base::log_error("модель {} не открылась: {}", base::path_text(graph), why);
    return base::fail("модель {} не открылась — подробности в журнале", base::file_name(graph));
}

base::Result<std::vector<Session>> open_graphs(const std::vector<fs::path>& graphs, bool accelerate,
                                               int threads) {
    std::vector<Session> sessions;
    for (const fs::path& graph : graphs) {
        auto session = open_graph(graph, accelerate, threads);
        if (!session) return base::pass(session);
        sessions.push_back(std::move(*session));
    }
    return sessions;
}

}  // namespace asr
