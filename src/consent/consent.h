#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/http.h"
#include "base/json.h"
#include "base/threads.h"

// Whether the words of a record may leave the computer. This is decided here alone, right before each
// request, by the settings and the record as they are at that moment.
namespace consent {

using base::Json;

enum class Way {
    assistant,  // to the language model, as the user asks
    summaries,  // the same for summaries that start by themselves
    notion,
    webhook,
};

bool is_open(Way way, const Json& settings);
std::string address_setting(std::string_view provider);  // names the address of a service of language models

// Leave to send one record's words one way, as the settings had it when it was asked for. Once the way leads
// elsewhere or is closed, or the record is gone, it is withdrawn for good, which ends what runs and what
// waits. Copies are the same permit.
struct Terms;
class Permit {
public:
    bool holds() const;
    const base::CancelFlag& withdrawn() const;
    base::Leave leave() const;

private:
    friend std::optional<Permit> ask(Way way, const Json& settings, std::string_view key);
    explicit Permit(std::shared_ptr<const Terms> terms) : terms_(std::move(terms)) {}

    std::shared_ptr<const Terms> terms_;
};

std::optional<Permit> ask(Way way, const Json& settings, std::string_view key);  // nothing: the way is closed
void withdraw(Way way);  // all permits that were given for it
void look_again();       // after every change of the settings and every deletion of a record

}  // namespace consent
