#include "client/avatar/clients/PhotoClients.h"
#include "client/avatar/clients/SentenceClients.h"
#include "engine/base/JsonMapping.h"
#include "outside/server/routes/Routes.h"
#include "tests/client/avatar/clients/ClientsTest.h"

namespace LOM::test {

using engine::JsonData;
using Ivra::GenderType;
using Ivra::WebFaceData;

/// Fixture with a second server, `makers`. It has all routes of the local server, and so can create avatars
/// from photos and sentences.
class MakersTest : public ClientsTest {
protected:
    MakersTest() {
        AddRoutes(makers);
        makers.Start();
    }

    std::string serverLog;
    outside::LocalServer makers{{.sentenceSalt = std::string(32, '0'),
                                 .contentFolder = BUILD_FOLDER "/content",
                                 .log = [this](const std::string& line) { serverLog += line + "\n"; }}};
};

TEST_F(MakersTest, APhotoAlwaysGivesTheSameFace) {
    auto& client = Ivra::MultistyleNetworkPTA::GetInstance();
    client.pathURL = makers.Url("/meta/open/api/capability/v1/task/face/skeleton/submit/token-1");
    const auto make = [&](const char* photo) {
        Run(client.GenerateFaceByBytes(GenderType::Female, photo));
        EXPECT_EQ(client.Error, std::nullopt);
        return client.Result.value_or("");
    };
    const std::string face = make("PNG 1");
    EXPECT_NE(make("PNG 2"), face);
    EXPECT_EQ(make("PNG 1"), face);

    const auto points = engine::FromJson<std::vector<WebFaceData>>(JsonData::Parse(face));
    ASSERT_EQ(points.size(), 1u);
    EXPECT_THAT(points[0].m_name,
                testing::IsSupersetOf({"left_whole_eye", "nose_tip", "whole_mouth", "chin"}));
    for (const std::string& name : points[0].m_name) {
        const auto [position, rotation, scale] = points[0].GetFaceNodeData(name);
        for (const double value : {position.x, position.y, position.z}) EXPECT_LE(std::abs(value), 0.012);
        for (const double value : {scale.x, scale.y, scale.z}) EXPECT_LE(std::abs(value), 1.2) << name;
    }

    Run(client.GenerateFaceByBytes(GenderType::Female, ""));
    EXPECT_EQ(client.Error, "1002");
    EXPECT_THAT(serverLog, testing::HasSubstr("/submit/* 200"));
    EXPECT_THAT(serverLog, testing::Not(testing::HasSubstr("token-1")));
}

TEST_F(MakersTest, ASentenceChangesOnlyWhatItNames) {
    struct Client : Moxel::SentenceClient {
        using SentenceClient::SentenceClient;
        explicit Client(std::string url) : SentenceClient(std::move(url)) {}
    } client(makers.Url("/ostrel/api/v2/pta/one_word2avatar"));
    // Returns "ITEM COLOUR" for each part of the avatar.
    const auto look = [&] {
        std::map<std::string, std::string> parts;
        for (const auto& [name, part] : client.Description())
            parts[name] = engine::Format("{0} {1}", part.name, part.Stamp);
        return parts;
    };
    client.SetContent("u1", "圆脸短发、穿红毛衣的女孩");
    Run(client.Request());
    ASSERT_EQ(client.Error, std::nullopt);
    EXPECT_EQ(client.Gender, "female");
    auto expected = look();
    EXPECT_THAT(expected["hair"], testing::AnyOf("f_bob 0", "f_pixie 0"));
    EXPECT_EQ(expected["top"], engine::Format("f_sweater {0}", 0xB8322C));
    EXPECT_TRUE(expected.contains("bottom") && expected.contains("shoes"));
    const std::string face = engine::ToJson(client.SkeletonPoint).Write();

    const struct {
        const char *sentence, *part;
        std::string worn;
    } changes[] = {
        {"头发长一点", "hair", "f_long 0"},
        {"头发染成黑色，", "hair", engine::Format("f_long {0}", 0x26262A)},
        {"毛衣", "top", expected["top"]},
        {"白色的牛仔裤", "bottom", engine::Format("f_jeans {0}", 0xF2EFE8)},
        {"戴帽子", "hat", "f_beanie 0"},
        {"随便", "hat", "f_beanie 0"},
    };
    for (const auto& [sentence, part, worn] : changes) {
        client.SetContent(sentence);
        Run(client.Request());
        expected[part] = worn;
        EXPECT_EQ(look(), expected) << sentence;
    }
    EXPECT_EQ(engine::ToJson(client.SkeletonPoint).Write(), face);

    client.SetContent("大眼睛的男生");
    Run(client.Request());
    EXPECT_EQ(client.Gender, "male");
    EXPECT_NE(engine::ToJson(client.SkeletonPoint).Write(), face);
    expected = look();
    // The sentence asks for shoes and a short red skirt. The man already wears shoes, and there's no skirt
    // for men. "Red" refers to the skirt, so the shoes keep their colour.
    client.SetContent("换上鞋、短裙，红色");
    Run(client.Request());
    EXPECT_EQ(look(), expected);
    for (const auto& [name, part] : look()) EXPECT_THAT(part, testing::StartsWith("m_")) << name;

    engine::files::Write(engine::Settings::Get().deployment, R"({"sentenceSalt":"1"})");
    client.SetContent("短发");
    Run(client.Request());
    EXPECT_EQ(client.Error, "result isn`t success.");
}

}  // namespace LOM::test
