#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>

#include "base/threads.h"
#include "commands/arguments.h"
#include "commands/table.h"
#include "platform/web_view.h"

// The pages' way into the program: a command's name, a JSON object of arguments, one answer.
//
// To give an area its commands, write commands/<area>.cpp with one function and name it in areas.h:
//
//     void bind_speakers(Binder& bind, State& state) {
//         bind("set_config_value", config::set_config_value);  // Result<> (const std::string&, const Json&)
//         bind("list_speakers", [&] { return pipeline::list_speakers(state.jobs); });
//     }
//
// The names stand in table.cpp with the keys of their arguments; a handler takes one parameter for each key,
// in that order. Parameters are text, numbers, bool, base::Json, std::vector and std::optional of them
// (missing or null is nothing) and types with a Read of their own (arguments.h). A first parameter of type
// Caller names the window. A handler returns nothing or a value that JSON can hold, or a base::Result of
// either; its error text goes to the page as it is. It may block: instant commands alone run on the main
// thread.
namespace commands {

struct Caller {
    std::string window;
};

// Answers other than a JSON value.
struct JsonText {  // ready JSON, sent as it is
    std::string text;
};
struct Bytes {  // reach the page as an ArrayBuffer
    std::string data;
};

void answer(platform::Reply& reply, const JsonText& value);
void answer(platform::Reply& reply, const Bytes& value);
void answer(platform::Reply& reply, const base::OrderedJson& value);
void answer(platform::Reply& reply, const base::Json& value);

template <class T>
inline constexpr bool is_result = false;
template <class T>
inline constexpr bool is_result<base::Result<T>> = true;

class Binder {
public:
    template <class Handler>
    void operator()(std::string_view name, Handler&& handler) {
        add(name, std::function{std::forward<Handler>(handler)});
    }
    void require_all() const;  // ends the start with a PANIC line when a command has no handler

private:
    friend class Dispatcher;
    using Runner = std::function<void(const platform::PageCall&, platform::Reply&)>;

    template <class T>
    static constexpr bool is_caller = std::is_same_v<std::decay_t<T>, Caller>;

    template <class T>
    static T parameter(ArgumentReader& reader, const platform::PageCall& call) {
        if constexpr (is_caller<T>)
            return Caller{call.label};
        else
            return reader.take<T>();
    }

    template <class Value>
    static void send(platform::Reply& reply, Value&& value) {
        using Plain = std::decay_t<Value>;
        if constexpr (is_optional<Plain>) {
            if (value)
                send(reply, *std::forward<Value>(value));
            else
                answer(reply, base::Json());
        } else if constexpr (is_result<Plain>) {
            if (!value)
                reply.error(value.error().text);
            else if constexpr (std::is_void_v<typename Plain::value_type>)
                answer(reply, base::Json());
            else
                send(reply, *std::forward<Value>(value));
        } else if constexpr (std::is_same_v<Plain, JsonText> || std::is_same_v<Plain, Bytes> ||
                             std::is_same_v<Plain, base::OrderedJson>) {
            answer(reply, value);
        } else {
            answer(reply, base::Json(std::forward<Value>(value)));
        }
    }

    template <class Answer, class... Parameters>
    void add(std::string_view name, std::function<Answer(Parameters...)> handler) {
        const Row& row = claim(name, (size_t{0} + ... + !is_caller<Parameters>));
        runners_[row.name] = [&row, handler = std::move(handler)](const platform::PageCall& call,
                                                                  platform::Reply& reply) {
            ArgumentReader reader(row, call.arguments);
            std::tuple<std::decay_t<Parameters>...> values{
                parameter<std::decay_t<Parameters>>(reader, call)...};
            if (reader.error()) return reply.error(*reader.error());
            if constexpr (std::is_void_v<Answer>) {
                std::apply(handler, std::move(values));
                answer(reply, base::Json());
            } else {
                send(reply, std::apply(handler, std::move(values)));
            }
        };
    }

    // Ends the start with a PANIC line when the name is unknown or taken or the keys don't fit.
    const Row& claim(std::string_view name, size_t parameters) const;

    std::map<std::string_view, Runner> runners_;
};

class Dispatcher {
public:
    explicit Dispatcher(Binder binder) : runners_(std::move(binder.runners_)) {}

    // Answers every call once. Main thread; returns at once.
    void dispatch(platform::PageCall call);

private:
    void run(const Row& row, platform::PageCall call) const;

    std::map<std::string_view, Binder::Runner> runners_;
    std::map<Lane, base::SerialQueue> lanes_;
};

}  // namespace commands
