#pragma once

#include <memory>
#include <span>
#include <vector>

#include "client/framework/Service.h"
#include "client/voice/chat/AIResult.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::AIChat::Protocol {

/// A session with an AI service.
///
///     const auto chat = ServiceManager::Get<IAIChatService>()->NewSmartChatSession();
///     chat->OnResult() += [](const AIResult<SmartChatResult>& result) { ... };
///     chat->SetSkillId(skill);
///     chat->Start();
///     chat->TextChat("Where is the fountain?", {}, "", [](const std::string& soFar) { ... });
///
/// A session runs one request at a time, without a timeout. OnResult() reports all results and errors; the
/// functions themselves never throw. A request that was cancelled or stopped reports nothing. A session can't
/// be started again after Stop(). Main thread only.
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
    /// Callback that gets the whole answer so far, each time a piece of it arrives. Not called any more once
    /// the delegate's owner is destroyed.
    using Received = engine::Delegate<void(const std::string& answer)>;

    /// Sets which skill answers the questions. A skill is a configuration of the service for one assistant.
    /// Call this before Start().
    virtual void SetSkillId(const std::string& value) = 0;
    virtual void SetSessionId(const std::string& value) = 0;
    /// Sets the URL for calls of TextChat() without `onRecv`. Calls with `onRecv` always use the default URL.
    virtual void SetCustomUrl(const std::string& value) = 0;

    /// Sends a question. `extra` is a JSON object as text. If `onRecv` is set, it gets the answer so far each
    /// time another piece arrives. OnResult() reports the whole answer at the end.
    virtual void TextChat(const std::string& content, const std::vector<std::string>& tags,
                          const std::string& extra, Received onRecv) = 0;
    virtual void CancelChat() = 0;
};

class ITtsSession : public IAISession<TtsResult> {
public:
    /// Converts text to speech. If `streaming` is true, splits the text at Chinese punctuation marks, and
    /// reports a result for each piece.
    virtual void Tts(const std::string& text, TtsPronouncer pronouncer, int32_t speed, int32_t pitch,
                     int32_t volume, TtsFormat format, bool streaming) = 0;
    virtual void CancelTts() = 0;
};

/// A session for speech recognition. The sound must have 16 kHz, one channel and 16-bit little-endian
/// samples.
class IAsrSession : public IAISession<AsrResult> {};

class IAsrStandardSession : public IAsrSession {
public:
    /// Recognises speech in a whole recording: the first `len` bytes of `data`. OnResult() reports the text
    /// or an error.
    virtual void Asr(std::span<const uint8_t> data, int32_t len) = 0;
    virtual void CancelAsr() = 0;
};

/// Recognises speech while the user is speaking. The last result has `EndOfAsr` set, and comes even after an
/// error. If there was an error and no text was recognised, the session reports the error just before the
/// last result.
class IAsrRealtimeSession : public IAsrSession {
public:
    /// Sets the service's language model. Call this before Start().
    virtual void SetLmId(int32_t value) = 0;
    virtual void WriteAudioData(std::span<const uint8_t> data, int32_t len) = 0;
    /// Tells the service that no more sound will follow. The results for the sound so far still arrive.
    virtual void FinishAudio() = 0;
};

/// A session with a dialogue service. The client doesn't implement this interface, but other modules may.
class IUnitChatSession : public IAISession<UnitChatResult> {
public:
    virtual void SetServiceId(const std::string& value) = 0;
    virtual std::string SessionId() const = 0;
    virtual void SetSessionId(const std::string& value) = 0;
    virtual void SetCustomAccessToken(const std::string& value) = 0;
    virtual void TextChat(const std::string& content, const std::vector<std::string>& tags) = 0;
    virtual void CancelChat() = 0;
};

/// Creates sessions with AI services. Each call returns a new session.
class IAIChatService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"AIChatService", "AIChat"}; }

    /// Returns whether smart chat uses the product's own servers, and sends them the user's cookie.
    virtual bool IsInternalEnv() const = 0;
    virtual void SetIsInternalEnv(bool value) = 0;

    virtual std::shared_ptr<ISmartChatSession> NewSmartChatSession() = 0;
    virtual std::shared_ptr<ITtsSession> NewTtsSession() = 0;
    virtual std::shared_ptr<IAsrStandardSession> NewAsrStandardSession() = 0;
    virtual std::shared_ptr<IAsrRealtimeSession> NewAsrRealtimeSession() = 0;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Protocol
