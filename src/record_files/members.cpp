#include "record_files/members.h"

#include <algorithm>

#include "base/threads.h"

namespace record_files {

namespace {

using Kind = bool (Json::*)() const noexcept;
constexpr Kind text = &Json::is_string, number = &Json::is_number, flag = &Json::is_boolean,
               list = &Json::is_array, object = &Json::is_object;

// Of a stored member when the recording is transcribed anew and the new record doesn't bring it.
enum Fate { stays, goes, with_copy };  // with_copy: stays while the smaller copy is there

struct Member {
    const char* name;
    Kind kind;
    Fate fate;
};

// All that a record holds, below the names of the modules that write it. null is the same as missing, times
// are seconds since 1970.
constexpr Member kMembers[] = {
    // whoever makes the record: pipeline of files and links, calls (also of the screen), dictation
    {"key", text, stays},   // the recording's path, or "dict:<time>"
    {"file", text, goes},   // the path; "" for a dictation
    {"kind", text, stays},  // "call" or "dictation"; "file" when missing
    {"created_at", number, goes},
    {"duration_sec", number, goes},

    // pipeline and calls: the text
    {"utterances", list, goes},  // {"start", "end", "speaker": number of the name, "text"}; also store
    {"names", list, goes},       // of the speakers; also store
    {"speakers", number, goes},  // how many: calls
    {"model", text, goes},
    {"lang", text, goes},           // as it was chosen
    {"language", text, goes},       // as it was heard
    {"elapsed_sec", number, goes},  // that it took
    {"app_md", text, goes},         // Markdown copy in the data folder
    {"saved_md", text, goes},       // the one in the chosen folder, or beside the recording
    {"copies_of", text, stays},     // by which they are known, see copies_owner

    // store: what the user does
    {"title", text, stays},           // also pipeline: the link's
    {"num_speakers", number, stays},  // as he has told it
    {"corrected", flag, goes},        // the text or its speakers
    {"updated_at", number, goes},

    // pipeline: the file
    {"batch", number, stays},         // common to files that came together
    {"link", text, stays},            // that its sound came from
    {"source_stamp", text, goes},     // "<size>:<time>"
    {"source_digest", text, goes},    // of its bytes
    {"source_sound", text, goes},     // digest of its sound
    {"compress_only", flag, goes},    // it has no text
    {"compressed", text, with_copy},  // the smaller copy
    {"compressed_bytes", number, with_copy},
    {"compressed_source_bytes", number, with_copy},
    {"compress_tech", text, with_copy},
    {"compress_speed", number, with_copy},
    {"source_deleted", flag, with_copy},  // the larger file has gone, to the trash for one
    {"twin", text,
     with_copy},  // "<size>:<digest>" of the smaller copy; of the larger file when this is the copy

    // llm_run
    {"ai", object, stays},            // {"summary", "chat"}
    {"summary_due", flag, goes},      // a summary is still to be made
    {"summary_tries", number, goes},  // starts that have tried it

    // calls, and pipeline when it transcribes one
    {"call_app", text, stays},     // the program's name
    {"call_exe", text, stays},     // its id
    {"in_progress", flag, goes},   // it is being recorded
    {"interrupted", flag, goes},   // the recording broke off
    {"mix_pending", flag, goes},   // its tracks are still to be mixed
    {"text_pending", flag, goes},  // not all of it is recognised yet
    {"text_tries", number, goes},  // starts that have tried it
    {"text_due", flag, goes},      // the text is still to be handed on

    // calls, screenrec, capture and pipeline: the video of a recording
    {"video", text, stays},
    {"video_mode", text, stays},      // "screen", "window" or "region"
    {"video_call", flag, stays},      // a call, too
    {"video_separate", flag, stays},  // with the tracks beside it
    {"video_one_file", flag, stays},  // with the camera in the picture
    {"video_pending", flag, stays},   // it is still to be made
    {"video_planned", text, stays},   // where
    {"video_error", text, stays},
    {"video_tries", number, stays},
    {"video_made", object, stays},       // {"file", "size"}
    {"video_segments", list, stays},     // {"n", "at_ms", "video_ms"}
    {"video_lead_ms", object, stays},    // {"mic", "sys"}: how much earlier the tracks begin
    {"video_offset_ms", number, stays},  // the same of the call's sound
    {"mic_live", object, stays},         // the microphone's filters while it was recorded
    {"mic_mutes", list, stays},          // [from, to] in ms
    {"camera_device", text, stays},
    {"camera_size", list, stays},
    {"camera_offset_ms", number, stays},
    {"camera_segments", list, stays},

    // dictation
    {"text", text, goes},
    {"target_app", text, goes},  // name of the program that got it
    {"target_exe", text, goes},  // its id
    {"words", number, goes},
    {"wpm", number, goes},  // words a minute
    {"inserted", flag, goes},
};

}  // namespace

void keep_members(const Json& stored, Json& entry) {
    const bool in_progress = base::json_bool(stored, "in_progress");
    for (const Member& member : kMembers) {
        // While a recording runs its video isn't final yet.
        if (member.fate != stays || (in_progress && std::string_view(member.name) == "video")) continue;
        const Json& value = base::json_member(stored, member.name);
        if (!value.is_null() && base::json_member(entry, member.name).is_null()) entry[member.name] = value;
    }
    if (const Json& kind = base::json_member(stored, "kind"); !kind.is_null()) entry["kind"] = kind;
    entry["key"] = base::json_member(stored, "key");
}

void keep_copy_members(const Json& stored, Json& entry) {
    for (const Member& member : kMembers)
        if (const Json& value = base::json_member(stored, member.name);
            member.fate == with_copy && !value.is_null())
            entry[member.name] = value;
}

bool is_corrected(const Json& record) {
    if (base::json_bool(record, "corrected")) return true;
    // The first versions didn't mark it, nor what the file was like. Only an edit wrote this number.
    return base::json_string(record, "kind", "file") == "file" && !record.contains("source_stamp") &&
           record.contains("num_speakers");
}

void check_members(const fs::path& file, const Json& record) noexcept {
    for (const auto& [name, value] : record.items()) {
        const auto member = std::ranges::find(kMembers, name, &Member::name);
        if (value.is_null() || (member != std::end(kMembers) && (value.*member->kind)())) continue;
        const Json stored = read_json_or_none(file).value_or(Json());
        if (base::json_member(stored, name.c_str()) == value) continue;  // a later version's, which stays
        base::panic(fmt::format("{} = {} isn't on the page of members.cpp", name, base::json_text(value)));
    }
}

}  // namespace record_files
