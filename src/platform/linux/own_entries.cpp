// What the desktop knows of this program: the start at login, its place in the menu and under "Open with".
#include <gio/gdesktopappinfo.h>

#include <algorithm>

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"
#include "platform/desktop.h"
#include "platform/identity.h"
#include "platform/linux/object.h"
#include "platform/resources.h"

namespace platform {

namespace fs = std::filesystem;

namespace {

// An argument of an Exec line: quoted, and every backslash doubled once more for the file's own rules.
std::string exec_argument(std::string_view text) {
    std::string quoted = "\"";
    for (char c : text) {
        if (c == '"' || c == '`' || c == '$' || c == '\\') quoted += '\\';
        if (c == '%') quoted += '%';
        quoted += c;
    }
    return base::replace_all(quoted + "\"", "\\", "\\\\");
}

}  // namespace

fs::path login_entry_file() {
    return fs::path(g_get_user_config_dir()) / "autostart" / fmt::format("{}.desktop", kApplicationId);
}

bool login_entry_exists() {
    auto entry = base::read_file(login_entry_file());
    // The desktop's own settings switch an entry off instead of deleting it.
    return entry && std::ranges::none_of(base::split_lines(*entry), [](std::string_view line) {
               const std::string setting = base::replace_all(std::string(line), " ", "");
               return setting == "Hidden=true" || setting == "X-GNOME-Autostart-enabled=false";
           });
}

bool login_entry_works() {
    return native::Object<GDesktopAppInfo>(
               g_desktop_app_info_new_from_filename(login_entry_file().c_str())) != nullptr;
}

base::Result<> write_login_entry(const std::vector<std::string>& arguments) {
    std::string exec = exec_argument(base::own_program().native());
    for (const auto& argument : arguments) exec += " " + argument;
    return base::write_atomic(login_entry_file(),
                              fmt::format("[Desktop Entry]\nType=Application\nName={}\nIcon={}\n"
                                          "Exec={}\nTerminal=false\nX-GNOME-Autostart-enabled=true\n",
                                          kApplicationName, kApplicationId, exec));
}

base::Result<> remove_login_entry() {
    std::error_code error;
    fs::remove(login_entry_file(), error);
    if (error) return base::system_failure(error.value());
    return {};
}

namespace {

// A copy that isn't installed among the system's programs keeps these in the user's own folder.
struct MenuFiles {
    fs::path data = g_get_user_data_dir();
    std::string name = fmt::format("{}.desktop", kApplicationId),
                kinds_name = fmt::format("{}.xml", kApplicationId);
    fs::path entry = data / "applications" / name, kinds = data / "mime/packages" / kinds_name;

    // The desktop reads both from indices.
    void tell_desktop() const {
        base::run_on_pool([data = data] {
            (void)base::run_process(
                {.program = "update-desktop-database", .arguments = {(data / "applications").native()}});
            (void)base::run_process(
                {.program = "update-mime-database", .arguments = {(data / "mime").native()}});
        });
    }
};

bool is_installed(const std::string& entry_name) {
    for (const char* const* folder = g_get_system_data_dirs(); *folder; ++folder)
        if (base::is_regular_file(fs::path(*folder) / "applications" / entry_name)) return true;
    return false;
}

std::string menu_entry(std::string text) {
    const std::string program = base::own_program().native();
    text = base::replace_all(text, "Exec=korvel ", "Exec=" + exec_argument(program) + " ");
    text = base::replace_all(text, fmt::format("Icon={}", kApplicationId),
                             "Icon=" + resource("icons/korvel-256.png").native());
    // Unseen once the program is gone.
    return text + "TryExec=" + base::replace_all(program, "\\", "\\\\") + "\n";
}

}  // namespace

base::Result<> write_menu_entry() {
    const MenuFiles files;
    const auto present = base::read_file(files.entry);
    if (is_installed(files.name)) {
        // Ours would hide the system's, and with it the program once this copy is gone. The user's own has no
        // such line.
        if (!present || present->find("\nTryExec=") == std::string::npos) return {};
        std::error_code error;
        fs::remove(files.kinds, error);
        fs::remove(files.entry, error);
        if (error) return base::system_failure(error.value());
        files.tell_desktop();
        return {};
    }
    const auto entry = base::read_file(resource(files.name)),
               kinds = base::read_file(resource(files.kinds_name));
    if (!entry || !kinds) return {};  // installed where the desktop doesn't look
    const std::string text = menu_entry(*entry);
    if (present && *present == text && base::read_file(files.kinds).value_or("") == *kinds) return {};
    if (auto written = base::write_atomic(files.kinds, *kinds); !written) return written;
    if (auto written = base::write_atomic(files.entry, text); !written) return written;
    files.tell_desktop();
    return {};
}

}  // namespace platform
