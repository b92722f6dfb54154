#include "client/backend/Deployment.h"
#include "client/voice/lips/WebSocketOfVTA.h"
#include "client/voice/record/AudioClipConvert.h"
#include "tests/client/voice/chat/ChatTest.h"

namespace Telvo::Zuzi::QEL::test {

/// Fixture for the whole way from a spoken question to a spoken answer, with the usual routes of the local
/// server.
class RoadTest : public ChatTest {
protected:
    RoadTest() { engine::Settings::Get().authority = server.AuthorityFile(); }

    /// Returns the sound of this text, as 16-bit samples at 16 kHz.
    std::string Synthesise(const std::string& text) {
        const auto session = Service().NewTtsSession();
        std::string sound;
        session->OnResult() += [&](const AIResult<TtsResult>& result) { sound = result.Data->Data; };
        session->Start();
        session->Tts(text, {}, /*speed=*/5, /*pitch=*/5, /*volume=*/5, TtsFormat::PCM_16K,
                     /*streaming=*/false);
        EXPECT_TRUE(Await([&] { return !sound.empty(); }));
        return sound;
    }
    static std::span<const uint8_t> Bytes(const std::string& sound) {
        return {reinterpret_cast<const uint8_t*>(sound.data()), sound.size()};
    }
};

TEST_F(RoadTest, SpokenQuestionIsRecognisedFromARecordingAndWhileItIsSpoken) {
    const std::string question = "Where is the fountain?", sound = Synthesise(question);
    const auto recording = CollectResults(Service().NewAsrStandardSession());
    recording->Start();
    recording->Asr(Bytes(sound), static_cast<int32_t>(sound.size()));
    EXPECT_TRUE(Await([&] { return !results.empty(); }));
    EXPECT_EQ(std::exchange(results, {}), Lines{question + " (sentence ends)"});

    // This session gets the sound in frames of 10 ms, as the microphone delivers them.
    const auto realtime = CollectResults(Service().NewAsrRealtimeSession());
    realtime->Start();
    constexpr int FrameSize = 320;
    for (size_t i = 0; i < sound.size(); i += FrameSize)
        realtime->WriteAudioData(Bytes(sound.substr(i, FrameSize)), FrameSize);
    realtime->FinishAudio();
    const std::string end = " (recognition ends)";
    EXPECT_TRUE(Await([&] { return !results.empty() && results.back().ends_with(end); }));
    EXPECT_EQ(results.back(), question + " (sentence ends)" + end);
}

TEST_F(RoadTest, QuestionAboutAPlaceIsAnsweredWithTheWayThere) {
    const auto session = CollectResults(Service().NewSmartChatSession());
    session->SetSkillId(keys.smartChatSkillId);
    session->Start();
    std::string answer;
    session->TextChat("Where is the fountain?", {}, "", [&](const std::string& text) { answer = text; });
    EXPECT_TRUE(Await([&] { return !results.empty(); }));
    EXPECT_THAT(answer, testing::HasSubstr("fountain"));

    // The destination follows the answer.
    EXPECT_THAT(results[0], testing::StartsWith(answer + ", "));
    EXPECT_THAT(results[0], testing::HasSubstr(R"({"type":"NAV","destination":")"));
}

TEST_F(RoadTest, SpokenSentenceMovesTheJawAndEndsWithAClosedMouth) {
    Deployment deployment;
    deployment.lipSyncHost = server.SecureUrl("").substr(std::string("https://").size());
    deployment.lipSyncAppId = keys.lipSyncAppId;
    deployment.lipSyncAppKey = keys.lipSyncAppKey;
    const auto lips = std::make_shared<LOM::Moxel::WebSocketOfVTA>(deployment);
    LOM::Moxel::WebSocketOfVTA::Sentence sentence;
    lips->Send("Hello, my friend.", LOM::Ivra::GenderType::Female, [&](const auto& all) { sentence = all; });
    ASSERT_TRUE(Await([&] { return sentence != nullptr; }));

    const double secondsOfAnimation = static_cast<double>(sentence->Length()) * sentence->BsGap;
    EXPECT_NEAR(sentence->AudioClipMV->Length(), secondsOfAnimation, 0.05);
    // How far the jaw is open in each frame, from 0 to 1.
    std::vector<float> jaws;
    for (const auto& face : sentence->BsValues) {
        jaws.push_back(0);
        for (const auto& [shape, weight] : face)
            if (shape == LOM::Ivra::BlendShapeName::JawOpen) jaws.back() = weight;
    }
    EXPECT_GT(std::ranges::max(jaws), 0.2f);
    EXPECT_LT(jaws.back(), 0.05f);
}

}  // namespace Telvo::Zuzi::QEL::test
