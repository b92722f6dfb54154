#include "client/avatar/clients/AboutGender.h"
#include "client/core/session/NetworkManager_SCI.h"
#include "engine/base/Crypto.h"
#include "tests/client/avatar/clients/ClientsTest.h"

namespace LOM::test {

using engine::JsonData;

/// Fixture with a client for the product's own sentence service, which makes avatars from sentences.
class SentenceTest : public ClientsTest {
protected:
    /// Returns an avatar as the services send it, with an answer to the user.
    static JsonData Avatar(const std::string& answer) {
        JsonData avatar;
        avatar["answer"] = answer;
        JsonData& json = avatar["json"];
        json["skeleton_point"] = R"([{"m_id":1,"m_type":"face","m_name":["nose_tip"],)"
                                 R"("m_faceNodeDatas":[[{"x":0,"y":0.01,"z":0}]]}])";
        json["gender"] = "female";
        json["description"] = R"({"hair":{"asset_id":7,"name":"bob","Stamp":0}})";
        return avatar;
    }
    /// Returns a response of the own service that contains this avatar.
    static std::string ResponseWith(const JsonData& avatar) {
        JsonData result, response;
        result["data"] = avatar;
        response["err_msg"] = "success";
        response["result"] = result.Write();
        return response.Write();
    }
    /// Returns the part of the last request that contains the sentence.
    JsonData LastQuery() const {
        return JsonData::Parse(JsonData::Parse(LastRequestBody()).At("query").AsText());
    }

    TestClient<Moxel::SentenceClient> client{server.Url("/sentence")};
};

TEST_F(SentenceTest, AvatarIsReadFromResponse) {
    JsonData avatar;
    avatar["answer"] = "Here she is";
    avatar["json"]["gender"] = "female";
    avatar["json"]["skeleton_point"] =
        R"([{"m_id":1,"m_type":"","m_name":["nose_tip"],"m_faceNodeDatas":[]}])";
    avatar["json"]["description"] = R"({"hair":{"asset_id":7,"name":"bob","Stamp":0}})";
    response = ResponseWith(avatar);
    client.SetContent("Ann", "a girl");
    Run(client.Request());
    EXPECT_EQ(client.Error, std::nullopt);
    EXPECT_EQ(client.Answer, "Here she is");
    EXPECT_EQ(client.Gender, "female");
    EXPECT_EQ(client.SkeletonPoint->m_name.at(0), "nose_tip");
    EXPECT_EQ(client.Description().At("hair").asset_id, 7);
}

TEST_F(SentenceTest, FailedOrDamagedResponseKeepsLastAvatar) {
    response = ResponseWith(Avatar("the first avatar"));
    client.SetContent("Ann", "a girl");
    Run(client.Request());
    const std::string before = client.RealTimeData();

    JsonData damaged = Avatar("the second avatar");
    damaged["json"]["gender"] = "male";
    damaged["json"]["description"] = "{";
    const std::pair<std::string, std::string> cases[] = {
        {R"({"err_msg":"busy"})", "result isn`t success."},
        {R"({"err_msg":"success","result":""})", "result is null."},
        {R"({"err_msg":"success","result":"{}"})", "result data is empty, ERROR."},
        {ResponseWith(damaged), "Can't parse the response"},
        {"[]", "Can't parse the response"},
    };
    for (const auto& [text, error] : cases) {
        response = text;
        Run(client.Request());
        EXPECT_EQ(client.Error, error);
        EXPECT_EQ(client.RealTimeData(), before);
        EXPECT_EQ(client.Answer, "the first avatar");
    }
}

TEST_F(SentenceTest, RequestHasUserAndIsSignedWithTimeAndSalt) {
    app.clock.SetManual(1'700'000'000'400);
    WriteSettings(R"({"sentenceSalt":"salt"})");
    client.SetContent("a girl");
    Run(client.Request());
    EXPECT_TRUE(LastQuery().At("username").IsNone());

    client.SetContent("Ann", "a girl");
    Run(client.Request());
    const JsonData body = JsonData::Parse(LastRequestBody());
    EXPECT_THAT(body.Keys(), testing::ElementsAre("query", "timestamp", "sign"));
    EXPECT_EQ(body.At("query").AsText(),
              R"({"username":"Ann","password":"","query":"a girl","database":"QK202111"})");
    EXPECT_EQ(body.At("timestamp").AsInt(), 1'700'000'000);
    // The signature is the MD5 hash of `query`, `timestamp` and the salt.
    EXPECT_EQ(body.At("sign").AsText(), "b77703af33f29751438ee391a0e317d5");
}

TEST_F(SentenceTest, LastAvatarIsSentOnlyToChangeIt) {
    const JsonData avatar = Avatar("Here she is");
    response = ResponseWith(avatar);
    client.SetContent("Ann", "a girl");
    Run(client.Request());

    // Change the avatar.
    client.SetContent("longer hair");
    EXPECT_FALSE(client.IsNewRole);
    Run(client.Request());
    EXPECT_THAT(LastQuery().Keys(),
                testing::ElementsAre("username", "password", "query", "database", "json"));
    const JsonData sent = JsonData::Parse(LastQuery().At("json").AsText());
    EXPECT_EQ(sent.At("description"), avatar.At("json").At("description"));
    EXPECT_THAT(sent.At("skeleton_point").AsText(), testing::HasSubstr(R"("m_id":1)"));

    // Ask for a new avatar.
    client.SetContent("Ann", "a boy");
    EXPECT_TRUE(client.IsNewRole);
    Run(client.Request());
    EXPECT_THAT(LastQuery().Keys(), testing::ElementsAre("username", "password", "query", "database"));
}

// --- Other services

TEST_F(SentenceTest, VelaServiceGetsFormFields) {
    JsonData result;
    result["message"] = "success";
    result["data"] = Avatar("Here he is");
    response = result.Write();

    TestClient<Moxel::Vela::SentenceClient> vela(server.Url("/vela"));
    constexpr int32_t Male = 1;
    vela.SetContent("Ann", "a boy");
    vela.SetGender(Male);
    Run(vela.Request());
    EXPECT_EQ(LastRequestBody(), "username=Ann&query=a+boy&setGender=male");
    EXPECT_EQ(vela.Answer, "Here he is");

    // A sentence that changes the avatar is sent with the avatar as JSON. "%7B" stands for its first "{".
    vela.SetContent("taller");
    Run(vela.Request());
    EXPECT_THAT(LastRequestBody(), testing::StartsWith("username=Ann&query=taller&setGender=male&json=%7B"));
}

TEST_F(SentenceTest, TarnServiceGetsSentenceAsBase64) {
    response = ResponseWith(Avatar("Here she is"));
    TestClient<Moxel::Tarn::SentenceClient> tarn(server.Url("/tarn"));
    tarn.SetContent("Ann", "毛衣");
    Run(tarn.Request());

    const JsonData body = JsonData::Parse(LastRequestBody());
    EXPECT_THAT(body.Keys(),
                testing::ElementsAre("logid", "appid", "format", "from", "cmdid", "clientip", "data"));
    const JsonData data = JsonData::Parse(engine::FromBase64(body.At("data").AsText()));
    EXPECT_EQ(data.At("query").AsText(), "毛衣");
    EXPECT_EQ(tarn.Answer, "Here she is");
}

}  // namespace LOM::test
