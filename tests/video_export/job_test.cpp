#include "video_export/job.h"

#include "video_export/exporting.h"

namespace {

using JobTest = ExportTest;

constexpr const char *kUnreadable = "Настройки выгрузки", *kPlan = "План выгрузки", *kPicture = "Оформление",
                     *kChanged = "Ролик изменился", *kLarge = "Правка слишком большая", *kPasses = "passes";

// For a video of 10 s.
std::string verdict(const Json& job) {
    auto raw = video_export::parse_job(job);
    auto checked = raw ? video_export::check_job(std::move(*raw), {192, 96, 192, 10'000}) : base::pass(raw);
    return checked ? kPasses : checked.error().text;
}

}  // namespace

// "PNG" stands for a picture of 16 × 16 with alpha, "MAX" for the largest number.
TEST_F(JobTest, WhatDoesNotFitIsRefused) {
    const std::string picture = '"' + png(16, 16, "white") + '"';
    const std::pair<std::string, const char*> cases[] = {
        {R"({"frames": null, "spot": null, "volume": {}, "cursor": null, "unknown": [1], "stage": [192, 96]})",
         kPasses},
        {R"({"fps": 30.0})", kUnreadable},
        {R"({"fps": 61})", kUnreadable},
        {R"({"frames": 9223372036854775808})", kUnreadable},
        {R"({"blur": null})", kUnreadable},
        {R"({"camera": [[0, 0, 0, 192]]})", kUnreadable},
        {R"({"stage": [192, 96, 1]})", kUnreadable},
        {R"({"format": "MP4"})", kUnreadable},
        {R"({"format": "gif", "audio": "loud"})", kPasses},
        {R"({"volume": {"mic": -1}})", kUnreadable},
        {R"({"filters": {"voice": []}})", kUnreadable},
        {R"({"content": {"x": 9223372036854775806, "y": 0, "w": 192, "h": 96}})", kUnreadable},
        {R"({"segments": []})", "Нечего выгружать"},
        {R"({"segments": [[0, 1001]], "frames": 30})", kPlan},
        {R"({"segments": [[0, 888, 110]]})", kPasses},
        {R"({"segments": [[0, 889, 110]]})", kPlan},
        {R"({"segments": [[0, 500], [499, 600]]})", kPlan},
        {R"({"segments": [[-MAX, MAX]]})", kPlan},
        {R"({"segments": [[0, 11500]]})", kPasses},
        {R"({"segments": [[0, 11501]]})", kChanged},
        {R"({"segments": [[0, MAX, MAX]]})", kChanged},
        {R"({"camera": [[1, 0, 0, 192, 96]]})", kPlan},
        {R"({"camera": [[0, 0, 0, 192, 96], [30, 0, 0, 2, 2]]})", kPlan},
        {R"({"camera": [[0, 2, 0, 192, 96]]})", kChanged},
        {R"({"stage": {"w": 194, "h": 96}})", kPicture},
        {R"({"backdrop_png": PNG})", kPicture},
        {R"({"mask_png": "AAA"})", kPicture},
        {R"({"chrome": {"png": PNG, "x": MAX, "y": 0}})", kPicture},
        {R"({"cursor": {"png": PNG, "track": [[0, -5, 5, 16, 1]]}})", kPasses},
        {R"({"cursor": {"png": PNG, "track": [[0, -9223372036854775808, 5, 16, 1]]}})", kPlan},
        {R"({"ripples": {"png": PNG, "slots": [[], [], [], [], []]}})", kPlan},
        {R"({"webcam": {"x": 0, "y": 0, "w": 16, "h": 16, "crop": [MAX, 0, 16, 16], "mask_png": PNG}})",
         kPlan},
        {R"({"webcam_runs": [[0, 5, 0]]})", kPlan},
        {R"({"blur": [[0, 5, 0, 0, 20, 12, 0, 3]]})", kPlan},
        {R"({"blur": [[0, 5, 0, 0, 20, 12, 0, 2], [4, 6, 0, 0, 20, 12, 0, 2]]})", kPlan},
        {R"({"spot": {"masks": [PNG], "runs": [[0, 5, 0, 0, 16, 16, 55, 1]]}})", kPlan},
        {R"({"spot": {"masks": [PNG], "runs": [[0, 5, 0, 0, 18, 16, 55, 0]]}})", kPicture},
        {R"({"music": [{"file": "/etc/a.video-music-1.mp3", "at_ms": 0, "len_ms": 1, "volume": 1}]})",
         kUnreadable},
        {R"({"music": [{"file": "a.video-music-1.mp3", "at_ms": MAX, "len_ms": 1, "volume": 1}]})", kPlan},
    };
    for (const auto& [changes, wanted] : cases) {
        const std::string text =
            base::replace_all(base::replace_all(changes, "MAX", "9223372036854775807"), "PNG", picture);
        EXPECT_THAT(verdict(job(text.c_str())), testing::StartsWith(wanted)) << changes;
    }
}

TEST_F(JobTest, SizeIsMeasuredToTheByte) {
    Json sent = job(R"({"filling": ""})");
    sent["filling"] = std::string((64 << 20) - sent.dump().size(), 'x');
    EXPECT_EQ(verdict(sent), kPasses);
    sent["filling"].get_ref<std::string&>() += 'x';
    EXPECT_THAT(verdict(sent), testing::StartsWith(kLarge));
}
