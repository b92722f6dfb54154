#include "client/avatar/clients/PhotoClients.h"
#include "engine/base/Crypto.h"
#include "tests/client/avatar/clients/ClientsTest.h"

namespace LOM::test {

using engine::JsonData;
using Ivra::GenderType;
using testing::StartsWith;

/// Fixture with the client that the application itself uses for photos.
class PhotoTest : public ClientsTest {
protected:
    PhotoTest() { client.pathURL = server.Url("/submit/token-1"); }

    Ivra::MultistyleNetworkPTA& client = Ivra::MultistyleNetworkPTA::GetInstance();
};

// --- Responses

TEST_F(PhotoTest, ResultIsTheFaceInTheResponse) {
    const char* responses[] = {
        R"({"err_no":0,"result":{"skeleton_point":[{"m_id":1}]}})",
        // The service may send backslashes between the values.
        R"( {"err_no":0,\)"
        "\n"
        R"("result":{"skeleton_point":[{"m_id":1}]}})",
    };
    for (const char* text : responses) {
        response = text;
        Run(client.GenerateFaceByBytes(GenderType::Male, "PNG"));
        EXPECT_EQ(client.Error, std::nullopt) << text;
        EXPECT_EQ(client.Result, R"([{"m_id":1}])") << text;
    }
}

TEST_F(PhotoTest, ResponseWithoutFaceOrWithErrorStatusIsAnError) {
    const struct {
        int status;
        const char* text;
        testing::Matcher<std::string> error;
    } cases[] = {
        {200, R"({"err_no":1001})", "1001"},
        {200, R"({"err_no":0,"result":null})", "result is empty, ERROR."},
        {200, R"({"err_no":0,"result":{}})", "result is empty, ERROR."},
        {200, R"({"err_no":"no number"})", StartsWith("Can't parse the response")},
        {200, "<html>", StartsWith("Can't parse the response")},
        {500, R"({"err_no":0,"result":{"skeleton_point":[{"m_id":1}]}})",
         "The server answered with status 500"},
    };
    for (const auto& [status, text, error] : cases) {
        responseStatus = status;
        response = text;
        Run(client.GenerateFaceByBytes(GenderType::Female, "PNG"));
        EXPECT_THAT(client.Error.value_or(""), error) << text;
        EXPECT_EQ(client.Result, std::nullopt) << text;
    }
}

// --- Requests

TEST_F(PhotoTest, PhotoIsSentAsBase64WithGenderTimeAndSignature) {
    app.clock.SetManual(1'700'000'000'400);
    Run(client.GenerateFaceByBytes(GenderType::Male, "PNG"));
    EXPECT_EQ(server.Requests().back().Header("Content-Type"), "application/json");
    const JsonData body = JsonData::Parse(LastRequestBody());
    EXPECT_THAT(body.Keys(),
                testing::ElementsAre("appid", "logid", "format", "from", "cmdid", "clientip", "data"));
    EXPECT_EQ(body.At("appid").AsText(), "123123123");
    EXPECT_EQ(body.At("logid").AsInt(), 10000000);
    EXPECT_EQ(body.At("format").AsText(), "json");
    EXPECT_EQ(body.At("from").AsText(), "1");               // male
    EXPECT_EQ(body.At("clientip").AsText(), "1700000000");  // the time in seconds
    // The signature is the MD5 hash of "123123123json110000000": `appid`, `format`, `from` and `logid`.
    EXPECT_EQ(body.At("cmdid").AsText(), "bd36f9a4d2aee0e6c815dc5f68551953");
    // The photo itself is Base64, too: "UE5H" stands for "PNG".
    EXPECT_EQ(engine::FromBase64(body.At("data").AsText()), R"({"image":"UE5H","gender":"male"})");
}

TEST_F(PhotoTest, RequestOfNormalClientIsSignedWithSalt) {
    app.clock.SetManual(1'700'000'000'400);
    WriteSettings(R"({"photoSalt":"salt"})");
    auto& normal = Ivra::NormalNetworkPTA::GetInstance();
    normal.pathURL = server.Url("/normal");
    normal.SetGender(GenderType::Female);
    Run(normal.GenerateFaceByBase64("UE5H"));

    const std::string signedText =
        "1"           // app_id
        "female"      // gender
        "1700000000"  // timestamp
        "123456"      // uid
        "salt";
    const std::string signature = engine::ToUpper(engine::ToHex(engine::Md5(signedText)));
    EXPECT_EQ(LastRequestBody(), R"({"app_id":"1","gender":"female","img":"UE5H","sign":")" + signature +
                                     R"(","uid":"123456","timestamp":1700000000})");
}

TEST_F(PhotoTest, TestServiceGetsStyleAsNumber) {
    auto& styled = Ivra::Test::MultistyleNetworkPTA::GetInstance();
    styled.pathURL = server.Url("/test");
    styled.SetGenderStyle(GenderType::Male, Ivra::StyleType::Cartoon);
    Run(styled.GenerateFaceByBase64("UE5H"));
    // The service's number for cartoons of men is 5.
    EXPECT_EQ(LastRequestBody(), R"({"img":"UE5H","gender":"male","style":5})");
}

TEST_F(PhotoTest, MissingPhotoFailsWithoutRequest) {
    client.Result = "an earlier face";
    Run(client.GenerateFaceByPath(GenderType::Female, "/absent.png"));
    EXPECT_EQ(client.Error, "uploadData为空！");  // "uploadData is empty!"
    EXPECT_EQ(client.Result, std::nullopt);
    EXPECT_TRUE(server.Requests().empty());
}

TEST_F(PhotoTest, SecondPhotoIsSentAfterFirstAndToNewAddress) {
    client.pathURL = server.Url("/first");
    const auto first = Start(client.GenerateFaceByBytes(GenderType::Female, "PNG"));
    const auto second = Start(client.GenerateFaceByBytes(GenderType::Male, "PNG"));
    client.pathURL = server.Url("/second");
    Await(first);
    Await(second);

    const auto requests = server.Requests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].path, "/first");
    EXPECT_THAT(requests[0].body, testing::HasSubstr(R"("from":"0")"));  // female
    EXPECT_EQ(requests[1].path, "/second");
    EXPECT_THAT(requests[1].body, testing::HasSubstr(R"("from":"1")"));  // male
}

}  // namespace LOM::test
