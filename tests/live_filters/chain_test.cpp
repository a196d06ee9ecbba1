#include "live_filters/live_filters.h"
#include "support/plugins.h"

namespace {

using namespace live_filters;
using base::Json;

// Members of a chain's only filter, beside its id.
Result<FilterChain> only(std::string_view members) {
    return parse_chain(Json::parse(fmt::format(R"([{{"id":"a",{}}}])", members)));
}

using DefaultChain = PluginHome;

}  // namespace

TEST(Chain, TheFirstProblemIsNamed) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("id":"A","type":"gain")", "номер"},
        {R"("on":1,"type":"gain")", "глаз"},
        {R"("type":"echo")", "тип echo"},
        {R"("type":"gain","db":30.01)", "db = 30.01"},
        {R"("type":"gain","on":false,"db":"3")", R"(db = "3")"},
        {R"("type":"noise","suppress_level":1,"method":"x")", "способ x"},
        {R"("type":"expander","detector":"rms")", "обнаружение rms"},
        {R"("type":"vst3","path":"")", "путь плагина"},
        {R"("type":"vst3","path":"/a","cid":"0123456789abcdef0123456789abcdeg")", "класс плагина"},
    };
    for (auto [members, problem] : cases)
        EXPECT_EQ(only(members).error().text, std::string("фильтр 0: ") + problem);
    EXPECT_EQ(parse_chain(Json()).error().text, "не массив");
    EXPECT_EQ(parse_chain(Json(33, 0)).error().text, "33 фильтров");
    EXPECT_EQ(parse_chain(Json(2, {{"id", "a"}, {"type", "invert"}})).error().text,
              "фильтр 1: номер a повторяется");
}

TEST(Chain, FiltersBecomeTheConvertersText) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("type":"gain","db":-4.5)", ",volume=-4.5dB"},
        {R"("type":"gain","db":null)", ""},
        {R"("type":"noise","method":"speex","suppress_level":-30.5)", ",afftdn=nr=31"},
        {R"("type":"gate")",
         ",agate=threshold=0.035481:ratio=9000:range=0:attack=25:release=350:knee=1.995:detection=peak:link="
         "maximum"},
        {R"("type":"expander","presets":"gate","ratio":2.5,"output_gain":3)",
         ",agate=threshold=0.010000:ratio=2.5:range=0.001:attack=10:release=125:knee=1:detection=rms:link="
         "maximum,volume=3.0dB"},
        {R"("type":"compressor","ratio":32)",
         ",acompressor=threshold=0.125893:ratio=20:attack=6:release=60:knee=1:detection=peak:link=maximum"},
        {R"("type":"limiter","threshold":-24)",
         ",alimiter=limit=0.063096:attack=1:release=60:level=0:latency=1"},
        {R"("type":"limiter","threshold":-30)",
         ",volume=30.0dB,alimiter=limit=1:attack=1:release=60:level=0:latency=1,volume=-30.0dB"},
    };
    for (auto [members, text] : cases)
        EXPECT_EQ(ffmpeg_graph(only(members).value()),
                  fmt::format("[src]aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=stereo{}[o]",
                              text));
}

TEST(Chain, BuiltInFiltersShareAStepUpToTheNextPlugin) {
    std::string steps;
    for (const FilterChain& step : split_runs({{"a", true, Gain{0.04}},
                                               {"b", true, Gain{0.05}},
                                               {"c", false, Plugin{}},
                                               {"d", true, Invert{}},
                                               {"e", true, Plugin{}},
                                               {"f", true, Plugin{}},
                                               {"g", true, Equaliser{}},
                                               {"h", true, Limiter{}}})) {
        for (const AudioFilter& filter : step) steps += filter.id;
        steps += '|';
    }
    EXPECT_EQ(steps, "bd|e|f|h|");
}

TEST_F(DefaultChain, RunsWithoutWhatIsOffOrMissing) {
    auto plugin = [](const char* id, const fs::path& path) {
        return Json{{"id", id}, {"type", "vst3"}, {"path", path}, {"cid", cid_of(Own::plain)}};
    };
    const Json gone = plugin("a", home / ".vst/gone.so"),
               off = {{"id", "b"}, {"type", "invert"}, {"on", false}};
    const Json chains = {{"mic", {gone, off, plugin("c", home / ".vst/../.vst/own.so")}},
                         {"sys", {gone, off}}};
    EXPECT_FALSE(load_chain("mic"));
    write(data / "video-defaults/defaults.json", Json{{"sound", {{"filters", chains}}}}.dump());

    EXPECT_FALSE(load_chain("sys"));
    const LiveChain mic = load_chain("mic").value();
    ASSERT_EQ(mic.filters.size(), 1u);
    EXPECT_EQ(mic.filters[0].plugin()->path, own);
    EXPECT_EQ(mic.stored, chains["mic"]);
}
