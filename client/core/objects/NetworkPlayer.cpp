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

/// Subscribes to an event of `playerInfo`, the server's data about this player. `handler` may use `this`: it
/// isn't called after UnRegistPlayerEvent(), and the player can't be destroyed while it runs.
template <typename... Args, typename Handler>
void NetworkPlayer::Listen(engine::Event<Args...>& event, Handler handler) {
    m_subscriptions.push_back(
        event.Subscribe([listening = std::weak_ptr(m_listening), handler](Args... args) {
            // Null after UnRegistPlayerEvent().
            const auto player = listening.lock();
            if (!player) return;
            // The handler may remove this player. Keep the NetworkPlayer alive until the handler returns.
            const auto keepAlive = (*player)->weak_from_this().lock();
            handler(args...);
        }));
}

void NetworkPlayer::RegistPlayerEvent() {
    UnRegistPlayerEvent();
    // The handlers below are only called while this value exists; see Listen().
    m_listening = std::make_shared<NetworkPlayer*>(this);

    Defines::PlayerInfo& info = *playerInfo;
    // Some events pass only the new value, but the avatar needs the whole record.
    const auto updateAvatar = [this](const auto&...) { UpdatePlayerInfo(playerInfo); };

    // The server moves only other players. The local player is moved by the user.
    if (IsSelf)
        ListenAsLocalPlayer();
    else
        Listen(info.OnMove, [this](const auto& move) { OnMove(move); });

    Listen(info.OnSitNoChanged, [this](const std::optional<uint64_t>& seat) {
        nSitNO = seat;
        if (Avatar) Avatar->ReceivePlaySitNO(seat);
    });
    Listen(info.OnAttributeChanged, [this](const PlayerRecord& now) { UpdatePlayerInfo(now); });
    Listen(info.OnTransfigurationChanged, [this](const std::string&) { ReceiveTransfiguration(playerInfo); });
    Listen(info.OnBasicstateChanged, [this](const std::string& state) {
        ReceivePlayerStateData(state);
        ReceiveData(*playerInfo, Session().GetTimeStamp());
    });
    Listen(info.OnFaceChanged, updateAvatar);
    Listen(info.OnBodyChanged, [this](int32_t part, const auto& pose) { ReceiveBodyChange(part, pose); });
    Listen(info.OnBindStatusChanged, [this](bool isOnVehicle, const auto& vehicle) {
        BindInfo = vehicle;
        bBindVehicle = isOnVehicle;
    });
    Listen(info.OnGearsChanged, updateAvatar);
    Listen(info.OnRoleConfigChanged, updateAvatar);
    Listen(info.OnDefaultAnimationChanged, PostAnimationUpdate);
    Listen(info.OnAnimationChanged, PostAnimationUpdate);
    Listen(info.OnReceiveInteractionUpd, [this](const std::string& cmd) { ReceiveInteractionUpd(cmd); });
}

/// Subscribes to changes that only the local player's record reports: money, items and tasks. The session
/// announces them within the client.
void NetworkPlayer::ListenAsLocalPlayer() {
    Listen(playerInfo->OnCurrencyChanged, [](const auto& money) { Session().SendCurrencyChange(money); });
    Listen(playerInfo->OnPackageChanged,
           [](const auto& items) { Session().SendPackItemChange(items, NetworkEvent::PackageUpd); });
    Listen(playerInfo->OnTaskChanged, [](const auto& task) { Session().SendTaskChange(task); });
    Listen(playerInfo->OnActivityChanged,
           [](const auto& activity) { Session().SendActivityChange(activity); });
}

void NetworkPlayer::UnRegistPlayerEvent() {
    m_listening = nullptr;
    m_subscriptions.clear();
}

void NetworkPlayer::OnDestroy() {
    UnRegistPlayerEvent();
    ResetTween();
    // Reject an avatar that is still being created: none has the number 0.
    m_expectedAvatar = 0;
    if (Avatar) Avatar->Owner().Destroy();
}

uint64_t NetworkPlayer::NextAvatarNumber() {
    m_isNewAvatar = false;
    m_expectedAvatar = ++m_lastAvatar;
    return m_expectedAvatar;
}

bool NetworkPlayer::AcceptAvatar(uint64_t number) {
    const bool isAccepted = Connected && number == m_expectedAvatar;
    if (!isAccepted) return false;
    // No avatar has the number 0, so this one isn't accepted again.
    m_expectedAvatar = 0;
    // Code that waits for a new avatar learns this from ConsumeNewAvatar().
    m_isNewAvatar = true;
    return true;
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

void NetworkPlayer::UpdatePlayerInfo(const PlayerRecord& info) {
    ReceivePlayerInfo(info);
    const bool hasNewFace = Avatar && playerInfo->FacesVersion.value_or(0) > facesVersion;
    // This flag tells that the face must be created again.
    if (hasNewFace) Avatar->OnFaceChanged = true;
    // This copies the seat and the avatar's template from `playerInfo`.
    SetMiscProp();
    ReceiveData(*info, Session().GetTimeStamp());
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
