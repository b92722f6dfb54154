#pragma once

#include "client/framework/Singleton.h"
#include "client/protocol/world_biz_object.pb.h"
#include "client/world/native/Request.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::World::Core {

namespace Proto = QELBase::Proto;
using Utils::Command;
using Utils::Getter;
using Utils::Request;

template <typename Message>
using PbEvent = engine::Event<std::shared_ptr<Message>>;

/// Base class for the friend, message and phone parts of the native library qelb_world. Each part sends its
/// own events, which consist of a type number and a message. The derived class `Pb` defines the part's native
/// functions (Adapter), its texts for the log (LogFormat, CallbackName), and which event each number raises
/// (OnEvent).
///
/// If an event comes without data, its message is empty. If the data is damaged, an error is logged and no
/// event is raised: otherwise, a damaged friend list would look like an empty one.
template <typename Pb>
class SocialPb : public VR::Singleton<Pb> {
public:
    void Init() {
        handle.Alloc(static_cast<Pb*>(this));
        Pb::Adapter::SetEventCallback(&EventCallback, handle.Host());
    }
    /// Stops raising events. The library goes on calling EventCallback(), which ignores calls with a released
    /// handle.
    void Uninit() { handle.Free(); }

protected:
    struct Bytes {
        const void* data;
        int32_t length;
    };

    /// Raises the event with the message in `bytes`. If there's no data, the message is empty. Throws if the
    /// data is damaged.
    template <typename Message>
    static void Raise(const PbEvent<Message>& event, Bytes bytes) {
        auto message = std::make_shared<Message>();
        const bool isParsed = Utils::DataParser::Parse(bytes.data, bytes.length, message);
        const bool isDamaged = bytes.data && !isParsed;
        if (isDamaged) throw std::runtime_error(Utils::DataParser::ErrorText<Message>(bytes.length));

        event.RaiseOrThrow(message);
    }

private:
    /// Called by the native library. `host` is the handle of the Pb object.
    static void EventCallback(int32_t type, void* data, int32_t len, void* host) {
        // Frees `data` at the end.
        Frame::Common::ScopedIntPtr buffer(data);
        Frame::Common::LogExceptions(Pb::CallbackName, [&] {
            engine::LogInfo(Pb::LogFormat, type, reinterpret_cast<uintptr_t>(data), len);
            const auto pb = Frame::Common::HostHandles::Resolve<Pb>(host);
            if (pb) pb->OnEvent(type, {data, len});
        });
    }

    Frame::Common::HandleWrapper handle;
};

class FriendPb : public SocialPb<FriendPb> {
public:
    using Adapter = Core::Adapter::FriendAdapter;
    static constexpr auto LogFormat = "FriendEventAssistantCallback(type={0}, data={1}, len={2})";
    static constexpr auto CallbackName = "Friend.FriendEventAssistantCallback";

    enum FriendEventType : int32_t {
        FRIEND_REQUEST_ANSWERED = 1,
        FRIEND_REQUEST_LIST_CHANGED = 2,
        FRIEND_LIST_CHANGED = 3,
        FRIEND_ROLE_NAME_CHANGED = 4,
        FRIEND_ONLINE_OR_OFFLINE = 5,
    };

    PbEvent<Proto::SCMsgFriendApplyResponseUpd> FriendRequestAnsweredPbEvent;
    PbEvent<Proto::SCMsgFriendApplyListRes> FriendRequestListChangedPbEvent;
    PbEvent<Proto::SCMsgFriendListRes> FriendListChangedPbEvent;
    PbEvent<Proto::SCMsgChgRoleNameNotifyUpd> FriendRoleNameChangedPbEvent;
    PbEvent<Proto::SCMsgRoleOnOrOffLineUpd> FriendOnLineOrOffLinePbEvent;

    void OnEvent(int32_t type, Bytes bytes) {
        switch (type) {
            case FRIEND_REQUEST_ANSWERED:
                Raise(FriendRequestAnsweredPbEvent, bytes);
                break;
            case FRIEND_REQUEST_LIST_CHANGED:
                Raise(FriendRequestListChangedPbEvent, bytes);
                break;
            case FRIEND_LIST_CHANGED:
                Raise(FriendListChangedPbEvent, bytes);
                break;
            case FRIEND_ROLE_NAME_CHANGED:
                Raise(FriendRoleNameChangedPbEvent, bytes);
                break;
            case FRIEND_ONLINE_OR_OFFLINE:
                Raise(FriendOnLineOrOffLinePbEvent, bytes);
                break;
        }
    }

    static constexpr Request<Adapter::GetReceivedFriendRequests, Proto::SCMsgFriendApplyListRes>
        GetReceivedFriendRequests{};
    static constexpr Request<Adapter::GetFriendList, Proto::SCMsgFriendListRes> GetFriendList{};
    static constexpr Request<Adapter::GetSendOutFriendRequestsHistory, Proto::SCMsgFriendApplyHistoryListRes>
        GetSendOutFriendRequestsHistory{};
    static constexpr Request<Adapter::QueryUserInfo, Proto::SCMsgQueryUserRes> QueryUserInfo{};
    static constexpr Request<Adapter::SetFriendNote, Proto::SCMsgFriendSetNoteRes> SetFriendNote{};
    static constexpr Request<Adapter::AnswerFriendRequest> AnswerFriendRequest{};
    static constexpr Request<Adapter::SendFriendRequest> SendFriendRequest{};
    static constexpr Request<Adapter::DeleteFriend> DeleteFriend{};
    static constexpr Command<Adapter::SetFriendPrivateVerify> SetFriendPrivateVerify{};
    static constexpr Command<Adapter::SetFriendPrivateNoVerify> SetFriendPrivateNoVerify{};
    static constexpr Command<Adapter::SetFriendPrivateRefuse> SetFriendPrivateRefuse{};
    static constexpr Getter<Adapter::GetCurrentFriendPrivateSetting> GetCurrentFriendPrivateSetting{};
};

class MessagePb : public SocialPb<MessagePb> {
public:
    using Adapter = Core::Adapter::MessageAdapter;
    static constexpr auto LogFormat = "MessageEventCallback(type={0}, len={2})";
    static constexpr auto CallbackName = "Message.MessageEventCallback";

    enum MessageEventType : int32_t { MESSAGE_RECEIVED = 1, ENTER_CHANNEL = 2, LEAVE_CHANNEL = 3 };

    PbEvent<Proto::SCMsgPushChatMessageUpd> MessageReceivePbEvent;
    PbEvent<Proto::ChannelBaseInfo> EnterChannelPbEvent;
    PbEvent<Proto::ChannelBaseInfo> LeaveChannelPbEvent;

    void OnEvent(int32_t type, Bytes bytes) {
        switch (type) {
            case MESSAGE_RECEIVED:
                Raise(MessageReceivePbEvent, bytes);
                break;
            case ENTER_CHANNEL:
                Raise(EnterChannelPbEvent, bytes);
                break;
            case LEAVE_CHANNEL:
                Raise(LeaveChannelPbEvent, bytes);
                break;
        }
    }

    using SendResponse = Proto::BizObject::QELSendChatMessageRes;
    using Messages = Proto::SCMsgPushChatMessageUpd;

    static constexpr Request<Adapter::SendC2CTextMessage, SendResponse> SendC2CTextMessage{};
    static constexpr Request<Adapter::SendC2CRichTextMessage, SendResponse> SendC2CRichTextMessage{};
    static constexpr Request<Adapter::SendC2CVoiceMessage, SendResponse> SendC2CVoiceMessage{};
    static constexpr Command<Adapter::MarkC2CMessageAsReadByIds> MarkC2CMessageAsReadByIds{};
    static constexpr Command<Adapter::MarkC2CMessageAsReadByTimeStamp> MarkC2CMessageAsReadByTimeStamp{};
    static constexpr Request<Adapter::GetUnreadC2CMessageCount, Proto::BizObject::QELUnReadChatMessageCount>
        GetUnreadC2CMessageCount{};
    static constexpr Getter<Adapter::GetUnreadC2CMessageCountSync> GetUnreadC2CMessageCountSync{};
    static constexpr Request<Adapter::GetC2CRecordList, Proto::BizObject::QELChatRecordList>
        GetC2CRecordList{};
    static constexpr Getter<Adapter::GetC2CRecordListSync> GetC2CRecordListSync{};
    static constexpr Request<Adapter::GetC2CHistoryMessage, Messages> GetC2CHistoryMessage{};
    static constexpr Getter<Adapter::GetC2CHistoryMessageSync> GetC2CHistoryMessageSync{};
    static constexpr Command<Adapter::PullC2COfflineMessage> PullC2COfflineMessage{};
    static constexpr Request<Adapter::SendChannelTextMessage, SendResponse> SendChannelTextMessage{};
    static constexpr Request<Adapter::LeaveChannel> LeaveChannel{};
    static constexpr Request<Adapter::GetChannelList, Proto::SCMsgPullChannelListRes> GetChannelList{};
    static constexpr Request<Adapter::GetSystemChannelList, Proto::SCMsgPullSystemChannelListRes>
        GetSystemChannelList{};
    static constexpr Request<Adapter::GetChannelHistoryMessage, Messages> GetChannelHistoryMessage{};
    static constexpr Getter<Adapter::GetChannelHistoryMessageSync> GetChannelHistoryMessageSync{};
};

class PhonePb : public SocialPb<PhonePb> {
public:
    using Adapter = Core::Adapter::PhoneAdapter;
    static constexpr auto LogFormat = "PhoneEventAssistantCallback(type={0}, data={1}, len={2})";
    static constexpr auto CallbackName = "Phone.PhoneEventAssistantCallback";

    enum PhoneEventType : int32_t { PHONE_CALL = 0, PHONE_ANSWERED = 1, PHONE_HANG_UP = 2, PHONE_ABORT = 3 };

    PbEvent<Proto::SCMsgPhoneCallUpd> PhoneCallPbEvent;
    PbEvent<Proto::SCMsgPhoneAnswerUpd> PhoneAnsweredPbEvent;
    PbEvent<Proto::SCMsgPhoneHungUpUpd> PhoneHangUpPbEvent;
    PbEvent<Proto::SCMsgPhoneAbortUpd> PhoneAbortPbEvent;

    void OnEvent(int32_t type, Bytes bytes) {
        switch (type) {
            case PHONE_CALL:
                Raise(PhoneCallPbEvent, bytes);
                break;
            case PHONE_ANSWERED:
                Raise(PhoneAnsweredPbEvent, bytes);
                break;
            case PHONE_HANG_UP:
                Raise(PhoneHangUpPbEvent, bytes);
                break;
            case PHONE_ABORT:
                Raise(PhoneAbortPbEvent, bytes);
                break;
        }
    }

    static constexpr Request<Adapter::Call, Proto::SCMsgPhoneCallRes> Call{};
    static constexpr Request<Adapter::Answer, Proto::SCMsgPhoneAnswerRes> Answer{};
    static constexpr Command<Adapter::HangUp> HangUp{};
};

}  // namespace Telvo::Zuzi::QEL::World::Core
