#pragma once

#include "client/world/records/ObjectRecords.h"
#include "client/world/records/PossessionRecords.h"
#include "client/world/records/WorldRecords.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// A player as the world server last described it: the own one, or one near it.
///
/// The replica keeps one object for each player for as long as it is near and feeds it every newer
/// description; the object takes over what changed and tells its listeners, one event for each kind of
/// change. They hear it while it happens, so what comes later in the order below isn't there yet. Made with
/// std::make_shared. Main thread only.
struct PlayerInfo : CharInfo, std::enable_shared_from_this<PlayerInfo> {
    template <typename... Args>
    using Event = engine::Event<Args...>;

    Event<std::optional<uint64_t> /*seat*/> OnSitNoChanged;
    /// Name, gender, icon or outfit.
    Event<const std::shared_ptr<PlayerInfo>&> OnAttributeChanged;
    Event<const std::string& /*transfiguration*/> OnTransfigurationChanged;
    Event<const std::string& /*basicState*/> OnBasicstateChanged;
    Event<const std::string& /*animation*/> OnDefaultAnimationChanged;
    Event<const std::string& /*animation*/> OnAnimationChanged;
    Event<const std::string& /*animationId*/, const std::string& /*AnimationStartTime*/>
        OnPlayingAnimationChanged;
    Event<uint32_t /*faceModeId*/, uint32_t /*facesVersion*/, const std::string& /*facesToken*/,
          const std::string& /*surfaceEx*/>
        OnFaceChanged;
    /// Raised for every pose that arrives, the same one too.
    Event<int32_t /*partid*/, const std::shared_ptr<TransformInfo>&> OnBodyChanged;
    /// Without a vehicle when the player left it.
    Event<bool /*isBindVehicle*/, const std::shared_ptr<VehicleBindInfo>&> OnBindStatusChanged;
    Event<const std::shared_ptr<PlayerMoveData>&> OnMove;
    // These come whenever their data does.
    Event<const CurrencyMap&> OnCurrencyChanged;
    Event<const std::shared_ptr<Defines::PackItems>&> OnPackageChanged;
    Event<const std::shared_ptr<Defines::Task>&> OnTaskChanged;
    Event<const std::shared_ptr<Defines::Activity>&> OnActivityChanged;
    Event<const std::string& /*gears*/> OnGearsChanged;
    Event<const std::shared_ptr<Defines::RoleConfigs>&> OnRoleConfigChanged;
    /// A command of the server for this player.
    Event<const std::string& /*cmd*/> OnReceiveInteractionUpd;

    std::string HeadIcon;
    /// The account.
    std::optional<uint64_t> UserId;
    /// 0 VR headset, 1 phone, 2 PC.
    std::optional<uint32_t> CliType;
    std::optional<uint32_t> FaceModeId;
    std::string Equipment;
    std::optional<uint32_t> FacesVersion;
    std::string FacesToken;
    std::optional<uint64_t> AppealNO;
    /// The seat it sits on.
    std::optional<uint64_t> SitNO;
    std::shared_ptr<Defines::RoleConfigs> RoleConfigs;
    /// The avatar it has changed into and that avatar's parameter, with a blank between.
    std::string Transfiguration;
    std::string Basicstate;
    std::string PlayerAllGears;
    std::shared_ptr<Defines::Activity> Activity;
    std::shared_ptr<Defines::PackItems> PackItems;
    CurrencyMap Currency;
    std::shared_ptr<Defines::Task> Task;
    std::string DefaultAvatarAnimation;
    std::string AvatarAnimation;
    std::string PlayingAnimationId;
    std::string PlayingAnimationTime;
    // The player's own copy of a space.
    uint64_t SelfSpaceId = 0;
    uint64_t SelfCopyId = 0;
    std::string SelfCopyName;
    std::string SurfaceEx;

    /// Takes over what `msgPlayer` brings and raises the events of what changed. An absent or empty value
    /// erases nothing; only a variable that is named as removed does.
    void ReceivePlayerChanged(const PlayerInfo& msgPlayer);
    /// Becomes like `msgPlayer`, without events.
    void UpdateAllFileds(const PlayerInfo& msgPlayer);

    /// Raises a move; with `updateTransInfo` the player then stands at its end.
    void ReceivePlayerWalk(engine::Vector3 dirction, engine::Vector3 startPos, engine::Vector3 endPos,
                           EWalkAction walkAction, bool updateTransInfo);
    /// The same relative to the player's vehicle; where it stands in the space doesn't change.
    void ReceivePlayerRelativeWalk(engine::Vector3 dirction, engine::Vector3 startPos, engine::Vector3 endPos,
                                   EWalkAction walkAction);
    void ReceiveBodyChange(int32_t bodyPart, std::shared_ptr<TransformInfo> transformInfo);
    void ReceiveInteractionUpd(const std::string& cmd);

    /// What a variable set says of a shape change, in the form of Transfiguration; none when it says nothing.
    static std::optional<std::string> ReadTransfiguration(const VarPool& pool);
    /// The text of a variable of `mapInfo`, empty when it has none. Sets `changeFlag` when that is news to
    /// one who knows `curValue`, and never clears it.
    static std::string CheckNetMsgVar(const MapObjectInfo& mapInfo, std::string_view key,
                                      const std::string& curValue, bool& changeFlag);
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
