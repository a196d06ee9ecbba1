#include "youtube/downloader_lines.h"

#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "base/http.h"
#include "base/json.h"
#include "base/numbers.h"
#include "base/text.h"

namespace youtube {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;

constexpr std::string_view kProgressMark = "KV ", kMediaMark = "KV-MEDIA ", kPageMark = "KV-PAGE ",
                           kAddressMark = "KV-FROM ";
constexpr size_t kLongestTitle = 300;  // bytes

// Radio stations on the net say so in their headers.
bool is_radio(const std::string& address, const base::CancelFlag& cancel) {
    bool found = false;
    base::HttpRequest request{.url = address,
                              .redirects = 5,
                              .allow_plain = true,
                              .stall_limit = 10s,
                              .total_limit = 20s,
                              .cancel = &cancel,
                              .on_headers = [&](const base::HttpResponse& response) {
                                  for (const auto& [name, value] : response.headers)
                                      found |= name.starts_with("icy-");
                                  return false;
                              }};
    (void)base::http_send(request);
    return found;
}

std::string in_one_line(std::string_view title) {
    std::string line;
    for (char32_t c : base::to_utf32(title)) {
        const bool blank = base::is_white_space(c) || base::is_control(c);
        if (!blank)
            base::append_utf8(line, c);
        else if (!line.empty() && !line.ends_with(' '))
            line += ' ';
    }
    return std::string(base::trim(whole_words(line, kLongestTitle)));
}

}  // namespace

std::string_view whole_words(std::string_view text, size_t most) {
    if (text.size() <= most) return text;
    std::string_view cut = base::first_bytes(text, most);
    size_t space = text[cut.size()] == ' ' ? cut.size() : cut.rfind(' ');
    return space == std::string_view::npos || space < most / 2 ? cut : cut.substr(0, space);
}

std::vector<std::string> Lines::arguments() {
    return {"--newline",
            "--progress",
            "--progress-template",
            fmt::format("download:{}%(progress.downloaded_bytes)s %(progress.total_bytes)s "
                        "%(progress.total_bytes_estimate)s",
                        kProgressMark),
            "--print",
            fmt::format("pre_process:{}%(playlist_index)s %(playlist_count)s %(is_live)s %(extractor)s "
                        "%(title)j",
                        kMediaMark),
            "--print",
            fmt::format("pre_process:{}%(playlist_index)s %(webpage_url)s", kPageMark),
            "--print",
            fmt::format("before_dl:{}%(url)s", kAddressMark),
            "--print",
            "after_move:filepath"};
}

Lines::Lines(Teller& teller, const fs::path& folder, const base::CancelFlag& cancel)
    : teller_(teller), length_file_(folder / "length"), cancel_(cancel) {
    if (auto known = base::read_file(length_file_)) length_ = base::parse_number(*known);
}

void Lines::take(std::string_view line) {
    if (line.starts_with(kMediaMark))
        take_media(line.substr(kMediaMark.size()));
    else if (line.starts_with(kPageMark))
        take_page(line.substr(kPageMark.size()));
    else if (line.starts_with(kAddressMark))
        take_address(line.substr(kAddressMark.size()));
    else if (line.starts_with(kProgressMark))
        take_progress(line.substr(kProgressMark.size()));
    else if (!line.empty())
        file_ = line;
}

void Lines::take_media(std::string_view line) {
    auto facts = base::split(line, " ");
    if (facts.size() < 3) return;
    is_first_of_many_ = facts[0] == "1" && facts[1] != "1";
    is_live_ = facts[2] == "True";
    if (facts.size() < 5) return;
    auto title = base::parse_json(line.substr(static_cast<size_t>(facts[4].data() - line.data())));
    if (!title || !title->is_string()) return;
    title_ = in_one_line(title->get<std::string>());
    constexpr std::string_view kNumber = " (1)";  // it counts what a page plays, also where that is one
    if (facts[3] == "html5" && title_.ends_with(kNumber)) title_.resize(title_.size() - kNumber.size());
    teller_.name(title_);
}

void Lines::take_page(std::string_view line) {
    if (line.starts_with("NA ")) return;
    line.remove_prefix(std::min(line.find(' ') + 1, line.size()));
    own_link_ = line.substr(0, line.find("#__youtubedl_smuggle="));  // the downloader's notes to itself
}

void Lines::take_address(std::string_view line) {
    address_ = line;
    teller_.expect_more(true);
}

void Lines::take_progress(std::string_view line) {
    auto parts = base::split(line, " ");
    parts.resize(3);
    auto done = base::parse_number(parts[0]), total = base::parse_number(parts[1]);
    if (total) take_length(*total);
    if (!total) total = base::parse_number(parts[2]);
    if (!done) return;
    teller_.expect_more(!total || *done < *total);
    if (*done < std::exchange(done_, *done) / 2) ++beginnings_;
    if (total && *total > 0) {
        is_length_known_ = true;
        return teller_.set({std::min(1.0, *done / *total)});
    }
    if (is_length_known_ && !address_.empty()) is_endless_ = is_radio(std::exchange(address_, {}), cancel_);
    is_length_known_ = false;
    if (*done >= 1e6) teller_.set({.note = fmt::format("Скачано {:.0f} МБ", std::floor(*done / 1e6))});
}

void Lines::take_length(double length) {
    constexpr double kSlack = 100;  // bytes; the downloader grants them, too
    if (length_ == length) return;
    is_another_file_ = length_ && std::abs(*length_ - length) > kSlack;
    length_ = length;
    (void)base::write_atomic(length_file_, fmt::format("{}", length));
}

}  // namespace youtube
