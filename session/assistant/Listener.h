#pragma once

#include <functional>

#include "client/voice/chat/IAIChatService.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Writes down what the user says into the microphone.
class Listener : public engine::Component {
public:
    /// What was understood so far, while somebody speaks.
    engine::Event<const std::string&> OnHeard;
    /// All of it, some moments after the end; empty when nobody has spoken clearly.
    engine::Event<const std::string&> OnDone;
    /// In its place when the service has understood nothing because it failed.
    engine::Event<> OnFailed;

    void Begin();
    /// Nobody speaks any more.
    void End();
    /// The last result doesn't matter.
    void Drop();
    bool IsListening() const { return m_listens; }

    void OnCreated() override;
    void OnDestroyed() override { Drop(); }

    BOOST_DESCRIBE_CLASS(Listener, (engine::Component), (), (), ())

private:
    void Record(bool on);
    engine::Task<> GiveUp();
    void Finish();

    std::shared_ptr<Telvo::Zuzi::QEL::AIChat::Protocol::IAsrRealtimeSession> m_session;
    std::string m_text;
    bool m_listens = false, m_failed = false;
    engine::TaskHandle m_waiting;
};

}  // namespace Hotfix
