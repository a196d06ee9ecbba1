#include "screenrec/assembly.h"

#include <sys/stat.h>
#include <unistd.h>

#include <map>

#include "audio_in/audio_in.h"
#include "base/disk.h"
#include "base/threads.h"
#include "config/config.h"
#include "live_filters/live_filters.h"
#include "record_files/record_files.h"
#include "screenrec/joining.h"
#include "screenrec/media.h"
#include "support/temp_home.h"

namespace screenrec {
namespace {

using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Three segments of 4 s, each of one grey, with a pause's worth of gap behind the first. Both tracks began
// 0.9 s before the picture; the microphone beeps at 2 s of the video, the computer at 5 s.
class Assembling : public TempHome {
protected:
    ~Assembling() override { ::setenv("PATH", path.c_str(), 1); }

    void SetUp() override {
        fs::create_directories(work = home / "it's work");
        fs::create_directories(videos = home / "videos");
        recording = {.base = work / "r.wav", .target = videos / "r.mp4", .duration_ms = 12'500};
        for (auto [n, at] : {std::pair(1u, 0), {2u, 4500}, {3u, 8500}}) {
            recording.segments.push_back({n, video_segment_path(recording.base, n), at, 4000});
            film(recording.segments.back().file, 50 * n, "160x120");
        }
        ASSERT_TRUE(record_files::upsert_history_entry({{"key", recording.base}}));
        recording.mic = track(track_paths(recording.base).mic48, 1, 2.9);
        recording.sys = track(track_paths(recording.base).sys48, 2, 5.9);
    }

    // Each kind of file is converted once for all tests.
    static void make(const std::string& words, const fs::path& file) {
        static std::map<std::string, std::string> made;
        if (made.contains(words)) return write(file, made[words]);
        media::convert(words, file);
        made[words] = read(file);
    }

    // A little longer than the record says, as the recorder's are.
    static void film(const fs::path& file, unsigned grey, const char* size) {
        make(
            fmt::format(
                "-f lavfi -i color=0x{0:02x}{0:02x}{0:02x}:{1}:30:d=4.2 -c:v libx264 -preset ultrafast -g 60 "
                "-movflags +frag_keyframe+empty_moov+default_base_moof -frag_duration 500000 FILE",
                grey, size),
            file);
    }

    static AssemblyTrack track(const fs::path& file, int channels, double beep) {
        make(fmt::format("-f lavfi -i aevalsrc=0.5*sin(6000*t)*gte(t\\,{0})*lt(t\\,{0}+0.5):s=48000:d=13.4 "
                         "-ac {1} -f s16le FILE",
                         beep, channels),
             file);
        return {file, -900, channels};
    }

    void add_camera() {
        recording.camera = {{{1, camera_segment_path(recording.base, 1), 0, 4000},
                             {2, camera_segment_path(recording.base, 2), 4000, 4000}},
                            "Камера",
                            {1000, 64, 48}};
        for (const VideoSegment& segment : recording.camera->segments) film(segment.file, 250, "64x48");
    }

    static void choose_folder(const fs::path& folder) {
        ASSERT_TRUE(
            config::change([&](Json& settings) { config::set(settings, "recording.dir", folder.native()); }));
    }

    // A script in place of a tool, which it knows as $real. It sees the files' names, not the links to them.
    void stand_in(const char* tool, const char* script) {
        const char* with_names = R"sh(
        for file; do
            shift
            [ -h "${file#file:}" ] && file=file:$(readlink -f "${file#file:}")
            set -- "$@" "$file"
        done)sh";
        const fs::path file = home / "bin" / tool;
        write(file, fmt::format("#!/bin/sh\nreal={} home={}{}\n{}", base::find_program(tool)->native(),
                                home.native(), with_names, script));
        fs::permissions(file, fs::perms::owner_all);
        ::setenv("PATH", fmt::format("{}/bin:{}", home.native(), path).c_str(), 1);
    }

    // The history's own has taken a note of the last video.
    Json record() const {
        Json members = record_files::load_transcript(recording.base.native()).value();
        members.update({{"video_segments", segments_json(recording.segments)},
                        {"video_lead_ms", {{"mic", 900}, {"sys", 900}}}});
        members.update(camera_fields(recording.camera));
        return members;
    }

    void expect_greys(const fs::path& video, std::initializer_list<std::pair<double, int>> greys) {
        const auto frames = media::frames(video);
        for (auto [seconds, grey] : greys)
            EXPECT_NEAR(media::brightness_at(frames, seconds), grey, 8) << seconds;
    }

    void expect_everything() {
        EXPECT_THAT(media::names_in(videos),
                    UnorderedElementsAre("r.mp4", ".korvel/r.sys.m4a", ".korvel/r.mic.m4a",
                                         ".korvel/r.camera.mp4", ".korvel/r.camera.json"));
        EXPECT_THAT(media::names_in(work), IsEmpty());
        EXPECT_NEAR(media::frames(camera_companion_paths(recording.target).video).size(), 240, 15);
    }

    const std::string path = std::getenv("PATH");
    fs::path work, videos;
    RecordingAssembly recording;
};

TEST_F(Assembling, PutsEverythingOnOneTimeline) {
    fs::copy(recording.mic->path, live_filters::clean_copy_path(recording.mic->path));
    write(recording.target, "somebody's");
    const fs::path video = assemble_recording(recording).value();
    EXPECT_EQ(video, videos / "r (2).mp4");
    EXPECT_EQ(read(recording.target), "somebody's");
    EXPECT_THAT(media::names_in(work), IsEmpty());

    expect_greys(video, {{0, 50}, {4.45, 50}, {4.55, 100}, {8.45, 100}, {8.55, 150}, {12.4, 150}});
    EXPECT_EQ(ffmpeg::probe_media(video)->audio_channels, (std::vector<uint32_t>{2, 2, 1}));
    const auto mic = media::sound(track_companion_paths(video).mic);
    EXPECT_NEAR(audio_in::peak(mic), 0.5, 0.06);
    EXPECT_NEAR(media::onset_ms(mic), 2000, 2);
    EXPECT_NEAR(media::onset_ms(media::sound(video)), 2000, 2);
    EXPECT_NEAR(media::onset_ms(media::sound(clean_mic_path(video))), 2000, 2);

    // The editor finds the sides gone, and asks for them twice. Other accounts may record into the folder.
    fs::remove_all(companion_dir(video));
    fs::permissions(videos, fs::perms::owner_all | fs::perms::group_all);
    auto extract = [&] { EXPECT_TRUE(extract_audio_tracks(video).value_or(std::nullopt)); };
    side_by_side({extract, extract});
    EXPECT_EQ(fs::status(companion_dir(video)).permissions(), fs::status(videos).permissions());
    EXPECT_NEAR(media::onset_ms(media::sound(track_companion_paths(video).sys)), 5000, 2);
    EXPECT_EQ(media::names_in(companion_dir(video)).size(), 2u);
}

// Other accounts may record the same, and lay links and pipes under every name that they can foretell.
TEST_F(Assembling, InASharedFolderNobodyElseComesNearTheUnfinishedVideo) {
    add_camera();
    stand_in("ffmpeg", R"sh(
        for last; do :; done
        last=${last#file:}
        case "$last" in $home/videos/*)
            [ $(stat -c %a "${last%/*}") = 700 ] || exit 1
            [ -e $home/videos/r.mp4 ] || echo theirs >$home/videos/r.mp4
        esac
        exec $real "$@")sh");
    for (bool one_file : {false, true}) {
        fs::copy(work, home / "spare");
        recording.one_file = one_file;
        const fs::path video = assemble_recording(recording).value();
        EXPECT_THAT(video.filename(), one_file ? "r (3).mp4" : "r (2).mp4");
        EXPECT_EQ(base::size_of(recording.target), 7u);
        EXPECT_THAT(media::names_in(work), IsEmpty());
        fs::remove(work);
        fs::rename(home / "spare", work);
    }
    fs::create_symlink(videos / "r (2).mp4", videos / "s.mp4");
    const bool is_theirs = ::lchown((videos / "s.mp4").c_str(), 1001, 1001) == 0;  // only root can
    EXPECT_NE(extract_audio_tracks(videos / "s.mp4").has_value(), is_theirs);
    Json unmade = record();
    unmade.erase(record_files::kMadeVideo);
    EXPECT_EQ(recover_video(unmade, recording.base, videos / "s.mp4")["video"],
              (videos / "s (2).mp4").native());
}

TEST_F(Assembling, ABrokenSegmentCostsOnlyItself) {
    recording.mic = recording.sys = std::nullopt;
    const fs::path second = recording.segments[1].file;
    const std::string whole = read(second);
    fs::copy(work, home / "spare");
    const std::optional<std::string> states[] = {std::nullopt, "", whole.substr(0, 500),
                                                 whole.substr(0, whole.size() / 2),
                                                 whole.substr(0, whole.size() - 30)};
    for (const auto& bytes : states) {
        SCOPED_TRACE(bytes.value_or("").size());
        fs::copy(home / "spare", work, fs::copy_options::overwrite_existing | fs::copy_options::recursive);
        fs::remove(second);
        if (bytes) write(second, *bytes);
        expect_greys(assemble_recording(recording).value(), {{1, 50}, {8.55, 150}, {12.4, 150}});
    }
}

TEST_F(Assembling, ALostBeginningMovesNothing) {
    write(recording.segments[0].file, std::string(5000, 'x'));
    const fs::path video = assemble_recording(recording).value();
    expect_greys(video, {{0, 100}, {8.45, 100}, {8.55, 150}});
    EXPECT_NEAR(media::onset_ms(media::sound(video)), 2000, 2);
    EXPECT_THAT(media::names_in(work), UnorderedElementsAre("r.video.mp4"));  // it may hold something
}

TEST_F(Assembling, AVideoThatComesOutShortLeavesItsSources) {
    recording.segments.back().video_ms = 60'000;
    recording.duration_ms = 68'500;
    recording.separate_tracks = false;
    EXPECT_TRUE(assemble_recording(recording));
    EXPECT_EQ(media::names_in(work).size(), 5u);

    recording.segments.back().video_ms = 4000;
    recording.duration_ms = 12'500;
    add_camera();
    recording.camera->segments.back().video_ms = 60'000;
    EXPECT_TRUE(assemble_recording(recording));
    EXPECT_THAT(media::names_in(work), UnorderedElementsAre("r.camera.1.mp4", "r.camera.2.mp4"));
}

TEST_F(Assembling, OneFileHasTheCameraInItsCorner) {
    add_camera();
    recording.one_file = true;
    fs::copy(work, home / "spare");
    ASSERT_TRUE(assemble_recording(recording));
    EXPECT_THAT(media::names_in(videos), UnorderedElementsAre("r.mp4"));
    EXPECT_THAT(media::names_in(work), IsEmpty());
    EXPECT_EQ(ffmpeg::probe_media(recording.target)->audio_channels.size(), 1u);
    const auto corner = media::frames(recording.target, 1, "8:8:138:98");
    EXPECT_NEAR(media::brightness_at(corner, 0.5), 50, 8);
    EXPECT_NEAR(media::brightness_at(corner, 1.5), 250, 8);
    EXPECT_NEAR(media::brightness_at(corner, 8), 250, 8);
    EXPECT_NEAR(media::brightness_at(corner, 11), 150, 8);
    EXPECT_NEAR(media::brightness_at(media::frames(recording.target, 1, "2:2:128:88"), 8), 100,
                8);  // it is round

    // Killed before it had cleared up: beside the video the camera would be seen twice.
    fs::copy(home / "spare", work);
    Json stored = record();
    stored["video_one_file"] = true;
    EXPECT_EQ(recover_video(stored, recording.base, recording.target)["video"], recording.target.native());
    EXPECT_THAT(media::names_in(videos), UnorderedElementsAre("r.mp4"));
}

TEST_F(Assembling, AFailedBurnInKeepsTheCamera) {
    add_camera();
    recording.one_file = true;
    stand_in("ffmpeg", R"sh(
        case "$*" in *overlay*) exit 1;; esac
        exec $real "$@")sh");
    fs::copy(work, home / "spare");
    ASSERT_TRUE(assemble_recording(recording));
    const fs::path description = camera_companion_paths(recording.target).description;
    EXPECT_EQ(read_camera_meta(description)->offset_ms, 1000);
    EXPECT_THAT(media::names_in(work), IsEmpty());
    auto placed_at = [](const fs::path& file) {
        struct stat status {};
        ::stat(file.c_str(), &status);
        return std::pair(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
    };
    EXPECT_LE(placed_at(description), placed_at(recording.target))
        << "a kill in between would cost the camera";

    // And where it can't even be put beside the video, its segments stay.
    fs::copy(home / "spare", work);
    recording.target = videos / "s.mp4";
    write(videos / ".korvel/s.camera.mp4/in the way", "");
    ASSERT_TRUE(assemble_recording(recording));
    EXPECT_THAT(media::names_in(work), UnorderedElementsAre("r.camera.1.mp4", "r.camera.2.mp4"));
}

TEST_F(Assembling, RecoveryGoesOnFromEachStep) {
    add_camera();
    fs::copy(work, home / "spare");
    ASSERT_EQ(recover_video(record(), recording.base, recording.target)["video"], recording.target.native());
    expect_everything();
    EXPECT_NEAR(media::onset_ms(media::sound(recording.target)), 2000, 2);

    // What the assembly writes, last first; the program dies before each.
    std::vector<fs::path> missing;
    for (const char* step : {"", ".korvel/r.camera.json", ".korvel/r.camera.mp4", ".korvel/r.mic.m4a",
                             ".korvel/r.sys.m4a", "r.mp4"}) {
        SCOPED_TRACE(step);
        fs::copy(home / "spare", work);
        if (*step) missing.push_back(videos / step);
        std::ranges::for_each(missing, base::remove_quietly);
        write(work / "r.sound.2.m4a", "cut off");
        EXPECT_EQ(recover_video(record(), recording.base, recording.target)["video"],
                  recording.target.native());
        expect_everything();
    }
}

// Who recorded the same call into a folder of both. Their owners don't tell: some disks know none.
TEST_F(Assembling, RecoveryKnowsItsVideoFromAnotherPersons) {
    fs::copy(work, home / "spare");
    ASSERT_TRUE(assemble_recording(recording)) << "it stands for theirs";
    ASSERT_TRUE(record_files::modify_history_entry(
        recording.base.native(), [](Json& stored) { return stored.erase(record_files::kMadeVideo) > 0; }));
    for (const char* killed : {"before our video had its name", "after"}) {
        fs::copy(home / "spare", work);
        const fs::path ours = videos / "r (2).mp4";
        EXPECT_EQ(recover_video(record(), recording.base, recording.target)["video"], ours.native())
            << killed;
        EXPECT_THAT(media::names_in(work), IsEmpty());
        (void)::chown(ours.c_str(), 1001, 1001);
    }
}

TEST_F(Assembling, WhatTheRecordDoesNotKnowIsNotDeleted) {
    add_camera();
    // The filters lagged behind their clean copy, and another video has the name.
    fs::copy(recording.sys->path, live_filters::clean_copy_path(recording.sys->path));
    fs::resize_file(recording.sys->path, 1001);
    film(videos / "taken.mp4", 0, "64x48");
    const Json members = recover_video(Json::object(), recording.base, videos / "taken.mp4");
    const fs::path video = videos / "taken (2).mp4";
    ASSERT_EQ(members["video"], video.native());
    expect_greys(video, {{1, 50}, {6, 100}, {12, 150}});
    EXPECT_NEAR(media::onset_ms(media::sound(video, 1)), 5900, 2);
    EXPECT_EQ(read_camera_meta(camera_companion_paths(video).description)->width, 64u);
}

// As the converter does it: the end of the file is missing, and it ends with 0.
TEST_F(Assembling, ADiskThatFillsAtTheLastWriteCostsNothingHoweverOften) {
    add_camera();
    stand_in("ffmpeg", R"sh(
        $real "$@" || exit
        for last; do :; done
        case "$last" in *"$(cat $home/full)")
            truncate -s -2000 "${last#file:}"; echo "Error closing file $last: No space left on device" >&2;;
        esac)sh");

    Json stored = record();
    for (const char* part : {"/video.mp4", "/video.mp4", "/camera.mp4"}) {
        write(home / "full", part);
        const Json members = recover_video(stored, recording.base, recording.target);
        EXPECT_EQ(members["video_tries"], 0) << part;
        EXPECT_TRUE(members.contains("video_pending")) << part;
        EXPECT_EQ(media::names_in(work).size(), 7u) << part;
        stored.update(members);
        stored.update(record());
    }
    write(home / "full", "no more");
    EXPECT_EQ(recover_video(stored, recording.base, recording.target)["video"], recording.target.native());
    expect_everything();
}

// Killed like one that takes too long.
TEST_F(Assembling, AProbeThatGivesNoAnswerCostsNothingHoweverOften) {
    add_camera();
    fs::copy(work, home / "spare");
    stand_in("ffprobe", R"sh(
        case "$*" in *"$(cat $home/silent)") kill -9 $$;; esac
        exec $real "$@")sh");
    auto recover = [&](const Json& stored, const char* silent) {
        write(home / "silent", silent);
        return recover_video(stored, recording.base, recording.target);
    };
    const Json known = record(), unknown = Json::object();
    for (const Json& stored : {known, unknown})
        for (const char* silent : {"r.video.2.mp4", "r.camera.1.mp4", "r.camera.2.mp4"}) {
            const Json members = recover(stored, silent);
            EXPECT_EQ(members["video_tries"], 0) << silent;
            EXPECT_TRUE(members.contains("video_pending")) << silent;
            EXPECT_EQ(media::names_in(work).size(), 7u) << silent;
            EXPECT_THAT(media::names_in(videos), IsEmpty()) << silent;
        }
    EXPECT_EQ(recover(known, "none")["video"], recording.target.native());
    expect_everything();

    // Nor is a video made twice, or the camera deleted that is all there is left.
    fs::copy(home / "spare", work);
    EXPECT_TRUE(recover(record(), "videos/r.mp4").contains("video_pending"));
    fs::remove_all(videos);
    for (const VideoSegment& segment : recording.segments) fs::remove(segment.file);
    recover(known, "r.camera.1.mp4");
    EXPECT_EQ(media::names_in(work).size(), 4u);
}

TEST_F(Assembling, AVideoWhoseFolderHasGoneTakesThePresentOne) {
    const fs::path planned = home / "unplugged/r.mp4";
    fs::create_directory(planned.parent_path());
    choose_folder(planned.parent_path());
    stand_in("ffmpeg", R"sh(
        for last; do :; done
        case "$last" in */unplugged/*) rm -r $home/unplugged; exit 1;; esac
        exec $real "$@")sh");
    Json stored = record();
    for (const char* pulled : {"meanwhile", "before"}) {
        stored.update(recover_video(stored, recording.base, planned));
        EXPECT_EQ(stored["video_error"], fmt::format("нет папки «{}»", planned.parent_path().native()))
            << pulled;
        EXPECT_EQ(stored["video_planned"], planned.native());
    }
    choose_folder(videos);
    EXPECT_EQ(recover_video(stored, recording.base, planned)["video"], recording.target.native());
    expect_greys(recording.target, {{1, 50}, {10, 150}});
}

// As on a FAT32 stick, but there it takes 4 GB.
TEST_F(Assembling, AVideoTooLargeForItsDiskTakesThePresentFolder) {
    const fs::path stick = home / "stick";
    fs::create_directories(stick);
    choose_folder(stick);
    stand_in("ffmpeg", R"sh(
        for last; do :; done
        case "$last" in */stick/*) echo "av_interleaved_write_frame(): File too large" >&2; exit 1;; esac
        exec $real "$@")sh");
    Json stored = record();
    for (int start = 0; start < 4; ++start) {
        stored.update(recover_video(stored, recording.base, stick / "r.mp4"));
        EXPECT_EQ(stored["video_error"], kDiskOfSmallFiles);
        EXPECT_EQ(stored["video_planned"], (stick / "r.mp4").native());
    }
    choose_folder(videos);
    EXPECT_EQ(recover_video(stored, recording.base, stick / "r.mp4")["video"], recording.target.native());
    expect_greys(recording.target, {{1, 50}, {10, 150}});
    EXPECT_THAT(media::names_in(work), IsEmpty());
}

TEST_F(Assembling, OnlyWhatCannotBeReadIsGivenUpAfterThreeTries) {
    Json stored = record();
    auto fail = [&](bool again) {
        const Json members = recover_video(stored, recording.base, recording.target);
        EXPECT_TRUE(members["video"].is_null() && members["video_error"].is_string());
        EXPECT_EQ(members.contains("video_pending"), again);
        stored.update(members);
    };
    stand_in("ffmpeg", R"sh(
        for last; do :; done
        case "$last" in */video.mp4) exit 1;; esac
        exec $real "$@")sh");
    for (int start = 0; start < 4; ++start) fail(true);
    for (const VideoSegment& segment : recording.segments) write(segment.file, std::string(5000, 'x'));
    for (bool again : {true, true, false}) fail(again);
    EXPECT_EQ(media::names_in(work).size(), 5u);
}

}  // namespace
}  // namespace screenrec
