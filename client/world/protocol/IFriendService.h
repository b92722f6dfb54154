#pragma once

#include "client/framework/Service.h"
#include "client/world/protocol/Function.h"
#include "client/world/records/FriendRecords.h"
#include "engine/base/Event.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::World::Protocol {

/// The user's friends, friend requests in both directions, and the search for users. Main thread only.
///
/// CachedFriendsDic() and the next two functions return caches. Their keys are role ids, the ids of
/// characters in the world. A cache holds the same record objects that callbacks and listeners get. All
/// caches are cleared when the session on the world servers ends.
class IFriendService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"FriendService", "Friend"}; }

    virtual const engine::OrderedMap<uint64_t, std::shared_ptr<FriendInfo>>& CachedFriendsDic() const = 0;
    /// Returns the friend requests that the user has received. An answered request stays in this cache until
    /// the server sends the next list of requests or, if the user has accepted it, the next list of friends.
    virtual const engine::OrderedMap<uint64_t, std::shared_ptr<FriendRequestInfo>>& CachedFriendRequestsDic()
        const = 0;
    /// Returns the friend requests that the user has sent, and that have no answer yet. A request that was
    /// refused or couldn't be sent stays in this cache until the next GetSendOutFriendRequestsHistory(). It's
    /// removed at once only if the other player accepts no friend requests at all.
    virtual const engine::OrderedMap<uint64_t, std::shared_ptr<FriendRequestHistoryInfo>>&
    CachedSendoutRequestsDic() const = 0;

    virtual engine::Event<std::shared_ptr<FriendRequestResponseUpd>>& FriendRequestAnsweredEvent() = 0;
    virtual engine::Event<std::shared_ptr<FriendRequestList>>& FriendRequestListChangedEvent() = 0;
    virtual engine::Event<std::shared_ptr<FriendList>>& FriendListChangedEvent() = 0;
    virtual engine::Event<std::shared_ptr<ChangeRoleNameNotifyUpd>>& FriendRoleNameChangedEvent() = 0;
    virtual engine::Event<std::shared_ptr<RoleOnOrOffLineUpd>>& FriendOnLineOrOffLineEvent() = 0;

    virtual void Init() = 0;
    virtual void Uninit() = 0;

    // If there are cached records, the next two functions pass them to `func` immediately. Otherwise they
    // request the records from the server.
    virtual void GetReceivedFriendRequests(Function::Callback<FriendRequestList> func) = 0;
    virtual void GetFriendList(Function::Callback<FriendList> func) = 0;

    /// Requests all friend requests that the user has sent, including answered ones.
    virtual void GetSendOutFriendRequestsHistory(Function::Callback<FriendRequestsHistoryResponse> func) = 0;
    virtual void QueryUserInfo(uint64_t queryRoleId, const Text& fuzzyName,
                               Function::Callback<QueryUserInfoResponse> func) = 0;
    virtual void SetFriendNote(uint64_t friendRoleId, const Text& note,
                               Function::Callback<FriendSetNoteResponse> func) = 0;
    virtual void AnswerFriendRequest(uint64_t fromRoleId, bool isAccept, Function::Callback<> func) = 0;
    /// Sends a friend request. `name`, the other player's name, isn't sent, but only stored in
    /// CachedSendoutRequestsDic().
    virtual void SendFriendRequest(uint64_t toRoleId, const std::string& name, Function::Callback<> func) = 0;
    virtual void DeleteFriend(uint64_t friendRoleId, Function::Callback<> func) = 0;

    // The next three functions set what happens when another player sends the user a friend request: the user
    // decides, the request is accepted automatically, or it's refused.
    virtual void SetFriendPrivateVerify() = 0;
    virtual void SetFriendPrivateNoVerify() = 0;
    virtual void SetFriendPrivateRefuse() = 0;
    /// Returns the server's name for the user's current setting for friend requests. Returns an empty text if
    /// the setting can't be read.
    virtual std::string GetCurrentFriendPrivateSetting() = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol
