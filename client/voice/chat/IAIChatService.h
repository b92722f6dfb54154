#pragma once

#include <memory>
#include <span>
#include <vector>

#include "client/framework/Service.h"
#include "client/voice/chat/AIResult.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::AIChat::Protocol {

/// One conversation with an AI service.
///
///     const auto chat = ServiceManager::Get<IAIChatService>()->NewSmartChatSession();
///     chat->OnResult() += [](const AIResult<SmartChatResult>& result) { ... };
///     chat->SetSkillId(skill);
///     chat->Start();
///     chat->TextChat("Where is the fountain?", {}, "", [](const std::string& soFar) { ... });
///
/// It does one thing at a time, for as long as that takes, and reports everything through its event, failures
/// too: no call throws or answers. What is cancelled or stopped reports nothing. A stopped session never
/// works again. Main thread only.
template <typename T>
class IAISession {
public:
    using Result = AIResult<T>;

    virtual ~IAISession() = default;

    virtual engine::Event<const Result&>& OnResult() = 0;
    virtual void Start() = 0;
    virtual void Stop() = 0;
};

class ISmartChatSession : public IAISession<SmartChatResult> {
public:
    /// With the whole answer so far, for as long as its owner is there.
    using Received = engine::Delegate<void(const std::string& answer)>;

    /// Needed before the start.
    virtual void SetSkillId(const std::string& value) = 0;
    virtual void SetSessionId(const std::string& value) = 0;
    /// Where to ask in place of the usual address, unless the answer is to come piece by piece.
    virtual void SetCustomUrl(const std::string& value) = 0;

    /// `extra` is a JSON object as text. With `onRecv` the answer comes piece by piece, and then as a result.
    virtual void TextChat(const std::string& content, const std::vector<std::string>& tags,
                          const std::string& extra, Received onRecv) = 0;
    virtual void CancelChat() = 0;
};

class ITtsSession : public IAISession<TtsResult> {
public:
    /// `streaming` speaks the pieces between Chinese punctuation one by one, with a result for each.
    virtual void Tts(const std::string& text, TtsPronouncer pronouncer, int32_t speed, int32_t pitch,
                     int32_t volume, TtsFormat format, bool streaming) = 0;
    virtual void CancelTts() = 0;
};

/// Sound is 16 kHz, one channel, 16 bits, little-endian.
class IAsrSession : public IAISession<AsrResult> {};

class IAsrStandardSession : public IAsrSession {
public:
    /// A whole recording: the first `len` bytes of `data`.
    virtual void Asr(std::span<const uint8_t> data, int32_t len) = 0;
    virtual void CancelAsr() = 0;
};

/// Understands while somebody speaks. Its last result has EndOfAsr set, whatever went wrong; an error before
/// it says why nothing was understood.
class IAsrRealtimeSession : public IAsrSession {
public:
    /// The service's language model; read by Start().
    virtual void SetLmId(int32_t value) = 0;
    virtual void WriteAudioData(std::span<const uint8_t> data, int32_t len) = 0;
    /// Nobody speaks any more; what was said is still understood.
    virtual void FinishAudio() = 0;
};

/// For a dialogue service that others bring.
class IUnitChatSession : public IAISession<UnitChatResult> {
public:
    virtual void SetServiceId(const std::string& value) = 0;
    virtual std::string SessionId() const = 0;
    virtual void SetSessionId(const std::string& value) = 0;
    virtual void SetCustomAccessToken(const std::string& value) = 0;
    virtual void TextChat(const std::string& content, const std::vector<std::string>& tags) = 0;
    virtual void CancelChat() = 0;
};

/// Makes sessions, each of which belongs to its caller alone.
class IAIChatService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"AIChatService", "AIChat"}; }

    /// Whether smart chat asks the product's own servers, as the user who is signed in.
    virtual bool IsInternalEnv() const = 0;
    virtual void SetIsInternalEnv(bool value) = 0;

    virtual std::shared_ptr<ISmartChatSession> NewSmartChatSession() = 0;
    virtual std::shared_ptr<ITtsSession> NewTtsSession() = 0;
    virtual std::shared_ptr<IAsrStandardSession> NewAsrStandardSession() = 0;
    virtual std::shared_ptr<IAsrRealtimeSession> NewAsrRealtimeSession() = 0;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Protocol
