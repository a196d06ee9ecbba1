#include "commands/areas.h"
#include "vst_host/vst_host.h"

namespace commands {

void bind_filters(Binder& bind, State& state) {
    using Text = const std::string&;
    bind("filters_test_record", live_filters::filters_test_record);
    bind("audio_filters_preview", [&](Text key, Text track, const base::Json& filters, uint64_t at_ms) {
        return state.filter_previews.render({key, track, filters, at_ms});
    });

    bind("vst_list", vst_host::vst_list);
    bind("vst_open_folder", vst_host::vst_open_folder);
    bind("vst_state_copy", vst_host::vst_state_copy);
    bind("vst_edit", [&](Text key, Text track, Text id, Text path, Text cid, Text name) {
        return state.plugin_editors.open({key, track, id, path, cid, name});
    });
    bind("vst_edit_close_all", [&] { state.plugin_editors.close_all(); });
}

}  // namespace commands
