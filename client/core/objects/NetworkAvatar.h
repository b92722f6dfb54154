#pragma once

#include <map>
#include <unordered_map>

#include "client/core/objects/AvatarAnimation.h"
#include "client/core/objects/NetworkObject.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// A player in the scene, the own one or another: the object whose body is seen, with anchors for head and
/// hands right under it.
///
/// Comes from an avatar template; the session module makes it when a NetworkPlayer asks for one, and that
/// player moves it and destroys it. The look (face, outfit, changed shape) is the business of those who set
/// the hooks.
class NetworkAvatar : public NetworkObject {
public:
    using PlayerRecord = std::shared_ptr<Defines::PlayerInfo>;

    /// How long a hand takes to a pose that arrived.
    static constexpr float TweenDuration = 0.5f;

    // --- Hooks of what makes the avatar's look

    Hook<const PlayerRecord&> OnReceivePlayerInfo;
    Hook<uint64_t /*seat*/> OnReceivePlayerSitNO;
    Hook<const PlayerRecord&, uint32_t /*faceModeId*/, uint32_t /*facesVersion*/,
         const std::string& /*facesToken*/, const std::string& /*surfaceEx*/>
        OnChangePlayerFaceData;
    Hook<const std::string& /*faces*/> OnReceivePlayerFaceData;
    Hook<const std::string& /*state*/> OnReceivePlayerStateData;
    /// It has changed into another shape.
    Hook<const PlayerRecord&> OnReceiveNewAvatar;
    engine::Event<bool /*isJumping*/> OnJumpEvent;

    // --- Set in the template

    engine::Ref<engine::Transform> emojiPos;
    engine::Ref<engine::Transform> HeadAnchor, LeftHandAnchor, RightHandAnchor;
    engine::Ref<engine::SceneObject> headObject, hairObject;
    engine::Ref<engine::Animator> modelAnim;
    float speedFactor = 5;

    // --- Its walk, as the binders see it. The template's own events may play animations.

    engine::Event<float /*speed*/> OnStartMoveSpeed;
    engine::Event<> OnStartMove, OnStopMove;
    /// The own avatar's anchors now follow the headset and the controllers.
    engine::Event<> OnBindSelf;

    /// The face must be made anew.
    bool OnFaceChanged = true;
    bool IsSelf = false;
    std::string name;
    /// The avatar's own copy of what it needs of the player's record.
    Defines::PlayerInfo PlayerInfomation;

    void StartMove();
    void StopMove();
    void StartMoveSpeed(float speed);
    /// Not while it sits, sits down or gets up.
    bool CanMove();
    AvatarAnimation& Animation();
    /// Another model walks from now on.
    void RenewAnimation();

    Defines::EWalkAction WalkAction() const { return m_walkAction; }
    /// Starts or ends a jump; None does neither.
    void SetWalkAction(Defines::EWalkAction value);
    /// The same, for other players.
    void SetNetPlayerWalkAction(Defines::EWalkAction value) { SetWalkAction(value); }
    /// Without starting or ending a jump.
    void StoreWalkAction(Defines::EWalkAction value) { m_walkAction = value; }
    void StartJump();
    void StopJump();
    bool IsJumping() const { return m_isJumping; }
    void SetIsJumping(bool value) { m_isJumping = value; }

    // --- What the world tells

    void UpdatePlayerInfo(const PlayerRecord& info);
    virtual void ReceivePlaySitNO(std::optional<uint64_t> seat);
    virtual void ReceivePlayerInfo(const PlayerRecord& data);
    virtual void ChangePlayerFaceData(const PlayerRecord& info, uint32_t faceModeId, uint32_t facesVersion,
                                      const std::string& facesToken, const std::string& surfaceEx);
    virtual void ReceivePlayerFaceData(const std::string& faces);
    virtual void ReceivePlayerStateData(const std::string& state);
    /// Moves hands only: where the whole avatar goes is NetworkPlayer's business.
    void ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp) override;
    /// `info` is relative to the avatar. Hands ease into their pose; other parts don't move.
    void ReceiveBodyChange(int32_t part, const std::shared_ptr<Defines::TransformInfo>& info);
    /// Of a hand; none for other parts.
    engine::Transform* GetPartTransform(int32_t part) const;

    // --- What the own player's binder sends: the parts that moved relative to the avatar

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
    struct PosData {
        engine::Vector3 pos, rot;
        bool operator==(const PosData&) const = default;
    };

    std::optional<AvatarAnimation> m_animation;
    Defines::EWalkAction m_walkAction{};
    bool m_isJumping = false;
    std::map<int32_t, PosData> LastPosDatas;
    std::unordered_map<engine::Ref<engine::Transform>, engine::TweenHandle> BodyMoveSequeue;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
