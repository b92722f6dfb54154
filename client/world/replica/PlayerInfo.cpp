#include "client/world/replica/PlayerInfo.h"

#include "client/world/replica/MessageHelpers.h"
#include "client/world/replica/NetworkObjectParamsKey.h"
#include "client/world/replica/ProtobufTransUtils.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

using Core::RaiseOrLog;
using engine::Vector3;
using Key = NetworkObjectParamsKey;

namespace {

// The next two functions store `incoming` unless it's empty, and return whether that has changed the value.

template <typename T>
bool AssignIfSet(std::optional<T>& value, const std::optional<T>& incoming) {
    if (!incoming || incoming == value) return false;
    value = incoming;
    return true;
}

bool AssignIfNotEmpty(std::string& text, const std::string& incoming) {
    if (incoming.empty() || incoming == text) return false;
    text = incoming;
    return true;
}

/// If the update contains the record `incoming`, stores it and raises `event`, even if nothing has changed.
template <typename Record>
void ReplaceAndRaise(std::shared_ptr<Record>& record, const std::shared_ptr<Record>& incoming,
                     const engine::Event<const std::shared_ptr<Record>&>& event) {
    if (!incoming) return;
    record = incoming;
    RaiseOrLog(event, record);
}

/// Updates the gender, the name, the head icon and the outfit. An empty text means that the value hasn't
/// changed.
void UpdateAttributes(PlayerInfo& self, const PlayerInfo& incoming) {
    bool changed = self.Gender != incoming.Gender;
    self.Gender = incoming.Gender;
    const bool hasName = incoming.Name && !incoming.Name->empty();
    if (hasName) changed |= AssignIfSet(self.Name, incoming.Name);
    changed |= AssignIfNotEmpty(self.HeadIcon, incoming.HeadIcon);
    changed |= AssignIfNotEmpty(self.Equipment, incoming.Equipment);
    if (changed) RaiseOrLog(self.OnAttributeChanged, self.shared_from_this());
}

void UpdateFace(PlayerInfo& self, const PlayerInfo& incoming) {
    const bool hasNewMode = incoming.FaceModeId && incoming.FaceModeId != self.FaceModeId;
    const bool hasNewVersion = incoming.FacesVersion && incoming.FacesVersion != self.FacesVersion;
    const bool hasNewFace = hasNewMode || hasNewVersion;
    if (hasNewFace) {
        // These three describe one face, so replace them together, even by missing values.
        self.FaceModeId = incoming.FaceModeId;
        self.FacesVersion = incoming.FacesVersion;
        self.FacesToken = incoming.FacesToken;
    }

    const bool hasNewSurface = AssignIfNotEmpty(self.SurfaceEx, incoming.SurfaceEx);
    if (hasNewFace || hasNewSurface) {
        RaiseOrLog(self.OnFaceChanged, self.FaceModeId.value_or(0), self.FacesVersion.value_or(0),
                   self.FacesToken, self.SurfaceEx);
    }
}

/// Updates which avatar the player has changed into. `isNewTemplate`: whether the update has changed the
/// template for the player's usual look.
void UpdateTransfiguration(PlayerInfo& self, const VarPool& pool, bool isNewTemplate) {
    bool changed = isNewTemplate;
    if (const auto newAvatar = PlayerInfo::ReadTransfiguration(pool)) {
        // An empty text means that the server has removed the variable, and that the player looks as usual. A
        // removal always counts as a change.
        changed |= newAvatar->empty() || *newAvatar != self.Transfiguration;
        self.Transfiguration = *newAvatar;
    }
    if (changed) RaiseOrLog(self.OnTransfigurationChanged, self.Transfiguration);
}

/// If the update removes the variable `key` or gives it a new value, stores the new text in `animation` and
/// raises `event`.
void UpdateAnimation(std::string& animation, const PlayerInfo& incoming, std::string_view key,
                     const engine::Event<const std::string&>& event) {
    bool changed = false;
    std::string next = PlayerInfo::CheckNetMsgVar(incoming, key, animation, changed);
    if (!changed) return;
    animation = std::move(next);
    RaiseOrLog(event, animation);
}

/// Updates id and start time of the animation that the player shows. They belong together: if one of them
/// changes, takes both from the update. If the update doesn't contain the other one, that becomes empty.
void UpdatePlayingAnimation(PlayerInfo& self, const PlayerInfo& incoming) {
    bool changed = false;
    std::string& id = self.PlayingAnimationId;
    std::string& time = self.PlayingAnimationTime;
    std::string nextId = PlayerInfo::CheckNetMsgVar(incoming, Key::PlayingAnimationId, id, changed);
    std::string nextTime = PlayerInfo::CheckNetMsgVar(incoming, Key::PlayingAnimationTime, time, changed);
    if (!changed) return;

    id = std::move(nextId);
    time = std::move(nextTime);
    RaiseOrLog(self.OnPlayingAnimationChanged, id, time);
}

/// Updates Basicstate. Returns whether the update has removed or changed the state. UpdateVariables() then
/// raises the event.
bool UpdateBasicState(PlayerInfo& self, const VarPool& pool) {
    // A removal always counts as a change, even if there was no state.
    if (pool.IsDeleted(Key::BasicState)) {
        self.Basicstate.clear();
        return true;
    }
    const auto* state = std::get_if<std::string>(&pool.GetVar(Key::BasicState));
    return state && AssignIfNotEmpty(self.Basicstate, *state);
}

/// Updates everything that the player's variables tell, such as the avatar and the animations.
/// `isNewTemplate`: whether the update has changed the template for the player's usual look.
void UpdateVariables(PlayerInfo& self, const PlayerInfo& incoming, bool isNewTemplate) {
    const VarPool& pool = *incoming.Pool;
    UpdateTransfiguration(self, pool, isNewTemplate);

    const std::string gears = VarText(pool.GetVar(Key::PlayerAllGearsStatus));
    const bool hasNewGears = AssignIfNotEmpty(self.PlayerAllGears, gears);
    if (hasNewGears) RaiseOrLog(self.OnGearsChanged, self.PlayerAllGears);

    const bool hasNewState = UpdateBasicState(self, pool);
    UpdateAnimation(self.DefaultAvatarAnimation, incoming, Key::DefaultAvatarAnimation,
                    self.OnDefaultAnimationChanged);
    UpdateAnimation(self.AvatarAnimation, incoming, Key::AvatarAnimation, self.OnAnimationChanged);
    UpdatePlayingAnimation(self, incoming);

    // `Pool` holds only the variables of the latest update.
    if (!pool.Empty()) self.Pool = incoming.Pool;
    // Raise this event last, because its listener in NetworkPlayer uses the new `Pool`.
    if (hasNewState) RaiseOrLog(self.OnBasicstateChanged, self.Basicstate);
}

void UpdateVehicle(PlayerInfo& self, const PlayerInfo& incoming) {
    const auto oldVehicle = std::exchange(self.BindInfo, incoming.BindInfo);
    const auto& newVehicle = self.BindInfo;
    const bool wasOnVehicle = oldVehicle != nullptr;
    self.IsBindVehicle = newVehicle != nullptr;

    const bool hasGotOnOrOff = wasOnVehicle != self.IsBindVehicle;
    const bool isOtherVehicle = oldVehicle && newVehicle && oldVehicle->Id != newVehicle->Id;
    if (hasGotOnOrOff || isOtherVehicle) {
        RaiseOrLog(self.OnBindStatusChanged, self.IsBindVehicle, newVehicle);
    }
}

void UpdatePosition(PlayerInfo& self, const PlayerInfo& incoming) {
    const EWalkAction action = incoming.EAction;
    // The update only tells where the move ends.
    const Vector3 unknownStart{};

    const bool isOnVehicle = self.IsBindVehicle && self.BindInfo;
    if (isOnVehicle) {
        // UpdateVehicle() has already replaced `BindInfo` by the update's.
        const auto poseOnVehicle = self.BindInfo->RelativeTransInfo;
        if (poseOnVehicle) {
            self.ReceivePlayerRelativeWalk(poseOnVehicle->Direction, unknownStart, poseOnVehicle->Position,
                                           action);
        }
        return;
    }

    const auto pose = incoming.TransInfo;
    if (!pose) return;

    // A jump is reported even if it starts or ends on the spot.
    const bool isJump = action == EWalkAction::JumpStart || action == EWalkAction::JumpStop;
    const bool isSamePose = pose->Direction == self.Direction() && pose->Position == self.Position();
    if (isSamePose && !isJump) return;

    // ReceivePlayerWalk() only has to raise the event, since the new pose is stored here.
    self.TransInfo = pose;
    self.ReceivePlayerWalk(pose->Direction, unknownStart, pose->Position, action, /*updateTransInfo=*/false);
}

}  // namespace

void PlayerInfo::ReceivePlayerChanged(const PlayerInfo& msgPlayer) {
    UserId = msgPlayer.UserId;
    const bool hasNewSeat = AssignIfSet(SitNO, msgPlayer.SitNO);
    if (hasNewSeat) RaiseOrLog(OnSitNoChanged, SitNO);

    UpdateAttributes(*this, msgPlayer);
    if (msgPlayer.CliType) CliType = msgPlayer.CliType;
    if (msgPlayer.ClientFunctions) ClientFunctions = msgPlayer.ClientFunctions;

    const bool isNewTemplate = AssignIfSet(StaticId, msgPlayer.StaticId);
    UpdateFace(*this, msgPlayer);
    if (msgPlayer.Pool) UpdateVariables(*this, msgPlayer, isNewTemplate);

    ReplaceAndRaise(RoleConfigs, msgPlayer.RoleConfigs, OnRoleConfigChanged);
    if (!msgPlayer.Currency.empty()) {
        Currency = msgPlayer.Currency;
        RaiseOrLog(OnCurrencyChanged, Currency);
    }
    ReplaceAndRaise(PackItems, msgPlayer.PackItems, OnPackageChanged);
    ReplaceAndRaise(Task, msgPlayer.Task, OnTaskChanged);
    ReplaceAndRaise(Activity, msgPlayer.Activity, OnActivityChanged);

    for (const auto& [part, pose] : msgPlayer.SubTransInfo) ReceiveBodyChange(part, pose);
    // Update the vehicle first, because the position may be relative to it.
    UpdateVehicle(*this, msgPlayer);
    UpdatePosition(*this, msgPlayer);
}

void PlayerInfo::UpdateAllFileds(const PlayerInfo& msgPlayer) {
    UserId = msgPlayer.UserId;
    Gender = msgPlayer.Gender;
    SitNO = msgPlayer.SitNO;
    Name = msgPlayer.Name;
    HeadIcon = msgPlayer.HeadIcon;
    AppealNO = msgPlayer.AppealNO;
    FacesVersion = msgPlayer.FacesVersion;
    FaceModeId = msgPlayer.FaceModeId;
    FacesToken = msgPlayer.FacesToken;
    SurfaceEx = msgPlayer.SurfaceEx;
    Equipment = msgPlayer.Equipment;
    RoleConfigs = msgPlayer.RoleConfigs;
    Transfiguration = msgPlayer.Transfiguration;
    Basicstate = msgPlayer.Basicstate;
    PlayerAllGears = msgPlayer.PlayerAllGears;
    DefaultAvatarAnimation = msgPlayer.DefaultAvatarAnimation;
    AvatarAnimation = msgPlayer.AvatarAnimation;
    PlayingAnimationId = msgPlayer.PlayingAnimationId;
    PlayingAnimationTime = msgPlayer.PlayingAnimationTime;
    SelfCopyName = msgPlayer.SelfCopyName;
    SelfSpaceId = msgPlayer.SelfSpaceId;
    SelfCopyId = msgPlayer.SelfCopyId;
    Currency = msgPlayer.Currency;
    Task = msgPlayer.Task;
    Activity = msgPlayer.Activity;
    PackItems = msgPlayer.PackItems;
    IsBindVehicle = msgPlayer.IsBindVehicle;
    ClientFunctions = msgPlayer.ClientFunctions;
    BindInfo = msgPlayer.BindInfo;
    StaticId = msgPlayer.StaticId;
    SubTransInfo = msgPlayer.SubTransInfo;
    WorldId = msgPlayer.WorldId;
    SpaceId = msgPlayer.SpaceId;
    Pool = msgPlayer.Pool;
    TransInfo = msgPlayer.TransInfo;
    Id = msgPlayer.Id;
    Type = msgPlayer.Type;
}

void PlayerInfo::ReceivePlayerWalk(Vector3 direction, Vector3 startPos, Vector3 endPos,
                                   EWalkAction walkAction, bool updateTransInfo) {
    constexpr bool IsRelative = false;
    RaiseOrLog(OnMove, std::make_shared<PlayerMoveData>(direction, startPos, endPos, IsRelative, walkAction));
    if (updateTransInfo) TransInfo = Core::Utils::ProtobufTransUtils::ToTransformInfo(direction, endPos);
}

void PlayerInfo::ReceivePlayerRelativeWalk(Vector3 direction, Vector3 startPos, Vector3 endPos,
                                           EWalkAction walkAction) {
    constexpr bool IsRelative = true;
    RaiseOrLog(OnMove, std::make_shared<PlayerMoveData>(direction, startPos, endPos, IsRelative, walkAction));
}

void PlayerInfo::ReceiveBodyChange(int32_t bodyPart, std::shared_ptr<TransformInfo> transformInfo) {
    // Listeners get the poses of all body parts, but the record only stores those of the parts that it
    // already has.
    auto* storedPose = SubTransInfo.Find(bodyPart);
    if (storedPose) *storedPose = transformInfo;
    RaiseOrLog(OnBodyChanged, bodyPart, transformInfo);
}

void PlayerInfo::ReceiveInteractionUpd(const std::string& cmd) { RaiseOrLog(OnReceiveInteractionUpd, cmd); }

std::optional<std::string> PlayerInfo::ReadTransfiguration(const VarPool& pool) {
    // An empty text means that the player looks as usual again.
    if (pool.IsDeleted(Key::ShapeShiftAvatarID)) return "";

    const bool hasBothParts =
        pool.AllVars.contains(Key::ShapeShiftAvatarID) && pool.AllVars.contains(Key::ShapeShiftParam);
    if (!hasBothParts) return std::nullopt;
    return VarText(pool.GetVar(Key::ShapeShiftAvatarID)) + " " + VarText(pool.GetVar(Key::ShapeShiftParam));
}

/// Reads a variable, and notes in `hasChanged` whether the update changes it.
std::string PlayerInfo::CheckNetMsgVar(const MapObjectInfo& update, std::string_view key,
                                       const std::string& currentValue, bool& hasChanged) {
    if (!update.Pool) return {};
    if (update.Pool->IsDeleted(key)) {
        hasChanged = true;
        return {};
    }
    std::string value = VarText(update.Pool->GetVar(key));
    // An empty value is no change: the update may just not contain the variable.
    if (!value.empty() && value != currentValue) hasChanged = true;
    return value;
}

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
