#include "models/verify.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "base/disk.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/text.h"
#include "models/models.h"

namespace models {

namespace {

std::string hash_stamp(const base::FileStamp& stamp) {
    return fmt::format("{}:{}", stamp.size, std::max<int64_t>(stamp.modified_ns, 0));
}

fs::path sidecar_path(const fs::path& file) {
    return file.parent_path() / (base::file_name(file) + ".sha256");
}

struct Sidecar {
    std::string stamp, digest;  // of the file when it came or was last checked
};

Sidecar read_sidecar(const fs::path& file) {
    const std::string text = base::read_file(sidecar_path(file), 4096).value_or("");
    const auto lines = base::split_lines(text);
    return lines.size() < 2 ? Sidecar() : Sidecar{std::string(lines[0]), std::string(lines[1])};
}

std::string pinned_digest_of(const fs::path& file) {
    const fs::path folder = models_dir();
    for (const auto& row : build_pins().manifest)
        if (!row.may_be_own && file == folder / row.local_path) return row.digest;
    return {};
}

bool set_aside(const fs::path& file) {
    std::error_code problem;
    fs::remove(sidecar_path(file), problem);
    fs::remove(corrupt_path(file), problem);
    problem.clear();
    fs::rename(file, corrupt_path(file), problem);
    return !problem;
}

base::Error damaged(const fs::path& file, std::string_view why) {
    std::string name = base::file_name(file);
    base::log_error("модель повреждена или подменена: {} ({}); {}", base::path_text(file), why,
                    set_aside(file) ? "убрана в .corrupt" : "убрать не удалось");
    return {
        fmt::format("Файл модели повреждён или подменён: {}. Скачайте модель заново в настройках — "
                    "повреждённая копия убрана в сторону.",
                    name)};
}

bool is_first_rejection(const fs::path& file) {
    static std::mutex mutex;
    static auto& rejected = *new std::set<fs::path>;
    std::lock_guard lock(mutex);
    return rejected.insert(file).second;
}

}  // namespace

bool same_digest(std::string_view one, std::string_view other) {
    return base::lower_ascii(one) == base::lower_ascii(other);
}

fs::path corrupt_path(const fs::path& file) {
    return file.parent_path() / (base::file_name(file) + ".corrupt");
}

void write_hash_sidecar(const fs::path& file, const base::FileStamp& stamp, std::string_view digest) {
    // Without it the file counts as the user's own, or is read once more.
    (void)base::write_atomic(sidecar_path(file),
                             fmt::format("{}\n{}\n", hash_stamp(stamp), base::lower_ascii(digest)));
}

base::Result<> verify_model_file(const fs::path& file) {
    const auto stamp = base::file_stamp(file);
    if (!stamp || !base::lies_in(file, models_dir())) return {};
    const Sidecar known = read_sidecar(file);
    std::string expected = pinned_digest_of(file);
    if (expected.empty()) expected = known.digest;
    if (expected.empty()) return {};
    if (known.stamp == hash_stamp(*stamp) && same_digest(known.digest, expected)) return {};

    auto found = base::sha256_file(file);
    if (!found) return base::pass(found);
    if (base::file_stamp(file) != stamp) return base::fail("{} меняется прямо сейчас", base::file_name(file));
    if (same_digest(*found, expected)) {
        write_hash_sidecar(file, *stamp, *found);
        base::log_info("модель проверена: {}", base::file_name(file));
        return {};
    }
    return std::unexpected(damaged(file, fmt::format("ожидалось {}, на диске {}", expected, *found)));
}

base::Error reject_model_file(const fs::path& file, std::string_view why) {
    if (base::lies_in(file, models_dir()) && is_first_rejection(file)) return damaged(file, why);
    return {fmt::format("Файл модели повреждён: {} ({})", base::file_name(file), why)};
}

}  // namespace models
