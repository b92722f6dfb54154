#pragma once

#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Opens the guide for new users: automatically when the user arrives in a space and hasn't seen it yet, and
/// whenever the menu asks for it. Phones, desktops and headsets each have a guide of their own. In a theatre,
/// the guide doesn't open automatically, because it teaches walking, and the user sits there.
class Guide : public engine::Component {
public:
    /// Raised when the guide has closed or couldn't be loaded, and each time that a user who has already seen
    /// the guide arrives in a space. After this event, other windows may open by themselves.
    engine::Event<> onEnded;

    /// Opens the guide. Does nothing if it's already open.
    void Open();
    bool IsOpen() const { return m_loading.Running() || m_guide; }
    /// Closes the guide, and stores that the user has seen it.
    void Close();
    /// Closes the guide and its hint, without storing that the user has seen the guide. Used when the user
    /// goes to another space or signs out.
    void Cancel();

    /// Removes the hint that stays on the screen for a while after the guide has closed.
    void EndHint();
    /// Returns whether the guide or its hint is open.
    bool IsShown() const { return IsOpen() || m_hint; }

    void OnCreated() override;
    void OnDestroyed() override { Cancel(); }

    BOOST_DESCRIBE_CLASS(Guide, (engine::Component), (), (), ())

private:
    void OnLoadingScreenClosed(bool hasArrived);
    engine::Task<> Load();
    void ShowHint(const engine::Ref<engine::SceneObject>& hint);

    /// Whether to open the assistant when the guide closes: the user has ended the guide for phones with the
    /// button that calls her. The guide for desktops doesn't need this: it calls the assistant before it
    /// closes.
    bool m_callsAssistant = false;
    engine::TaskHandle m_loading;
    engine::Ref<engine::SceneObject> m_guide, m_hint;
};

}  // namespace Hotfix
