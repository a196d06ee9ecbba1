#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/json.h"
#include "base/threads.h"
#include "platform/emit.h"
#include "ui_close/ui_close.h"

// Keeps the program current. A check asks the update host; a newer version is fetched at once, and kept in
// memory when it bears our signature; the user installs it. The pages follow by the "update:…" events.
namespace updater {

// False: the build names none, and nothing of this is offered.
bool has_update_host();

struct Update {
    std::string version, notes;
    std::string package;  // a tar.gz whose signature was checked
};

struct BegunPackage {  // what came before the line broke
    std::string signature, bytes;
};

struct UpdateStatus {
    std::string stage = "idle";  // "checking", "downloading", "ready"
    std::string version, notes;
};

// From any thread.
class PendingUpdate {
public:
    // installable: whether this copy can be replaced at all; else a newer version is only told of.
    explicit PendingUpdate(
        platform::Emit emit, std::function<base::Result<>()> installable = [] { return base::Result<>(); })
        : emit_(std::move(emit)), installable_(std::move(installable)) {}

    // Blocks, download included; one at a time. announce: the user asked and hears of every outcome. Else
    // only a newer version shows, and once that it can't be had.
    void check(bool announce);
    UpdateStatus status() const;
    bool is_downloaded() const;

    // For the installation; null when there is none. After a failure it goes back, unless a newer one came.
    std::shared_ptr<const Update> take();
    void put_back(std::shared_ptr<const Update> update);

private:
    bool begin_check(bool announce);
    bool end_check();
    base::Result<bool> fetch_newer(bool& is_news);
    void restore_status();  // under the lock
    void announce_status();

    platform::Emit emit_;
    std::function<base::Result<>()> installable_;
    mutable std::mutex mutex_;
    std::shared_ptr<const Update> downloaded_;
    UpdateStatus status_;
    bool check_running_ = false, asked_ = false, latest_logged_ = false;
    std::string failed_;   // the signature of the release that couldn't be downloaded
    base::Error failure_;  // and why not
    BegunPackage begun_;   // belongs to the check that runs
};

// Checks every five minutes while the settings want it. A build without an update host returns at once.
void auto_update_loop(PendingUpdate& pending);

struct Work {
    bool in_call = false, recording = false, dictating = false, recognising = false, exporting = false;
};
std::string busy_reason(const Work& work);  // what installing now would interrupt; "" for nothing

// Begins the close handshake at whose end the update is installed.
base::Result<> install_pending(const PendingUpdate& pending, ui_close::Coordinator& close);
// Fetches first where needed, and leaves it to the user while something runs. Blocks.
void install_from_tray(PendingUpdate& pending, ui_close::Coordinator& close,
                       const std::function<Work()>& work);

// An error where the program's folder didn't come from a package or isn't the user's.
base::Result<> check_replaceable(const std::filesystem::path& folder);
// Puts the package in the place of that folder in one step: a kill leaves one of the two whole.
base::Result<> install(const std::string& package, const std::filesystem::path& folder);

}  // namespace updater
