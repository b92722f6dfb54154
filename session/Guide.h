#pragma once

#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Shows the guide of this profile: once by itself, to a user who has just arrived for the first time, and
/// whenever the menu asks for it. It teaches to walk, so it waits while somebody sits in a theatre.
class Guide : public engine::Component {
public:
    /// After an arrival, once no guide is open any more or none was due: the time for what else wants to be
    /// seen.
    engine::Event<> onEnded;

    /// Nothing happens while one is open.
    void Open();
    bool IsOpen() const { return m_loading.Running() || m_guide; }
    /// The user has seen it.
    void Close();
    /// Whoever goes to another space, or signs out, has seen nothing of it yet.
    void Leave();

    /// Takes away the hint that the guide leaves behind.
    void EndHint();
    /// The guide, or its hint.
    bool IsShown() const { return IsOpen() || m_bubble; }

    void OnCreated() override;
    void OnDestroyed() override { Leave(); }

    BOOST_DESCRIBE_CLASS(Guide, (engine::Component), (), (), ())

private:
    void OnArrived(bool stands);
    engine::Task<> Load();
    void ShowBubble(const engine::Ref<engine::SceneObject>& bubble);

    /// The phone's guide ends with her, or because the user has closed it.
    bool m_callsAssistant = false;
    engine::TaskHandle m_loading;
    engine::Ref<engine::SceneObject> m_guide, m_bubble;
};

}  // namespace Hotfix
