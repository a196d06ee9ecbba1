#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "live_filters/live_filters.h"
#include "record_files/side_files.h"
#include "vst_host/protocol.h"
#include "vst_host/vst_host.h"

namespace live_filters {

namespace {

using base::Json;

constexpr size_t kMostFilters = 32;
constexpr size_t kLongestPath = 4096;  // bytes
constexpr size_t kLongestName = 120;   // characters

// Reads a filter's members over their defaults and remembers the first that is wrong.
class Members {
public:
    explicit Members(const Json& filter) : filter_(filter) {}

    std::string text(const char* key, std::string_view otherwise = {}) const {
        return base::json_string(filter_, key, otherwise);
    }

    template <class Number>
    void number(const char* key, Number& into, double least, double most) {
        const Json& value = base::json_member(filter_, key);
        if (value.is_null()) return;
        const double given = value.is_number() ? value.get<double>() : NAN;
        if (!(given >= least && given <= most))
            return refuse(fmt::format("{} = {}", key, base::json_text(value)));
        into = static_cast<Number>(std::is_integral_v<Number> ? std::round(given) : given);
    }

    // One of two words: true for the second.
    bool choice(const char* key, std::string_view usual, std::string_view other, std::string_view called) {
        const std::string word = text(key, usual);
        if (word != usual && word != other) refuse(fmt::format("{} {}", called, word));
        return word == other;
    }

    void refuse(std::string why) {
        if (!problem_) problem_ = std::move(why);
    }
    const std::optional<std::string>& problem() const { return problem_; }

private:
    const Json& filter_;
    std::optional<std::string> problem_;
};

Effect read_gain(Members& read) {
    Gain gain;
    read.number("db", gain.db, -30, 30);
    return gain;
}

Effect read_invert(Members&) {
    return Invert{};
}

Effect read_noise(Members& read) {
    Noise noise{.speex = read.choice("method", "rnnoise", "speex", "способ")};
    read.number("suppress_level", noise.suppress_level, -60, 0);
    return noise;
}

Effect read_gate(Members& read) {
    Gate gate;
    read.number("open_threshold", gate.open_threshold, -96, 0);
    read.number("close_threshold", gate.close_threshold, -96, 0);
    read.number("attack_time", gate.attack_time, 0, 10000);
    read.number("hold_time", gate.hold_time, 0, 10000);
    read.number("release_time", gate.release_time, 0, 10000);
    return gate;
}

Effect read_expander(Members& read) {
    Expander expander =
        read.text("presets") == "gate" ? Expander{.ratio = 10, .release_time = 125} : Expander{};
    read.number("ratio", expander.ratio, 1, 20);
    read.number("threshold", expander.threshold, -60, 0);
    read.number("attack_time", expander.attack_time, 1, 100);
    read.number("release_time", expander.release_time, 1, 1000);
    read.number("output_gain", expander.output_gain, -32, 32);
    expander.rms = !read.choice("detector", "RMS", "peak", "обнаружение");
    return expander;
}

Effect read_compressor(Members& read) {
    Compressor compressor;
    read.number("ratio", compressor.ratio, 1, 32);
    read.number("threshold", compressor.threshold, -60, 0);
    read.number("attack_time", compressor.attack_time, 1, 500);
    read.number("release_time", compressor.release_time, 1, 1000);
    read.number("output_gain", compressor.output_gain, -32, 32);
    return compressor;
}

Effect read_limiter(Members& read) {
    Limiter limiter;
    read.number("threshold", limiter.threshold, -60, 0);
    read.number("release_time", limiter.release_time, 1, 1000);
    return limiter;
}

Effect read_equaliser(Members& read) {
    Equaliser equaliser;
    read.number("low", equaliser.low, -20, 20);
    read.number("mid", equaliser.mid, -20, 20);
    read.number("high", equaliser.high, -20, 20);
    return equaliser;
}

Effect read_plugin(Members& read) {
    const std::string path = read.text("path"), cid = read.text("cid");
    const std::string name = read.text("name", vst_host::protocol::kUnnamed);
    if (path.empty() || path.size() > kLongestPath) read.refuse("путь плагина");
    if (!vst_host::is_valid_cid(cid)) read.refuse("класс плагина");
    return Plugin{path, base::upper(cid), std::string(base::first_chars(name, kLongestName))};
}

struct Type {
    std::string_view name;
    Effect (*read)(Members&);
};

constexpr Type kTypes[] = {
    {"gain", read_gain},       {"invert", read_invert},     {"noise", read_noise},
    {"gate", read_gate},       {"expander", read_expander}, {"compressor", read_compressor},
    {"limiter", read_limiter}, {"eq", read_equaliser},      {"vst3", read_plugin},  // of both formats
};

Result<AudioFilter> parse_filter(const Json& value) {
    if (!value.is_object()) return base::fail("не объект");
    Members read(value);
    if (!vst_host::is_filter_id(read.text("id"))) return base::fail("номер");
    if (value.contains("on") && !value["on"].is_boolean()) return base::fail("глаз");
    if (!base::json_member(value, "type").is_string()) return base::fail("тип");
    const std::string type_name = read.text("type");
    auto type = std::ranges::find(kTypes, type_name, &Type::name);
    if (type == std::end(kTypes)) return base::fail("тип {}", type_name);
    AudioFilter filter{read.text("id"), base::json_bool(value, "on", true), type->read(read)};
    if (read.problem()) return base::fail_text(*read.problem());
    return filter;
}

}  // namespace

Result<FilterChain> parse_chain(const Json& value) {
    if (!value.is_array()) return base::fail("не массив");
    if (value.size() > kMostFilters) return base::fail("{} фильтров", value.size());
    FilterChain chain;
    for (const Json& element : value) {
        auto filter = parse_filter(element);
        if (!filter) return base::fail("фильтр {}: {}", chain.size(), filter.error().text);
        if (std::ranges::count(chain, filter->id, &AudioFilter::id))
            return base::fail("фильтр {}: номер {} повторяется", chain.size(), filter->id);
        chain.push_back(std::move(*filter));
    }
    return chain;
}

FilterChain switched_on(FilterChain chain) {
    std::erase_if(chain, [](const AudioFilter& filter) { return !filter.on; });
    return chain;
}

FilterChain resolve_plugins(FilterChain& chain) {
    FilterChain found, missing;
    for (AudioFilter& filter : chain) {
        if (auto* plugin = std::get_if<Plugin>(&filter.effect)) {
            auto path = vst_host::resolve_plugin_path(plugin->path);
            if (!path) {
                missing.push_back(std::move(filter));
                continue;
            }
            plugin->path = path->native();
        }
        found.push_back(std::move(filter));
    }
    chain = std::move(found);
    return missing;
}

std::optional<LiveChain> load_chain(std::string_view track) {
    const Json defaults = record_files::read_defaults();
    const Json& chains = base::json_member(base::json_member(defaults, "sound"), "filters");
    const Json& stored = base::json_member(chains, std::string(track).c_str());
    FilterChain filters = switched_on(parse_chain(stored).value_or(FilterChain{}));
    for (const AudioFilter& missing : resolve_plugins(filters))
        base::log_warn("живые фильтры: плагин {} не найден — без него", missing.plugin()->name);
    if (split_runs(filters).empty()) return std::nullopt;
    return LiveChain{std::move(filters), stored};
}

}  // namespace live_filters
