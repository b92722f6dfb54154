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

/// The rig counts as moved if the squared distance to its last position is at least `SmallestSquaredMove`, in
/// square metres. It counts as turned if the dot product of its last and its current rotation is at most
/// `DotOfSmallestTurn`. The dot product of equal rotations is 1.
constexpr float SmallestSquaredMove = 1e-10f, DotOfSmallestTurn = 0.999999f;
/// Distance from the eyes to the nearest visible part of the user's own body, in metres.
constexpr float NearestPart = 0.08f;
/// The layer of the body's parts that the user's own cameras don't draw.
constexpr const char* HiddenLayer = "SelfHead";

/// Hides a part of the user's own avatar, such as its head, from the user's cameras, which would see it from
/// inside. `part` may be null.
void HideFromUser(SceneObject* part) {
    if (!part) return;
    const int layer = engine::layers::ByName(HiddenLayer);
    part->Walk(/*withInactive=*/true, [layer](SceneObject& object) { object.SetLayer(layer); });
}

/// Sets up the user's cameras for the view of the user's own body: its hidden head still casts a shadow, and
/// the near plane is so close that it doesn't cut off the visible parts.
void PrepareCamerasForOwnBody(const SceneObject& rig) {
    for (engine::Camera* camera : rig.GetComponentsBelow<engine::Camera>(/*withInactive=*/true)) {
        camera->shadowMask |= engine::layers::Mask(HiddenLayer);
        camera->nearPlane = std::min(camera->nearPlane, NearestPart);
    }
}

/// Makes one of the avatar's anchors, for head or hand, follow a tracked part of the rig. Either may be null.
void AttachTo(const engine::Ref<engine::Transform>& anchor, engine::Transform* tracked) {
    if (anchor && tracked) InputSDKCreator::SetParentAndResetTransform(anchor.Get(), tracked);
}

engine::Transform* HandTransform(const engine::Ref<Hand>& hand) {
    return hand ? &hand->Transform() : nullptr;
}

}  // namespace

void SelfPlayerBinder_VR::OnEnabled() {
    m_lastPosition = Transform().Position();
    m_lastRotation = Transform().Rotation();
    m_poseTask = StartTask(UpdatePoses());
}

void SelfPlayerBinder_VR::OnDisabled() { m_poseTask.Stop(); }

void SelfPlayerBinder_VR::OnStarted() {
    Me = GlobalData::Instance().Me;
    const auto rig = GetComponent<Player>();
    m_hands = Owner().GetComponentBelow<MotionController>(/*withInactive=*/true);
    if (!rig || !Me || !Me->Avatar) return;

    avatar = Me->Avatar;
    AttachAvatar(*rig);
    // The user looks out of the avatar's head, and would see it from inside.
    HideFromUser(avatar->headObject.Get());
    HideFromUser(avatar->hairObject.Get());
    PrepareCamerasForOwnBody(Owner());
    // Report that the avatar now follows the rig.
    avatar->OnBindSelf.Raise();
}

/// Puts the avatar into the rig, and makes its head and hands follow the headset and the controllers.
void SelfPlayerBinder_VR::AttachAvatar(const Player& rig) {
    SceneObject& figure = avatar->Owner();
    InputSDKCreator::SetParentAndResetTransform(&figure.Transform(), &Transform());
    // Enlarge the bounds of the meshes. Otherwise a mesh could disappear when bones move it out of them.
    for (auto* skin : figure.GetComponentsBelow<engine::SkinnedMeshRenderer>(/*withInactive=*/true))
        skin->SetUpdateWhenOffScreen(true);
    if (const auto animator = figure.GetComponentBelow<engine::Animator>())
        animator->SetParameter("Handle", 1);
    AvatarIK = figure.GetComponent<BodyIK>();

    AttachTo(avatar->HeadAnchor, rig.hmdTransform());
    if (m_hands) {
        AttachTo(avatar->LeftHandAnchor, HandTransform(m_hands->LeftHand));
        AttachTo(avatar->RightHandAnchor, HandTransform(m_hands->RightHand));
    }
}

void SelfPlayerBinder_VR::OnFrame() {
    CheckMove();
    CheckTurn();
}

/// Notes whether the rig has moved since the last frame. Also tells the avatar if something carries the user.
void SelfPlayerBinder_VR::CheckMove() {
    const Vector3 position = Transform().Position();
    const bool hasHead = avatar && avatar->HeadAnchor;
    const Vector3 head = hasHead ? avatar->HeadAnchor->Position() : position;

    const Vector3 movement = position - m_lastPosition;
    const bool hasMoved = movement.SquaredLength() >= SmallestSquaredMove;
    if (hasMoved) {
        m_hasUnsentMove = true;
        // A vehicle moves the head together with the rig. MoveRigToUser() moves only the rig, to the feet of
        // a user who has walked: the head stays in place.
        const Vector3 headIfCarried = m_lastHeadPosition + movement;
        const bool isCarried = Distance(head, headIfCarried) <= Distance(head, m_lastHeadPosition);
        if (AvatarIK && isCarried)
            AvatarIK->AddPlatformMotion({.way = movement, .turn = {}, .pivot = position});
        m_lastPosition = position;
    }
    m_lastHeadPosition = head;
}

/// Notes whether the rig has turned since the last frame.
void SelfPlayerBinder_VR::CheckTurn() {
    const engine::Quaternion rotation = Transform().Rotation();
    // The more two rotations differ, the smaller is their dot product.
    const bool hasTurned = Dot(rotation, m_lastRotation) <= DotOfSmallestTurn;
    if (!hasTurned) return;
    m_hasUnsentMove = true;
    m_lastRotation = rotation;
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
    // The rig follows the user after a move of `StepMetres` or a turn of `TurnDegrees`. Less than that is
    // only swaying or looking aside.
    constexpr float StepMetres = 0.3f, TurnDegrees = 35;
    const auto rig = GetComponent<Player>();
    if (!rig || !rig->trackingInterliningTransform) return;
    if (rig->IsTeleporting() || rig->IsRotating()) return;

    engine::Transform& origin = Transform();
    const Vector3 feet = rig->feetPositionGuess();
    const Vector3 facing = rig->bodyDirectionGuess();
    // Leave the rig as it is while the user looks straight up or down: the body's direction is unknown then.
    if (facing == Vector3()) return;
    const bool isInPlace = Distance(feet, origin.Position()) < StepMetres;
    if (isInPlace && Angle(facing, origin.Forward()) < TurnDegrees) return;

    // Head and hands are below this transform. They stay where they are while the rig moves.
    const KeepChildTransform keepTrackedPoses(rig->trackingInterliningTransform.Get());
    origin.SetPositionAndRotation(feet, engine::Quaternion::LookRotation(facing, origin.Up()));
}

void SelfPlayerBinder_VR::UpdatePose() {
    MoveRigToUser();

    const bool sendsMove = m_hasUnsentMove && Me;
    m_hasUnsentMove = false;
    if (sendsMove) {
        Me->CurrentDirection = m_lastRotation.EulerAngles();
        // The message also contains the former position, so update it only afterwards.
        Me->SendStartMove(m_lastPosition, EWalkAction::None);
        Me->CurrentPosition = m_lastPosition;
    }

    if (avatar) avatar->SendPose();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
