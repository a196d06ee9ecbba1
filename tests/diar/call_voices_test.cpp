#include "asr/tiny_speech.h"
#include "diar/diar.h"
#include "support/scene.h"

class CallVoicesTest : public TinySpeech {};

TEST_F(CallVoicesTest, ComputesThePhrasesOfACall) {
    auto worker = diar::CallVoiceWorker::start(models::diarization_files().value(), 0.3f);
    ASSERT_TRUE(worker);
    worker->add({scene("1:1,2"), 0, 0, 10});
    worker->add({std::vector<float>(3999, 0.1f), 1});  // too short for a voice
    worker->add({scene("2:1,2"), 2, 10, 20});
    worker->add({scene("1:1,2"), 3, 20, 30});
    auto voices = worker->finish();
    EXPECT_EQ(worker->done(), 4u);
    EXPECT_EQ(worker->speakers(), 2u);
    ASSERT_EQ(voices.size(), 3u);
    EXPECT_EQ(voices[1].line, 2u);
    EXPECT_EQ(voices[1].cl.size(), 80u);
    EXPECT_EQ(voices[1].xv.size(), 16u);
}

TEST_F(CallVoicesTest, ModelsThatCannotBeOpenedCostTheVoicesOnly) {
    auto files = models::diarization_files().value();
    files.embedder_3dspeaker = data / "missing.onnx";
    auto worker = diar::CallVoiceWorker::start(files, 0.3f);
    ASSERT_TRUE(worker);
    worker->add({scene("1:1,2"), 0});
    EXPECT_TRUE(worker->finish().empty());
}

TEST_F(CallVoicesTest, TheVoicesFileComesBack) {
    const auto recording = data / "10-00 · Zoom.wav", file = data / "10-00 · Zoom.voices.json";
    EXPECT_FALSE(diar::read_call_voices(recording));
    diar::CallVoices voices{.duration_sec = 3};
    voices.phrases.push_back({"me", 0.7f, 1, "да", {0.12345f, -1}, {}});
    voices.phrases.push_back({"them", 1, 2, "нет", {}, {}});
    ASSERT_TRUE(diar::write_call_voices(recording, voices));
    EXPECT_EQ(read(file), R"({"version":1,"duration_sec":3.0,"phrases":[)"
                          R"({"side":"me","start":0.7,"end":1.0,"text":"да","cl":[0.1235,-1.0]},)"
                          R"({"side":"them","start":1.0,"end":2.0,"text":"нет"}]})");
    auto again = diar::read_call_voices(recording);
    ASSERT_TRUE(again);
    ASSERT_EQ(diar::phrase_voices(*again).size(), 1u);
    EXPECT_EQ(diar::phrase_voices(*again)[0].cl, (diar::Embedding{0.1235f, -1}));

    write(file, R"({"phrases":[{"cl":[1,null]}]})");
    EXPECT_TRUE(diar::phrase_voices(*diar::read_call_voices(recording)).empty());
    write(file, "{");
    EXPECT_FALSE(diar::read_call_voices(recording));
}
