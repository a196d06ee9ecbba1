#include <algorithm>

#include "base/disk.h"
#include "base/files.h"
#include "base/log.h"
#include "consent/consent.h"
#include "record_files/remains.h"
#include "record_files/videos.h"
#include "store/store.h"

namespace store {

namespace fs = std::filesystem;

namespace {

// For good: some disks have no trash, and a full one has no room for it.
Result<> take_away(const fs::path& file, bool for_good) {
    if (!for_good) return record_files::move_to_trash(file);
    std::error_code failure;
    fs::remove(file, failure);
    if (failure) return base::system_failure(failure.value());
    return {};
}

std::unexpected<base::Error> refusal(bool for_good, const char* by_trash) {
    if (for_good) return base::fail("Файлы записи не удаляются — подробности в журнале. Запись не удалена.");
    return base::fail_as(base::ErrorKind::no_trash, fmt::format("{} Запись не удалена.", by_trash));
}

// False when one of them stays.
bool take_away(const std::vector<fs::path>& files, bool for_good) {
    bool all_gone = true;
    for (const fs::path& file : files) {
        if (!base::is_regular_file(file)) continue;
        auto moved = take_away(file, for_good);
        if (moved) continue;
        base::log_warn("история: {} не удалён: {}", base::path_text(file), moved.error().text);
        all_gone = false;
    }
    return all_gone;
}

Result<> take_video_away(const fs::path& video, bool for_good) {
    std::string name = base::path_text(video);
    if (!record_files::has_video_name(video)) {
        base::log_warn("история: «{}» не ролик — в Корзину не отправляю", name);
        return {};
    }
    if (base::is_regular_file(video)) {
        auto moved = take_away(video, for_good);
        if (!moved) {
            base::log_warn("история: ролик {} не удалён: {}", name, moved.error().text);
            return refusal(for_good, "Ролик не ушёл в Корзину — возможно, он открыт в плеере.");
        }
    }
    take_away(record_files::companion_files(video), for_good);
    base::remove_quietly(record_files::companion_dir(video));  // when it is empty
    base::log_info("история: ролик {} и его дорожки — {}", name, for_good ? "удалены" : "в Корзину");
    return {};
}

// Only the program's own copy; the one in the user's folder is the user's.
void remove_own_copy(const std::string& copy) {
    std::error_code failure;
    fs::path folder = fs::canonical(record_files::transcript_copies_dir(), failure);
    if (failure || copy.empty()) return;
    fs::path file = fs::canonical(copy, failure);
    if (failure || !base::lies_in(file, folder)) return;
    if (!fs::remove(file, failure) || failure)
        return base::log_warn("не удалось удалить копию расшифровки {}: {}", copy, failure.message());
    base::remove_quietly(record_files::copy_owner_path(copy));
}

}  // namespace

Result<bool> delete_history_entry(const std::string& key, When created_at, bool with_video, bool for_good,
                                  const std::function<void(const Json&)>& before) {
    const auto records = record_files::known_records(record_files::HistoryLock());
    const record_files::Entry* entry = record_files::find_entry(records, key, created_at);
    if (!entry) return false;
    fs::path file = record_files::history_dir() / entry->file;
    Json record = record_files::load_transcript(entry->file).value_or(Json());
    // They would turn up after all, when nobody looks for them any more.
    if (with_video && record_files::is_being_made(record))
        return base::fail("её файлы ещё сохраняются — попробуйте, когда запись будет готова");
    if (with_video) record_files::follow_moved_video(record);
    if (before) before(record);

    std::string video = base::json_string(record, "video");
    if (with_video && !video.empty())
        if (auto gone = take_video_away(video, for_good); !gone) return base::pass(gone);
    const bool is_last = std::ranges::none_of(*records, [&](const record_files::Entry& other) {
        return &other != entry && record_files::same_file_path(other.key, entry->key);
    });
    auto remains = [&] { return is_last ? record_files::remains_of(record) : record_files::Remains(); };
    // Without its record nobody would find the sound again.
    if (with_video && !take_away(remains().recorded, for_good))
        return refusal(for_good, "Звук не ушёл в Корзину — на его диске нет места или самой Корзины.");

    {
        record_files::HistoryLock lock;  // only now: the trash may take its time
        std::error_code failure;
        fs::remove(file, failure);
        if (failure) return base::system_failure(failure.value());
        record_files::forget_record(lock, file);
    }
    consent::look_again();

    base::remove_quietly(record_files::words_path(entry->key));
    base::remove_quietly(record_files::answers_path(entry->file));
    remove_own_copy(record_files::own_copy(record, "app_md"));
    std::ranges::for_each(remains().notes, base::remove_quietly);
    if (is_last) record_files::leave_copies(record);
    return true;
}

}  // namespace store
