#include "client/backend/RestRecords.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Device.h"
#include "engine/device/Preferences.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using engine::HttpHeaders;
using engine::JsonData;
using engine::Preferences;
using outside::Reply;
using outside::Request;

class RestTest : public BackendTest {
protected:
    /// Sends a GET request. Returns a line for each callback that was called: "ok STATUS TEXT" or "failed
    /// STATUS".
    Lines Ask(const std::string& url, HttpHeaders headers = {}, int timeout = 0, bool withLogin = false) {
        Lines heard;
        Run(RestApiManager::_http(
            url, "GET", "", headers,
            [&](int64_t status, auto&, const std::string& text) {
                heard.push_back("ok " + engine::ToText(status) + " " + text);
            },
            [&](int64_t status, const std::string& error) {
                EXPECT_NE(error, "");
                heard.push_back("failed " + engine::ToText(status));
            },
            timeout, withLogin));
        return heard;
    }

    auto OnLogin() {
        return [this](const std::string& account, const std::string& token) {
            heard.push_back("in " + account);
            EXPECT_TRUE(server.Options().accounts->IsValidToken(account, token));
            secrets.push_back(token);
        };
    }
    auto OnText() {
        return [this](const std::string& text) { heard.push_back("ok " + text); };
    }
    auto OnRefused() {
        return [this](int64_t status, int32_t code, const std::string&) {
            heard.push_back("refused " + engine::ToText(status) + " " + engine::ToText(code));
        };
    }
    Lines Heard() {
        EXPECT_TRUE(Await([this] { return !heard.empty(); }));
        for (int i = 0; i < 5; ++i) app.RunFrame(0);
        return std::exchange(heard, {});
    }

    Lines heard;
};

TEST_F(RestTest, ARequestSaysWhoAsksAndNoMore) {
    server.Route("GET", "/who", [](const Request& request, Reply reply) {
        reply.Header("Set-Cookie", "kept=1");
        std::string text;
        for (const char* name : {"Cookie", "stage", "Content-Type", "X-Zuzi-Tenant-Id"})
            text += request.Header(name) + "|";
        reply.Send(text);
    });
    const std::string url = server.Url("/who");
    EXPECT_EQ(Ask(url), Lines{"ok 200 |online|application/json||"});
    EXPECT_EQ(Ask(url, {{"content-type", "text/plain"}, {"Cookie", "own"}}, 0, true),
              Lines{"ok 200 vr-account-id=;X-telvovr-auth-token=|online|text/plain||"});
    RestApiManager::SetAccountId("7");
    RestApiManager::SetToken("t==");
    RestApiManager::SetTenantId("tea");
    ServiceManager::Get<IEnvironmentManager>()->SetVersion(Environment::Protocol::RunVersion::DEVELOP);
    EXPECT_EQ(Ask(url, {{"Cookie", "own"}, {"stage", "own"}}), Lines{"ok 200 own|dev|application/json|tea|"});
    EXPECT_EQ(Ask(url, {}, 0, true),
              Lines{"ok 200 vr-account-id=7;X-telvovr-auth-token=t==|dev|application/json|tea|"});
}

TEST_F(RestTest, EveryFailureIsReportedOnce) {
    server.Route("GET", "/fine", [](const Request&, Reply reply) { reply.Send(""); });
    const std::string url = server.Url("/fine");
    EXPECT_EQ(Ask(url), Lines{"ok 200 "});
    EXPECT_EQ(Ask(server.Url("/nowhere")), Lines{"failed 404"});
    server.AddFault("/fine", {.times = 1, .silent = true});
    EXPECT_EQ(Ask(url, {}, 1), Lines{"failed 0"});
    EXPECT_EQ(Ask("http://127.0.0.1:1/"), Lines{"failed 0"});
    EXPECT_EQ(Ask(""), Lines{"failed 0"});
    EXPECT_EQ(Ask("/etc/hostname"), Lines{"failed 0"});
    RestApiManager::SetTenantId("tea\r\nCookie: more");
    EXPECT_EQ(Ask(url), Lines{"failed 0"});
}

TEST_F(RestTest, WhoeverSignsInNextGetsNothingOfIt) {
    server.Route("GET", "/own", [](const Request&, Reply reply) { reply.Send("secret"); });
    for (const auto& [withLogin, next] : {std::pair(false, "8"), {true, "8"}, {true, "7"}}) {
        RestApiManager::SetAccountId("7");
        const auto took = [this](int64_t, auto&, const std::string& text) { heard.push_back(text); };
        const auto failed = [this](int64_t, const std::string&) { heard.push_back("failed"); };
        APPFramework::Utility::App::Instance()->StartTask(
            RestApiManager::_http(server.Url("/own"), "GET", "", {}, took, failed, 0, withLogin));
        RestApiManager::SetAccountId("");
        RestApiManager::SetAccountId(next);
        EXPECT_EQ(Heard(), Lines{withLogin ? "failed" : "secret"});
    }
    RestApiManager::SetAccountId("7");
    APPFramework::Utility::App::Instance()->StartTask(RestApiManager::_http_stream(
        server.Url("/own"), "GET", "", {}, nullptr, [this](int64_t, auto&) { heard.push_back("failed"); }, 0,
        true, [this](const std::string& text) { heard.push_back(text); }));
    RestApiManager::SetAccountId("8");
    EXPECT_EQ(Heard(), Lines{"failed"});
}

TEST_F(RestTest, AStreamBringsWholeCharacters) {
    server.Route("GET", "/stream", [this](const Request&, Reply reply) {
        reply.Write("data: \xE6\xAC");
        server.After(std::chrono::milliseconds(30), [reply] {
            reply.Write("\xA7\n");
            reply.End();
        });
    });
    Lines pieces;
    Run(RestApiManager::_http_stream(
        server.Url("/stream"), "GET", "", {},
        [&](int64_t, auto&, const std::string& text) { pieces.push_back("end " + text); }, nullptr, 0, false,
        [&](const std::string& text) { pieces.push_back(text); }));
    EXPECT_EQ(pieces, (Lines{"data: ", "欧\n", "end "}));
}

TEST_F(RestTest, SignsInAsDeviceWithAccountAndByPhone) {
    const auto lastBody = [this] {
        std::string body;
        for (const Request& request : server.Requests()) {
            if (request.method == "POST") body = request.body;
        }
        return body;
    };
    const std::string device = engine::Device::Get().UniqueId();
    const std::string head = R"({"systemId":"sys-vr-mvp","accountType":1)";

    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    const Lines first = Heard();
    const std::string account = first[0].substr(3);
    EXPECT_EQ(lastBody(), head + R"(,"anonymousId":")" + device + R"(","update":1})");
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), account);

    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    EXPECT_EQ(Heard(), first) << "the device keeps its account";
    EXPECT_EQ(lastBody(), head + R"(,"anonymousId":")" + device + R"(","update":0})");

    RestApiManager::LoginTelvoTessera("KAVRO=someone", OnLogin(), OnRefused(), false);
    EXPECT_NE(Heard(), first);
    EXPECT_EQ(lastBody(), head + R"(,"anonymousAccountId":")" + account + R"("})");
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), "");

    server.AddFault("/vr/account/platform/auth/v1/anonymous/login",
                    {.times = 1, .late = std::chrono::milliseconds(300)});
    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    RestApiManager::LoginTelvoTessera("KAVRO=someone", OnLogin(), OnRefused(), false);
    EXPECT_TRUE(Await([this] { return heard.size() == 2; }));
    EXPECT_EQ(Heard()[1], "refused 200 -2147483647") << "somebody else has signed in meanwhile";
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), "");

    const std::string phone = "13900123456";
    secrets.push_back(phone);
    RestApiManager::SMSCodeLogin(phone, OnText(), OnRefused());
    EXPECT_EQ(Heard(), Lines{R"(ok {"error_code":0,"error_msg":""})"});
    RestApiManager::VerifySMSCodeLogin(phone, "000000", OnLogin(), OnRefused());
    EXPECT_EQ(Heard(), Lines{"refused 200 30002"});
    RestApiManager::VerifySMSCodeLogin(phone, "123456", OnLogin(), OnRefused());
    EXPECT_EQ(Heard().size(), 1u);
    EXPECT_EQ(lastBody(), R"({"phone_number":"13900123456","verification_code":"123456"})");

    RestApiManager::AccountCancel(OnText(), OnRefused());
    EXPECT_EQ(Heard(), Lines{R"(ok {"code":0,"message":""})"});
    RestApiManager::GetTenant(OnText(), OnRefused());
    EXPECT_EQ(Heard(), Lines{"refused 401 -2147483647"}) << "nobody is signed in any more";
}

TEST_F(RestTest, AWrongClockKeepsNobodyOut) {
    const int64_t right = app.clock.UtcMilliseconds();
    const auto signIn = [this] {
        RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
        return Heard().front().substr(0, 11);
    };
    for (const int hours : {2, -2, 0}) {
        app.clock.SetManual(right + hours * 3'600'000);
        EXPECT_THAT(signIn(), testing::StartsWith("in "));
    }
}

TEST_F(RestTest, ReadsTheLoginFromCookiesOfAnyForm) {
    struct Case {
        const char* cookies;
        const char* login;
    };
    const Case cases[] = {
        {"vr-account-id=1; Path=/\nX-telvovr-auth-token=a; Path=/", "1 a"},
        {"vr-account-id=2,X-telvovr-auth-token=bQ==", "2 bQ=="},
        {"X-telvovr-auth-token=c; Expires=Wed, 21 Oct 2026 07:28:00 GMT; Path=/, vr-account-id = 3 ;Secure",
         "3 c"},
        {"X-telvovr-auth-token=d", "3 d"},
        {"vr-account-id=3", "3 d"},
        {"vr-account-id=4", "4 "},
        {"other=vr-account-id", "4 "},
        {"", "refused 200 -2147483647"},
    };
    server.Route("GET", "/ostrel/api/v2/vr/client/tenant/query", [](const Request&, Reply reply) {
        reply.Send(R"({"code":0,"data":{"tenant_id":"t"},"more":1})");
    });
    for (const Case& each : cases) {
        server.Route("POST", "/vr/account/platform/auth/v1/anonymous/login",
                     [each](const Request&, Reply reply) {
                         for (const std::string& cookie : engine::Split(each.cookies, "\n")) {
                             if (!cookie.empty()) reply.Header("Set-Cookie", cookie);
                         }
                         reply.Send(R"({"error_code":0})");
                     });
        RestApiManager::LoginTelvoTessera(
            "",
            [&](const std::string& account, const std::string& token) {
                heard.push_back(account + " " + token);
            },
            OnRefused(), true);
        EXPECT_EQ(Heard(), Lines{each.login}) << each.cookies;
    }
}

TEST_F(RestTest, BadAnswersReachTheCallerOnce) {
    struct Case {
        int status;
        const char* login;
        const char* tenant;
        const char* outcome;
    };
    const char *fine = R"({"error_code":0,"error_msg":"","new":[1]})",
               *unreadable = "refused 200 -2147483647";
    const Case cases[] = {
        {500, fine, "", "refused 500 -2147483647"},
        {200, "", "", unreadable},
        {200, "<html>", "", unreadable},
        {200, "null", "", unreadable},
        {200, R"({"error_code":"0"})", "", unreadable},
        {200, R"({"error_code":99999999999})", "", unreadable},
        {200, R"({"error_code":12,"error_msg":"no"})", "", "refused 200 12"},
        {200, fine, "[]", unreadable},
        {200, fine, R"({"code":0,"message":""})", unreadable},
        {200, fine, R"({"code":0,"data":{"tenant_id":7}})", unreadable},
        {200, fine, R"({"code":31,"data":null})", "refused 200 31"},
    };
    for (const Case& each : cases) {
        server.Route("POST", "/vr/account/platform/auth/v1/verification_code/verify",
                     [each](const Request&, Reply reply) {
                         reply.Header("Set-Cookie", "vr-account-id=1");
                         reply.Status(each.status).Send(each.login);
                     });
        server.Route("GET", "/ostrel/api/v2/vr/client/tenant/query",
                     [each](const Request&, Reply reply) { reply.Send(each.tenant); });
        RestApiManager::VerifySMSCodeLogin("1", "1", OnLogin(), OnRefused());
        EXPECT_EQ(Heard(), Lines{each.outcome}) << each.login << each.tenant;
    }
    server.AddFault("/ostrel/*", {.times = 1, .cutAfter = 3});
    RestApiManager::LoginDevelop(nullptr, OnRefused());
    EXPECT_EQ(Heard().size(), 1u);
    ServiceManager::Get<IEnvironmentManager>()->SetEnvironment(11);
    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    EXPECT_EQ(Heard(), Lines{"refused 0 -2147483647"}) << "no servers for this environment";
}

TEST_F(RestTest, RecordsTakeWhatTheyKnow) {
    using namespace RestApi::Protocol;
    const auto detail = engine::FromJson<UserMaterialDetailResponse>(JsonData::Parse(
        R"({"code":0,"data":{"shared_img_url":"s","created_time":18446744073709551615,"role_name":"r","x":{},
            "thumb_img_encoded":{"astc":{"width":4}}}})"));
    const UserMaterial& material = *detail.data;
    EXPECT_EQ(material.shared_img_url + detail.data->role_name, "sr");
    EXPECT_EQ(material.created_time, UINT64_MAX);
    EXPECT_EQ(material.thumb_img_encoded->astc->width, 4);
    EXPECT_FALSE(material.detail_img_encoded);
}

}  // namespace Telvo::Zuzi::QEL::test
