#pragma once

#include <functional>

#include "client/voice/chat/IAIChatService.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Speech recognition: converts what the user says into the microphone to text.
class SpeechInput : public engine::Component {
public:
    /// Raised while the user is speaking, with the whole text that has been recognised so far.
    engine::Event<const std::string&> OnHeard;
    /// Raised with the complete text, some moments after End(). Empty if no clear speech was recognised.
    engine::Event<const std::string&> OnDone;
    /// Raised instead of OnDone if nothing was recognised because of an error.
    engine::Event<> OnFailed;

    void Begin();
    /// Stops recording. The result follows in OnDone or OnFailed.
    void End();
    /// Stops recording and discards the result.
    void Cancel();
    bool IsListening() const { return m_isListening; }

    void OnCreated() override;
    void OnDestroyed() override { Cancel(); }

    BOOST_DESCRIBE_CLASS(SpeechInput, (engine::Component), (), (), ())

private:
    using Session = Telvo::Zuzi::QEL::AIChat::Protocol::IAsrRealtimeSession;

    void SetRecording(bool on);
    void OnResult(const Session::Result& result);
    engine::Task<> FinishOnTimeout();
    void RaiseResult();

    std::shared_ptr<Session> m_session;
    /// The text that has been recognised so far.
    std::string m_text;
    /// `m_isListening`: whether the microphone is recording for this object. `m_hasFailed`: whether the
    /// recognition has reported an error, or has taken too long.
    bool m_isListening = false, m_hasFailed = false;
    /// Runs FinishOnTimeout().
    engine::TaskHandle m_timeoutTask;
};

}  // namespace Hotfix
