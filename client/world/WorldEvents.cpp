#include "client/world/Conversion.h"
#include "client/world/WorldService.h"
#include "client/world/native/WorldPb.h"
#include "client/world/records/WorldRecords.h"
#include "client/world/replica/ProtobufTransUtils.h"
#include "client/world/replica/WorldContext.h"

namespace Telvo::Zuzi::QEL::World {

using namespace Protocol;
namespace Proto = QELBase::Proto;
namespace ProtobufTransUtils = Core::Utils::ProtobufTransUtils;

namespace {

/// Returns the event's message. `Message` must be the type that WorldPb uses for this kind of event.
template <typename Message>
const Message& As(const engine::Payload& msg) {
    const std::shared_ptr<Message>& message = *msg.Get<std::shared_ptr<Message>>();
    return *message;
}

/// Returns the data of an event that consists only of its type.
engine::Payload EmptyPayload() { return {}; }

template <typename Record>
engine::Payload ToPayload(Record record) {
    return std::make_shared<Record>(std::move(record));
}

LoginResponse ToLogin(const Proto::CSMsgLoginRes& message) {
    return {.UserId = message.nuserid(),
            .LastLoginOnTime = message.nlastloginontime(),
            .LastLoginOffTime = message.nlastloginofftime(),
            .LastLoginIp = message.nlastloginip(),
            .First = message.bfirst(),
            .SessionId = message.nsessionid()};
}

ItemChangedUpd ToItemChange(const Proto::SCMsgItemChangeUpd& message) {
    return {.ItemId = message.item_id(),
            .ChangedNum = message.change_num(),
            .Reason = message.reason(),
            .BusinessId = message.business_id()};
}

/// Converts an event about areas of the space: the player has entered or left one, or its variables have
/// changed.
AreaUpd ToAreas(const Proto::SCMsgAreaUpd& message) {
    AreaUpd areas{.EnterArea = ProtobufTransUtils::ToArea(message.msgenterarea()),
                  .UpdArea = ProtobufTransUtils::ToArea(message.msgupdarea())};
    // Of the area that the player has left, the message contains only the id.
    if (message.has_msgleavearea()) areas.LeaveArea = std::make_shared<Area>(message.msgleavearea());
    return areas;
}

/// Converts the crowd density around the player. Only downloaded modules use it.
NearbyHotUpd ToCrowds(const Proto::SCMsgNearbyHotUpd& message) {
    return {.Level = message.nlevel(),
            .AreaWide = message.nareawide(),
            .XIDx = message.nxidx(),
            .ZIDx = message.nzidx(),
            .AreaObjCount = {message.arrareaobjcount().begin(), message.arrareaobjcount().end()},
            .OverTimeMs = message.novertimems()};
}

ChatForbidUpd ToChatBan(const Proto::SCMsgChatForbidUpd& message) {
    return {.StartTime = message.starttime(), .OverTime = message.overtime(), .Reason = message.reason()};
}

NotifyMsgUpd ToNotice(const Proto::SCMsgNotifyMsgUpd& message) {
    return {.Type = NotifyType(message.type()), .Message = message.message(), .WorldId = message.wordid()};
}

}  // namespace

/// Handles an event of the native library, and passes it on to the listeners.
void WorldService::WorldPbEventCallback(WorldEventType type, WorldErrorCode errorCode,
                                        int32_t detailErrorCode, const engine::Payload& msg) {
    // One event may call the listeners several times. Use a copy of the list, so that changes to it take
    // effect only with the next event.
    const WorldEventList listeners = m_worldEvent;
    Frame::Common::LogExceptions("World.WorldEventCallback", [&] {
        // HandleEvent() needs this time if the user has entered a space.
        SvrTimestamp = GetSvrTimestamp();
        const std::optional<engine::Payload> data = HandleEvent(type, msg, listeners);
        if (data) listeners.RaiseOrThrow(type, errorCode, detailErrorCode, *data);
    });
}

/// Updates the client's copy of the world from an event. Returns the data for the event's listeners, or
/// std::nullopt if the listeners don't get this event.
std::optional<engine::Payload> WorldService::HandleEvent(WorldEventType type, const engine::Payload& msg,
                                                         const WorldEventList& listeners) {
    using enum WorldEventType;
    switch (type) {
        case LOGIN_DIRECT_SUCCESS:
            return ToPayload(ToLogin(As<Proto::CSMsgLoginRes>(msg)));
        case LOGIN_QUEUE_PROGRESS:
            return ToPayload(LeftUserCountUpd{As<Proto::SCMsgLeftUsrCountUpd>(msg).nleftusrbefore()});
        case LOGIN_FAILED:
            return msg;  // the error text
        case ENTER_WORLD_SUCCESS:
            return worldContext->SolveEnterWorldUpd(As<Proto::SCEnterWordSpaceUpd>(msg), SvrTimestamp);
        case WORLD_DISCONNECTED:
            ForgetAccount();
            return EmptyPayload();
        case PACKAGE_UPD:
            return ToPayload(ToItemChange(As<Proto::SCMsgItemChangeUpd>(msg)));
        case AREA_UPD:
            return ToPayload(ToAreas(As<Proto::SCMsgAreaUpd>(msg)));
        case CLEAR_NEAR_BY_UPD:
            worldContext->ClearNearby();
            return EmptyPayload();
        case NEAR_BY_HOT_UPD:
            return ToPayload(ToCrowds(As<Proto::SCMsgNearbyHotUpd>(msg)));
        case CHAT_FORBID_UPD:
            return ToPayload(ToChatBan(As<Proto::SCMsgChatForbidUpd>(msg)));
        case NOTIFY_MSG_UPD:
            return ToPayload(ToNotice(As<Proto::SCMsgNotifyMsgUpd>(msg)));
        case SPACE_CHANGE_UPD:
            return worldContext->ExtractSpaceParam(As<Proto::SCMsgSpaceChangeUpd>(msg).msgworldspace());
        case SESSION_ID_UPD:
            return ToPayload(ChangeSessionIdUpd{As<Proto::SCMsgChangeSessionIDUpd>(msg).nsessionid()});

        // Return std::nullopt for the next five events, so that listeners don't get them. Listeners get the
        // events that `worldContext` raises instead: world events such as NEARBY_PLAYER_ENTER, or events of
        // the player or object that has changed.
        case INTERACTION_UPD: {
            const auto& interaction = As<Proto::SCInteractionUpd>(msg);
            worldContext->SolveInteractionUpd(interaction, listeners);
            // If the account has signed in elsewhere, `worldContext` has already cleared its data. The
            // services clear theirs now.
            if (Core::WorldContext::IsReplaceLogout(interaction)) AccountLeft.Raise();
            return std::nullopt;
        }
        case NEARBY_UPD:
            worldContext->SolveNearByUpd(As<Proto::SCMsgNearbyUpd>(msg), listeners);
            return std::nullopt;
        case SELF_CHANGE_UPD:
            worldContext->SolvePlayerChanged(
                ProtobufTransUtils::ToPlayer(As<Proto::SCMsgSelfChangeUpd>(msg).player()));
            return std::nullopt;
        case CLI_PLAYER_WALK_UPD:
            worldContext->SolvePlayerWalk(As<Proto::CSCliPlayerWalkReq>(msg));
            return std::nullopt;
        case CLI_BODY_PART_CHG_UPD:
            worldContext->SolveBodyChange(As<Proto::CSCliBodyPartChgPosReq>(msg));
            return std::nullopt;

        // These have no effect.
        case INTIMACY_PREPARE_UPD:
        case INTIMACY_DO_UPD:
        case CLI_COMPOSE_POS_UPD:
        case WORLD_TRANS_NOTIFY_UPD:
            return std::nullopt;

        // The other events have no data.
        default:
            return EmptyPayload();
    }
}

}  // namespace Telvo::Zuzi::QEL::World
