#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/threads.h"
#include "base/time.h"
#include "models/models.h"
#include "youtube/download.h"

// What the media downloader tells while it works, and what the page hears of that.
namespace youtube {

// Tells at most twice a second; what was held back follows as soon as it may.
class Teller {
public:
    explicit Teller(const std::function<void(const Progress&)>& tell) : tell_(tell) {}

    void set(Progress progress) {
        progress.title = title_;
        newest_ = std::move(progress);
        look();
    }
    // Whether more should come from the site: its silence is told then.
    void expect_more(bool expected) {
        expects_more_ = expected;
        heard_at_ = base::steady_millis();
    }
    int64_t silence() const { return expects_more_ ? base::steady_millis() - heard_at_ : 0; }
    void look() {
        constexpr int64_t kSilenceMs = 10'000, kTellEveryMs = 500;
        const bool was_silent = std::exchange(is_silent_, silence() >= kSilenceMs);
        if (is_silent_ && !was_silent) set({.note = "Сайт не отвечает — ждём…"});
        if (!newest_ || base::steady_millis() - told_at_ < kTellEveryMs) return;
        told_at_ = base::steady_millis();
        tell_(*std::exchange(newest_, std::nullopt));
    }
    void name(std::string title) {
        title_ = std::move(title);
        set({});
    }
    // Of a helper that is fetched first.
    models::PieceCallback pieces(const char* note) {
        return [this, note](uint64_t done, uint64_t total) {
            Progress progress{.note = note};
            if (total > 0) progress.part = static_cast<double>(done) / static_cast<double>(total);
            set(std::move(progress));
        };
    }

private:
    const std::function<void(const Progress&)>& tell_;
    std::optional<Progress> newest_;
    std::string title_;
    bool expects_more_ = false, is_silent_ = false;
    int64_t told_at_ = base::steady_millis(), heard_at_ = 0;
};

// At most so many bytes, and no half word where that can be helped.
std::string_view whole_words(std::string_view text, size_t most);

// The downloader's lines: what it found, its progress, and the path of the finished file.
class Lines {
public:
    static std::vector<std::string> arguments();  // with which it prints them

    // The folder holds what an earlier try has left, and the length of its file.
    Lines(Teller& teller, const std::filesystem::path& folder, const base::CancelFlag& cancel);
    void take(std::string_view line);

    const std::string& file() const { return file_; }
    const std::string& title() const { return title_; }
    // What a playlist or a podcast led to has an address of its own, unless it is part of a page.
    const std::string& own_link() const { return own_link_; }
    bool is_first_of_many() const { return is_first_of_many_; }
    bool is_live() const { return is_live_; }
    bool is_length_known() const { return is_length_known_; }
    bool is_endless() const { return is_endless_; }
    // The site has another file by now, as podcasts do with each new advertisement: what had come doesn't
    // fit.
    bool is_another_file() const { return is_another_file_; }
    bool has_begun() const { return done_ > 0; }
    int beginnings() const { return beginnings_; }

private:
    void take_media(std::string_view line);
    void take_page(std::string_view line);
    void take_address(std::string_view line);
    void take_progress(std::string_view line);
    void take_length(double length);

    Teller& teller_;
    const std::filesystem::path length_file_;
    const base::CancelFlag& cancel_;
    std::optional<double> length_;
    double done_ = 0;
    int beginnings_ = 1;
    bool is_another_file_ = false;
    std::string file_, title_, own_link_, address_;
    bool is_first_of_many_ = false, is_live_ = false, is_length_known_ = true, is_endless_ = false;
};

}  // namespace youtube
