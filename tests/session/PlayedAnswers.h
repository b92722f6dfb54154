#pragma once

#include "client/framework/ServiceFetcher.h"
#include "client/voice/chat/IAIChatService.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using namespace AIChat::Protocol;
using Lines = std::vector<std::string>;

// The services that answer and speak for the assistant, played: a test says what comes of them.

template <typename Interface>
struct Played : Interface {
    using typename Interface::Result;

    engine::Event<const Result&>& OnResult() override { return result; }
    void Start() override {}
    void Stop() override {}

    engine::Event<const Result&> result;
};

struct PlayedChat : Played<ISmartChatSession> {
    void SetSkillId(const std::string&) override {}
    void SetSessionId(const std::string&) override {}
    void SetCustomUrl(const std::string&) override {}
    void TextChat(const std::string&, const std::vector<std::string>&, const std::string& extra,
                  Received onRecv) override {
        where = extra;
        grow = onRecv;
    }
    void CancelChat() override {}

    std::string where;
    Received grow;
};

struct PlayedEar : Played<IAsrRealtimeSession> {
    void SetLmId(int32_t) override {}
    void WriteAudioData(std::span<const uint8_t>, int32_t) override {}
    void FinishAudio() override {}
};

struct PlayedService : IAIChatService {
    /// Each sentence takes no time.
    struct Voice : Played<ITtsSession> {
        explicit Voice(PlayedService& service) : service(service) {}
        void Tts(const std::string& text, TtsPronouncer, int32_t, int32_t, int32_t, TtsFormat,
                 bool) override {
            service.said.push_back(text);
            result.Raise(service.mute ? Result{{}, AIError{"", "no voice"}}
                                      : Result{TtsResult{"ab", -1}, {}});
        }
        void CancelTts() override {}
        PlayedService& service;
    };

    bool IsInternalEnv() const override { return false; }
    void SetIsInternalEnv(bool) override {}
    std::shared_ptr<ISmartChatSession> NewSmartChatSession() override {
        return chat = std::make_shared<PlayedChat>();
    }
    std::shared_ptr<ITtsSession> NewTtsSession() override { return std::make_shared<Voice>(*this); }
    std::shared_ptr<IAsrStandardSession> NewAsrStandardSession() override { return nullptr; }
    std::shared_ptr<IAsrRealtimeSession> NewAsrRealtimeSession() override {
        return ear = std::make_shared<PlayedEar>();
    }

    std::shared_ptr<PlayedChat> chat;
    std::shared_ptr<PlayedEar> ear;
    Lines said;
    bool mute = false;
};

struct PlayedFetcher : Telvo::APPFramework::Core::ServiceFetcher<IAIChatService, PlayedService> {};

}  // namespace Hotfix
