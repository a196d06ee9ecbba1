#include <filesystem>
#include <memory>

#include "base/disk.h"
#include "base/files.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/desktop.h"
#include "platform/linux/gtk_window.h"
#include "platform/linux/object.h"
#include "platform/main_loop.h"

namespace platform {

namespace {

namespace fs = std::filesystem;

struct Question {
    FileDialog dialog;
    std::function<void(std::vector<fs::path>)> done;
    native::Object<WebKitWebView> page;  // that asks
};

WebKitWebView* page_of(const FileDialog& dialog) {
    auto* window = native::find_window(dialog.window);
    return window ? window->view : nullptr;
}

GtkWindow* parent_of(const FileDialog& dialog) {
    auto* window = native::find_window(dialog.window);
    return window ? window->window : nullptr;
}

void add_filters(GtkFileChooser* chooser, const FileDialog& dialog) {
    for (const FileFilter& filter : dialog.filters) {
        GtkFileFilter* native = gtk_file_filter_new();
        gtk_file_filter_set_name(native, filter.name.c_str());
        for (const std::string& extension : filter.extensions) {
            // Cameras and old programs write ".MP4".
            gtk_file_filter_add_pattern(native, ("*." + base::lower_ascii(extension)).c_str());
            char* upper = g_ascii_strup(extension.c_str(), -1);
            gtk_file_filter_add_pattern(native, fmt::format("*.{}", upper).c_str());
            g_free(upper);
        }
        gtk_file_chooser_add_filter(chooser, native);
    }
}

void propose(GtkFileChooser* chooser, const FileDialog& dialog) {
    if (dialog.proposed.empty()) return;
    if (base::is_folder(dialog.proposed)) {
        gtk_file_chooser_set_current_folder(chooser, dialog.proposed.c_str());
        return;
    }
    // The nearest folder that exists: by itself the dialog would open where the program was started.
    fs::path folder = dialog.proposed.parent_path();
    while (folder.has_relative_path() && !base::is_folder(folder)) folder = folder.parent_path();
    if (!folder.empty()) gtk_file_chooser_set_current_folder(chooser, folder.c_str());
    if (dialog.save) gtk_file_chooser_set_current_name(chooser, base::file_name(dialog.proposed).c_str());
}

// GTK measures its file dialogs by the font alone: on a small screen, the buttons would be out of reach.
void keep_on_screen() {
    const Size most = native::largest_window(true);
    GdkGeometry limit{.max_width = static_cast<int>(most.width), .max_height = static_cast<int>(most.height)};
    GList* windows = gtk_window_list_toplevels();
    for (GList* one = windows; one; one = one->next)
        if (GTK_IS_FILE_CHOOSER_DIALOG(one->data))
            gtk_window_set_geometry_hints(GTK_WINDOW(one->data), nullptr, &limit, GDK_HINT_MAX_SIZE);
    g_list_free(windows);
}

std::vector<fs::path> chosen(GtkFileChooser* chooser) {
    std::vector<fs::path> files;
    GSList* names = gtk_file_chooser_get_filenames(chooser);
    for (GSList* name = names; name; name = name->next) files.emplace_back(static_cast<char*>(name->data));
    g_slist_free_full(names, g_free);
    return files;
}

void finish(gpointer data, std::vector<fs::path> files) {
    std::unique_ptr<Question> question(static_cast<Question*>(data));
    question->done(std::move(files));
}

void open_files(Question* question) {
    const FileDialog& dialog = question->dialog;
    auto action = dialog.folders ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER : GTK_FILE_CHOOSER_ACTION_OPEN;
    const char* plain_title = dialog.folders ? "Выбрать папку" : "Выбрать файл";
    GtkFileChooserNative* native =
        gtk_file_chooser_native_new(dialog.title.empty() ? plain_title : dialog.title.c_str(),
                                    parent_of(dialog), action, "Выбрать", "Отмена");
    GtkFileChooser* chooser = GTK_FILE_CHOOSER(native);
    gtk_file_chooser_set_select_multiple(chooser, dialog.several);
    gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(native), TRUE);
    add_filters(chooser, dialog);
    propose(chooser, dialog);
    auto answered = +[](GtkNativeDialog* dialog, gint response, gpointer data) {
        auto files =
            response == GTK_RESPONSE_ACCEPT ? chosen(GTK_FILE_CHOOSER(dialog)) : std::vector<fs::path>();
        g_object_unref(dialog);
        finish(data, std::move(files));
    };
    g_signal_connect(native, "response", G_CALLBACK(answered), question);
    keep_on_screen();
    gtk_native_dialog_show(GTK_NATIVE_DIALOG(native));
}

// The chosen filter's first extension, unless the name already has one of them.
fs::path with_extension(GtkFileChooser* chooser, fs::path file, const FileDialog& dialog) {
    const char* name = nullptr;
    if (GtkFileFilter* filter = gtk_file_chooser_get_filter(chooser)) name = gtk_file_filter_get_name(filter);
    for (const FileFilter& filter : dialog.filters) {
        if (!name || filter.name != name || filter.extensions.empty()) continue;
        for (const std::string& extension : filter.extensions)
            if (base::extension(file) == base::lower_ascii(extension)) return file;
        return file += "." + filter.extensions.front();
    }
    return file;
}

void accept(GtkWidget* chooser, gpointer question, fs::path file) {
    gtk_widget_destroy(chooser);
    finish(question, {std::move(file)});
}

// The dialog stays open behind the question, for another name.
void ask_to_replace(GtkWidget* chooser, gpointer question, const fs::path& file) {
    GtkWidget* message =
        gtk_message_dialog_new(GTK_WINDOW(chooser), GTK_DIALOG_MODAL, GTK_MESSAGE_QUESTION, GTK_BUTTONS_NONE,
                               "Файл «%s» уже есть. Заменить его?", base::file_name(file).c_str());
    gtk_dialog_add_buttons(GTK_DIALOG(message), "Отмена", GTK_RESPONSE_CANCEL, "Заменить",
                           GTK_RESPONSE_ACCEPT, nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(message), GTK_RESPONSE_CANCEL);
    struct Answer {
        GtkWidget* chooser;
        gpointer question;
        fs::path file;
    };
    auto answered = +[](GtkDialog* message, gint response, gpointer data) {
        std::unique_ptr<Answer> answer(static_cast<Answer*>(data));
        gtk_widget_destroy(GTK_WIDGET(message));
        if (response == GTK_RESPONSE_ACCEPT) accept(answer->chooser, answer->question, answer->file);
    };
    auto* answer = new Answer{chooser, question, file};
    g_signal_connect(message, "response", G_CALLBACK(answered), answer);
    gtk_widget_show(message);
}

void on_save_response(GtkWidget* chooser, gint response, gpointer question) {
    if (response != GTK_RESPONSE_ACCEPT) {
        gtk_widget_destroy(chooser);
        return finish(question, {});
    }
    auto files = chosen(GTK_FILE_CHOOSER(chooser));
    if (files.empty()) return;
    fs::path file =
        with_extension(GTK_FILE_CHOOSER(chooser), files[0], static_cast<Question*>(question)->dialog);
    // Before the question about an existing file, and before hours of work for a name that a stick refuses.
    file.replace_filename(base::name_for(file.parent_path(), file.filename()));
    std::error_code error;
    if (fs::exists(file, error))
        ask_to_replace(chooser, question, file);
    else
        accept(chooser, question, file);
}

// GTK asks about overwriting the typed name; ours is asked about only once it has its extension.
void save_file(Question* question) {
    const FileDialog& dialog = question->dialog;
    GtkWidget* widget =
        gtk_file_chooser_dialog_new(dialog.title.empty() ? "Сохранить" : dialog.title.c_str(),
                                    parent_of(dialog), GTK_FILE_CHOOSER_ACTION_SAVE, "Отмена",
                                    GTK_RESPONSE_CANCEL, "Сохранить", GTK_RESPONSE_ACCEPT, nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(widget), GTK_RESPONSE_ACCEPT);
    gtk_window_set_modal(GTK_WINDOW(widget), TRUE);
    GtkFileChooser* chooser = GTK_FILE_CHOOSER(widget);
    add_filters(chooser, dialog);
    propose(chooser, dialog);
    g_signal_connect(widget, "response", G_CALLBACK(on_save_response), question);
    keep_on_screen();
    gtk_widget_show(widget);
}

}  // namespace

void choose_files(const FileDialog& dialog, std::function<void(std::vector<fs::path>)> done) {
    static Question* latest = nullptr;
    WebKitWebView* page = page_of(dialog);
    if (page) g_object_ref(page);
    latest = new Question{dialog, std::move(done), native::Object<WebKitWebView>(page)};
    auto show = [question = latest] { question->dialog.save ? save_file(question) : open_files(question); };
    if (dialog.proposed.empty()) return show();
    // On the main thread all windows would wait for a disk that doesn't answer. Who sees no dialog yet may
    // ask again, for another one, or close the window.
    base::run_on_pool([=, question = latest] {
        fs::path& proposed = question->dialog.proposed;
        if (!base::disk_answers(proposed, base::kToWakeUp)) proposed = proposed.filename();  // at home
        post([=] {
            const bool is_wanted = question == latest && question->page.get() == page_of(question->dialog);
            is_wanted ? show() : finish(question, {});
        });
    });
}

}  // namespace platform
