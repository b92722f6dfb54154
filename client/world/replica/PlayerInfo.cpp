#include "client/world/replica/PlayerInfo.h"

#include "client/world/replica/Guard.h"
#include "client/world/replica/NetworkObjectParamsKey.h"
#include "client/world/replica/ProtobufTransUtils.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

using Core::Tell;
using engine::Vector3;
using Key = NetworkObjectParamsKey;

namespace {

// Each takes over a value that says something and answers whether that changed anything.

template <typename T>
bool TakePresent(std::optional<T>& value, const std::optional<T>& incoming) {
    if (!incoming || incoming == value) return false;
    value = incoming;
    return true;
}

bool TakeText(std::string& text, const std::string& incoming) {
    if (incoming.empty() || incoming == text) return false;
    text = incoming;
    return true;
}

/// Tells of a record whenever it comes.
template <auto Record, auto Event>
void TakeWhole(PlayerInfo& self, const PlayerInfo& incoming) {
    if (!(incoming.*Record)) return;
    self.*Record = incoming.*Record;
    Tell(self.*Event, self.*Record);
}

template <auto... Members>
void CopyMembers(PlayerInfo& self, const PlayerInfo& incoming) {
    ((self.*Members = incoming.*Members), ...);
}

void TakeAttributes(PlayerInfo& self, const PlayerInfo& incoming) {
    bool changed = self.Gender != incoming.Gender;
    self.Gender = incoming.Gender;
    if (incoming.Name && !incoming.Name->empty()) changed |= TakePresent(self.Name, incoming.Name);
    changed |= TakeText(self.HeadIcon, incoming.HeadIcon);
    changed |= TakeText(self.Equipment, incoming.Equipment);
    if (changed) Tell(self.OnAttributeChanged, self.shared_from_this());
}

void TakeFace(PlayerInfo& self, const PlayerInfo& incoming) {
    const auto isNews = [&](auto member) { return incoming.*member && incoming.*member != self.*member; };
    const bool changed = isNews(&PlayerInfo::FaceModeId) || isNews(&PlayerInfo::FacesVersion);
    if (changed) {
        CopyMembers<&PlayerInfo::FaceModeId, &PlayerInfo::FacesVersion, &PlayerInfo::FacesToken>(self,
                                                                                                 incoming);
    }
    if (TakeText(self.SurfaceEx, incoming.SurfaceEx) || changed) {
        Tell(self.OnFaceChanged, self.FaceModeId.value_or(0), self.FacesVersion.value_or(0), self.FacesToken,
             self.SurfaceEx);
    }
}

void TakeTransfiguration(PlayerInfo& self, const VarPool& pool, bool isNewTemplate) {
    bool changed = isNewTemplate;
    if (const auto shape = PlayerInfo::ReadTransfiguration(pool)) {
        // Changing back counts every time.
        changed |= shape->empty() || *shape != self.Transfiguration;
        self.Transfiguration = *shape;
    }
    if (changed) Tell(self.OnTransfigurationChanged, self.Transfiguration);
}

void TakeAnimations(PlayerInfo& self, const PlayerInfo& incoming) {
    const auto take = [&](Key::Key key, std::string& animation, const auto& event) {
        bool changed = false;
        std::string next = PlayerInfo::CheckNetMsgVar(incoming, key, animation, changed);
        if (!changed) return;
        animation = std::move(next);
        Tell(event, animation);
    };
    take(Key::DefaultAvatarAnimation, self.DefaultAvatarAnimation, self.OnDefaultAnimationChanged);
    take(Key::AvatarAnimation, self.AvatarAnimation, self.OnAnimationChanged);

    // These two belong together: a change of one takes the other as it came, absent too.
    bool changed = false;
    std::string& id = self.PlayingAnimationId;
    std::string& time = self.PlayingAnimationTime;
    std::string nextId = PlayerInfo::CheckNetMsgVar(incoming, Key::PlayingAnimationId, id, changed);
    std::string nextTime = PlayerInfo::CheckNetMsgVar(incoming, Key::PlayingAnimationTime, time, changed);
    if (!changed) return;
    id = std::move(nextId);
    time = std::move(nextTime);
    Tell(self.OnPlayingAnimationChanged, id, time);
}

void TakeVariables(PlayerInfo& self, const PlayerInfo& incoming, bool isNewTemplate) {
    const VarPool& pool = *incoming.Pool;
    TakeTransfiguration(self, pool, isNewTemplate);
    if (TakeText(self.PlayerAllGears, VarText(pool.GetVar(Key::PlayerAllGearsStatus)))) {
        Tell(self.OnGearsChanged, self.PlayerAllGears);
    }

    bool isNewState = pool.IsDeleted(Key::BasicState);
    if (isNewState) {
        self.Basicstate.clear();
    } else if (const auto* state = std::get_if<std::string>(&pool.GetVar(Key::BasicState))) {
        isNewState = TakeText(self.Basicstate, *state);
    }

    TakeAnimations(self, incoming);
    if (!pool.Empty()) self.Pool = incoming.Pool;
    // Its listeners look into the new variables.
    if (isNewState) Tell(self.OnBasicstateChanged, self.Basicstate);
}

void TakeVehicle(PlayerInfo& self, const PlayerInfo& incoming) {
    const auto before = std::exchange(self.BindInfo, incoming.BindInfo);
    const auto& now = self.BindInfo;
    self.IsBindVehicle = now != nullptr;
    const bool changed = before && now ? before->Id != now->Id : before != now;
    if (changed) Tell(self.OnBindStatusChanged, self.IsBindVehicle, now);
}

void TakeMove(PlayerInfo& self, const PlayerInfo& incoming) {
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
    if (TakePresent(SitNO, msgPlayer.SitNO)) Tell(OnSitNoChanged, SitNO);
    TakeAttributes(*this, msgPlayer);
    if (msgPlayer.CliType) CliType = msgPlayer.CliType;
    if (msgPlayer.ClientFunctions) ClientFunctions = msgPlayer.ClientFunctions;
    const bool isNewTemplate = TakePresent(StaticId, msgPlayer.StaticId);
    TakeFace(*this, msgPlayer);
    if (msgPlayer.Pool) TakeVariables(*this, msgPlayer, isNewTemplate);

    TakeWhole<&PlayerInfo::RoleConfigs, &PlayerInfo::OnRoleConfigChanged>(*this, msgPlayer);
    if (!msgPlayer.Currency.empty()) {
        Currency = msgPlayer.Currency;
        Tell(OnCurrencyChanged, Currency);
    }
    TakeWhole<&PlayerInfo::PackItems, &PlayerInfo::OnPackageChanged>(*this, msgPlayer);
    TakeWhole<&PlayerInfo::Task, &PlayerInfo::OnTaskChanged>(*this, msgPlayer);
    TakeWhole<&PlayerInfo::Activity, &PlayerInfo::OnActivityChanged>(*this, msgPlayer);

    for (const auto& [part, pose] : msgPlayer.SubTransInfo) ReceiveBodyChange(part, pose);
    TakeVehicle(*this, msgPlayer);
    TakeMove(*this, msgPlayer);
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
    Tell(OnMove, std::make_shared<PlayerMoveData>(dirction, startPos, endPos, false, walkAction));
    if (updateTransInfo) TransInfo = Core::Utils::ProtobufTransUtils::ToTransformInfo(dirction, endPos);
}

void PlayerInfo::ReceivePlayerRelativeWalk(Vector3 dirction, Vector3 startPos, Vector3 endPos,
                                           EWalkAction walkAction) {
    Tell(OnMove, std::make_shared<PlayerMoveData>(dirction, startPos, endPos, true, walkAction));
}

void PlayerInfo::ReceiveBodyChange(int32_t bodyPart, std::shared_ptr<TransformInfo> transformInfo) {
    if (auto* known = SubTransInfo.Find(bodyPart)) *known = transformInfo;
    Tell(OnBodyChanged, bodyPart, transformInfo);
}

void PlayerInfo::ReceiveInteractionUpd(const std::string& cmd) { Tell(OnReceiveInteractionUpd, cmd); }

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
