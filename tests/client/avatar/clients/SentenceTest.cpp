#include "client/avatar/clients/AboutGender.h"
#include "client/core/session/NetworkManager_SCI.h"
#include "engine/base/Crypto.h"
#include "tests/client/avatar/clients/ClientsTest.h"

namespace LOM::test {

using engine::JsonData;

// Makes the client's constructor public, so that each test has its own client without earlier results.
template <typename Client>
struct Constructible : Client {
    explicit Constructible(std::string url) : Client(std::move(url)) {}
};

class SentenceTest : public ClientsTest {
protected:
    /// Returns the avatar that the services send for every sentence.
    static JsonData Avatar() {
        return JsonData::Parse(
            R"({"answer":"ok","json":{"skeleton_point":"[{\"m_id\":1,\"m_type\":\"face\",)"
            R"(\"m_name\":[\"nose_tip\"],\"m_faceNodeDatas\":[[{\"x\":0,\"y\":0.01,\"z\":0}]]}]",)"
            R"("gender":"female","description":"{\"hair\":{\"asset_id\":1,\"name\":\"h\",\"Stamp\":0}}"}})");
    }
    /// Returns a reply of the service, which contains this avatar.
    static std::string ReplyWith(const JsonData& avatar) {
        JsonData inner, reply;
        inner["data"] = avatar;
        reply["err_msg"] = "success";
        reply["result"] = inner.Write();
        return reply.Write();
    }
};

TEST_F(SentenceTest, FirstSentenceOfUserMakesNewAvatarAndNextOneChangesIt) {
    Constructible<Moxel::SentenceClient> client(server.Url("/word"));
    answer = ReplyWith(Avatar());
    const auto lastQuery = [&] {
        return JsonData::Parse(JsonData::Parse(LastRequestBody()).At("query").AsText());
    };

    // There is no user yet.
    client.SetContent("毛衣");
    Run(client.Request());
    EXPECT_TRUE(lastQuery().At("username").IsNone());

    // The first sentence of a user is sent without the avatar that the client has already.
    client.SetContent("u1", "hi");
    Run(client.Request());
    EXPECT_EQ(LastRequestBody(), R"({"query":"{\"username\":\"u1\",\"password\":\"\",\"query\":\"hi\",)"
                                 R"(\"database\":\"QK202111\"}","timestamp":1700000000,)"
                                 R"("sign":"b92be5963b6570c47e845dcad72b4267"})");

    // The client takes all data of the avatar from the reply.
    EXPECT_EQ(client.Error, std::nullopt);
    EXPECT_TRUE(client.IsNewRole);
    EXPECT_EQ(client.Answer, "ok");
    EXPECT_EQ(client.Gender, "female");
    EXPECT_EQ(client.SkeletonPoint->m_name.at(0), "nose_tip");
    EXPECT_EQ(client.Description().At("hair").asset_id, 1);

    // With the next sentence, it sends the avatar, so that the service changes it.
    client.SetContent("毛衣");
    Run(client.Request());
    EXPECT_FALSE(client.IsNewRole);
    const JsonData change = lastQuery();
    EXPECT_THAT(change.Keys(), testing::ElementsAre("username", "password", "query", "database", "json"));
    const JsonData sent = JsonData::Parse(change.At("json").AsText());
    EXPECT_EQ(JsonData::Parse(sent.At("skeleton_point").AsText()).At(0).At("m_id").AsInt(), 1);
    EXPECT_EQ(sent.At("description"), Avatar().At("json").At("description"));
}

TEST_F(SentenceTest, FailedOrDamagedReplyKeepsLastAvatar) {
    Constructible<Moxel::SentenceClient> client(server.Url("/word"));
    answer = ReplyWith(Avatar());
    client.SetContent("u1", "毛衣");
    Run(client.Request());
    const std::string before = client.RealTimeData();

    // In this avatar, only the last member is damaged.
    JsonData damaged = Avatar();
    damaged["answer"] = "other";
    damaged["json"]["gender"] = "male";
    damaged["json"]["description"] = "{";
    const std::pair<std::string, std::string> cases[] = {
        {R"({"err_msg":"busy"})", "result isn`t success."},
        {R"({"err_msg":"success","result":""})", "result is null."},
        {R"({"err_msg":"success","result":"{}"})", "result data is empty, ERROR."},
        {ReplyWith(damaged), "Can't parse the response"},
        {"[]", "Can't parse the response"},
    };
    for (const auto& [reply, error] : cases) {
        answer = reply;
        Run(client.Request());
        EXPECT_EQ(client.Error, error);
        EXPECT_EQ(client.RealTimeData(), before);
        EXPECT_EQ(client.Answer, "ok");
    }
}

TEST_F(SentenceTest, VelaServiceGetsFormFields) {
    JsonData reply;
    reply["message"] = "success";
    reply["data"] = Avatar();
    answer = reply.Write();
    Constructible<Moxel::Vela::SentenceClient> client(server.Url("/MOXEL"));

    client.SetContent("u1", "a b");
    client.SetGender(1);  // male
    Run(client.Request());
    EXPECT_EQ(LastRequestBody(), "username=u1&query=a+b&setGender=male");
    EXPECT_EQ(client.Answer, "ok");

    // The next request also has the avatar, as JSON: "%7B" is its "{".
    client.SetContent("c");
    Run(client.Request());
    EXPECT_THAT(LastRequestBody(), testing::StartsWith("username=u1&query=c&setGender=male&json=%7B"));
}

TEST_F(SentenceTest, TarnServiceGetsSentenceAsBase64) {
    answer = ReplyWith(Avatar());
    Constructible<Moxel::Tarn::SentenceClient> client(server.Url("/tarn"));
    client.SetContent("u1", "毛衣");
    Run(client.Request());

    const JsonData body = JsonData::Parse(LastRequestBody());
    EXPECT_THAT(body.Keys(),
                testing::ElementsAre("logid", "appid", "format", "from", "cmdid", "clientip", "data"));
    EXPECT_EQ(JsonData::Parse(engine::FromBase64(body.At("data").AsText())).At("query").AsText(), "毛衣");
    EXPECT_EQ(client.Answer, "ok");
}

}  // namespace LOM::test
