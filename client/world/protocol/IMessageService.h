#pragma once

#include "client/framework/Service.h"
#include "client/world/protocol/Function.h"
#include "client/world/records/ChatRecords.h"
#include "engine/base/Event.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::World::Protocol {

/// Chat: private messages between two characters in the world (C2C), and channels. Main thread only.
class IMessageService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"MessageService", "Message"}; }

    /// Returns the known channels by name. If several channels have the same name, only the first one is in
    /// the list. When the user leaves any channel of this name, the entry is removed. The list is cleared
    /// when the session on the world servers ends.
    virtual const engine::OrderedMap<std::string, std::shared_ptr<ChannelBaseInfo>>& CachedChannelsDic()
        const = 0;

    /// Raised when private messages or channel messages arrive.
    virtual engine::Event<std::shared_ptr<ChatMessageList>>& MessageReceiveEvent() = 0;
    virtual engine::Event<std::shared_ptr<ChannelBaseInfo>>& EnterChannelEvent() = 0;
    virtual engine::Event<std::shared_ptr<ChannelBaseInfo>>& LeaveChannelEvent() = 0;

    virtual void Init() = 0;
    virtual void Uninit() = 0;

    virtual void SendC2CTextMessage(uint64_t toRoleId, const Text& content,
                                    Function::Callback<SendChatMessageResponse> func) = 0;
    virtual void SendC2CTRichTextMessage(uint64_t toRoleId, const Text& content,
                                         Function::Callback<SendChatMessageResponse> func) = 0;
    /// Sends the audio file `path` of this device. `duration` is its length in seconds.
    virtual void SendC2CVoiceMessage(uint64_t toRoleId, const Text& path, int32_t duration,
                                     Function::Callback<SendChatMessageResponse> func) = 0;
    /// Throws an InvalidArgumentError if `messageIds` is empty.
    virtual void MarkC2CMessageAsReadByIds(uint64_t fromRoleId, const std::vector<uint64_t>& messageIds) = 0;
    virtual void MarkC2CMessageAsReadByTimeStamp(uint64_t fromRoleId, int64_t deadline) = 0;

    // Functions whose names end in "Sync" return the result directly, so they may block for a moment. If the
    // library has no result, they return an empty record.

    virtual void GetUnreadC2CMessageCount(Function::Callback<UnReadChatMessageCount> func) = 0;
    virtual std::shared_ptr<UnReadChatMessageCount> GetUnreadC2CMessageCountSync() = 0;
    virtual void GetC2CRecordList(Function::Callback<ChatRecordList> func) = 0;
    virtual std::shared_ptr<ChatRecordList> GetC2CRecordListSync() = 0;
    virtual void GetC2CHistoryMessage(uint64_t roleId, int32_t size, int64_t anchorTimestamp,
                                      Function::Callback<ChatMessageList> func) = 0;
    virtual std::shared_ptr<ChatMessageList> GetC2CHistoryMessageSync(uint64_t roleId, int32_t size,
                                                                      int64_t anchorTimestamp) = 0;
    /// Requests the messages that the user missed while offline. MessageReceiveEvent() delivers them.
    virtual void PullC2COfflineMessage() = 0;

    virtual void SendChannelTextMessage(const Text& channelId, const Text& content,
                                        Function::Callback<SendChatMessageResponse> func) = 0;
    virtual void LeaveChannel(const Text& channelId, Function::Callback<> func) = 0;
    virtual void GetChannelList(Function::Callback<ChannelList> func) = 0;
    virtual void GetSystemChannelList(Function::Callback<ChannelList> func) = 0;
    virtual void GetChannelHistoryMessage(const Text& channelId, int32_t size, int64_t anchorTimestamp,
                                          Function::Callback<ChatMessageList> func) = 0;
    virtual std::shared_ptr<ChatMessageList> GetChannelHistoryMessageSync(const Text& channelId, int32_t size,
                                                                          int64_t anchorTimestamp) = 0;

    // The next two functions search the known channels. They return an empty text if the channel isn't found.

    /// Throws an ArgumentMissingError if `channelName` is `std::nullopt`.
    virtual std::string GetChannelIdFromName(const Text& channelName) = 0;
    virtual std::string GetChannelNameFromId(const Text& channleId) = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol
