#include "client/voice/chat/SmartChatHandler.h"
#include "tests/client/voice/chat/ChatTest.h"

namespace Telvo::Zuzi::QEL::test {

using outside::Reply;
using outside::Request;
using testing::HasSubstr;
using testing::Not;

constexpr const char* Plain = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble";
constexpr const char* Streamed = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble/stream";

class SmartChatTest : public ChatTest {
protected:
    std::shared_ptr<ISmartChatSession> Start(const std::string& customUrl = "") {
        const auto session = Hear(Service().NewSmartChatSession());
        session->SetSkillId("123");
        session->SetCustomUrl(customUrl);
        session->Start();
        return session;
    }
};

TEST(ChatEvents, AnyCutGivesTheSameEvents) {
    const std::string events[] = {R"({"a":"{ 喷泉 \" } data: {"})", R"({"b":{"c":[{"d":"\\"}]}})", R"({})"};
    const std::string stream =
        "id:1\ndata:" + events[0] + "\n\ndata: " + events[1] + "\r\n\r\ndatadata:" + events[2] + "\ndata:";
    const auto read = [&](size_t first, size_t rest) {
        AIChat::Core::ChatEventParser reader;
        Lines read;
        for (size_t place = 0, size = first; place < stream.size(); place += size, size = rest)
            reader.Add(std::string_view(stream).substr(place, size),
                       [&](const std::string& event) { read.push_back(event); });
        EXPECT_FALSE(reader.IsUnfinished());
        return read;
    };
    for (size_t cut = 1; cut <= stream.size(); ++cut)
        ASSERT_THAT(read(cut, stream.size()), testing::ElementsAreArray(events)) << cut;
    EXPECT_THAT(read(1, 1), testing::ElementsAreArray(events));
}

TEST_F(SmartChatTest, AStreamedAnswerGrows) {
    const std::string end = R"({"error_code":"suc0000","data":{"answer":"好","session_id":"s"}})";
    server.Route("POST", Streamed, [&, end](const Request& request, Reply reply) {
        EXPECT_EQ(request.body,
                  R"({"content":"喷泉在哪里？","skill_id":"123","extra":{"x":1},"slu_tags":["t"]})");
        reply.Write(R"(data:{"error_code":"suc0000","data":{"answer":"你}"}})");
        server.After(std::chrono::milliseconds(30), [=] {
            reply.Write("\n\ndata:{}\n\ndata:" + end + "\n\ndata:{\"error_code\":\"suc0000\"}");
            reply.End();
        });
    });
    const auto session = Start();
    Lines growing;
    session->TextChat("喷泉在哪里？", {"t"}, R"({"x":1})",
                      [&](const std::string& text) { growing.push_back(text); });
    session->TextChat("and", {}, "", nullptr);
    EXPECT_EQ(Heard(2), (Lines{"error : TextChat failed, previous not finished", "你}好|s|"}));
    EXPECT_EQ(growing, (Lines{"你}", "你}好"}));
    EXPECT_THAT(log + serverLog, Not(testing::AnyOf(HasSubstr("喷泉"), HasSubstr("你}"))));

    // A session that is stopped inside its own callback reports nothing more.
    session->TextChat("喷泉在哪里？", {"t"}, R"({"x":1})", [&](const std::string&) { session->Stop(); });
    EXPECT_FALSE(AwaitLong([&] { return !heard.empty() || app.clock.Time() > 3; }) && !heard.empty());
}

TEST_F(SmartChatTest, EveryAnswerEndsTheRequest) {
    const auto answer = [](const std::string& data) {
        return R"({"error_code":"suc0000","data":)" + data + "}";
    };
    const std::pair<std::string, std::string> cases[] = {
        {answer(R"({"answer":"hi","session_id":"s"})"), "hi|s|"},
        {answer(R"({"answer":"hi","session_id":7,"violation":"no"})"), "hi|7|"},
        {answer(R"({"actions":[{"say":""},{"say":"b"}]})"), "b||"},
        {answer(R"({"answer":"go","intents":[{"intent_name":"NAV","slots":[{"slot_name":"other"},)"
                R"({"slot_name":"user_nav_target","slot_values":[{"normalized_word":"gate 3"}]}]}]})"),
         R"(go||{"type":"NAV","destination":"gate 3"})"},
        {answer(R"({"answer":"no","intents":[{"intent_name":"OTHER"},{"intent_name":"NAV"}]})"), "no||"},
        {R"({"error_code":"err7","error_msg":"busy","data":""})", "error err7: busy"},
        {R"({"error_code":"suc0000"})", "error : Can't parse the response"},
        {R"({"error_code":"suc0000","data":{"answer":{}}})", "error : Can't parse the response"},
        {"<html>", "error : Can't parse the response"},
        {"", "error : Can't parse the response"},
    };
    const auto session = Start();
    for (const bool streamed : {false, true}) {
        for (const auto& [body, result] : cases) {
            SCOPED_TRACE(body);
            Answer(streamed ? Streamed : Plain, streamed ? "data:" + body : body);
            session->TextChat("?", {}, "no JSON",
                              streamed ? [](const std::string&) {} : ISmartChatSession::Received());
            EXPECT_EQ(Heard(), Lines{result});
        }
    }
    EXPECT_THAT(server.Requests().back().body, HasSubstr(R"("extra":{},"slu_tags":[])"));

    Answer(Streamed, R"({"error_code":"err7","error_msg":"no skill"})");
    session->TextChat("?", {}, "", [](const std::string&) {});
    EXPECT_EQ(Heard(), Lines{"error err7: no skill"}) << "an error that is no event";
    server.AddFault(Streamed, {.cutAfter = 20});
    session->TextChat("?", {}, "", [](const std::string&) {});
    EXPECT_THAT(Heard()[0], testing::StartsWith("error : "));
}

TEST_F(SmartChatTest, APictureIsWaitedFor) {
    Answer(Plain, R"({"error_code":"suc0000","data":{"task_id":"t&1"}})");
    int asked = 0;
    std::string last;
    server.Route("GET", "/meta/client/api/ai/v1/smart/chat/text_to_img/task/info",
                 [&](const Request& request, Reply reply) {
                     EXPECT_EQ(request.Query("task_id"), "t&1");
                     reply.Send(R"({"error_code":"suc0000","data":{"img_url":"u","task_status":")" +
                                (++asked % 3 ? "inProcess" : last) + R"("}})");
                 });
    const auto session = Start();
    for (const auto& [status, result] :
         {std::pair{"success", "picture u t&1"}, {"fail", "error : check draw task failed"}}) {
        last = status;
        const double start = app.clock.Time();
        session->TextChat("画一张喷泉", {}, "", nullptr);
        EXPECT_EQ(Heard(), Lines{result});
        EXPECT_GE(app.clock.Time() - start, 3) << "three questions, a second apart";
    }
    session->TextChat("画一张喷泉", {}, "", nullptr);
    session->CancelChat();
    session->TextChat("画一张喷泉", {}, "", nullptr);
    EXPECT_EQ(Heard().size(), 1u) << "the next one is taken at once, and the first says nothing";
}

TEST_F(SmartChatTest, OnlyOurOwnServersSeeTheLogin) {
    Service().SetIsInternalEnv(true);
    RestApiManager::SetAccountId("7");
    outside::LocalServer other;
    for (outside::LocalServer* each : {&other, &server}) {
        each->Route("POST", "/ask", [](const Request& request, Reply reply) {
            reply.Send(R"({"error_code":"suc0000","data":{"answer":")" + request.Header("Cookie") + R"("}})");
        });
    }
    other.Start();
    Start(server.Url("/ask"))->TextChat("?", {}, "", nullptr);
    EXPECT_EQ(Heard(), Lines{"vr-account-id=7;X-telvovr-auth-token=||"});
    Start(other.Url("/ask"))->TextChat("?", {}, "", nullptr);
    EXPECT_EQ(Heard(), Lines{"||"});
    Answer("/ostrel/api/v2/vr/client/ai/smart/chat/text_to_text/assemble",
           R"({"error_code":"suc0000","data":{"answer":"own"}})");
    Start()->TextChat("?", {}, "", nullptr);
    EXPECT_EQ(Heard(), Lines{"own||"});
}

}  // namespace Telvo::Zuzi::QEL::test
