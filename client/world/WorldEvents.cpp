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
    return *msg.Get<std::shared_ptr<Message>>()->get();
}

template <typename Record>
engine::Payload ToPayload(Record record) {
    return std::make_shared<Record>(std::move(record));
}

LoginResponse ToLogin(const Proto::CSMsgLoginRes& message) {
    return {message.nuserid(),      message.nlastloginontime(), message.nlastloginofftime(),
            message.nlastloginip(), message.bfirst(),           message.nsessionid()};
}

ItemChangedUpd ToItemChange(const Proto::SCMsgItemChangeUpd& message) {
    return {.ItemId = message.item_id(),
            .ChangedNum = message.change_num(),
            .Reason = message.reason(),
            .BusinessId = message.business_id()};
}

AreaUpd ToAreas(const Proto::SCMsgAreaUpd& message) {
    return {
        .EnterArea = ProtobufTransUtils::ToArea(message.msgenterarea()),
        .UpdArea = ProtobufTransUtils::ToArea(message.msgupdarea()),
        .LeaveArea = message.has_msgleavearea() ? std::make_shared<Area>(message.msgleavearea()) : nullptr};
}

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

void WorldService::WorldPbEventCallback(WorldEventType type, WorldErrorCode errorCode,
                                        int32_t detailErrorCode, const engine::Payload& msg) {
    // One event may call the listeners several times. Use a copy of the list, so that changes to it take
    // effect only with the next event.
    const WorldEventList listeners = m_worldEvent;
    Frame::Common::LogExceptions("World.WorldEventCallback", [&] {
        SvrTimestamp = GetSvrTimestamp();
        if (const auto data = HandleEvent(type, msg, listeners)) {
            listeners.RaiseOrThrow(type, errorCode, detailErrorCode, *data);
        }
    });
}

std::optional<engine::Payload> WorldService::HandleEvent(WorldEventType type, const engine::Payload& msg,
                                                         const WorldEventList& listeners) {
    using enum WorldEventType;
    switch (type) {
        case LOGIN_DIRECT_SUCCESS:
            return ToPayload(ToLogin(As<Proto::CSMsgLoginRes>(msg)));
        case LOGIN_QUEUE_PROGRESS:
            return ToPayload(LeftUserCountUpd{As<Proto::SCMsgLeftUsrCountUpd>(msg).nleftusrbefore()});
        case LOGIN_FAILED:
            return msg;
        case ENTER_WORLD_SUCCESS:
            return worldContext->SolveEnterWorldUpd(As<Proto::SCEnterWordSpaceUpd>(msg), SvrTimestamp);
        case WORLD_DISCONNECTED:
            ForgetAccount();
            return engine::Payload();
        case PACKAGE_UPD:
            return ToPayload(ToItemChange(As<Proto::SCMsgItemChangeUpd>(msg)));
        case AREA_UPD:
            return ToPayload(ToAreas(As<Proto::SCMsgAreaUpd>(msg)));
        case CLEAR_NEAR_BY_UPD:
            worldContext->ClearNearby();
            return engine::Payload();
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
            const bool signedInElsewhere =
                interaction.dstids().empty() && interaction.strcmd() == Core::WorldContext::strReplaceLogout;
            if (signedInElsewhere) AccountLeft.Raise();
            return {};
        }
        case NEARBY_UPD:
            worldContext->SolveNearByUpd(As<Proto::SCMsgNearbyUpd>(msg), listeners);
            return {};
        case SELF_CHANGE_UPD:
            worldContext->SolvePlayerChanged(
                ProtobufTransUtils::ToPlayer(As<Proto::SCMsgSelfChangeUpd>(msg).player()));
            return {};
        case CLI_PLAYER_WALK_UPD:
            worldContext->SolvePlayerWalk(As<Proto::CSCliPlayerWalkReq>(msg));
            return {};
        case CLI_BODY_PART_CHG_UPD:
            worldContext->SolveBodyChange(As<Proto::CSCliBodyPartChgPosReq>(msg));
            return {};

        // These have no effect.
        case INTIMACY_PREPARE_UPD:
        case INTIMACY_DO_UPD:
        case CLI_COMPOSE_POS_UPD:
        case WORLD_TRANS_NOTIFY_UPD:
            return {};

        default:
            return engine::Payload();
    }
}

}  // namespace Telvo::Zuzi::QEL::World
