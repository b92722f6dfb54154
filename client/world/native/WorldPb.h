#pragma once

#include "client/framework/Singleton.h"
#include "client/world/native/Request.h"
#include "client/world/protocol/WorldEvent.h"

namespace Telvo::Zuzi::QEL::World::Core {

namespace Proto = QELBase::Proto;
using Utils::Command;
using Utils::Getter;
using Utils::Request;

/// Calls the functions of the native library qelb_world for the login, roles, spaces, players and objects.
/// Parses the protobuf messages in the library's events and responses. WorldService then converts the
/// messages to records.
class WorldPb : public VR::Singleton<WorldPb> {
    using Adapter = Core::Adapter::WorldAdapter;

public:
    void Init();
    void Uninit();

    /// Raised for every event of the native library. The payload is a `std::shared_ptr` to the event's
    /// message, the error text of a failed login, or empty. If the message's data is missing or damaged, the
    /// message is empty.
    Protocol::WorldEventList WorldPbEvent;

    static constexpr Command<Adapter::Login> Login{};
    static constexpr Command<Adapter::LoginByVrToken> LoginByVrToken{};
    static constexpr Command<Adapter::LoginDirect> LoginDirect{};
    static constexpr Command<Adapter::SetReconnectTimeout> SetReconnectTimeout{};
    static constexpr Command<Adapter::DisconnectWorldServer> DisconnectWorldServer{};

    static constexpr Getter<Adapter::GetSvrTimestamp> GetSvrTimestamp{};
    static constexpr Getter<Adapter::GetSvrLatency> GetSvrLatency{};
    static constexpr Getter<Adapter::GetCurrentRoleId> GetCurrentRoleId{};

    static constexpr Request<Adapter::GetWorldList, Proto::SCWorldListRes> GetWorldList{};
    static constexpr Request<Adapter::GetSpaceList, Proto::SCSpaceListRes> GetSpaceList{};
    static constexpr Request<Adapter::EnterWorld, Proto::SCEnterWorldRes> EnterWorld{};
    static constexpr Request<Adapter::LeaveWorld> LeaveWorld{};
    static constexpr Request<Adapter::Logout> Logout{};

    static constexpr Request<Adapter::GetRoleList, Proto::SCRoleListRes> GetRoleList{};
    static constexpr Request<Adapter::CheckRoleName, Proto::SCUerNameCheckRes> CheckRoleName{};
    static constexpr Request<Adapter::CreateRole, Proto::SCCreateRoleRes> CreateRole{};
    static constexpr Request<Adapter::ChangeRole, Proto::SCMsgChangeRoleRes> ChangeRole{};
    static constexpr Request<Adapter::ActiveRole> ActiveRole{};
    static constexpr Request<Adapter::GetPlayerFaces, Proto::SCMsgPlayerFacesRes> GetPlayerFaces{};

    static constexpr Request<Adapter::PlayerWalk> PlayerWalk{};
    static constexpr Request<Adapter::PlayerRelativeWalk> PlayerRelativeWalk{};
    static constexpr Request<Adapter::PlayerPose> PlayerPose{};

    static constexpr Request<Adapter::UseProp> UseProp{};
    static constexpr Request<Adapter::PackItemDelNew> PackItemDelNew{};
    static constexpr Request<Adapter::PackItemsDelNew> PackItemsDelNew{};
    static constexpr Request<Adapter::GetCoin> GetCoin{};
    static constexpr Request<Adapter::FriendInteractionToServer> FriendInteractionToServer{};
    static constexpr Request<Adapter::ShareToServer> ShareToServer{};
    static constexpr Request<Adapter::TakePhotoToServer> TakePhotoToServer{};
    static constexpr Request<Adapter::CommitTask> CommitTask{};
    static constexpr Request<Adapter::IntimacyDo> IntimacyDo{};

    static constexpr Request<Adapter::NpcRequest, Proto::SCInteractionRes> NpcRequest{};
    static constexpr Request<Adapter::InteractionRequest, Proto::SCInteractionRes> InteractionRequest{};
    static constexpr Request<Adapter::CreateNpcObject, Proto::SCInteractionRes> CreateNpcObject{};
    static constexpr Request<Adapter::DeleteNpcObject, Proto::SCInteractionRes> DeleteNpcObject{};
    static constexpr Request<Adapter::TransferScene, Proto::SCInteractionRes> TransferScene{};

    static constexpr Request<Adapter::GetRtcToken, Proto::SCMsgChatTokenRes> GetRtcToken{};
    static constexpr Request<Adapter::ChatForbid, Proto::SCChatForbidRes> ChatForbid{};

private:
    Frame::Common::HandleWrapper handle;
};

}  // namespace Telvo::Zuzi::QEL::World::Core
