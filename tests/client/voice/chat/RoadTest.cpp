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
        session->Tts(text, {}, 5, 5, 5, TtsFormat::PCM_16K, false);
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
    EXPECT_EQ(std::exchange(results, {}), Lines{question + "."});

    const auto realtime = CollectResults(Service().NewAsrRealtimeSession());
    realtime->Start();
    for (size_t i = 0; i < sound.size(); i += 320) realtime->WriteAudioData(Bytes(sound.substr(i, 320)), 320);
    realtime->FinishAudio();
    EXPECT_TRUE(Await([&] { return !results.empty() && results.back().ends_with(" end"); }));
    EXPECT_EQ(results.back(), question + ". end");
}

TEST_F(RoadTest, QuestionAboutAPlaceIsAnsweredWithTheWayThere) {
    const auto session = CollectResults(Service().NewSmartChatSession());
    session->SetSkillId(keys.smartChatSkillId);
    session->Start();
    std::string answer;
    session->TextChat("Where is the fountain?", {}, "", [&](const std::string& text) { answer = text; });
    EXPECT_TRUE(Await([&] { return !results.empty(); }));
    EXPECT_THAT(answer, testing::HasSubstr("fountain"));
    EXPECT_THAT(results[0], testing::StartsWith(answer + "|"));
    EXPECT_THAT(results[0], testing::HasSubstr(R"({"type":"NAV","destination":")"));
}

TEST_F(RoadTest, SpokenSentenceMovesTheJawAndEndsWithAClosedMouth) {
    Deployment deployment;
    // Only the host and the port, without "https://"
    deployment.lipSyncHost = server.SecureUrl("").substr(8);
    deployment.lipSyncAppId = keys.lipSyncAppId;
    deployment.lipSyncAppKey = keys.lipSyncAppKey;
    const auto lips = std::make_shared<LOM::Moxel::WebSocketOfVTA>(deployment);
    LOM::Moxel::WebSocketOfVTA::Sentence sentence;
    lips->Send("Hello, my friend.", LOM::Ivra::GenderType::Female, [&](const auto& all) { sentence = all; });
    ASSERT_TRUE(Await([&] { return sentence != nullptr; }));

    // The faces take as long as the sound.
    EXPECT_NEAR(sentence->AudioClipMV->Length(), static_cast<double>(sentence->Length()) * sentence->BsGap,
                0.05);
    const auto jawOf = [](const LOM::Moxel::BlendShapesData::Face& face) {
        for (const auto& [shape, weight] : face) {
            if (shape == LOM::Ivra::BlendShapeName::JawOpen) return weight;
        }
        return 0.0f;
    };
    std::vector<float> jaws;
    std::ranges::transform(sentence->BsValues, std::back_inserter(jaws), jawOf);
    EXPECT_GT(std::ranges::max(jaws), 0.2f);
    EXPECT_LT(jaws.back(), 0.05f);
}

}  // namespace Telvo::Zuzi::QEL::test
