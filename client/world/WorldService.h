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

/// Implementation of IWorldService, the session with the world servers. Create it with std::make_shared:
/// running requests keep it alive.
///
/// WorldService.cpp sends the requests, and converts the responses to records. WorldEvents.cpp handles the
/// events that the native library qelb_world sends: it updates the client's copy of the world, or passes the
/// events on to the listeners.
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

    // ---- Functions that IWorldService doesn't have

    /// Returns the server's time in milliseconds since 1970. Returns 0 if it isn't known, for example before
    /// the login.
    uint64_t GetSvrTimestamp();
    /// Returns the latency of the world connection in milliseconds, or 0 if it isn't known.
    uint32_t GetSvrLatency();
    void SetReconnectTimeout(int32_t timeoutSec);
    /// Reports to the server that the user has said forbidden words. `forbidSrc` is the voice room's message
    /// with these words. The response tells until when the user is banned from speaking.
    void ChatForbid(const Text& forbidSrc, Callback<Protocol::ChatForbidResponse> func);

    /// Server time when the last event or role list arrived, in milliseconds since 1970.
    uint64_t SvrTimestamp = 0;

private:
    void WorldPbEventCallback(Protocol::WorldEventType type, Protocol::WorldErrorCode errorCode,
                              int32_t detailErrorCode, const engine::Payload& msg);
    /// Updates the client's copy of the world from an event. Returns the data for the event's listeners, or
    /// std::nullopt if the listeners don't get this event.
    std::optional<engine::Payload> HandleEvent(Protocol::WorldEventType type, const engine::Payload& msg,
                                               const Protocol::WorldEventList& listeners);
    void ForgetAccount();

    const std::unique_ptr<Core::WorldContext> worldContext;
    Protocol::WorldEventList m_worldEvent;
    engine::Subscription m_pbEventSubscription;
    /// Goes up with each call of ForgetAccount(). If the number has changed between the request for a role
    /// list and the response, the list belongs to the previous account.
    uint32_t m_sessionNumber = 0;
};

}  // namespace Telvo::Zuzi::QEL::World
