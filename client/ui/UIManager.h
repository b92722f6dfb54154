#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/framework/modules/XRBehaviour.h"
#include "client/ui/BaseUI.h"

namespace engine::ui {
class Canvas;
}

namespace Telvo::Zuzi::QEL::UI {

using Protocol::BaseUI;

class HeadTopManager;

/// The UI root: opens, stacks and closes every 2D view of a space.
///
///     UIManager::Instance()->OpenWindow("UI/Friends.prefab", {});   // loaded on first use, then kept
///     UIManager::Instance()->Open(object);                          // whoever made the object owns it
///
/// The boot scene has it, with a container for each layer. In a headset it places the UI before the user.
/// The entry windows before the first space are VaskUI's.
class UIManager : public VR::Singleton2<UIManager>, public APPFramework::Utility::IUIEventListener {
public:
    using ViewCallback = std::function<void(BaseUI&)>;

    // --- Opening and closing

    /// Nothing happens without an object, or for one that is no view.
    void Open(engine::SceneObject* go);
    void Open(BaseUI& ui);
    void Close(engine::SceneObject* go);
    void Close(BaseUI& ui);

    /// The name-tag manager; none before the root was created.
    engine::Maybe<HeadTopManager> HeadTop() const;
};

}  // namespace Telvo::Zuzi::QEL::UI
