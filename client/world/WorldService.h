#pragma once

#include <optional>

#include "client/world/protocol/IWorldService.h"

namespace Telvo::Zuzi::QEL::World {

namespace Core {
class WorldContext;
}
namespace Protocol::Defines {
struct ChatForbidResponse;
}

/// The one implementation of the session with the world servers. Made with std::make_shared: an open request
/// keeps it.
///
/// Requests go to the world library and come back as records (WorldService.cpp); what the library tells on
/// its own becomes a change of the replica or a world event (WorldEvents.cpp).
class WorldService : public Protocol::IWorldService, public std::enable_shared_from_this<WorldService> {
    template <typename... Record>
    using Callback = Protocol::Function::Callback<Record...>;
    using Text = Protocol::Text;
    using Bytes = std::vector<uint8_t>;
    using Ids = std::vector<uint64_t>;

public:
    WorldService();
    ~WorldService() override;

    Protocol::WorldEventList& WorldEvent() override { return m_worldEvent; }
    void Init() override;
    void Uninit() override;
    void GetRtcToken(Callback<Protocol::ChatTokenResponse> func) override;

    void Login(const Text& kavro, bool debug, const Text& extraInfo) override;
    void Login(const Text& vrAccountId, const Text& token, bool debug, const Text& extraInfo) override;
    void LoginDirect(const Text& ip, uint16_t port, const Text& vrAccountId, const Text& token,
                     bool debug) override;
    void Logout(Callback<> func) override;

    void GetRoleList(Callback<Protocol::RoleList> func) override;
    void CheckRoleName(const Text& name, Callback<Protocol::CheckRoleResponse> func) override;
    void CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                    const Bytes& faces, const Text& equipment, const Text& surfaceEx,
                    Callback<Protocol::CreateRoleResponse> func) override;
    void ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender, int32_t gender,
                    bool hasFaceModeId, uint32_t faceModeId, const Bytes& faces, const Text& equipment,
                    const Text& surfaceEx, Callback<Protocol::ChangeRoleResponse> func) override;
    void ActiveRole(Callback<> func) override;
    uint64_t GetCurrentRoleId() override;

    void GetWorldList(Callback<Protocol::WorldList> func) override;
    void GetSpaceList(uint64_t worldId, Callback<Protocol::SpaceList> func) override;
    void EnterWorld(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const Text& msgEx,
                    Callback<Protocol::EnterWorldResponse> func) override;
    void LeaveWorld(Callback<> func) override;
    void DisconnectWorldServer() override;

    void UseProp(uint64_t id, Callback<> func) override;
    void PackItemDelNew(uint64_t itemId, Callback<> func) override;
    void PackItemsDelNew(const Ids& ids, Callback<> func) override;
    void GetCoin(Callback<> func) override;

    void FriendInteractionToServer(Callback<> func) override;
    void ShareToServer(Callback<> func) override;
    void TakePhotoToServer(Callback<> func) override;
    void CommitTask(uint64_t taskId, Callback<> func) override;

    void PlayerWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                    float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                    int32_t walkAction, Callback<> func) override;
    void PlayerRelativeWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                            float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                            int32_t walkAction, Callback<> func) override;
    void PlayerPose(int32_t partId, float positionX, float positionY, float positionZ, float directionX,
                    float directionY, float directionZ, Callback<> func) override;
    void IntimacyDo(uint64_t toRoleId, const Text& actName, Callback<> func) override;
    std::shared_ptr<Protocol::PlayerInfo> GetCurrentPlayer() override;
    std::shared_ptr<Protocol::PlayerInfo> GetNearbyPlayer(uint64_t id) override;
    const Protocol::PlayerDictionary& GetNearbyPlayerDictionary() override;

    void NpcRequest(const Ids& ids, const Text& cmd, Callback<Protocol::InteractionResponse> func) override;
    void InteractionRequest(uint64_t id, const Text& cmd, Protocol::GameObjectType type,
                            Callback<Protocol::InteractionResponse> func) override;
    void CreateNpcObject(uint32_t staticId, float positionX, float positionY, float positionZ,
                         float directionX, float directionY, float directionZ,
                         Callback<Protocol::InteractionResponse> func) override;
    void DeleteNpcObject(uint64_t id, Callback<Protocol::InteractionResponse> func) override;
    void TransferScene(uint64_t sceneId, Callback<Protocol::InteractionResponse> func) override;
    std::shared_ptr<Protocol::NpcInfo> GetNearbyNpc(uint64_t id) override;
    const Protocol::NpcDictionary& GetNearByNpcDictionary() override;

    // ---- Beyond the interface, for callers that hold the service itself

    /// The server's clock in milliseconds since 1970; 0 when there is none.
    uint64_t GetSvrTimestamp();
    /// In milliseconds; 0 when it isn't known.
    uint32_t GetSvrLatency();
    void SetReconnectTimeout(int32_t timeoutSec);
    /// How long the voice ban lasts that `forbidSrc`, a text of prohibited words, brought about.
    void ChatForbid(const Text& forbidSrc, Callback<Protocol::ChatForbidResponse> func);

    /// The server's clock at the last event or role list.
    uint64_t SvrTimestamp = 0;

private:
    void WorldPbEventCallback(Protocol::WorldEventType type, Protocol::WorldErrorCode errorCode,
                              int32_t detailErrorCode, const engine::Payload& msg);
    /// Brings the replica up to date with an event's message. What listeners get to hear of it, or none when
    /// the event isn't for them or the replica tells them itself.
    std::optional<engine::Payload> Translate(Protocol::WorldEventType type, const engine::Payload& msg,
                                             const Protocol::WorldEventList& listeners);
    /// The end of this account's time on the world servers.
    void ForgetAccount();

    const std::unique_ptr<Core::WorldContext> worldContext;
    Protocol::WorldEventList m_worldEvent;
    engine::Subscription m_listening;
    /// A list that comes late may be of somebody who has left.
    uint32_t m_visits = 0;
};

}  // namespace Telvo::Zuzi::QEL::World
