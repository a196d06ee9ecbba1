#include "ffmpeg/outputs.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "base/text.h"

namespace ffmpeg {

constexpr int kPipeSize = 1 << 20;  // wide, so that neither side waits for the other

std::string Head::text() const {
    std::string valid = base::repair_utf8(text_);
    return std::string(base::first_chars(base::trim(valid), 400));
}

Outputs::Outputs(base::Process& child, Take output, Take errors, const base::Process& reader)
    : child_(child),
      ends_{End{child.output_fd(), std::move(output), true},
            End{reader.errors_fd(), std::move(errors), true}},
      block_(kPipeSize) {
    ::fcntl(child.output_fd(), F_SETPIPE_SZ, kPipeSize);
}

bool Outputs::read(std::chrono::milliseconds wait) {
    pollfd watched[2];
    for (size_t i = 0; i < 2; ++i) watched[i] = {ends_[i].open ? ends_[i].fd : -1, POLLIN, 0};
    if (::poll(watched, 2, static_cast<int>(wait.count())) <= 0) return false;
    for (size_t i = 0; i < 2; ++i) {
        if (watched[i].revents == 0) continue;
        ssize_t count = ::read(ends_[i].fd, block_.data(), block_.size());
        if (count > 0) ends_[i].take({block_.data(), static_cast<size_t>(count)});
        if (count == 0 || (count < 0 && errno != EINTR)) ends_[i].open = false;
    }
    return true;
}

std::optional<base::ExitStatus> Outputs::step() {
    using std::chrono::milliseconds;
    if (open() && read(kStepTime)) return std::nullopt;
    // Its own children may keep the pipes open; what the child wrote itself is there by its end.
    auto status = child_.wait_for(open() ? milliseconds(0) : kStepTime);
    while (status && open() && read(milliseconds(0))) {
    }
    return status;
}

}  // namespace ffmpeg
