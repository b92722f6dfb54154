#pragma once

#include "client/framework/ServiceFetcher.h"
#include "client/voice/chat/IAIChatService.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using namespace AIChat::Protocol;
using Lines = std::vector<std::string>;

// Fakes of the services that answer and speak for the assistant. Tests raise the results themselves.

template <typename Interface>
struct FakeSession : Interface {
    using typename Interface::Result;

    engine::Event<const Result&>& OnResult() override { return result; }
    void Start() override {}
    void Stop() override {}

    engine::Event<const Result&> result;
};

struct FakeChat : FakeSession<ISmartChatSession> {
    void SetSkillId(const std::string&) override {}
    void SetSessionId(const std::string&) override {}
    void SetCustomUrl(const std::string&) override {}
    void TextChat(const std::string&, const std::vector<std::string>&, const std::string& extra,
                  Received onRecv) override {
        context = extra;
        onReceived = onRecv;
    }
    void CancelChat() override {}

    /// JSON that the assistant sends with the question.
    std::string context;
    /// Call this with the answer as far as it has arrived.
    Received onReceived;
};

struct FakeRecogniser : FakeSession<IAsrRealtimeSession> {
    void SetLmId(int32_t) override {}
    void WriteAudioData(std::span<const uint8_t>, int32_t) override {}
    void FinishAudio() override {}
};

struct FakeChatService : IAIChatService {
    /// A text-to-speech session that returns the sound of each sentence at once, or an error if
    /// `isVoiceBroken` is set.
    struct Voice : FakeSession<ITtsSession> {
        explicit Voice(FakeChatService& service) : service(service) {}
        void Tts(const std::string& text, TtsPronouncer, int32_t, int32_t, int32_t, TtsFormat,
                 bool) override {
            service.spokenTexts.push_back(text);
            result.Raise(service.isVoiceBroken ? Result{{}, AIError{"", "no voice"}}
                                               : Result{TtsResult{"ab", -1}, {}});
        }
        void CancelTts() override {}
        FakeChatService& service;
    };

    bool IsInternalEnv() const override { return false; }
    void SetIsInternalEnv(bool) override {}
    std::shared_ptr<ISmartChatSession> NewSmartChatSession() override {
        return chat = std::make_shared<FakeChat>();
    }
    std::shared_ptr<ITtsSession> NewTtsSession() override { return std::make_shared<Voice>(*this); }
    std::shared_ptr<IAsrStandardSession> NewAsrStandardSession() override { return nullptr; }
    std::shared_ptr<IAsrRealtimeSession> NewAsrRealtimeSession() override {
        return recogniser = std::make_shared<FakeRecogniser>();
    }

    std::shared_ptr<FakeChat> chat;
    std::shared_ptr<FakeRecogniser> recogniser;
    /// The texts that the assistant has spoken.
    Lines spokenTexts;
    bool isVoiceBroken = false;
};

struct FakeChatFetcher : Telvo::APPFramework::Core::ServiceFetcher<IAIChatService, FakeChatService> {};

}  // namespace Hotfix
