#include <cstdio>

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
    outside::LocalServer makers{{.sentenceSalt = "salt",
                                 .contentFolder = BUILD_FOLDER "/content",
                                 .log = [this](const std::string& line) { serverLog += line + "\n"; }}};
};

// --- Avatars from photos

class PhotoMakerTest : public MakersTest {
protected:
    PhotoMakerTest() {
        client.pathURL = makers.Url("/meta/open/api/capability/v1/task/face/skeleton/submit/token-1");
    }
    /// Returns the face that the server makes from this photo, as JSON.
    std::string MakeFace(const std::string& photo) {
        Run(client.GenerateFaceByBytes(GenderType::Female, photo));
        EXPECT_EQ(client.Error, std::nullopt);
        return client.Result.value_or("");
    }

    Ivra::MultistyleNetworkPTA& client = Ivra::MultistyleNetworkPTA::GetInstance();
};

TEST_F(PhotoMakerTest, FaceDependsOnPhotoAndEmptyPhotoIsRefused) {
    const std::string face = MakeFace("PNG 1");
    EXPECT_NE(MakeFace("PNG 2"), face);
    EXPECT_EQ(MakeFace("PNG 1"), face);

    Run(client.GenerateFaceByBytes(GenderType::Female, ""));
    EXPECT_EQ(client.Error, "1002");  // the server's error code for a missing photo
}

TEST_F(PhotoMakerTest, PointsOfFaceAreMovedAndScaledOnlyALittle) {
    const auto faces = engine::FromJson<std::vector<WebFaceData>>(JsonData::Parse(MakeFace("PNG")));
    ASSERT_EQ(faces.size(), 1u);
    const WebFaceData& face = faces[0];
    EXPECT_THAT(face.m_name, testing::IsSupersetOf({"left_whole_eye", "nose_tip", "whole_mouth", "chin"}));

    constexpr double LongestMove = 0.012, LargestScale = 1.2;
    for (const std::string& name : face.m_name) {
        const auto [position, rotation, scale] = face.GetFaceNodeData(name);
        for (const double value : {position.x, position.y, position.z})
            EXPECT_LE(std::abs(value), LongestMove) << name;
        for (const double value : {scale.x, scale.y, scale.z})
            EXPECT_LE(std::abs(value), LargestScale) << name;
    }
}

TEST_F(PhotoMakerTest, ServerLogHidesTokenInAddress) {
    MakeFace("PNG");
    EXPECT_THAT(serverLog, testing::HasSubstr("/submit/* 200"));
    EXPECT_THAT(serverLog, testing::Not(testing::HasSubstr("token-1")));
}

// --- Avatars from sentences

class SentenceMakerTest : public MakersTest {
protected:
    SentenceMakerTest() { WriteSettings(R"({"sentenceSalt":"salt"})"); }

    void AskForGirlInRedSweater() {
        // "A girl with a round face and short hair, who wears a red sweater."
        client.SetContent("u1", "圆脸短发、穿红毛衣的女孩");
        Run(client.Request());
        ASSERT_EQ(client.Error, std::nullopt);
    }
    /// Sends a sentence that changes the last avatar.
    void AskForChange(const std::string& sentence) {
        client.SetContent(sentence);
        Run(client.Request());
    }
    /// Returns what the avatar wears, by part: "f_long" for an item in its own colour, otherwise "f_long
    /// #26262A".
    std::map<std::string, std::string> WornItems() const {
        std::map<std::string, std::string> worn;
        for (const auto& [part, item] : client.Description()) {
            char colour[16] = "";
            if (item.Stamp != 0)
                std::snprintf(colour, sizeof colour, " #%06X", static_cast<unsigned>(item.Stamp));
            worn[part] = item.name + colour;
        }
        return worn;
    }
    std::string Face() const { return engine::ToJson(client.SkeletonPoint).Write(); }

    TestClient<Moxel::SentenceClient> client{makers.Url("/ostrel/api/v2/pta/one_word2avatar")};
};

TEST_F(SentenceMakerTest, AvatarLooksAsDescribedAndChangesOnlyInPartsThatAreNamed) {
    AskForGirlInRedSweater();
    EXPECT_EQ(client.Gender, "female");
    auto expected = WornItems();
    EXPECT_EQ(expected["top"], "f_sweater #B8322C");
    EXPECT_THAT(expected["hair"], testing::AnyOf("f_bob", "f_pixie"));  // short hair
    EXPECT_TRUE(expected.contains("bottom"));
    EXPECT_TRUE(expected.contains("shoes"));

    const std::string face = Face();
    const struct {
        const char *sentence, *part, *worn;
    } changes[] = {
        {"头发长一点", "hair", "f_long"},               // "longer hair"
        {"头发染成黑色，", "hair", "f_long #26262A"},   // "dye the hair black"
        {"毛衣", "top", "f_sweater #B8322C"},           // "a sweater", which she wears already
        {"白色的牛仔裤", "bottom", "f_jeans #F2EFE8"},  // "white jeans"
        {"戴帽子", "hat", "f_beanie"},                  // "put on a hat"
    };
    for (const auto& [sentence, part, worn] : changes) {
        AskForChange(sentence);
        expected[part] = worn;
        EXPECT_EQ(WornItems(), expected) << sentence;
        EXPECT_EQ(Face(), face) << sentence;
    }

    AskForChange("随便");  // "whatever you like" has no word that the server knows
    EXPECT_EQ(client.Error, "result isn`t success.");
    EXPECT_EQ(WornItems(), expected);
}

TEST_F(SentenceMakerTest, GirlCanBecomeABoyWhoCannotWearASkirt) {
    AskForGirlInRedSweater();
    const std::string face = Face();
    AskForChange("大眼睛的男生");  // "a boy with big eyes"
    EXPECT_EQ(client.Gender, "male");
    EXPECT_NE(Face(), face);
    const auto worn = WornItems();
    for (const auto& [part, item] : worn) EXPECT_THAT(item, testing::StartsWith("m_")) << part;

    // "Put on shoes and a short skirt, in red." There is no skirt for men, and the shoes that he wears don't
    // get its colour.
    AskForChange("换上鞋、短裙，红色");
    EXPECT_EQ(client.Error, std::nullopt);
    EXPECT_EQ(WornItems(), worn);
}

TEST_F(SentenceMakerTest, SentenceSignedWithWrongSaltIsRefused) {
    WriteSettings(R"({"sentenceSalt":"wrong salt"})");
    AskForChange("短发");  // "short hair"
    EXPECT_EQ(client.Error, "result isn`t success.");
}

}  // namespace LOM::test
