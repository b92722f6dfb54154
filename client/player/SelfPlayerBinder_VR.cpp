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

/// The rig counts as moved if the squared distance to its last position is at least `SmallestMove`, in square
/// metres. It counts as turned if the dot product of its last and its current rotation is at most
/// `SmallestTurn`.
constexpr float SmallestMove = 1e-10f, SmallestTurn = 0.999999f;
/// Distance from the eyes to the nearest visible part of the user's own body, in metres.
constexpr float NearestPart = 0.08f;

/// Hides a part of the user's own avatar, such as its head, from the user's cameras, which would see it from
/// inside. The part still casts a shadow. Also reduces the cameras' near plane, so that the visible parts of
/// the body aren't cut off.
void HideFromUser(SceneObject* part, const SceneObject& rig) {
    const int layer = engine::layers::ByName("SelfHead");
    if (part) part->Walk(true, [layer](SceneObject& object) { object.SetLayer(layer); });
    for (engine::Camera* eye : rig.GetComponentsBelow<engine::Camera>(true)) {
        eye->shadowMask |= engine::layers::Mask(layer);
        eye->nearPlane = std::min(eye->nearPlane, NearestPart);
    }
}

void AttachTo(const engine::Ref<engine::Transform>& anchor, engine::Transform* leader) {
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
    AttachTo(avatar->HeadAnchor, rig->hmdTransform());
    if (MotionCtrl) AttachTo(avatar->LeftHandAnchor, transformOf(MotionCtrl->LeftHand));
    if (MotionCtrl) AttachTo(avatar->RightHandAnchor, transformOf(MotionCtrl->RightHand));
    HideFromUser(avatar->headObject.Get(), Owner());
    HideFromUser(avatar->hairObject.Get(), Owner());
    avatar->OnBindSelf.Raise();
}

void SelfPlayerBinder_VR::OnFrame() {
    const Vector3 head =
        avatar && avatar->HeadAnchor ? avatar->HeadAnchor->Position() : Transform().Position();
    const Vector3 position = Transform().Position(), way = position - lastWorldPosition;
    if (way.SquaredLength() >= SmallestMove) {
        needSendMove = true;
        // If the head stays in place while the rig moves, MoveRigToUser() has only moved the rig to the
        // user's feet. If the head moves with the rig, the user is carried, for example by a vehicle.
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

/// Moves the rig to the user's feet if the user has taken real steps or turned around: other players see the
/// position and direction of the rig, not those of the head. The user's own view stays as it is.
void SelfPlayerBinder_VR::MoveRigToUser() const {
    /// The rig follows the user after a move of `Step` metres or a turn of `Turn` degrees. Less than that is
    /// only swaying or looking aside.
    constexpr float Step = 0.3f, Turn = 35;
    const auto rig = GetComponent<Player>();
    if (!rig || !rig->trackingInterliningTransform || rig->IsTeleporting() || rig->IsRotating()) return;
    engine::Transform& origin = Transform();
    const Vector3 feet = rig->feetPositionGuess(), facing = rig->bodyDirectionGuess();
    // Leave the rig as it is while the user looks straight up or down: the body's direction is unknown then.
    if (facing == Vector3()) return;
    if (Distance(feet, origin.Position()) < Step && Angle(facing, origin.Forward()) < Turn) return;
    const KeepChildTransform room(rig->trackingInterliningTransform.Get());
    origin.SetPositionAndRotation(feet, engine::Quaternion::LookRotation(facing, origin.Up()));
}

void SelfPlayerBinder_VR::UpdatePose() {
    MoveRigToUser();
    if (std::exchange(needSendMove, false) && Me) {
        Me->CurrentDirection = lastWorldRotation.EulerAngles();
        Me->SendStartMove(lastWorldPosition, EWalkAction::None);
        Me->CurrentPosition = lastWorldPosition;
    }
    if (avatar) avatar->SendPose();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
