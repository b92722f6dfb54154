#pragma once

#include "client/world/records/ObjectRecords.h"
#include "client/world/records/PossessionRecords.h"
#include "client/world/records/WorldRecords.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// The latest data from the server about a player: the local player, or another player nearby.
///
/// WorldContext keeps the same PlayerInfo for as long as the player is nearby, and merges each update from
/// the server into it. There is one event for each kind of change. Events are raised in the middle of an
/// update, so other members may still have their old values.
///
/// Create it with std::make_shared. Main thread only.
struct PlayerInfo : CharInfo, std::enable_shared_from_this<PlayerInfo> {
    template <typename... Args>
    using Event = engine::Event<Args...>;

    Event<std::optional<uint64_t> /*seat*/> OnSitNoChanged;
    /// Raised when the name, the gender, the head icon or the outfit has changed.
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
    /// Raised for each pose of a body part that the server sends, even if the pose hasn't changed.
    Event<int32_t /*partid*/, const std::shared_ptr<TransformInfo>&> OnBodyChanged;
    /// Raised when the player gets on or off a vehicle. The second argument is null if the player has got
    /// off.
    Event<bool /*isBindVehicle*/, const std::shared_ptr<VehicleBindInfo>&> OnBindStatusChanged;
    Event<const std::shared_ptr<PlayerMoveData>&> OnMove;
    // The next four events and OnRoleConfigChanged are raised whenever the server sends their data, even if
    // nothing has changed.
    Event<const CurrencyMap&> OnCurrencyChanged;
    Event<const std::shared_ptr<Defines::PackItems>&> OnPackageChanged;
    Event<const std::shared_ptr<Defines::Task>&> OnTaskChanged;
    Event<const std::shared_ptr<Defines::Activity>&> OnActivityChanged;
    Event<const std::string& /*gears*/> OnGearsChanged;
    Event<const std::shared_ptr<Defines::RoleConfigs>&> OnRoleConfigChanged;
    /// Raised when the server sends a command to this player.
    Event<const std::string& /*cmd*/> OnReceiveInteractionUpd;

    std::string HeadIcon;
    /// Id of the player's account.
    std::optional<uint64_t> UserId;
    /// The player's device: 0 VR headset, 1 phone, 2 PC.
    std::optional<uint32_t> CliType;
    std::optional<uint32_t> FaceModeId;
    std::string Equipment;
    std::optional<uint32_t> FacesVersion;
    std::string FacesToken;
    std::optional<uint64_t> AppealNO;
    /// Number of the seat that the player sits on.
    std::optional<uint64_t> SitNO;
    std::shared_ptr<Defines::RoleConfigs> RoleConfigs;
    /// Id and parameter of the avatar that the player has changed into, separated by a space. Empty if the
    /// player looks as usual.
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
    // The next three fields describe the player's personal copy of a space.
    uint64_t SelfSpaceId = 0;
    uint64_t SelfCopyId = 0;
    std::string SelfCopyName;
    std::string SurfaceEx;

    /// Merges an update into this record, and raises the events for what has changed. Most members keep their
    /// value if the update's value is empty or missing. UserId, Gender and ClientFunctions are exceptions:
    /// they are replaced even by empty values. If the vehicle is missing, the player has left it.
    /// Transfiguration, Basicstate and the animations are cleared if the update lists their variables as
    /// removed.
    void ReceivePlayerChanged(const PlayerInfo& msgPlayer);
    /// Replaces all data except CliType and EAction, even by empty values. `msgPlayer` is the complete record
    /// that the server sends when the user enters a space. Raises no events.
    void UpdateAllFileds(const PlayerInfo& msgPlayer);

    /// Tells the listeners of OnMove that the player moves. Afterwards, if `updateTransInfo` is true, stores
    /// the end of the move as the player's pose. Pass false if TransInfo has the new pose already.
    void ReceivePlayerWalk(engine::Vector3 direction, engine::Vector3 startPos, engine::Vector3 endPos,
                           EWalkAction walkAction, bool updateTransInfo);
    /// Raises OnMove for a move relative to the player's vehicle. TransInfo doesn't change.
    void ReceivePlayerRelativeWalk(engine::Vector3 direction, engine::Vector3 startPos,
                                   engine::Vector3 endPos, EWalkAction walkAction);
    void ReceiveBodyChange(int32_t bodyPart, std::shared_ptr<TransformInfo> transformInfo);
    void ReceiveInteractionUpd(const std::string& cmd);

    /// Returns the value for the field Transfiguration: id and parameter of the avatar that the player has
    /// changed into. Returns `std::nullopt` if the variables don't contain it.
    static std::optional<std::string> ReadTransfiguration(const VarPool& pool);
    /// Returns the variable `key` from an update as text; empty if there is none. Sets `hasChanged` to true
    /// if the update removes the variable or gives it a new value: one that isn't empty and differs from
    /// `currentValue`. Otherwise leaves `hasChanged` as it is, so that one flag can serve several variables.
    static std::string CheckNetMsgVar(const MapObjectInfo& update, std::string_view key,
                                      const std::string& currentValue, bool& hasChanged);
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
