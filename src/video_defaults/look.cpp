#include "video_defaults/video_defaults.h"
#include "vst_host/vst_host.h"

namespace video_defaults {

namespace {

constexpr std::pair<const char*, live_filters::FilterChain TrackFilters::*> kTracks[] = {
    {"mic", &TrackFilters::mic}, {"sys", &TrackFilters::sys}, {"mix", &TrackFilters::mix}};

live_filters::FilterChain* chain_named(TrackFilters& filters, std::string_view name) {
    for (auto [track, chain] : kTracks)
        if (name == track) return &(filters.*chain);
    return nullptr;
}

}  // namespace

Result<TrackFilters> parse_track_filters(const Json& filters) {
    TrackFilters parsed;
    if (filters.is_null()) return parsed;
    if (!filters.is_object()) return base::fail("filters: не объект");
    for (const auto& [track, stored] : filters.items()) {
        auto chain = live_filters::parse_chain(stored);
        if (!chain) return base::fail("{}: {}", track, chain.error().text);
        live_filters::FilterChain* place = chain_named(parsed, track);
        if (!place) return base::fail("дорожка {}", track);
        *place = live_filters::switched_on(std::move(*chain));
    }
    return parsed;
}

std::vector<std::string> vst_filter_ids(const Json& look) {
    const Json& filters = base::json_member(base::json_member(look, "sound"), "filters");
    std::vector<std::string> ids;
    for (const auto& track : kTracks) {
        const Json& chain = base::json_member(filters, track.first);
        if (!chain.is_array()) continue;
        for (const Json& filter : chain) {
            std::string id = base::json_string(filter, "id");
            if (base::json_string(filter, "type") == "vst3" && vst_host::is_filter_id(id)) ids.push_back(id);
        }
    }
    return ids;
}

}  // namespace video_defaults
