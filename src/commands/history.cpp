#include "commands/areas.h"
#include "commands/lines.h"
#include "live_filters/previews.h"
#include "platform/web_view.h"
#include "record_files/record_files.h"
#include "store/store.h"
#include "video_edit/video_edit.h"
#include "video_stream/video_stream.h"

namespace commands {

template <>
struct Read<store::HistoryCursor> {
    static base::Result<store::HistoryCursor> from(const base::Json& value) {
        return store::read_cursor(value);
    }
};

namespace {

// What was made for showing a record. It is found by its source, which may go to the trash next.
void remove_copies_of(const base::Json& record, video_stream::Playback& playback) {
    live_filters::remove_previews(base::json_string(record, "key"));
    for (const char* member : {"video", "file", "compressed"})
        if (const std::string file = base::json_string(record, member); !file.empty()) {
            playback.remove_copies(file);
            video_edit::remove_thumbs(file);
        }
}

}  // namespace

void bind_history(Binder& bind, State& state) {
    bind("history_list", [] { return JsonText{store::history_list()}; });
    bind("history_page", [](const store::Before& before) { return JsonText{store::history_page(before)}; });
    bind("history_search",
         [](const std::string& query, const store::Before& before, const std::optional<std::string>& kind) {
             return JsonText{store::history_search(query, before, kind)};
         });
    bind("history_total", store::history_total);

    bind("history_files", record_files::history_files);
    bind("history_open", record_files::history_open);
    bind("history_reveal", record_files::history_reveal);

    bind("forget_drafts", platform::clear_local_storage);
    bind("rename_history", store::rename_history);
    bind("update_history", [&](const std::string& key, store::When created_at,
                               const std::vector<record_files::Utterance>& lines,
                               const std::vector<std::string>& names, std::optional<int64_t> speakers) {
        return pipeline::save_speakers(state.jobs, key, names, [&] {
            return store::update_saved_transcript(key, created_at, lines, names, speakers);
        });
    });
    bind("delete_history",
         [&](const std::string& key, store::When created_at, std::optional<bool> with_video,
             std::optional<bool> for_good) -> base::Result<std::optional<bool>> {
             std::string sound;  // pages name a record by its id
             auto deleted =
                 store::delete_history_entry(key, created_at, with_video.value_or(false),
                                             for_good.value_or(false), [&](const base::Json& record) {
                                                 sound = base::json_string(record, "key");
                                                 remove_copies_of(record, state.playback);
                                             });
             if (deleted && *deleted) {
                 state.jobs.links.forget(sound);
                 pipeline::forget_deleted_records(state.jobs.voices);
             }
             if (!deleted && deleted.error().no_trash())
                 return std::nullopt;  // the page asks whether to do without
             if (!deleted) return base::pass(deleted);
             return *deleted;
         });
}

}  // namespace commands
