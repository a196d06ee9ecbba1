#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/memory.h"
#include "base/process.h"
#include "measure.h"
#include "record_files/record_files.h"
#include "store/store.h"

// How the history behaves with 10,000 transcripts of 20 KB.

namespace {

namespace fs = std::filesystem;
using base::Json;

const int kRecords = measure::sized(10'000, 100);
constexpr size_t kRecordBytes = 20'000;

double milliseconds(const std::function<void()>& work) {
    return measure::seconds(work) * 1000;
}

double middle_of_nine(const std::function<void()>& work) {
    std::vector<double> times;
    for (int i = 0; i < 9; ++i) times.push_back(milliseconds(work));
    std::ranges::sort(times);
    return times[4];
}

void write_records() {
    fs::create_directories(record_files::history_dir());
    for (int i = 0; i < kRecords; ++i) {
        Json record = {{"key", fmt::format("/home/user/Видео/Созвон {}.mp4", i)},
                       {"file", fmt::format("/home/user/Видео/Созвон {}.mp4", i)},
                       {"created_at", 1'700'000'000 + i},
                       {"names", {"Анна", fmt::format("Гость {}", i)}}};
        std::vector<record_files::Utterance> lines;
        for (size_t bytes = 0; bytes < kRecordBytes; bytes += 200)
            lines.push_back({static_cast<float>(bytes), static_cast<float>(bytes) + 2.5f,
                             "Давайте обсудим план на неделю и сроки по проекту, потом решим остальное.", 0});
        record["utterances"] = record_files::utterances_json(lines);
        std::ofstream(record_files::history_dir() / fmt::format("{}-{}.json", 1'700'000'000 + i, i))
            << record.dump();
    }
}

// A start of its own: the index comes from its file.
int measure_later_start() {
    auto bytes_read = [] { return static_cast<double>(measure::own_figure("io", "rchar: ")); };
    double before = bytes_read();
    double time = milliseconds([] { store::history_total(); });
    double read = (bytes_read() - before) / 1e6;
    double index =
        static_cast<double>(fs::file_size(record_files::index_path(record_files::history_dir()))) / 1e6;
    measure::value("later start", time, "ms");
    measure::value("later start, read", read, "MB", std::ceil(index * 10) / 10 + 0.1);
    return 0;
}

}  // namespace

int main(int count, char**) {
    base::reuse_freed_memory();  // like the program
    if (count > 1) return measure_later_start();
    std::string pattern = (fs::temp_directory_path() / "korvel-bench-XXXXXX").string();
    fs::path home = ::mkdtemp(pattern.data());
    ::setenv("HOME", home.c_str(), 1);
    write_records();

    measure::value("10,000 records: first index", milliseconds([] { store::history_total(); }), "ms", 5000);
    auto again = base::Process::start(
        {.program = base::own_program(), .arguments = {"again"}, .output = base::Stream::inherit});
    if (!again || !again->wait().ok()) return 1;
    auto page = [] { store::history_page({}); };
    auto update = [] {
        (void)record_files::upsert_history_entry(
            {{"key", "/home/user/Видео/Созвон 5.mp4"}, {"created_at", 5}});
    };
    measure::value("page of 100", middle_of_nine(page), "ms", 20);
    measure::value("search with 200 hits", middle_of_nine([] { store::history_search("гость"); }), "ms", 100);
    measure::value("search without a hit", middle_of_nine([] { store::history_search("нет такого"); }), "ms",
                   100);
    measure::value("update of a record", middle_of_nine(update), "ms");
    update();
    measure::value("page after an update", milliseconds(page), "ms");
    std::error_code ignored;
    fs::remove_all(home, ignored);
    return measure::all_met ? 0 : 1;
}
