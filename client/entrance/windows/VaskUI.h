#pragma once

#include <vector>

#include "client/framework/Singleton.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Vask::Internal::UI {

/// The windows of the start: a stack of which only the uppermost is shown. They lie over everything else.
///
///     VaskUI::Instance()->Open(question);     // hides what was there
///     VaskUI::Instance()->Close(question);    // and here it is again
///     question->Destroy();
///
/// Whoever made a window owns it. The boot scene has the root; from the first space on, UIManager's views
/// take over.
class VaskUI : public VR::Singleton2<VaskUI> {
public:
    /// Metres from the head to the windows at most, and from where they should be to where they are before
    /// they follow.
    static constexpr float UI_FAR = 3, DISTANCE = 2;

    // --- Settings of the boot scene

    /// Stands before the user in a headset.
    engine::Ref<engine::Transform> VRTrans;
    /// Holds the windows: on the screen, or in a headset below VRTrans.
    engine::Ref<engine::Transform> MobileTrans;

    /// On top of the stack. One that is in it already keeps its place there.
    void Open(engine::Transform* window);
    void Open(engine::SceneObject* window);
    /// Without a place in the stack. One that hides nothing lies over all that is opened later, too.
    void Open(engine::Transform* window, bool isHideShowingUI);
    /// The one below comes back when this one was in front.
    void HideWindow(engine::Transform* window);
    void Close(engine::SceneObject* window);
    /// Leaves the stack as it is.
    void HideWindowOnly(engine::Transform* window);
    void CloseAll();
    size_t WindowCount();
    /// Something lies over the stack.
    bool HasNotice();

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(VaskUI, (VR::Singleton2<VaskUI>), (VRTrans, MobileTrans), (), ())

private:
    using Window = engine::Ref<engine::Transform>;

    void OnOpen(const engine::Message& message);
    void OnClose(const engine::Message& message);
    void StandInWorld(engine::SceneObject& screen);
    /// Wherever that is by now.
    void PlaceBeforeHead();
    void Show(engine::Transform& window);
    /// Forgets those that were destroyed.
    std::vector<Window>& Windows();
    /// Forgets those that were destroyed or went elsewhere.
    std::vector<Window>& Over();

    Window _root, m_currentWindow;
    std::vector<Window> m_Windows;
    /// Those that lie over the stack.
    std::vector<Window> m_over;
    /// Where the views of a space were in the last frame.
    engine::Vector3 m_views;
};

}  // namespace Telvo::Vask::Internal::UI
