#include "consent/consent.h"

#include <mutex>
#include <vector>

#include "config/config.h"
#include "record_files/record_files.h"

namespace consent {

namespace {

// Where a way leads, as the settings say; null when the user has closed it.
Json decision(Way way, const Json& settings) {
    auto value = [&](const std::string& name) {
        const Json* found = config::find(settings, name);
        return found ? *found : Json();
    };
    if (way == Way::notion || way == Way::webhook) {
        Json service = value(way == Way::notion ? "integrations.notion" : "integrations.webhook");
        return base::json_member(service, "enabled") == true ? service : Json();
    }
    // Who has never been asked means to use the service that he has connected.
    if (!config::is_on(settings, "ai.enabled", true)) return {};
    if (way == Way::summaries && !config::is_on(settings, "ai.summary.autostart")) return {};
    const std::string provider = config::get_str(settings, "ai.provider");
    return {provider, value(address_setting(provider))};
}

}  // namespace

struct Terms {
    Way way;
    Json decision;
    std::string record;  // its id
    base::CancelFlag withdrawn;
};

namespace {

bool still_hold(const Terms& terms, const Json& settings) {
    if (decision(terms.way, settings) != terms.decision || !record_files::is_there(terms.record))
        terms.withdrawn.set();
    return !terms.withdrawn.is_set();
}

// All that somebody still has.
class Given {
public:
    void add(const std::shared_ptr<const Terms>& terms) {
        std::lock_guard lock(mutex_);
        std::erase_if(list_, [](const auto& one) { return one.expired(); });
        list_.push_back(terms);
    }
    std::vector<std::shared_ptr<const Terms>> all() {
        std::lock_guard lock(mutex_);
        std::vector<std::shared_ptr<const Terms>> found;
        for (const auto& one : list_)
            if (auto terms = one.lock()) found.push_back(std::move(terms));
        return found;
    }

private:
    std::mutex mutex_;
    std::vector<std::weak_ptr<const Terms>> list_;
} given;

}  // namespace

bool is_open(Way way, const Json& settings) {
    return !decision(way, settings).is_null();
}

std::string address_setting(std::string_view provider) {
    return provider == "custom" ? "ai.base_url" : fmt::format("ai.{}.base_url", provider);
}

std::optional<Permit> ask(Way way, const Json& settings, std::string_view key) {
    Json decided = decision(way, settings);
    if (decided.is_null()) return std::nullopt;
    auto terms = std::make_shared<const Terms>(Terms{
        .way = way, .decision = std::move(decided), .record = record_files::record_id(key), .withdrawn = {}});
    given.add(terms);
    return Permit(std::move(terms));
}

void withdraw(Way way) {
    for (const auto& terms : given.all())
        if (terms->way == way) terms->withdrawn.set();
}

void look_again() {
    const auto all = given.all();
    if (all.empty()) return;
    const Json settings = config::load();
    for (const auto& terms : all) still_hold(*terms, settings);
}

bool Permit::holds() const {
    return still_hold(*terms_, config::load());
}

const base::CancelFlag& Permit::withdrawn() const {
    return terms_->withdrawn;
}

base::Leave Permit::leave() const {
    return {[permit = *this] { return permit.holds(); }, withdrawn()};
}

}  // namespace consent
