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

/// Dialogs that a user can answer while a loading screen is up, also in a headset, where the cameras see
/// nothing but the loading layer meanwhile.
class Utils {
public:
    using Action = std::function<void()>;
    using OnCreate = std::function<void(engine::SceneObject& window)>;
    using Layers = std::map<engine::Ref<engine::SceneObject>, int>;

    /// None when nobody provides it.
    static std::shared_ptr<ILoadingService> Service();

    // The window appears once its template is there, and goes with the first press. Layer -1 keeps the
    // template's layers.

    static void ShowOneChooseWindow(const std::string& title, const std::string& desc,
                                    const std::string& chooseDesc1, Action onChoose1, int layer,
                                    OnCreate onCreate);
    static void ShowTwoChooseWindow(const std::string& title, const std::string& desc,
                                    const std::string& chooseDesc1, Action onChoose1,
                                    const std::string& chooseDesc2, Action onChoose2, int layer,
                                    OnCreate onCreate);
    /// Something to be read, over a view that may stand among the entry windows. One that is open stays the
    /// only one.
    static void ShowNotice(const engine::Component& view, const std::string& title, const std::string& desc,
                           const std::string& confirm);
    /// For a question that says the same.
    static void CloseNotice();
    /// Takes a window away; harmless without one.
    static void DestroyUI(engine::SceneObject* window);
    /// The user can press something.
    static bool CanInput();

    /// Of an object and all below it. What they had goes into `before`.
    static void SetLayer(engine::SceneObject& object, int layer, Layers* before = nullptr);
    /// Those without an entry keep theirs.
    static void RecoverLayer(engine::SceneObject& object, const Layers& before);
    static void Stop(engine::TaskHandle& task);

    /// Puts the hands of a headset's user on another layer.
    class HandLayerMgr {
    public:
        /// Of the hands as they are; -1 without any.
        int VRHandLayer() const;
        /// Gives back the layers that the hands had before the last change.
        int VROriHandLayer() const { return oriHandLayer; }
        void SetVRHandlayer(int layer);

    private:
        using Hand = engine::Maybe<APPFramework::InputSDK::Hand>;
        static Hand VRLeftHand();
        static Hand VRRightHand();

        static constexpr int oriHandLayer = -1;
        int curHandLayer = -1;
        Layers oriVRLeftHandLayers, oriVRRightHandLayers;
    };
    static HandLayerMgr handLayerMgr;

private:
    struct Dialog;
    static void Open(const Dialog& dialog);
};

/// Harmless without one.
inline void Show(const engine::Ref<engine::SceneObject>& object, bool shown) {
    if (object) object->SetActive(shown);
}
inline void Show(const engine::Ref<engine::ui::TextGraphic>& text, bool shown) {
    if (text) text->Owner().SetActive(shown);
}

}  // namespace Telvo::Zuzi::QEL::Loading
