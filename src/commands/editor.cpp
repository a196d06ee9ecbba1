#include "commands/areas.h"
#include "record_files/side_files.h"
#include "video_defaults/video_defaults.h"
#include "video_edit/video_edit.h"

namespace commands {

void bind_editor(Binder& bind, State&) {
    bind("video_project_get", video_edit::video_project_get);
    bind("video_project_save", video_edit::video_project_save);
    bind("video_bg_import", video_edit::video_bg_import);
    bind("video_music_import", video_edit::video_music_import);
    bind("video_source_meta", video_edit::video_source_meta);
    bind("video_frame_steps", video_edit::video_frame_steps);
    bind("video_cursor_read", video_edit::video_cursor_read);
    bind("video_camera_info", video_edit::video_camera_info);
    bind("video_audio_tracks", video_edit::video_audio_tracks);
    bind("video_thumbs", video_edit::video_thumbs);
    bind("video_defaults_get", record_files::read_defaults);
    bind("video_defaults_save", video_defaults::video_defaults_save);
}

}  // namespace commands
