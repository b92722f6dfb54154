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

Maybe<engine::Camera> HeadCameraOf(const PlayerInit& rig) {
    const auto head = rig.GetHead();
    return head ? head->GetComponent<engine::Camera>() : nullptr;
}

/// Returns the camera of an eye, for a StereoView. Adds it if there is none.
engine::Camera* EyeCamera(SceneObject& eye) {
    engine::Camera* camera = eye.GetOrAddComponent<engine::Camera>();
    // The StereoView draws this eye's view. An enabled camera would draw it once more.
    camera->SetEnabled(false);
    return camera;
}

}  // namespace

Maybe<Player> PlayerInit::GetPlayer() const { return GetComponent<Player>(); }
Maybe<SceneObject> PlayerInit::GetInterlining() const { return Owner().Find("Interlining"); }
Maybe<SceneObject> PlayerInit::GetHead() const { return ChildOf(GetInterlining(), "Head"); }
Maybe<SceneObject> PlayerInit::GetLeftEye() const { return ChildOf(GetHead(), "LeftEye"); }
Maybe<SceneObject> PlayerInit::GetRightEye() const { return ChildOf(GetHead(), "RightEye"); }

Maybe<HeadController> PlayerInit::GetHeadController() const {
    const auto head = GetHead();
    return head ? head->GetComponentBelow<HeadController>(/*withInactive=*/true) : nullptr;
}
Maybe<MotionController> PlayerInit::GetMotionController() const {
    const auto interlining = GetInterlining();
    return interlining ? interlining->GetComponentBelow<MotionController>(/*withInactive=*/true) : nullptr;
}
std::vector<Hand*> PlayerInit::GetHands() const {
    return Owner().GetComponentsBelow<Hand>(/*withInactive=*/true);
}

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
    // Add what no scene contains: a marker in each hand, and an input controller, which reads no buttons yet.
    InputSDKCreator::Init(GetPlayer(), interlining, GetHead(), GetLeftEye(), GetRightEye(), head, motion,
                          GetHands(), GetHand(Teleport::GazeType::LeftHand),
                          GetHand(Teleport::GazeType::RightHand), GetInputManager());
    if (!Utility::App::IsVR()) return;

    // With a headset, read the buttons of the hand controllers.
    InputSDKCreator::AddInputController<InputController_KeyName>(head, motion, interlining);
    // Without a window, draw the views of both eyes, for screenshots. A window shows only one eye's view.
    if (engine::Settings::Get().headless) ShowBothEyes();
    // Field of view in degrees. It's wider than on a screen, since a headset's lenses show more.
    constexpr float HeadsetFieldOfView = 75;
    const auto camera = HeadCameraOf(*this);
    if (camera) camera->fieldOfView = HeadsetFieldOfView;
}

/// Makes the head's camera draw the views of both eyes side by side.
void PlayerInit::ShowBothEyes() {
    const auto camera = HeadCameraOf(*this);
    const auto leftEye = GetLeftEye();
    const auto rightEye = GetRightEye();
    if (!camera || !leftEye || !rightEye) return;

    const auto view = camera->Owner().AddComponent<engine::StereoView>();
    view->left = EyeCamera(*leftEye);
    view->right = EyeCamera(*rightEye);
}

}  // namespace Telvo::APPFramework::InputSDK
