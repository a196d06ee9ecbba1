#include <algorithm>
#include <cstdio>
#include <string_view>

#include "base/result.h"
#include "vst_host/vst_host.h"

namespace vst_host {

namespace {

using Arguments = std::vector<std::string>;

struct Mode {
    std::string_view name;
    size_t arguments;  // at least, with the mode's name
    std::string_view too_few;
    base::Result<> (*run)(const Arguments&);
};

base::Result<> not_ready(const Arguments&) {
    return base::fail("Пока не готово");
}

constexpr Mode kModes[] = {
    {"scan", 2, "scan: нет пути", not_ready},
    {"edit", 5, "edit: не хватает аргументов", not_ready},
    {"render", 6, "render: не хватает аргументов", not_ready},
    {"stream", 4, "stream: не хватает аргументов", not_ready},
};

base::Result<> run_mode(const Arguments& arguments) {
    auto mode = std::ranges::find(kModes, arguments.empty() ? "" : arguments.front(), &Mode::name);
    if (mode == std::end(kModes)) return base::fail("неизвестная команда хоста VST3");
    if (arguments.size() < mode->arguments) return base::fail_text(std::string(mode->too_few));
    return mode->run(arguments);
}

}  // namespace

int host_main(const Arguments& arguments) {
    auto done = run_mode(arguments);
    if (done) return 0;
    fmt::print(stderr, "\nkv-error: {}\n", done.error().text);
    return 2;
}

}  // namespace vst_host
