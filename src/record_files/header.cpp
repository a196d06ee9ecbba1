#include "record_files/header.h"

#include <algorithm>
#include <unordered_map>

#include "base/json.h"
#include "base/numbers.h"
#include "base/text.h"

namespace record_files {

namespace {

using base::Json;

const std::unordered_map<std::string_view, std::optional<std::string> Header::*> kTexts = {
    {"key", &Header::key},
    {"file", &Header::file},
    {"kind", &Header::kind},
    {"title", &Header::title},
    {"text", &Header::text},
    {"call_app", &Header::call_app},
    {"target_app", &Header::target_app},
    {"source_stamp", &Header::source_stamp},
    {"source_digest", &Header::source_digest},
    {"video", &Header::video},
    {"compressed", &Header::compressed},
    {"twin", &Header::twin},
    {"video_mode", &Header::video_mode},
    {"app_md", &Header::app_md},
};

// Marks of a record that the program still has something to do for.
constexpr std::string_view kUnfinished[] = {"in_progress",  "mix_pending", "video_pending",
                                            "text_pending", "text_due",    "summary_due"};

constexpr int kDepthLimit = base::kJsonDepthLimit - 2;  // replies hold records two levels down

class HeaderReader : public nlohmann::json_sax<Json> {
public:
    Header header;

    bool key(string_t& name) override {
        if (depth_ != 1) return true;
        auto text = kTexts.find(name);
        text_ = text == kTexts.end() ? nullptr : &(header.*text->second);
        time_ = name == "created_at"   ? &header.created_at
                : name == "updated_at" ? &header.updated_at
                                       : nullptr;
        is_names_ = name == "names";
        is_compress_only_ = name == "compress_only";
        is_video_call_ = name == "video_call";
        is_unfinished_ = std::ranges::find(kUnfinished, name) != std::end(kUnfinished);
        // Of a repeated member the last one counts.
        if (text_) text_->reset();
        if (time_) time_->reset();
        if (is_names_) header.names.clear();
        return true;
    }
    bool string(string_t& value) override {
        if (depth_ == 1 && text_) *text_ = value;
        if (depth_ == 2 && in_names_) header.names.push_back(value);
        return true;
    }
    bool number_unsigned(number_unsigned_t value) override { return time(value); }
    bool number_integer(number_integer_t) override { return time(0); }  // only negative ones come here
    bool number_float(number_float_t value, const string_t&) override {
        return time(base::saturate<uint64_t>(value));
    }
    bool null() override { return true; }
    bool boolean(bool value) override {
        if (depth_ == 1 && is_compress_only_) header.compress_only = value;
        if (depth_ == 1 && is_video_call_) header.video_call = value;
        if (depth_ == 1 && is_unfinished_) header.unfinished |= value;
        return true;
    }
    bool binary(binary_t&) override { return true; }
    bool start_object(std::size_t) override { return ++depth_ <= kDepthLimit; }
    bool end_object() override { return --depth_, true; }
    bool start_array(std::size_t) override {
        in_names_ = in_names_ || (depth_ == 1 && is_names_);
        return ++depth_ <= kDepthLimit;
    }
    bool end_array() override {
        if (--depth_ == 1) in_names_ = false;
        return true;
    }
    bool parse_error(std::size_t, const std::string&, const nlohmann::json::exception&) override {
        return false;
    }

private:
    bool time(uint64_t value) {
        if (depth_ == 1 && time_) *time_ = value;
        return true;
    }

    int depth_ = 0;
    std::optional<std::string>* text_ = nullptr;  // of the member that is being read
    std::optional<uint64_t>* time_ = nullptr;
    bool is_names_ = false;
    bool is_compress_only_ = false;
    bool is_video_call_ = false;
    bool is_unfinished_ = false;
    bool in_names_ = false;
};

// What the page calls a record without a title. A file's name is searched anyway.
std::string default_name(const Header& header) {
    const std::string app = header.call_app.value_or(""), target = header.target_app.value_or("");
    const std::string mode = header.video_mode.value_or("");
    if (header.kind == "dictation") return target.empty() ? "Диктовка" : target;
    if (header.kind != "call") return "";
    if (mode.empty() || header.video_call.value_or(app != "Экран" && app != "Область"))
        return app.empty() || app == "Созвон" ? "Созвон" : "Созвон в " + app;
    if (mode == "region") return "Запись области";
    if (app == "Окно") return "Запись окна";
    return mode == "window" && !app.empty() && app != "Экран" ? "Запись окна · " + app : "Запись экрана";
}

}  // namespace

std::optional<Header> read_header(std::string_view text) {
    if (text.starts_with("\xEF\xBB\xBF"))
        return std::nullopt;  // the parser would skip the mark, pages wouldn't
    if (!base::trim(text).starts_with('{')) return std::nullopt;
    HeaderReader reader;
    if (!Json::sax_parse(text.begin(), text.end(), &reader)) return std::nullopt;
    return std::move(reader.header);
}

std::string search_text(const Header& header) {
    const std::string path = header.file.value_or("").empty() ? header.key.value_or("") : *header.file;
    const std::string title = header.title.value_or("");
    std::vector<std::string> parts = {base::is_blank(title) ? default_name(header) : title};
    if (header.kind != "dictation") parts.push_back(path.substr(path.find_last_of("/\\") + 1));
    if (header.kind == "call") parts.push_back("созвон");
    for (const auto* part : {&header.call_app, &header.text, &header.target_app})
        parts.push_back(part->value_or(""));
    parts.insert(parts.end(), header.names.begin(), header.names.end());
    std::erase(parts, "");
    return base::fold(base::join(parts, " "));
}

std::string names_text(const Header& header) {
    std::string text;
    for (const std::string& name : header.names) text += name + '\n';
    return text;
}

std::string twin_text(const Header& header) {
    const std::string twin = header.twin.value_or("");
    return twin.empty() ? header.compressed.value_or("") : twin;
}

std::string kinds_text(const Header& header) {
    const std::string kind = header.kind.value_or("file");
    return (kind == "file" && header.compress_only ? "compress" : kind) +
           (header.video.value_or("").empty() && header.compressed.value_or("").empty() ? "" : " video");
}

}  // namespace record_files
