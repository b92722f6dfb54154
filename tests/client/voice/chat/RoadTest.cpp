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

    std::string Say(const std::string& text) {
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

TEST_F(RoadTest, AQuestionIsHeardAndAnsweredWithAFace) {
    const std::string question = "Where is the fountain?", sound = Say(question);
    const auto standard = Hear(Service().NewAsrStandardSession());
    standard->Start();
    standard->Asr(Bytes(sound), static_cast<int32_t>(sound.size()));
    EXPECT_TRUE(Await([&] { return !heard.empty(); }));
    EXPECT_EQ(std::exchange(heard, {}), Lines{question + "."});

    const auto realtime = Hear(Service().NewAsrRealtimeSession());
    realtime->Start();
    for (size_t i = 0; i < sound.size(); i += 320) realtime->WriteAudioData(Bytes(sound.substr(i, 320)), 320);
    realtime->FinishAudio();
    EXPECT_TRUE(Await([&] { return !heard.empty() && heard.back().ends_with(" end"); }));
    EXPECT_EQ(std::exchange(heard, {}).back(), question + ". end");

    const auto chat = Hear(Service().NewSmartChatSession());
    chat->SetSkillId(keys.smartChatSkillId);
    chat->Start();
    std::string growing;
    chat->TextChat(question, {}, "", [&](const std::string& text) { growing = text; });
    EXPECT_TRUE(Await([&] { return !heard.empty(); }));
    EXPECT_THAT(growing, testing::HasSubstr("fountain"));
    EXPECT_THAT(heard[0], testing::StartsWith(growing + "|"));
    EXPECT_THAT(heard[0], testing::HasSubstr(R"({"type":"NAV","destination":")"));

    Deployment deployment;
    deployment.lipSyncHost = server.SecureUrl("").substr(8);
    deployment.lipSyncAppId = keys.lipSyncAppId;
    deployment.lipSyncAppKey = keys.lipSyncAppKey;
    const auto lips = std::make_shared<LOM::Moxel::WebSocketOfVTA>(deployment);
    LOM::Moxel::WebSocketOfVTA::Sentence sentence;
    lips->Send("Hello, my friend.", LOM::Ivra::GenderType::Female, [&](const auto& all) { sentence = all; });
    ASSERT_TRUE(Await([&] { return sentence != nullptr; }));
    EXPECT_NEAR(sentence->AudioClipMV->Length(), static_cast<double>(sentence->Length()) * sentence->BsGap,
                0.05);
    const auto jaw = [](const LOM::Moxel::BlendShapesData::Face& face) {
        for (const auto& [shape, weight] : face) {
            if (shape == LOM::Ivra::BlendShapeName::JawOpen) return weight;
        }
        return 0.0f;
    };
    std::vector<float> jaws;
    std::ranges::transform(sentence->BsValues, std::back_inserter(jaws), jaw);
    EXPECT_GT(std::ranges::max(jaws), 0.2f);
    EXPECT_LT(jaws.back(), 0.05f);
}

}  // namespace Telvo::Zuzi::QEL::test
