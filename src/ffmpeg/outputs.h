#pragma once

#include <array>
#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "base/threads.h"

namespace ffmpeg {

// Conversions give way to the windows, to recordings and to recognition.
inline constexpr int kNiceness = 10;
inline constexpr std::chrono::milliseconds kWatchEvery{250};  // whether a conversion is to hold
inline constexpr std::chrono::milliseconds kStepTime{50};     // the longest that a cancel goes unseen

// Only the beginning of a converter's errors: a damaged file has something to say about every frame.
class Head {
public:
    void add(std::string_view bytes) { text_ += bytes.substr(0, kBytes - text_.size()); }
    std::string text() const;  // for a message

private:
    static constexpr size_t kBytes = 8 << 10;
    std::string text_;
};

// When the disk fills at the very last write, the converter says so and still ends with 0.
inline bool last_write_failed(std::string_view errors) {
    return errors.contains("Error writing trailer") || errors.contains("Error closing file");
}

// Where a disk gives no more of the source, the converter takes that for its end.
inline bool source_broke_off(std::string_view errors) {
    return errors.contains("Input/output error");
}

// What is damaged is used as far as it can be read. A disk that was pulled out can be back soon.
bool was_pulled_out(const std::filesystem::path& media, std::string_view errors,
                    const base::CancelFlag& cancel);

// Both outputs of a running child, read on one thread so that neither can fill up and stop it. The errors may
// be those of another one, from which it gets its input.
class Outputs {
public:
    using Take = std::function<void(std::string_view)>;

    Outputs(base::Process& child, Take output, Take errors) : Outputs(child, output, errors, child) {}
    Outputs(base::Process& child, Take output, Take errors, const base::Process& reader);

    // Reads what comes, or waits a while for it. The status once the child has ended and everything is read.
    std::optional<base::ExitStatus> step();

private:
    struct End {
        int fd;
        Take take;
        bool open;
    };
    bool open() const { return ends_[0].open || ends_[1].open; }
    bool read(std::chrono::milliseconds wait);  // false when nothing came

    base::Process& child_;
    std::array<End, 2> ends_;
    std::vector<char> block_;
};

}  // namespace ffmpeg
