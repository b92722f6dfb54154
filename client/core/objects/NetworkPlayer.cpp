#include "client/core/objects/NetworkPlayer.h"

#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/Cryptography.h"
#include "engine/scene/Application.h"

// The code that moves avatars is in PlayerMoves.cpp.

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

NetworkManager& Session() { return *NetworkManager::Instance(); }

/// Calls `action` with the avatar, if there is one. Only logs exceptions: an error in the avatar's look must
/// not keep the player from getting its data.
template <typename Action>
void WithAvatar(const engine::Ref<NetworkAvatar>& avatar, Action&& action) {
    if (avatar) engine::CatchAndLog("Avatar", [&] { action(*avatar); });
}

void PostAnimationUpdate(const std::string& animation) {
    engine::MessageBus::Get().Post(Message::Type::ActionEmojUpdateMsg, animation);
}

}  // namespace

NetworkPlayer::NetworkPlayer(uint64_t networkId, std::string hashId, bool isSelf)
    : IsSelf(isSelf),
      NetworkId(networkId),
      HashId(std::move(hashId)),
      playerInfo(std::make_shared<Defines::PlayerInfo>()) {
    playerInfo->Id = networkId;
}

NetworkPlayer::NetworkPlayer(PlayerRecord info, bool isSelfPlayer)
    : IsSelf(isSelfPlayer),
      NetworkId(info->Id),
      HashId(VR::Cryptography::MD5::Sum(engine::ToText(info->Id))),
      playerInfo(std::move(info)) {
    RegistPlayerEvent();
}

NetworkPlayer::~NetworkPlayer() { ResetTween(); }

// --- Changes of the record

/// Subscribes to an event of `playerInfo`, the server's data about this player. The handler isn't called
/// after UnRegistPlayerEvent(). The player can't be destroyed while the handler runs.
template <typename... Args, typename Handler>
void NetworkPlayer::Listen(engine::Event<Args...>& event, Handler handler) {
    m_subscriptions.push_back(
        event.Subscribe([listening = std::weak_ptr(m_listening), handler](Args... args) {
            const auto player = listening.lock();
            if (!player) return;
            const auto keep = (*player)->weak_from_this().lock();
            handler(**player, args...);
        }));
}

void NetworkPlayer::RegistPlayerEvent() {
    UnRegistPlayerEvent();
    m_listening = std::make_shared<NetworkPlayer*>(this);
    using Self = NetworkPlayer;
    Defines::PlayerInfo& info = *playerInfo;
    const auto update = [](Self& self, const auto&...) { self.UpdatePlayerInfo(self.playerInfo); };
    const auto tellAnimation = [](Self&, const std::string& name) { PostAnimationUpdate(name); };

    if (IsSelf) {
        Listen(info.OnCurrencyChanged, [](Self&, const auto& money) { Session().SendCurrencyChange(money); });
        Listen(info.OnPackageChanged, [](Self&, const auto& items) {
            Session().SendPackItemChange(items, NetworkEvent::PackageUpd);
        });
        Listen(info.OnTaskChanged, [](Self&, const auto& task) { Session().SendTaskChange(task); });
        Listen(info.OnActivityChanged,
               [](Self&, const auto& activity) { Session().SendActivityChange(activity); });
    } else {
        Listen(info.OnMove, [](Self& self, const auto& move) { self.OnMove(move); });
    }
    Listen(info.OnSitNoChanged, [](Self& self, const std::optional<uint64_t>& seat) {
        self.nSitNO = seat;
        if (self.Avatar) self.Avatar->ReceivePlaySitNO(seat);
    });
    Listen(info.OnAttributeChanged, [](Self& self, const PlayerRecord& now) { self.UpdatePlayerInfo(now); });
    Listen(info.OnTransfigurationChanged,
           [](Self& self, const std::string&) { self.ReceiveTransfiguration(self.playerInfo); });
    Listen(info.OnBasicstateChanged, [](Self& self, const std::string& state) {
        self.ReceivePlayerStateData(state);
        self.ReceiveData(*self.playerInfo, Session().GetTimeStamp());
    });
    Listen(info.OnFaceChanged, update);
    Listen(info.OnBodyChanged,
           [](Self& self, int32_t part, const auto& pose) { self.ReceiveBodyChange(part, pose); });
    Listen(info.OnBindStatusChanged, [](Self& self, bool isBound, const auto& vehicle) {
        self.BindInfo = vehicle;
        self.bBindVehicle = isBound;
    });
    Listen(info.OnGearsChanged, update);
    Listen(info.OnRoleConfigChanged, update);
    Listen(info.OnDefaultAnimationChanged, tellAnimation);
    Listen(info.OnAnimationChanged, tellAnimation);
    Listen(info.OnReceiveInteractionUpd,
           [](Self& self, const std::string& cmd) { self.ReceiveInteractionUpd(cmd); });
}

void NetworkPlayer::UnRegistPlayerEvent() {
    m_listening = nullptr;
    m_subscriptions.clear();
}

void NetworkPlayer::OnDestroy() {
    UnRegistPlayerEvent();
    ResetTween();
    m_expectedAvatar = 0;
    if (Avatar) Avatar->Owner().Destroy();
}

uint64_t NetworkPlayer::NextAvatarNumber() {
    m_isNewAvatar = false;
    return m_expectedAvatar = ++m_lastAvatar;
}

bool NetworkPlayer::AcceptAvatar(uint64_t number) {
    if (!Connected || number != m_expectedAvatar) return false;
    m_expectedAvatar = 0;
    return m_isNewAvatar = true;
}

bool NetworkPlayer::GetNAppealNO(int64_t& value) const {
    value = nAppealNO.value_or(0);
    return nAppealNO.has_value();
}

void NetworkPlayer::SetMiscProp() {
    nSitNO = playerInfo->SitNO;
    AvatarStaticId = playerInfo->StaticId.value_or(0);
    nAppealNO = playerInfo->AppealNO;
}

// --- Updates for the avatar

void NetworkPlayer::UpdatePlayerInfo(const PlayerRecord& curPlayer) {
    ReceivePlayerInfo(curPlayer);
    if (Avatar && playerInfo->FacesVersion.value_or(0) > facesVersion) Avatar->OnFaceChanged = true;
    SetMiscProp();
    ReceiveData(*curPlayer, Session().GetTimeStamp());
}

void NetworkPlayer::ReceivePlayerInfo(const PlayerRecord& data) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceivePlayerInfo(data); });
}
void NetworkPlayer::ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceiveData(data, timeStamp); });
}
void NetworkPlayer::ReceivePlayerStateData(const std::string& state) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceivePlayerStateData(state); });
}
void NetworkPlayer::ReceivePlayerFaceData(const std::string& newFaces) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceivePlayerFaceData(newFaces); });
}
void NetworkPlayer::ReceiveTransfiguration(const PlayerRecord& data) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.OnReceiveNewAvatar(data); });
}
void NetworkPlayer::ReceiveBodyChange(int32_t part, const std::shared_ptr<TransformInfo>& info) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceiveBodyChange(part, info); });
}
void NetworkPlayer::ReceiveIntimacyDoUpdSrc(const std::string& actName) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceiveIntimacyDoUpdSrc(actName); });
}
void NetworkPlayer::ReceiveIntimacyDoUpdDst(const std::string& actName) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceiveIntimacyDoUpdDst(actName); });
}
void NetworkPlayer::ReceiveInteractionUpd(const std::string& cmd) {
    WithAvatar(Avatar, [&](NetworkAvatar& avatar) { avatar.ReceiveInteractionUpd(cmd); });
    GlobalData::SendCoreEvent(Message::CoreEventType::InteractionUpd, cmd);
}

void NetworkPlayer::ReceivePlayerBindInfo(const PlayerInfo& data) {
    if (!data.Char || data.Char->IsBindVehicle == bBindVehicle) return;
    bBindVehicle = data.Char->IsBindVehicle;
    BindInfo = data.Char->BindInfo;
    engine::MessageBus::Get().Post(PlayerBindInfoChanged, shared_from_this());
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
