#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "client/entrance/loading/ILoadingService.h"
#include "client/player/rig/Hand.h"
#include "engine/scene/Task.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::Loading {

/// Dialogs that the user can answer while a loading screen is open. In a headset, the cameras then draw only
/// the loading layer, so dialogs and hands have to be moved to that layer.
class Utils {
public:
    using Action = std::function<void()>;
    using OnCreate = std::function<void(engine::SceneObject& window)>;
    using Layers = std::map<engine::Ref<engine::SceneObject>, int>;

    /// Returns the loading service; null if none is registered.
    static std::shared_ptr<ILoadingService> Service();

    // The next two functions open a dialog as soon as its template has loaded, and then call `onCreate`. The
    // dialog closes when the user presses a button. `layer`: the object layer for the whole dialog, which
    // decides which cameras draw it; -1 keeps the layers that the dialog's template sets.

    static void ShowOneChooseWindow(const std::string& title, const std::string& text,
                                    const std::string& button, Action onPress, int layer, OnCreate onCreate);
    static void ShowTwoChooseWindow(const std::string& title, const std::string& text,
                                    const std::string& cancel, Action onCancel, const std::string& confirm,
                                    Action onConfirm, int layer, OnCreate onCreate);
    /// Shows a message on top of `view`, which may also be one of the windows in VaskUI. Does nothing if
    /// another notice is already open.
    static void ShowNotice(const engine::Component& view, const std::string& title, const std::string& text,
                           const std::string& confirm);
    /// Closes the message of ShowNotice(), or keeps it from opening if it's still loading. Call this before
    /// you ask the user a question about the same problem.
    static void CloseNotice();
    /// Closes and destroys a window. Does nothing if it's null.
    static void DestroyUI(engine::SceneObject* window);
    /// Returns whether the current input mode lets the user press buttons.
    static bool CanInput();

    /// Sets the layer of an object and of everything below it. If `before` isn't null, stores the previous
    /// layers there.
    static void SetLayer(engine::SceneObject& object, int layer, Layers* before = nullptr);
    /// Restores layers that SetLayer() has stored. Objects without an entry in `before` keep their layer.
    static void RecoverLayer(engine::SceneObject& object, const Layers& before);
    static void Stop(engine::TaskHandle& task);

    /// Moves the hands of a headset's user to another layer, and back.
    class HandLayerMgr {
    public:
        /// Returns the current layer of the hands; -1 if there are none.
        int VRHandLayer() const;
        /// Returns the value that restores the previous layers of the hands when it's passed to
        /// SetVRHandlayer(). This is always -1.
        int VROriHandLayer() const { return FormerLayers; }
        void SetVRHandlayer(int layer);

    private:
        using Hand = engine::Maybe<APPFramework::InputSDK::Hand>;
        static Hand VRLeftHand();
        static Hand VRRightHand();
        static void MoveHand(Hand hand, int layer, Layers& before);

        static constexpr int FormerLayers = -1;
        int m_layer = -1;
        Layers m_formerLeftLayers, m_formerRightLayers;
    };
    static HandLayerMgr handLayerMgr;

private:
    struct Dialog;
    static void Open(const Dialog& dialog);
    static void Create(const Dialog& dialog, const engine::Template& source);
    static void ActAndClose(const engine::Ref<engine::SceneObject>& window, bool isEntryWindow,
                            const Action& action);
};

/// The next two functions show or hide an object. They do nothing if it's null.
inline void Show(const engine::Ref<engine::SceneObject>& object, bool shown) {
    if (object) object->SetActive(shown);
}
inline void Show(const engine::Ref<engine::ui::TextGraphic>& text, bool shown) {
    if (text) text->Owner().SetActive(shown);
}

}  // namespace Telvo::Zuzi::QEL::Loading
