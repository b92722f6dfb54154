#include "client/player/SelfPlayerBinder_VR.h"

#include <algorithm>

#include "client/core/GlobalData.h"
#include "client/player/control/KeepChildTransform.h"
#include "client/player/rig/InputSDKCreator.h"
#include "client/player/rig/Player.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"
#include "engine/render/animation/Animator.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::InputSDK::Hand;
using APPFramework::InputSDK::InputSDKCreator;
using APPFramework::InputSDK::MotionController;
using APPFramework::InputSDK::Player;
using engine::SceneObject;
using engine::Vector3;

namespace {

/// Below these a sway is none: metres squared, and the likeness of two rotations.
constexpr float SmallestMove = 1e-10f, SmallestTurn = 0.999999f;
/// Metres from the eyes to where the own body begins.
constexpr float NearestPart = 0.08f;

/// The eyes would look at these parts from inside; the own shadow has them all the same. All others are to be
/// seen, however near.
void Hide(SceneObject* part, const SceneObject& rig) {
    const int layer = engine::layers::ByName("SelfHead");
    if (part) part->Walk(true, [layer](SceneObject& object) { object.SetLayer(layer); });
    for (engine::Camera* eye : rig.GetComponentsBelow<engine::Camera>(true)) {
        eye->shadowMask |= engine::layers::Mask(layer);
        eye->nearPlane = std::min(eye->nearPlane, NearestPart);
    }
}

void Follow(const engine::Ref<engine::Transform>& anchor, engine::Transform* leader) {
    if (anchor && leader) InputSDKCreator::SetParentAndResetTransform(anchor.Get(), leader);
}

}  // namespace

void SelfPlayerBinder_VR::OnEnabled() {
    lastWorldPosition = Transform().Position();
    lastWorldRotation = Transform().Rotation();
    m_poses = StartTask(UpdatePoses());
}

void SelfPlayerBinder_VR::OnDisabled() { m_poses.Stop(); }

void SelfPlayerBinder_VR::OnStarted() {
    Me = GlobalData::Instance().Me;
    const auto rig = GetComponent<Player>();
    MotionCtrl = Owner().GetComponentBelow<MotionController>(true);
    if (!rig || !Me || !Me->Avatar) return;
    avatar = Me->Avatar;
    SceneObject& figure = avatar->Owner();
    InputSDKCreator::SetParentAndResetTransform(&figure.Transform(), &Transform());
    for (auto* skin : figure.GetComponentsBelow<engine::SkinnedMeshRenderer>(true))
        skin->SetUpdateWhenOffScreen(true);
    if (const auto animator = figure.GetComponentBelow<engine::Animator>())
        animator->SetParameter("Handle", 1);
    AvatarIK = figure.GetComponent<BodyIK>();

    const auto transformOf = [](const engine::Ref<Hand>& hand) {
        return hand ? &hand->Transform() : nullptr;
    };
    Follow(avatar->HeadAnchor, rig->hmdTransform());
    if (MotionCtrl) Follow(avatar->LeftHandAnchor, transformOf(MotionCtrl->LeftHand));
    if (MotionCtrl) Follow(avatar->RightHandAnchor, transformOf(MotionCtrl->RightHand));
    Hide(avatar->headObject.Get(), Owner());
    Hide(avatar->hairObject.Get(), Owner());
    avatar->OnBindSelf.Raise();
}

void SelfPlayerBinder_VR::OnFrame() {
    const Vector3 head =
        avatar && avatar->HeadAnchor ? avatar->HeadAnchor->Position() : Transform().Position();
    const Vector3 position = Transform().Position(), way = position - lastWorldPosition;
    if (way.SquaredLength() >= SmallestMove) {
        needSendMove = true;
        // A rig that only follows its user leaves the head where it is: those steps are the user's own.
        const bool carries = Distance(head, m_head + way) <= Distance(head, m_head);
        if (AvatarIK && carries) AvatarIK->AddPlatformMotion({way, {}, position});
        lastWorldPosition = position;
    }
    m_head = head;
    const engine::Quaternion rotation = Transform().Rotation();
    if (Dot(rotation, lastWorldRotation) <= SmallestTurn) {
        needSendMove = true;
        lastWorldRotation = rotation;
    }
}

engine::Task<> SelfPlayerBinder_VR::UpdatePoses() {
    while (true) {
        co_await engine::Seconds(UpdatePoseInterval);
        UpdatePose();
    }
}

/// Who walks about or turns in the room takes the rig along, and the view stays as it is: others see the
/// rig's place and facing, not the head's.
void SelfPlayerBinder_VR::TakeRigAlong() const {
    /// Metres, and degrees: less is a sway, or a look aside.
    constexpr float Step = 0.3f, Turn = 35;
    const auto rig = GetComponent<Player>();
    if (!rig || !rig->trackingInterliningTransform || rig->IsTeleporting() || rig->IsRotating()) return;
    engine::Transform& origin = Transform();
    const Vector3 feet = rig->feetPositionGuess(), facing = rig->bodyDirectionGuess();
    // Whoever looks straight down faces nowhere.
    if (facing == Vector3()) return;
    if (Distance(feet, origin.Position()) < Step && Angle(facing, origin.Forward()) < Turn) return;
    const KeepChildTransform room(rig->trackingInterliningTransform.Get());
    origin.SetPositionAndRotation(feet, engine::Quaternion::LookRotation(facing, origin.Up()));
}

void SelfPlayerBinder_VR::UpdatePose() {
    TakeRigAlong();
    if (std::exchange(needSendMove, false) && Me) {
        Me->CurrentDirection = lastWorldRotation.EulerAngles();
        Me->SendStartMove(lastWorldPosition, EWalkAction::None);
        Me->CurrentPosition = lastWorldPosition;
    }
    if (avatar) avatar->SendPose();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
