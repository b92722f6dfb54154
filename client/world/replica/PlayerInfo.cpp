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

/// If the update contains the member `Record`, stores it and raises `Event`, even if nothing has changed.
template <auto Record, auto Event>
void ReplaceAndRaise(PlayerInfo& self, const PlayerInfo& incoming) {
    if (!(incoming.*Record)) return;
    self.*Record = incoming.*Record;
    RaiseOrLog(self.*Event, self.*Record);
}

template <auto... Members>
void CopyMembers(PlayerInfo& self, const PlayerInfo& incoming) {
    ((self.*Members = incoming.*Members), ...);
}

void UpdateAttributes(PlayerInfo& self, const PlayerInfo& incoming) {
    bool changed = self.Gender != incoming.Gender;
    self.Gender = incoming.Gender;
    if (incoming.Name && !incoming.Name->empty()) changed |= AssignIfSet(self.Name, incoming.Name);
    changed |= AssignIfNotEmpty(self.HeadIcon, incoming.HeadIcon);
    changed |= AssignIfNotEmpty(self.Equipment, incoming.Equipment);
    if (changed) RaiseOrLog(self.OnAttributeChanged, self.shared_from_this());
}

void UpdateFace(PlayerInfo& self, const PlayerInfo& incoming) {
    const auto isNews = [&](auto member) { return incoming.*member && incoming.*member != self.*member; };
    const bool changed = isNews(&PlayerInfo::FaceModeId) || isNews(&PlayerInfo::FacesVersion);
    if (changed) {
        CopyMembers<&PlayerInfo::FaceModeId, &PlayerInfo::FacesVersion, &PlayerInfo::FacesToken>(self,
                                                                                                 incoming);
    }
    if (AssignIfNotEmpty(self.SurfaceEx, incoming.SurfaceEx) || changed) {
        RaiseOrLog(self.OnFaceChanged, self.FaceModeId.value_or(0), self.FacesVersion.value_or(0),
                   self.FacesToken, self.SurfaceEx);
    }
}

void UpdateTransfiguration(PlayerInfo& self, const VarPool& pool, bool isNewTemplate) {
    bool changed = isNewTemplate;
    if (const auto shape = PlayerInfo::ReadTransfiguration(pool)) {
        // If `shape` is empty, the player looks as usual. Raise the event in this case, even if nothing has
        // changed.
        changed |= shape->empty() || *shape != self.Transfiguration;
        self.Transfiguration = *shape;
    }
    if (changed) RaiseOrLog(self.OnTransfigurationChanged, self.Transfiguration);
}

void UpdateAnimations(PlayerInfo& self, const PlayerInfo& incoming) {
    const auto take = [&](Key::Key key, std::string& animation, const auto& event) {
        bool changed = false;
        std::string next = PlayerInfo::CheckNetMsgVar(incoming, key, animation, changed);
        if (!changed) return;
        animation = std::move(next);
        RaiseOrLog(event, animation);
    };
    take(Key::DefaultAvatarAnimation, self.DefaultAvatarAnimation, self.OnDefaultAnimationChanged);
    take(Key::AvatarAnimation, self.AvatarAnimation, self.OnAnimationChanged);

    // The animation's id and start time belong together. If one of them changes, take both from the update,
    // even if the update doesn't contain the other one.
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

void UpdateVariables(PlayerInfo& self, const PlayerInfo& incoming, bool isNewTemplate) {
    const VarPool& pool = *incoming.Pool;
    UpdateTransfiguration(self, pool, isNewTemplate);
    if (AssignIfNotEmpty(self.PlayerAllGears, VarText(pool.GetVar(Key::PlayerAllGearsStatus)))) {
        RaiseOrLog(self.OnGearsChanged, self.PlayerAllGears);
    }

    bool isNewState = pool.IsDeleted(Key::BasicState);
    if (isNewState) {
        self.Basicstate.clear();
    } else if (const auto* state = std::get_if<std::string>(&pool.GetVar(Key::BasicState))) {
        isNewState = AssignIfNotEmpty(self.Basicstate, *state);
    }

    UpdateAnimations(self, incoming);
    if (!pool.Empty()) self.Pool = incoming.Pool;
    // Raise this event after Pool is set, because listeners read the new variables.
    if (isNewState) RaiseOrLog(self.OnBasicstateChanged, self.Basicstate);
}

void UpdateVehicle(PlayerInfo& self, const PlayerInfo& incoming) {
    const auto before = std::exchange(self.BindInfo, incoming.BindInfo);
    const auto& now = self.BindInfo;
    self.IsBindVehicle = now != nullptr;
    const bool changed = before && now ? before->Id != now->Id : before != now;
    if (changed) RaiseOrLog(self.OnBindStatusChanged, self.IsBindVehicle, now);
}

void UpdatePosition(PlayerInfo& self, const PlayerInfo& incoming) {
    const EWalkAction action = incoming.EAction;
    if (self.IsBindVehicle && self.BindInfo) {
        if (const auto seat = self.BindInfo->RelativeTransInfo) {
            self.ReceivePlayerRelativeWalk(seat->Direction, {}, seat->Position, action);
        }
        return;
    }
    const auto place = incoming.TransInfo;
    if (!place) return;
    const bool jumps = action == EWalkAction::JumpStart || action == EWalkAction::JumpStop;
    if (!jumps && place->Direction == self.Direction() && place->Position == self.Position()) return;
    self.TransInfo = place;
    self.ReceivePlayerWalk(place->Direction, {}, place->Position, action, false);
}

}  // namespace

void PlayerInfo::ReceivePlayerChanged(const PlayerInfo& msgPlayer) {
    UserId = msgPlayer.UserId;
    if (AssignIfSet(SitNO, msgPlayer.SitNO)) RaiseOrLog(OnSitNoChanged, SitNO);
    UpdateAttributes(*this, msgPlayer);
    if (msgPlayer.CliType) CliType = msgPlayer.CliType;
    if (msgPlayer.ClientFunctions) ClientFunctions = msgPlayer.ClientFunctions;
    const bool isNewTemplate = AssignIfSet(StaticId, msgPlayer.StaticId);
    UpdateFace(*this, msgPlayer);
    if (msgPlayer.Pool) UpdateVariables(*this, msgPlayer, isNewTemplate);

    ReplaceAndRaise<&PlayerInfo::RoleConfigs, &PlayerInfo::OnRoleConfigChanged>(*this, msgPlayer);
    if (!msgPlayer.Currency.empty()) {
        Currency = msgPlayer.Currency;
        RaiseOrLog(OnCurrencyChanged, Currency);
    }
    ReplaceAndRaise<&PlayerInfo::PackItems, &PlayerInfo::OnPackageChanged>(*this, msgPlayer);
    ReplaceAndRaise<&PlayerInfo::Task, &PlayerInfo::OnTaskChanged>(*this, msgPlayer);
    ReplaceAndRaise<&PlayerInfo::Activity, &PlayerInfo::OnActivityChanged>(*this, msgPlayer);

    for (const auto& [part, pose] : msgPlayer.SubTransInfo) ReceiveBodyChange(part, pose);
    UpdateVehicle(*this, msgPlayer);
    UpdatePosition(*this, msgPlayer);
}

void PlayerInfo::UpdateAllFileds(const PlayerInfo& msgPlayer) {
    using P = PlayerInfo;
    CopyMembers<&P::UserId, &P::Gender, &P::SitNO, &P::Name, &P::HeadIcon, &P::AppealNO, &P::FacesVersion,
                &P::FaceModeId, &P::FacesToken, &P::SurfaceEx, &P::Equipment, &P::RoleConfigs,
                &P::Transfiguration, &P::Basicstate, &P::PlayerAllGears, &P::DefaultAvatarAnimation,
                &P::AvatarAnimation, &P::PlayingAnimationId, &P::PlayingAnimationTime, &P::SelfCopyName,
                &P::SelfSpaceId, &P::SelfCopyId, &P::Currency, &P::Task, &P::Activity, &P::PackItems,
                &P::IsBindVehicle, &P::ClientFunctions, &P::BindInfo, &P::StaticId, &P::SubTransInfo,
                &P::WorldId, &P::SpaceId, &P::Pool, &P::TransInfo, &P::Id, &P::Type>(*this, msgPlayer);
}

void PlayerInfo::ReceivePlayerWalk(Vector3 dirction, Vector3 startPos, Vector3 endPos, EWalkAction walkAction,
                                   bool updateTransInfo) {
    RaiseOrLog(OnMove, std::make_shared<PlayerMoveData>(dirction, startPos, endPos, false, walkAction));
    if (updateTransInfo) TransInfo = Core::Utils::ProtobufTransUtils::ToTransformInfo(dirction, endPos);
}

void PlayerInfo::ReceivePlayerRelativeWalk(Vector3 dirction, Vector3 startPos, Vector3 endPos,
                                           EWalkAction walkAction) {
    RaiseOrLog(OnMove, std::make_shared<PlayerMoveData>(dirction, startPos, endPos, true, walkAction));
}

void PlayerInfo::ReceiveBodyChange(int32_t bodyPart, std::shared_ptr<TransformInfo> transformInfo) {
    if (auto* known = SubTransInfo.Find(bodyPart)) *known = transformInfo;
    RaiseOrLog(OnBodyChanged, bodyPart, transformInfo);
}

void PlayerInfo::ReceiveInteractionUpd(const std::string& cmd) { RaiseOrLog(OnReceiveInteractionUpd, cmd); }

std::optional<std::string> PlayerInfo::ReadTransfiguration(const VarPool& pool) {
    if (pool.IsDeleted(Key::ShapeShiftAvatarID)) return "";
    const auto avatar = pool.AllVars.find(Key::ShapeShiftAvatarID);
    const auto param = pool.AllVars.find(Key::ShapeShiftParam);
    if (avatar == pool.AllVars.end() || param == pool.AllVars.end()) return std::nullopt;
    return VarText(pool.GetVar(Key::ShapeShiftAvatarID)) + " " + VarText(pool.GetVar(Key::ShapeShiftParam));
}

std::string PlayerInfo::CheckNetMsgVar(const MapObjectInfo& mapInfo, std::string_view key,
                                       const std::string& curValue, bool& changeFlag) {
    if (!mapInfo.Pool) return {};
    if (mapInfo.Pool->IsDeleted(key)) {
        changeFlag = true;
        return {};
    }
    std::string value = VarText(mapInfo.Pool->GetVar(key));
    if (!value.empty() && value != curValue) changeFlag = true;
    return value;
}

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
