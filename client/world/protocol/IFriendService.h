#pragma once

#include "client/framework/Service.h"
#include "client/world/protocol/Function.h"
#include "client/world/records/FriendRecords.h"
#include "engine/base/Event.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::World::Protocol {

/// The user's friends, the requests between them and others, and the search for users. Main thread only.
///
/// The caches hold the records that callers and listeners got, by role id. They empty when the account leaves
/// the world servers.
class IFriendService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"FriendService", "Friend"}; }

    virtual const engine::OrderedMap<uint64_t, std::shared_ptr<FriendInfo>>& CachedFriendsDic() const = 0;
    /// Requests received. An answered one stays until the next list.
    virtual const engine::OrderedMap<uint64_t, std::shared_ptr<FriendRequestInfo>>& CachedFriendRequestsDic()
        const = 0;
    /// Requests sent that wait for an answer.
    virtual const engine::OrderedMap<uint64_t, std::shared_ptr<FriendRequestHistoryInfo>>&
    CachedSendoutRequestsDic() const = 0;

    virtual engine::Event<std::shared_ptr<FriendRequestResponseUpd>>& FriendRequestAnsweredEvent() = 0;
    virtual engine::Event<std::shared_ptr<FriendRequestList>>& FriendRequestListChangedEvent() = 0;
    virtual engine::Event<std::shared_ptr<FriendList>>& FriendListChangedEvent() = 0;
    virtual engine::Event<std::shared_ptr<ChangeRoleNameNotifyUpd>>& FriendRoleNameChangedEvent() = 0;
    virtual engine::Event<std::shared_ptr<RoleOnOrOffLineUpd>>& FriendOnLineOrOffLineEvent() = 0;

    virtual void Init() = 0;
    virtual void Uninit() = 0;

    // Both answer inside the call when their cache holds something.
    virtual void GetReceivedFriendRequests(Function::Callback<FriendRequestList> func) = 0;
    virtual void GetFriendList(Function::Callback<FriendList> func) = 0;

    /// Answered requests included.
    virtual void GetSendOutFriendRequestsHistory(Function::Callback<FriendRequestsHistoryResponse> func) = 0;
    virtual void QueryUserInfo(uint64_t queryRoleId, const Text& fuzzyName,
                               Function::Callback<QueryUserInfoResponse> func) = 0;
    virtual void SetFriendNote(uint64_t friendRoleId, const Text& note,
                               Function::Callback<FriendSetNoteResponse> func) = 0;
    virtual void AnswerFriendRequest(uint64_t fromRoleId, bool isAccept, Function::Callback<> func) = 0;
    /// `name` is only for the own list of sent requests.
    virtual void SendFriendRequest(uint64_t toRoleId, const std::string& name, Function::Callback<> func) = 0;
    virtual void DeleteFriend(uint64_t friendRoleId, Function::Callback<> func) = 0;

    // Who may become a friend: after the user's yes, anybody, nobody.
    virtual void SetFriendPrivateVerify() = 0;
    virtual void SetFriendPrivateNoVerify() = 0;
    virtual void SetFriendPrivateRefuse() = 0;
    /// In the server's own words; empty when it can't be read.
    virtual std::string GetCurrentFriendPrivateSetting() = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol
