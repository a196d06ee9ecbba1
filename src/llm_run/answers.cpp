#include "llm_run/answers.h"

#include <fcntl.h>

#include <map>

#include "base/files.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/text.h"
#include "record_files/record_files.h"

namespace llm_run {

namespace {

constexpr size_t kLargest = 1 << 20;  // bytes of the file

std::string digest(std::string_view text) {
    return fmt::format("{:016x}", base::siphash13(text));
}

// What ends a text may be so short that it begins others.
std::string start_digest(std::string_view text, size_t size) {
    return digest(text.substr(0, size)) + (size == text.size() ? " end" : "");
}

size_t size_of(const Json& entry) {
    const Json& size = base::json_member(entry, "size");
    return size.is_number_unsigned() ? size.get<size_t>() : 0;
}

}  // namespace

Answers::Answers(const Run& run) : run_(run), file_(record_files::answers_path(run.record)) {
    const std::string text = base::read_file(file_).value_or("");
    for (const std::string_view line : base::split_lines(text))
        if (auto entry = base::parse_json(line); entry && entry->is_object())
            list_.push_back(std::move(*entry));
    if (text.size() <= kLargest) return;
    list_.erase(list_.begin(), list_.begin() + static_cast<ptrdiff_t>(list_.size() / 2));
    rewrite();
}

std::string Answers::order_id(std::string_view order) const {
    return digest(fmt::format("{}\n{}\n{}", run_.endpoint.base_url, run_.model, order));
}

std::optional<Answers::Known> Answers::find_start(std::string_view order, std::string_view text) const {
    const std::string id = order_id(order);
    std::map<size_t, std::vector<const Json*>, std::greater<>> by_size;
    for (const Json& entry : list_)
        if (size_of(entry) <= text.size() && base::json_string(entry, "order") == id)
            by_size[size_of(entry)].push_back(&entry);
    for (const auto& [size, entries] : by_size) {
        const std::string sent = start_digest(text, size);
        for (const Json* entry : entries)
            if (base::json_string(*entry, "text") == sent)
                return Known{text.substr(0, size), base::json_string(*entry, "answer")};
    }
    return std::nullopt;
}

void Answers::keep(std::string_view order, std::string_view text, size_t size, const std::string& answer) {
    list_.push_back(
        {{"order", order_id(order)}, {"size", size}, {"text", start_digest(text, size)}, {"answer", answer}});
    // A record that is deleted takes them along, and nobody would delete what is written after that.
    const record_files::HistoryLock lock;
    if (!record_files::is_there(run_.record)) return;
    // A line that a crash has cut is left out when they are read.
    auto kept = base::make_private_folder(file_.parent_path());
    const base::Fd file(::open(file_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    if (kept) kept = base::write_all(file.get(), "\n" + base::json_text(list_.back()));
    if (!kept) base::log_warn("ответ нейронки не сохранён: {}", kept.error().text);
}

void Answers::forget(std::string_view order, Which which) {
    const std::string id = order_id(order);
    auto goes = [&](const Json& entry) {
        return base::json_string(entry, "order") == id &&
               (which == Which::all || base::json_string(entry, "answer").empty());
    };
    if (std::erase_if(list_, goes) > 0) rewrite();
}

void Answers::rewrite() const {
    std::string text;
    for (const Json& entry : list_) text += base::json_text(entry) + "\n";
    const record_files::HistoryLock lock;
    if (!record_files::is_there(run_.record)) return;
    if (auto written = base::write_atomic(file_, text); !written)
        base::log_warn("ответы нейронки не сохранены: {}", written.error().text);
}

}  // namespace llm_run
