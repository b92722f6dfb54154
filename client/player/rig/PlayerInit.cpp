#include "client/player/rig/PlayerInit.h"

#include "client/framework/App.h"
#include "client/player/rig/InputController_KeyName.h"
#include "client/player/rig/InputSDKCreator.h"
#include "engine/base/Settings.h"
#include "engine/render/StereoView.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Maybe;
using engine::SceneObject;

namespace {

Maybe<SceneObject> ChildOf(Maybe<SceneObject> parent, const char* name) {
    return parent ? parent->Find(name) : nullptr;
}

}  // namespace

Maybe<Player> PlayerInit::GetPlayer() const { return GetComponent<Player>(); }
Maybe<SceneObject> PlayerInit::GetInterlining() const { return Owner().Find("Interlining"); }
Maybe<SceneObject> PlayerInit::GetHead() const { return ChildOf(GetInterlining(), "Head"); }
Maybe<SceneObject> PlayerInit::GetLeftEye() const { return ChildOf(GetHead(), "LeftEye"); }
Maybe<SceneObject> PlayerInit::GetRightEye() const { return ChildOf(GetHead(), "RightEye"); }

Maybe<HeadController> PlayerInit::GetHeadController() const {
    const auto head = GetHead();
    return head ? head->GetComponentBelow<HeadController>(true) : nullptr;
}
Maybe<MotionController> PlayerInit::GetMotionController() const {
    const auto interlining = GetInterlining();
    return interlining ? interlining->GetComponentBelow<MotionController>(true) : nullptr;
}
std::vector<Hand*> PlayerInit::GetHands() const { return Owner().GetComponentsBelow<Hand>(true); }

Maybe<Hand> PlayerInit::GetHand(Teleport::GazeType gazeType) const {
    for (Hand* hand : GetHands()) {
        if (hand->gazeType == gazeType) return hand;
    }
    return nullptr;
}

Maybe<InputManager> PlayerInit::GetInputManager() const { return Owner().GetComponentBelow<InputManager>(); }

void PlayerInit::OnCreated() {
    const auto interlining = GetInterlining();
    const auto head = GetHeadController();
    const auto motion = GetMotionController();
    InputSDKCreator::Init(GetPlayer(), interlining, GetHead(), GetLeftEye(), GetRightEye(), head, motion,
                          GetHands(), GetHand(Teleport::GazeType::LeftHand),
                          GetHand(Teleport::GazeType::RightHand), GetInputManager());
    if (!Utility::App::IsVR()) return;
    // With a headset, read the buttons of the hand controllers, by name, instead of the keyboard.
    InputSDKCreator::AddInputController<InputController_KeyName>(head, motion, interlining);
    // Without a window, draw the views of both eyes, for screenshots. A window shows only one eye's view.
    if (engine::Settings::Get().headless) ShowBothEyes();
    /// Field of view in degrees. It's wider than on a screen, since a headset's lenses show more.
    constexpr float Wide = 75;
    if (const auto eyes = GetHead() ? GetHead()->GetComponent<engine::Camera>() : nullptr)
        eyes->fieldOfView = Wide;
}

void PlayerInit::ShowBothEyes() {
    const auto camera = GetHead() ? GetHead()->GetComponent<engine::Camera>() : nullptr;
    if (!camera || !GetLeftEye() || !GetRightEye()) return;
    const auto view = camera->Owner().AddComponent<engine::StereoView>();
    for (auto [eye, slot] : {std::pair(GetLeftEye(), &view->left), std::pair(GetRightEye(), &view->right)}) {
        *slot = eye->GetOrAddComponent<engine::Camera>();
        (*slot)->SetEnabled(false);
    }
}

}  // namespace Telvo::APPFramework::InputSDK
