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

TEST_F(MakersTest, SamePhotoGivesSameFaceAndOtherPhotoAnotherOne) {
    auto& client = Ivra::MultistyleNetworkPTA::GetInstance();
    client.pathURL = makers.Url("/meta/open/api/capability/v1/task/face/skeleton/submit/token-1");
    // Returns the face that the server makes from this photo, as JSON.
    const auto makeFace = [&](const char* photo) {
        Run(client.GenerateFaceByBytes(GenderType::Female, photo));
        EXPECT_EQ(client.Error, std::nullopt);
        return client.Result.value_or("");
    };
    const std::string face = makeFace("PNG 1");
    EXPECT_NE(makeFace("PNG 2"), face);
    EXPECT_EQ(makeFace("PNG 1"), face);

    // A face consists of points, which move only a little.
    const auto points = engine::FromJson<std::vector<WebFaceData>>(JsonData::Parse(face));
    ASSERT_EQ(points.size(), 1u);
    EXPECT_THAT(points[0].m_name,
                testing::IsSupersetOf({"left_whole_eye", "nose_tip", "whole_mouth", "chin"}));
    for (const std::string& name : points[0].m_name) {
        const auto [position, rotation, scale] = points[0].GetFaceNodeData(name);
        for (const double value : {position.x, position.y, position.z}) EXPECT_LE(std::abs(value), 0.012);
        for (const double value : {scale.x, scale.y, scale.z}) EXPECT_LE(std::abs(value), 1.2) << name;
    }

    // An empty photo is refused.
    Run(client.GenerateFaceByBytes(GenderType::Female, ""));
    EXPECT_EQ(client.Error, "1002");

    // The server's log hides the token in the address.
    EXPECT_THAT(serverLog, testing::HasSubstr("/submit/* 200"));
    EXPECT_THAT(serverLog, testing::Not(testing::HasSubstr("token-1")));
}

// Makes the client's constructors public, so that each test has its own client without earlier results.
struct OwnSentenceClient : Moxel::SentenceClient {
    using SentenceClient::SentenceClient;
    explicit OwnSentenceClient(std::string url) : SentenceClient(std::move(url)) {}
};

TEST_F(MakersTest, SentenceChangesOnlyWhatItNames) {
    OwnSentenceClient client(makers.Url("/ostrel/api/v2/pta/one_word2avatar"));
    // Returns "ITEM COLOUR" for each part of the avatar. The colour 0 stands for the item's own colour.
    const auto look = [&] {
        std::map<std::string, std::string> parts;
        for (const auto& [name, part] : client.Description())
            parts[name] = engine::Format("{0} {1}", part.name, part.Stamp);
        return parts;
    };

    // Ask for a girl with a round face and short hair, who wears a red sweater.
    client.SetContent("u1", "圆脸短发、穿红毛衣的女孩");
    Run(client.Request());
    ASSERT_EQ(client.Error, std::nullopt);
    EXPECT_EQ(client.Gender, "female");
    auto expected = look();
    EXPECT_THAT(expected["hair"], testing::AnyOf("f_bob 0", "f_pixie 0"));
    EXPECT_EQ(expected["top"], engine::Format("f_sweater {0}", 0xB8322C));
    EXPECT_TRUE(expected.contains("bottom"));
    EXPECT_TRUE(expected.contains("shoes"));
    const std::string face = engine::ToJson(client.SkeletonPoint).Write();

    // Change one part after the other. All other parts and the face must stay.
    const struct {
        const char *sentence, *part;
        std::string worn;
    } changes[] = {
        {"头发长一点", "hair", "f_long 0"},                                   // longer hair
        {"头发染成黑色，", "hair", engine::Format("f_long {0}", 0x26262A)},   // dye the hair black
        {"毛衣", "top", expected["top"]},                                     // a sweater, which she wears
        {"白色的牛仔裤", "bottom", engine::Format("f_jeans {0}", 0xF2EFE8)},  // white jeans
        {"戴帽子", "hat", "f_beanie 0"},                                      // put on a hat
        {"随便", "hat", "f_beanie 0"},                                        // whatever you like
    };
    for (const auto& [sentence, part, worn] : changes) {
        client.SetContent(sentence);
        Run(client.Request());
        expected[part] = worn;
        EXPECT_EQ(look(), expected) << sentence;
    }
    EXPECT_EQ(engine::ToJson(client.SkeletonPoint).Write(), face);

    // Ask for a boy with big eyes. He has another face.
    client.SetContent("大眼睛的男生");
    Run(client.Request());
    EXPECT_EQ(client.Gender, "male");
    EXPECT_NE(engine::ToJson(client.SkeletonPoint).Write(), face);

    // Ask for shoes and a short red skirt. He already wears shoes, and there's no skirt for men. "Red" refers
    // to the skirt, so the shoes keep their colour.
    expected = look();
    client.SetContent("换上鞋、短裙，红色");
    Run(client.Request());
    EXPECT_EQ(look(), expected);
    for (const auto& [name, part] : look()) EXPECT_THAT(part, testing::StartsWith("m_")) << name;
}

TEST_F(MakersTest, SentenceSignedWithWrongSaltIsRefused) {
    OwnSentenceClient client(makers.Url("/ostrel/api/v2/pta/one_word2avatar"));
    engine::files::Write(engine::Settings::Get().deployment, R"({"sentenceSalt":"1"})");
    client.SetContent("u1", "短发");
    Run(client.Request());
    EXPECT_EQ(client.Error, "result isn`t success.");
}

}  // namespace LOM::test
