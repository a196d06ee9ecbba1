#pragma once

#include <sys/stat.h>

#include <mutex>

#include "base/disk.h"
#include "base/log.h"
#include "support/eventually.h"
#include "support/videos.h"
#include "video_export/video_export.h"

using base::Json;
using namespace videos;

// The queue as the page sees it: jobs go in, events come out.
class ExportTest : public Recording {
protected:
    ExportTest() { fs::create_directories(out); }
    ~ExportTest() override { ::setenv("PATH", old_path_.c_str(), 1); }

    // The numbered video as it is, but for the changes.
    Json job(const char* changes = "{}") const {
        Json plain =
            Json::parse(R"({"format": "mp4", "fps": 30, "stage": {"w": 192, "h": 96}, "segments": [[0, 1000]],
            "content": {"x": 0, "y": 0, "w": 192, "h": 96}, "camera": [[0, 0, 0, 192, 96]]})");
        plain.update({{"key", key}, {"dest_path", (out / "clip").native()}});
        plain.update(Json::parse(changes));
        return plain;
    }

    uint64_t start(const Json& sent) {
        auto id = queue.start(sent);
        if (!id) throw std::runtime_error(id.error().text + "\n" + log());
        return *id;
    }
    std::vector<Json> events_of(uint64_t id) {
        std::lock_guard lock(mutex_);
        std::vector<Json> own;
        std::ranges::copy_if(events_, std::back_inserter(own),
                             [&](const Json& event) { return event["id"] == id; });
        return own;
    }
    Json wait_for(uint64_t id, const std::vector<std::string>& states = {"done", "error", "cancelled"}) {
        Json last;
        EXPECT_TRUE(eventually(
            [&] {
                return std::ranges::count(states, base::json_string(last = events_of(id).back(), "state")) >
                       0;
            },
            300'000))
            << last;
        return last;
    }
    fs::path exported(const Json& sent) {
        Json end = wait_for(start(sent));
        if (end["state"] != "done") throw std::runtime_error(end.dump() + "\n" + log());
        return end["path"].get<std::string>();
    }
    std::string log() {
        std::lock_guard lock(mutex_);
        return log_;
    }

    // Runs before each conversion of a piece; the converter follows with the same arguments.
    void before_pieces(const std::string& commands) {
        const fs::path bin = home / "bin";
        write(bin / "ffmpeg",
              fmt::format("#!/bin/sh\ncase \"$*\" in *file:v0*.mp4) {};; esac\nexec {} \"$@\"\n", commands,
                          converter_.native()));
        ::chmod((bin / "ffmpeg").c_str(), 0755);
        if (!fs::exists(bin / "ffprobe")) fs::create_symlink(*base::find_program("ffprobe"), bin / "ffprobe");
        ::setenv("PATH", (bin.native() + ":" + old_path_).c_str(), 1);
    }

private:
    const std::string old_path_ = std::getenv("PATH");
    const fs::path converter_ = *base::find_program("ffmpeg");
    std::mutex mutex_;
    std::vector<Json> events_;
    std::string log_;
    struct LogTap {
        explicit LogTap(ExportTest& test) {
            base::set_log_sink([&test](base::LogLevel, std::string_view line) {
                std::lock_guard lock(test.mutex_);
                test.log_.append(line) += '\n';
            });
        }
        ~LogTap() {
            base::set_log_sink([](base::LogLevel, std::string_view) {});
        }
    } tap_{*this};

protected:
    const fs::path out = home / "out";
    std::atomic<bool> recording = false;
    std::vector<fs::path> announced;  // before they existed
    video_export::ExportQueue queue{{
        .emit =
            [this](const std::string&, Json payload) {
                std::lock_guard lock(mutex_);
                events_.push_back(std::move(payload));
            },
        .busy_reason =
            [this] { return recording ? std::optional<std::string>("идёт запись") : std::nullopt; },
        .note_output =
            [this](const fs::path& file) {
                if (!fs::exists(file)) announced.push_back(file);
            },
    }};
};
