#include "client/avatar/clients/PhotoClients.h"
#include "engine/base/Crypto.h"
#include "tests/client/avatar/clients/ClientsTest.h"

namespace LOM::test {

using engine::JsonData;
using Ivra::GenderType;
using Ivra::MultistyleNetworkPTA;

/// Fixture with a client that sends photos to `server`.
class PhotoTest : public ClientsTest {
protected:
    /// A reply with a face.
    static constexpr const char* Face = R"({"err_no":0,"result":{"skeleton_point":[{"m_id":1}]}})";

    MultistyleNetworkPTA& client = MultistyleNetworkPTA::GetInstance();
};

TEST_F(PhotoTest, StyledFaceRequestHasPhotoAsBase64) {
    answer = Face;
    client.pathURL = server.Url("/submit/token-1");
    Run(client.GenerateFaceByBytes(GenderType::Male, "PNG"));
    EXPECT_EQ(client.Error, std::nullopt);
    EXPECT_EQ(client.Result, R"([{"m_id":1}])");

    // "UE5H" is "PNG" as Base64. `clientip` has the time of the fixture's clock, and `cmdid` the signature:
    // the MD5 hash of `appid`, `format`, `from` and `logid`.
    EXPECT_EQ(LastRequestBody(),
              R"({"appid":"123123123","logid":10000000,"format":"json","from":"1",)"
              R"("cmdid":"bd36f9a4d2aee0e6c815dc5f68551953","clientip":"1700000000","data":")" +
                  engine::ToBase64(R"({"image":"UE5H","gender":"male"})") + "\"}");
    EXPECT_EQ(server.Requests().back().Header("Content-Type"), "application/json");
}

TEST_F(PhotoTest, NormalFaceRequestIsSigned) {
    answer = Face;
    auto& normal = Ivra::NormalNetworkPTA::GetInstance();
    normal.pathURL = server.Url("/face_rebuild");
    normal.SetGender(GenderType::Female);
    Run(normal.GenerateFaceByBase64("UE5H"));
    // The signed text consists of `app_id`, `gender`, `timestamp`, `uid` and the fixture's photo salt, "5".
    EXPECT_EQ(LastRequestBody(), R"({"app_id":"1","gender":"female","img":"UE5H","sign":")" +
                                     engine::ToUpper(engine::ToHex(engine::Md5("1female17000000001234565"))) +
                                     R"(","uid":"123456","timestamp":1700000000})");
}

TEST_F(PhotoTest, TestServiceGetsStyleAsNumber) {
    answer = Face;
    auto& styled = Ivra::Test::MultistyleNetworkPTA::GetInstance();
    styled.pathURL = server.Url("/ar-api/picture/to/skeleton");
    styled.SetGenderStyle(GenderType::Male, Ivra::StyleType::Cartoon);
    Run(styled.GenerateFaceByBase64("UE5H"));
    // 5 stands for the style "cartoon" for men.
    EXPECT_EQ(LastRequestBody(), R"({"img":"UE5H","gender":"male","style":5})");
}

TEST_F(PhotoTest, OnlyReplyWithFaceCountsAsSuccess) {
    const std::string none = "result is empty, ERROR.";
    const auto anyError = testing::Ne(std::nullopt);
    const struct {
        const char* about;
        int status;
        const char* answer;
        testing::Matcher<std::optional<std::string>> error;
    } cases[] = {
        {"an error code", 200, R"({"err_no":1001})", testing::Eq("1001")},
        {"no result", 200, R"({"err_no":0,"result":null})", testing::Eq(none)},
        {"an empty result", 200, R"({"err_no":0,"result":{}})", testing::Eq(none)},
        {"an error code that is no number", 200, R"({"err_no":"x"})", anyError},
        {"no JSON", 200, "<html>", anyError},
        {"a face, but the status 500", 500, R"({"err_no":0,"result":{"skeleton_point":{}}})", anyError},
        {"a face, with a backslash and line break between the members", 200,
         " {\"err_no\":0,\\\n\"result\":{\"skeleton_point\":{}}}", testing::Eq(std::nullopt)},
    };
    client.pathURL = server.Url("/submit/token-1");
    for (const auto& one : cases) {
        SCOPED_TRACE(one.about);
        status = one.status;
        answer = one.answer;
        Run(client.GenerateFaceByBytes(GenderType::Female, "PNG"));
        EXPECT_THAT(client.Error, one.error);
        EXPECT_EQ(client.Result.has_value(), !client.Error);
    }
}

TEST_F(PhotoTest, MissingPhotoFailsWithoutRequest) {
    // The client has a face from an earlier request.
    answer = Face;
    client.pathURL = server.Url("/submit/token-1");
    Run(client.GenerateFaceByBytes(GenderType::Female, "PNG"));

    const size_t sent = server.Requests().size();
    Run(client.GenerateFaceByPath(GenderType::Female, "/absent.png"));
    EXPECT_EQ(client.Error, "uploadData为空！");
    EXPECT_EQ(client.Result, std::nullopt);
    EXPECT_EQ(server.Requests().size(), sent);
}

TEST_F(PhotoTest, SecondRequestWaitsForFirstAndUsesNewAddress) {
    client.pathURL = server.Url("/submit/token-1");
    const auto first = Start(client.GenerateFaceByBytes(GenderType::Female, "PNG"));
    const auto second = Start(client.GenerateFaceByBytes(GenderType::Male, "PNG"));
    // The second request hasn't been sent yet, so it goes to the new address.
    client.pathURL = server.Url("/submit/token-2");
    Await(first);
    Await(second);

    const auto requests = server.Requests();
    ASSERT_EQ(requests.size(), 2u);
    // `from` is the gender: "0" for women, "1" for men.
    EXPECT_EQ(requests[0].path, "/submit/token-1");
    EXPECT_EQ(JsonData::Parse(requests[0].body).At("from").AsText(), "0");
    EXPECT_EQ(requests[1].path, "/submit/token-2");
    EXPECT_EQ(JsonData::Parse(requests[1].body).At("from").AsText(), "1");
}

}  // namespace LOM::test
