#pragma once

#include "client/voice/chat/Assembly.h"
#include "client/voice/chat/IAIChatService.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using namespace AIChat::Protocol;

/// Fixture with the assistant's services. Each test sets the responses of the server.
class ChatTest : public BackendTest {
protected:
    ChatTest() { ServiceManager::RegisterServiceByAssembly(AIChat::AIChatServices()); }

    IAIChatService& Service() { return *ServiceManager::Get<IAIChatService>(); }
    /// Makes the server answer each request to `path` with this body.
    void Answer(const std::string& path, const std::string& body) {
        server.Route("POST", path,
                     [body](const outside::Request&, outside::Reply reply) { reply.Send(body); });
    }
    /// Runs frames of a tenth of a second until `done` returns true, with pauses for the server. Returns
    /// false after 2000 frames.
    bool AwaitLong(const std::function<bool()>& done) {
        for (int i = 0; i < 2000; ++i) {
            if (done()) return true;
            app.RunFrame(0.1);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    /// Waits until the sessions have reported `count` results. Returns all results since the last
    /// TakeResults().
    Lines TakeResults(size_t count = 1) {
        EXPECT_TRUE(AwaitLong([&] { return results.size() >= count; }));
        for (int i = 0; i < 5; ++i) app.RunFrame(0);
        return std::exchange(results, {});
    }
    /// Adds all results of the session to `results`. Returns the session.
    template <typename Session>
    std::shared_ptr<Session> CollectResults(std::shared_ptr<Session> session) {
        session->OnResult() += [this](const auto& result) {
            EXPECT_NE(result.Data.has_value(), result.Error.has_value());
            results.push_back(result.Error ? Text(*result.Error) : Text(*result.Data));
        };
        return session;
    }

    // The results as text, for example "error 7: busy", "error: busy", "hello (sentence ends)", "piece 1:
    // hi", "last piece 2: ho" or "hi, session 3".
    static std::string Text(const AIError& error) {
        return "error" + (error.Code.empty() ? "" : " " + error.Code) + ": " + error.Message;
    }
    static std::string Text(const AsrResult& result) {
        return result.Result + (result.EndOfSentence ? " (sentence ends)" : "") +
               (result.EndOfAsr ? " (recognition ends)" : "");
    }
    static std::string Text(const TtsResult& result) {
        // The last piece has a negative number.
        const std::string piece = "piece " + engine::ToText(std::abs(result.Index)) + ": " + result.Data;
        return result.Index < 0 ? "last " + piece : piece;
    }
    static std::string Text(const SmartChatResult& result) {
        if (result.ImageResult) return result.ImageResult->Url + " from task " + result.ImageResult->TaskId;
        std::string text = result.TextResult->Answer;
        if (!result.SessionID.empty()) text += ", session " + result.SessionID;
        if (result.Intent) text += ", " + *result.Intent;
        return text;
    }

    Lines results;
};

}  // namespace Telvo::Zuzi::QEL::test
