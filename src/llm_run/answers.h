#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "llm_run/run.h"

namespace llm_run {

// What the run's model has made of parts of the record. It is kept on the disk at once, so that nothing is
// read, waited and paid for twice, whatever ends a run.
class Answers {
public:
    explicit Answers(const Run& run);

    struct Known {
        std::string_view part;
        std::string answer;
    };
    // The longest beginning of the text that was sent with this order.
    std::optional<Known> find_start(std::string_view order, std::string_view text) const;
    void keep(std::string_view order, std::string_view text, size_t size, const std::string& answer);
    enum class Which { all, empty };
    void forget(std::string_view order, Which which = Which::all);

private:
    std::string order_id(std::string_view order) const;
    void rewrite() const;

    const Run& run_;
    const std::filesystem::path file_;
    std::vector<Json> list_;  // {order, size, text, answer}: digests of what was sent, the oldest first
};

}  // namespace llm_run
