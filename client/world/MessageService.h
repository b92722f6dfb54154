#pragma once

#include "client/world/Conversion.h"
#include "client/world/protocol/IMessageService.h"

namespace Telvo::Zuzi::QEL::World {

/// Implementation of IMessageService. Create it with std::make_shared: running requests keep it alive.
class MessageService : public Protocol::IMessageService, public std::enable_shared_from_this<MessageService> {
    template <typename Record>
    using Callback = Protocol::Function::Callback<Record>;
    using Text = Protocol::Text;
    using Channels = engine::OrderedMap<std::string, std::shared_ptr<Protocol::ChannelBaseInfo>>;

public:
    const Channels& CachedChannelsDic() const override { return cachedChannelsDic; }

    RecordEvent<Protocol::ChatMessageList>& MessageReceiveEvent() override { return m_messageReceived; }
    RecordEvent<Protocol::ChannelBaseInfo>& EnterChannelEvent() override { return m_channelEntered; }
    RecordEvent<Protocol::ChannelBaseInfo>& LeaveChannelEvent() override { return m_channelLeft; }

    void Init() override;
    void Uninit() override;

    void SendC2CTextMessage(uint64_t toRoleId, const Text& content,
                            Callback<Protocol::SendChatMessageResponse> func) override;
    void SendC2CTRichTextMessage(uint64_t toRoleId, const Text& content,
                                 Callback<Protocol::SendChatMessageResponse> func) override;
    void SendC2CVoiceMessage(uint64_t toRoleId, const Text& path, int32_t duration,
                             Callback<Protocol::SendChatMessageResponse> func) override;
    void MarkC2CMessageAsReadByIds(uint64_t fromRoleId, const std::vector<uint64_t>& messageIds) override;
    void MarkC2CMessageAsReadByTimeStamp(uint64_t fromRoleId, int64_t deadline) override;
    void GetUnreadC2CMessageCount(Callback<Protocol::UnReadChatMessageCount> func) override;
    std::shared_ptr<Protocol::UnReadChatMessageCount> GetUnreadC2CMessageCountSync() override;
    void GetC2CRecordList(Callback<Protocol::ChatRecordList> func) override;
    std::shared_ptr<Protocol::ChatRecordList> GetC2CRecordListSync() override;
    void GetC2CHistoryMessage(uint64_t roleId, int32_t size, int64_t anchorTimestamp,
                              Callback<Protocol::ChatMessageList> func) override;
    std::shared_ptr<Protocol::ChatMessageList> GetC2CHistoryMessageSync(uint64_t roleId, int32_t size,
                                                                        int64_t anchorTimestamp) override;
    void PullC2COfflineMessage() override;

    void SendChannelTextMessage(const Text& channelId, const Text& content,
                                Callback<Protocol::SendChatMessageResponse> func) override;
    void LeaveChannel(const Text& channelId, Protocol::Function::Callback<> func) override;
    void GetChannelList(Callback<Protocol::ChannelList> func) override;
    void GetSystemChannelList(Callback<Protocol::ChannelList> func) override;
    void GetChannelHistoryMessage(const Text& channelId, int32_t size, int64_t anchorTimestamp,
                                  Callback<Protocol::ChatMessageList> func) override;
    std::shared_ptr<Protocol::ChatMessageList> GetChannelHistoryMessageSync(const Text& channelId,
                                                                            int32_t size,
                                                                            int64_t anchorTimestamp) override;
    std::string GetChannelIdFromName(const Text& channelName) override;
    std::string GetChannelNameFromId(const Text& channleId) override;

private:
    /// Adds the channel to the cache, unless the cache has a channel of the same name.
    void CacheChannel(const std::shared_ptr<Protocol::ChannelBaseInfo>& channel);

    Channels cachedChannelsDic;
    RecordEvent<Protocol::ChatMessageList> m_messageReceived;
    RecordEvent<Protocol::ChannelBaseInfo> m_channelEntered;
    RecordEvent<Protocol::ChannelBaseInfo> m_channelLeft;

    engine::Subscription m_accountLeftSubscription =
        AccountLeft.Subscribe([this] { cachedChannelsDic.Clear(); });
    std::vector<engine::Subscription> m_pbEventSubscriptions;
};

}  // namespace Telvo::Zuzi::QEL::World
