#include "commands/commands.h"

#include "commands/access.h"
#include "offload/offload.h"

namespace commands {

void answer(platform::Reply& reply, const JsonText& value) {
    reply.json(value.text);
}
void answer(platform::Reply& reply, const Bytes& value) {
    reply.bytes(value.data);
}
void answer(platform::Reply& reply, const base::OrderedJson& value) {
    reply.value(value);
}
void answer(platform::Reply& reply, const base::Json& value) {
    reply.value(value);
}

const Row& Binder::claim(std::string_view name, size_t parameters) const {
    const Row* row = find(name);
    if (!row) base::panic(fmt::format("no command is called {}", name));
    if (runners_.contains(row->name)) base::panic(fmt::format("command {} is bound twice", name));
    if (row->key_count() != parameters)
        base::panic(
            fmt::format("command {} has {} keys, its handler takes {}", name, row->key_count(), parameters));
    return *row;
}

void Binder::require_all() const {
    for (const Row& row : table())
        if (!runners_.contains(row.name)) base::panic(fmt::format("command {} has no handler", row.name));
}

void Dispatcher::dispatch(platform::PageCall call) {
    bool page_api = call.name.starts_with("plugin:");
    const Row* row = page_api ? nullptr : find(call.name);
    if ((page_api || row) && !may_call(call.label, call.name))
        return call.reply.error(fmt::format("Command {} not allowed by ACL", call.name));
    if (page_api && platform::run_page_api(call)) return;
    if (!row) return call.reply.error(fmt::format("Command {} not found", call.name));

    auto work = [this, row, call = std::move(call)]() mutable { run(*row, std::move(call)); };
    if (row->lane == Lane::instant)
        work();
    else if (row->lane == Lane::pool)
        base::run_on_pool(std::move(work));
    else
        lanes_.try_emplace(row->lane, "kv-commands").first->second.post(std::move(work));
}

void Dispatcher::run(const Row& row, platform::PageCall call) const {
    if (!offload::survive([&] { runners_.at(row.name)(call, call.reply); }))
        call.reply.error(base::kInternalError);
}

}  // namespace commands
