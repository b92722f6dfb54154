#pragma once

#include <map>
#include <unordered_map>

#include "client/core/objects/AvatarAnimation.h"
#include "client/core/objects/NetworkObject.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The avatar of the local player or of another player. Its scene object shows the body. The anchors for the
/// head and hands are directly below that object.
///
/// When a NetworkPlayer needs an avatar, the downloaded session module creates it. The NetworkPlayer then
/// moves the avatar and finally destroys it. The face and the outfit are created by the code that sets the
/// hooks below.
class NetworkAvatar : public NetworkObject {
public:
    using PlayerRecord = std::shared_ptr<Defines::PlayerInfo>;

    /// Seconds that a hand takes to move to a new pose from the server.
    static constexpr float TweenDuration = 0.5f;

    // --- Hooks for the code that creates the avatar's look

    Hook<const PlayerRecord&> OnReceivePlayerInfo;
    Hook<uint64_t /*seat*/> OnReceivePlayerSitNO;
    Hook<const PlayerRecord&, uint32_t /*faceModeId*/, uint32_t /*facesVersion*/,
         const std::string& /*facesToken*/, const std::string& /*surfaceEx*/>
        OnChangePlayerFaceData;
    Hook<const std::string& /*faces*/> OnReceivePlayerFaceData;
    Hook<const std::string& /*state*/> OnReceivePlayerStateData;
    /// Called when the player has transformed into another character, or back.
    Hook<const PlayerRecord&> OnReceiveNewAvatar;
    engine::Event<bool /*isJumping*/> OnJumpEvent;

    // --- Set by the code or the template that makes the avatar

    engine::Ref<engine::Transform> emojiPos;
    engine::Ref<engine::Transform> HeadAnchor, LeftHandAnchor, RightHandAnchor;
    engine::Ref<engine::SceneObject> headObject, hairObject;
    engine::Ref<engine::Animator> modelAnim;
    float speedFactor = DefaultSpeedFactor;

    // --- Walking. Player binders (client/player) call StartMove(), StopMove() and StartMoveSpeed().
    // Other code can attach handlers to the events, for example to play animations.

    engine::Event<float /*speed*/> OnStartMoveSpeed;
    engine::Event<> OnStartMove, OnStopMove;
    /// Raised when the local player's avatar has been attached to the camera rig, so that its anchors follow
    /// the headset and the controllers.
    engine::Event<> OnBindSelf;

    /// Whether the face has changed and must be created again.
    bool OnFaceChanged = true;
    bool IsSelf = false;
    std::string name;
    /// Copy of the server's data about the player, with only the fields that the avatar needs.
    Defines::PlayerInfo PlayerInfomation;

    void StartMove();
    void StopMove();
    void StartMoveSpeed(float speed);
    /// Returns true while the avatar stands, walks or runs; false in all other states, such as sitting down.
    bool CanMove();
    /// Returns the object that tells what the avatar is doing.
    AvatarAnimation& Animation();
    /// Call this after changing `modelAnim`, so that Animation() uses the new animator.
    void RenewAnimation();

    Defines::EWalkAction WalkAction() const { return m_walkAction; }
    /// Stores the action. JumpStart also starts a jump, and JumpStop ends it.
    void SetWalkAction(Defines::EWalkAction value);
    /// Does the same as SetWalkAction(), for avatars of other players.
    void SetNetPlayerWalkAction(Defines::EWalkAction value) { SetWalkAction(value); }
    /// Stores the action without starting or ending a jump.
    void StoreWalkAction(Defines::EWalkAction value) { m_walkAction = value; }
    void StartJump();
    void StopJump();
    bool IsJumping() const { return m_isJumping; }
    void SetIsJumping(bool value) { m_isJumping = value; }

    // --- Updates from the server

    void UpdatePlayerInfo(const PlayerRecord& info);
    virtual void ReceivePlaySitNO(std::optional<uint64_t> seat);
    virtual void ReceivePlayerInfo(const PlayerRecord& data);
    /// Stores new face data, and passes it to the hook, which creates the face. Only downloaded modules call
    /// this.
    virtual void ChangePlayerFaceData(const PlayerRecord& info, uint32_t faceModeId, uint32_t facesVersion,
                                      const std::string& facesToken, const std::string& surfaceEx);
    virtual void ReceivePlayerFaceData(const std::string& faces);
    virtual void ReceivePlayerStateData(const std::string& state);
    /// Moves only the hands. NetworkPlayer moves the avatar as a whole.
    void ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp) override;
    /// Moves a hand smoothly to a pose relative to the avatar. Ignores other body parts.
    void ReceiveBodyChange(int32_t part, const std::shared_ptr<Defines::TransformInfo>& info);
    /// Returns the anchor of a hand; null for other body parts.
    engine::Transform* GetPartTransform(int32_t part) const;

    // --- Sending the local player's pose: only the parts that have moved relative to the avatar

    void SendPose();
    void CheckAndSendPose(int32_t partId, engine::Transform* target);
    void SendPoseChange(int32_t partId, engine::Vector3 position, engine::Vector3 direction);

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(NetworkAvatar, (NetworkObject),
                         (emojiPos, HeadAnchor, LeftHandAnchor, RightHandAnchor, headObject, hairObject,
                          modelAnim, speedFactor, OnStartMoveSpeed, OnStartMove, OnStopMove, OnBindSelf),
                         (), ())

private:
    static constexpr float DefaultSpeedFactor = 5;

    /// The pose of a body part relative to the avatar: position, and Euler angles in degrees.
    struct PosData {
        engine::Vector3 pos, rot;
        bool operator==(const PosData&) const = default;
    };

    std::optional<AvatarAnimation> m_animation;
    Defines::EWalkAction m_walkAction{};
    bool m_isJumping = false;
    /// The last pose that was sent, by the id of the body part.
    std::map<int32_t, PosData> LastPosDatas;
    /// The running movement of each hand, by its anchor.
    std::unordered_map<engine::Ref<engine::Transform>, engine::TweenHandle> BodyMoveSequeue;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
