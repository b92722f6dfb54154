#pragma once

#include "client/world/Conversion.h"
#include "client/world/protocol/IFriendService.h"

namespace Telvo::Zuzi::QEL::World {

/// Implementation of IFriendService. Create it with std::make_shared: running requests keep it alive.
class FriendService : public Protocol::IFriendService, public std::enable_shared_from_this<FriendService> {
    template <typename Record>
    using Cache = engine::OrderedMap<uint64_t, std::shared_ptr<Record>>;

public:
    const Cache<Protocol::FriendInfo>& CachedFriendsDic() const override { return cachedFriendsDic; }
    const Cache<Protocol::FriendRequestInfo>& CachedFriendRequestsDic() const override {
        return cachedFriendRequestsDic;
    }
    const Cache<Protocol::FriendRequestHistoryInfo>& CachedSendoutRequestsDic() const override {
        return cachedSendoutRequestsDic;
    }

    RecordEvent<Protocol::FriendRequestResponseUpd>& FriendRequestAnsweredEvent() override {
        return m_requestAnswered;
    }
    RecordEvent<Protocol::FriendRequestList>& FriendRequestListChangedEvent() override {
        return m_requestsChanged;
    }
    RecordEvent<Protocol::FriendList>& FriendListChangedEvent() override { return m_friendsChanged; }
    RecordEvent<Protocol::ChangeRoleNameNotifyUpd>& FriendRoleNameChangedEvent() override {
        return m_namesChanged;
    }
    RecordEvent<Protocol::RoleOnOrOffLineUpd>& FriendOnLineOrOffLineEvent() override {
        return m_presenceChanged;
    }

    void Init() override;
    void Uninit() override;

    void GetReceivedFriendRequests(Protocol::Function::Callback<Protocol::FriendRequestList> func) override;
    void GetFriendList(Protocol::Function::Callback<Protocol::FriendList> func) override;
    void GetSendOutFriendRequestsHistory(
        Protocol::Function::Callback<Protocol::FriendRequestsHistoryResponse> func) override;
    void QueryUserInfo(uint64_t queryRoleId, const Protocol::Text& fuzzyName,
                       Protocol::Function::Callback<Protocol::QueryUserInfoResponse> func) override;
    void SetFriendNote(uint64_t friendRoleId, const Protocol::Text& note,
                       Protocol::Function::Callback<Protocol::FriendSetNoteResponse> func) override;
    void AnswerFriendRequest(uint64_t fromRoleId, bool isAccept,
                             Protocol::Function::Callback<> func) override;
    void SendFriendRequest(uint64_t toRoleId, const std::string& name,
                           Protocol::Function::Callback<> func) override;
    void DeleteFriend(uint64_t friendRoleId, Protocol::Function::Callback<> func) override;

    void SetFriendPrivateVerify() override;
    void SetFriendPrivateNoVerify() override;
    void SetFriendPrivateRefuse() override;
    std::string GetCurrentFriendPrivateSetting() override;

private:
    // The next five functions update the caches from a record that has arrived, and return the same record.
    Protocol::FriendRequestList UpdateCache(Protocol::FriendRequestList list);
    Protocol::FriendList UpdateCache(Protocol::FriendList list);
    Protocol::FriendRequestsHistoryResponse UpdateCache(Protocol::FriendRequestsHistoryResponse history);
    Protocol::ChangeRoleNameNotifyUpd UpdateCache(Protocol::ChangeRoleNameNotifyUpd names);
    Protocol::RoleOnOrOffLineUpd UpdateCache(Protocol::RoleOnOrOffLineUpd presence);
    void ClearCaches();

    Cache<Protocol::FriendInfo> cachedFriendsDic;
    Cache<Protocol::FriendRequestInfo> cachedFriendRequestsDic;
    Cache<Protocol::FriendRequestHistoryInfo> cachedSendoutRequestsDic;

    RecordEvent<Protocol::FriendRequestResponseUpd> m_requestAnswered;
    RecordEvent<Protocol::FriendRequestList> m_requestsChanged;
    RecordEvent<Protocol::FriendList> m_friendsChanged;
    RecordEvent<Protocol::ChangeRoleNameNotifyUpd> m_namesChanged;
    RecordEvent<Protocol::RoleOnOrOffLineUpd> m_presenceChanged;

    engine::Subscription m_accountLeftSubscription =
        AccountLeft.Subscribe({this, &FriendService::ClearCaches});
    std::vector<engine::Subscription> m_pbEventSubscriptions;
};

}  // namespace Telvo::Zuzi::QEL::World
