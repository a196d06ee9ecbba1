#pragma once

#include "commands/arguments.h"
#include "record_files/record_files.h"

namespace commands {

template <>
struct Read<record_files::Utterance> {
    static base::Result<record_files::Utterance> from(const base::Json& value) {
        if (!value.is_object()) return wrong_type(value, "a line of a transcript");
        auto start = Read<float>::from(base::json_member(value, "start"));
        auto end = Read<float>::from(base::json_member(value, "end"));
        auto text = Read<std::string>::from(base::json_member(value, "text"));
        if (!start) return base::pass(start);
        if (!end) return base::pass(end);
        if (!text) return base::pass(text);
        record_files::Utterance line{*start, *end, std::move(*text), std::nullopt};
        if (const base::Json& speaker = base::json_member(value, "speaker"); !speaker.is_null()) {
            auto index = Read<uint32_t>::from(speaker);
            if (!index) return base::pass(index);
            line.speaker = *index;
        }
        return line;
    }
};

}  // namespace commands
