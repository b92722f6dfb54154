#include "client/avatar/clients/PhotoClients.h"
#include "engine/base/Crypto.h"
#include "tests/client/avatar/clients/ClientsTest.h"

namespace LOM::test {

using engine::JsonData;
using Ivra::GenderType;
using Ivra::MultistyleNetworkPTA;

class PhotoTest : public ClientsTest {
protected:
    MultistyleNetworkPTA& client = MultistyleNetworkPTA::GetInstance();
};

TEST_F(PhotoTest, EachServiceGetsItsOwnForm) {
    answer = R"({"err_no":0,"result":{"skeleton_point":[{"m_id":1}]}})";
    client.pathURL = server.Url("/submit/token-1");
    Run(client.GenerateFaceByBytes(GenderType::Male, "PNG"));
    EXPECT_EQ(client.Error, std::nullopt);
    EXPECT_EQ(client.Result, R"([{"m_id":1}])");
    EXPECT_EQ(Body(), R"({"appid":"123123123","logid":10000000,"format":"json","from":"1",)"
                      R"("cmdid":"bd36f9a4d2aee0e6c815dc5f68551953","clientip":"1700000000","data":")" +
                          engine::ToBase64(R"({"image":"UE5H","gender":"male"})") + "\"}");
    EXPECT_EQ(server.Requests().back().Header("Content-Type"), "application/json");

    auto& normal = Ivra::NormalNetworkPTA::GetInstance();
    normal.pathURL = server.Url("/face_rebuild");
    normal.SetGender(GenderType::Female);
    Run(normal.GenerateFaceByBase64("UE5H"));
    EXPECT_EQ(Body(), R"({"app_id":"1","gender":"female","img":"UE5H","sign":")" +
                          engine::ToUpper(engine::ToHex(engine::Md5("1female17000000001234565"))) +
                          R"(","uid":"123456","timestamp":1700000000})");

    auto& styled = Ivra::Test::MultistyleNetworkPTA::GetInstance();
    styled.pathURL = server.Url("/ar-api/picture/to/skeleton");
    styled.SetGenderStyle(GenderType::Male, Ivra::StyleType::Cartoon);
    Run(styled.GenerateFaceByBase64("UE5H"));
    EXPECT_EQ(Body(), R"({"img":"UE5H","gender":"male","style":5})");
}

TEST_F(PhotoTest, OnlyAFaceCountsAsSuccess) {
    const std::string none = "result is empty, ERROR.";
    const struct {
        int status;
        const char* answer;
        testing::Matcher<std::optional<std::string>> error;
    } cases[] = {
        {200, R"({"err_no":1001})", testing::Eq("1001")},
        {200, R"({"err_no":0,"result":null})", testing::Eq(none)},
        {200, R"({"err_no":0,"result":{}})", testing::Eq(none)},
        {200, R"({"err_no":"x"})", testing::Ne(std::nullopt)},
        {200, "<html>", testing::Ne(std::nullopt)},
        {500, R"({"err_no":0,"result":{"skeleton_point":{}}})", testing::Ne(std::nullopt)},
        {200, " {\"err_no\":0,\\\n\"result\":{\"skeleton_point\":{}}}", testing::Eq(std::nullopt)},
    };
    client.pathURL = server.Url("/submit/token-1");
    for (const auto& one : cases) {
        status = one.status;
        answer = one.answer;
        Run(client.GenerateFaceByBytes(GenderType::Female, "PNG"));
        EXPECT_THAT(client.Error, one.error) << one.answer;
        EXPECT_EQ(client.Result.has_value(), !client.Error) << one.answer;
    }
    const size_t sent = server.Requests().size();
    Run(client.GenerateFaceByPath(GenderType::Female, "/absent.png"));
    EXPECT_EQ(client.Error, "uploadData为空！");
    EXPECT_EQ(client.Result, std::nullopt);
    EXPECT_EQ(server.Requests().size(), sent);
}

TEST_F(PhotoTest, RequestsWaitForEachOther) {
    client.pathURL = server.Url("/submit/token-1");
    const auto first = Start(client.GenerateFaceByBytes(GenderType::Female, "PNG"));
    const auto second = Start(client.GenerateFaceByBytes(GenderType::Male, "PNG"));
    client.pathURL = server.Url("/submit/token-2");
    Await(first);
    Await(second);
    const auto requests = server.Requests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].path, "/submit/token-1");
    EXPECT_EQ(JsonData::Parse(requests[0].body).At("from").AsText(), "0");
    EXPECT_EQ(requests[1].path, "/submit/token-2");
    EXPECT_EQ(JsonData::Parse(requests[1].body).At("from").AsText(), "1");
}

}  // namespace LOM::test
