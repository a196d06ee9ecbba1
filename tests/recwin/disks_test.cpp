#include <gtest/gtest.h>

#include <cmath>

#include "base/disk.h"
#include "config/config.h"
#include "record_files/exports.h"
#include "record_files/record_files.h"
#include "recwin/recwin.h"
#include "support/silent_folder.h"
#include "support/temp_home.h"

namespace recwin {
namespace {

constexpr uint64_t kGb = 1'000'000'000;

TEST(TimeLeft, IsThatOfTheFullerDisk) {
    const struct {
        Disk recordings, app;
        Json minutes, hours, limit;
    } cases[] = {
        {{"/", 50 * kGb}, {"/", 50 * kGb}, 451, 7, "recordings"},
        {{"«Данные»", 900 * kGb}, {"/", 50 * kGb}, 451, 7, "app"},
        {{"/", 50 * kGb + 1}, {"/", 50 * kGb}, 451, 7, "recordings"},
        {{"«Данные»", kGb}, {"/", 50 * kGb}, 0, 0, "recordings"},
        {{"«Данные»", std::nullopt}, {"/", kGb}, nullptr, nullptr, "recordings"},
    };
    for (const auto& row : cases) {
        Json left = time_left(row.recordings, row.app, screenrec::quality_preset(Json::object()));
        EXPECT_EQ(Json({left["minutes"], left["hours"], left["limit"]}),
                  Json({row.minutes, row.hours, row.limit}));
    }
}

TEST(LowDiskView, RoundsForTheReader) {
    auto view = [](std::optional<double> minutes) {
        return low_disk_view("running", screenrec::Volume::app, {"/", 12'390'000'000}, minutes);
    };
    EXPECT_EQ(view(0.3)["minutes"], 1);
    EXPECT_EQ(view(NAN)["minutes"], 1);
    EXPECT_EQ(view(12.5)["minutes"], 13);
    EXPECT_EQ(view(std::nullopt)["minutes"], nullptr);
    EXPECT_EQ(view(1)["free_gb"], 12.3);
}

using RecordingInfo = TempHome;

TEST_F(RecordingInfo, AWarningGoesWithItsRecordingAndOthersStay) {
    show_low_disk("running", screenrec::Volume::app, 6, 7);
    EXPECT_EQ(current_view()["recording"], 7);
    hide_when_about_recording();
    EXPECT_EQ(current_view()["view"], "pick");
    show_low_disk("start", screenrec::Volume::app, 6);
    hide_when_about_recording();
    EXPECT_EQ(current_view()["view"], "low_disk");
}

TEST_F(RecordingInfo, MissesOnlyAFolderThatTheUserChose) {
    Json fresh = recording_info(Json::object());
    EXPECT_EQ(fresh["exists"], true);
    EXPECT_TRUE(fresh["minutes"].is_number());
    EXPECT_EQ(fresh["presets"][0]["key"], "economy");

    Json gone = recording_info({{"recording", {{"dir", "/no/such/folder"}, {"one_file", true}}}});
    EXPECT_EQ(Json({gone["exists"], gone["is_default"], gone["free_gb"], gone["hours"], gone["one_file"]}),
              Json({false, false, nullptr, nullptr, true}));

    // The next export goes where the last one went, as long as that is there and exports go into it.
    const std::filesystem::path usual = fresh["export_dir"].get<std::string>();
    const std::filesystem::path refused = home / "50% готово";
    std::filesystem::create_directory(refused);
    for (const char* setting : {record_files::kLastExportDir, "video.export_dir"})
        for (const auto& [folder, next] :
             {std::pair(home, home), {"/no/such/folder", usual}, {refused, usual}}) {
            Json settings;
            config::set(settings, setting, folder.native());
            EXPECT_EQ(recording_info(settings)["export_next_dir"], next.native());
        }
}

TEST_F(RecordingInfo, DoesNotWaitForADiskThatDoesNotAnswer) {
    const SilentFolder far(home / "far");
    const DiskClock clock;
    const Json info =
        recording_info({{"recording", {{"dir", far.path}}},
                        {"video", {{"last_export_dir", far.path / "a"}, {"export_dir", far.path / "b"}}}});
    EXPECT_LT(clock.millis(), 19'000) << "once for all of its folders";
    EXPECT_EQ(Json({info["exists"], info["dir"], info["free_gb"]}), Json({nullptr, far.path, nullptr}));
    EXPECT_EQ(info["export_next_dir"], record_files::default_export_dir(Json::object()).native());
    const auto folder = screenrec::ensure_recordings_dir({{"recording", {{"dir", far.path}}}});
    ASSERT_FALSE(folder);
    EXPECT_TRUE(folder.error().text.starts_with("Диск с папкой для записей не отвечает."))
        << folder.error().text;
    const auto chosen = config::check_folder(far.path);
    ASSERT_FALSE(chosen);
    EXPECT_TRUE(chosen.error().text.starts_with("Диск с этой папкой не отвечает.")) << chosen.error().text;
    const auto film = record_files::resolve_record(far.path / "film.mp4");
    ASSERT_FALSE(film);
    EXPECT_EQ(film.error().text, "Диск с роликом не отвечает.");
}

TEST_F(RecordingInfo, WaitsUntilADiskHasWokenUp) {
    const SilentFolder far(home / "far");
    const DiskClock clock(6000);
    std::filesystem::create_directory(far.path);
    const Json info =
        recording_info({{"recording", {{"dir", far.path}}}, {"video", {{"last_export_dir", far.path}}}});
    EXPECT_EQ(Json({info["exists"], info["export_next_dir"]}), Json({true, far.path}));
}

}  // namespace
}  // namespace recwin
