#include "client/world/native/WorldPb.h"

#include <array>

namespace Telvo::Zuzi::QEL::World::Core {

namespace {

using Protocol::Defines::WorldErrorCode;
using Protocol::Defines::WorldEventType;
using Read = engine::Payload (*)(const void* data, int32_t length);

engine::Payload Nothing(const void*, int32_t) { return {}; }

engine::Payload Words(const void* data, int32_t length) {
    std::string text;
    Utils::DataParser::Parse(data, length, text);
    return text;
}

template <typename T>
engine::Payload Message(const void* data, int32_t length) {
    auto message = std::make_shared<T>();
    if (!Utils::DataParser::Parse(data, length, message) && data)
        engine::LogError("[QELBase][World.WorldEventCallback]Error:{0}",
                         Utils::DataParser::Complaint<T>(length));
    return message;
}

/// What the bytes of an event hold, by its number.
constexpr std::array<Read, 31> Payloads = {
    Nothing,                                   // LOGIN_SUCCESS
    Message<Proto::CSMsgLoginRes>,             // LOGIN_DIRECT_SUCCESS
    Nothing,                                   // LOGIN_QUEUE_CONNECTED
    Nothing,                                   // LOGIN_QUEUE_STARTED
    Message<Proto::SCMsgLeftUsrCountUpd>,      // LOGIN_QUEUE_PROGRESS
    Nothing,                                   // LOGIN_QUEUE_SUCCESS
    Nothing,                                   // LOGIN_WORLD_CONNECTED
    Words,                                     // LOGIN_FAILED
    Message<Proto::SCEnterWordSpaceUpd>,       // ENTER_WORLD_SUCCESS
    Nothing,                                   // ENTER_WORLD_FAILED
    Nothing,                                   // WORLD_RECONNECTING
    Nothing,                                   // WORLD_RECONNECT_SUCCESS
    Nothing,                                   // WORLD_DISCONNECTED
    Message<Proto::SCMsgItemChangeUpd>,        // PACKAGE_UPD
    Message<Proto::SCInteractionUpd>,          // INTERACTION_UPD
    Message<Proto::SCMsgAreaUpd>,              // AREA_UPD
    Message<Proto::SCMsgNearbyUpd>,            // NEARBY_UPD
    Nothing,                                   // MASSIVE_NEARBY_UPD
    Nothing,                                   // CLEAR_NEAR_BY_UPD
    Message<Proto::SCMsgNearbyHotUpd>,         // NEAR_BY_HOT_UPD
    Message<Proto::SCMsgChatForbidUpd>,        // CHAT_FORBID_UPD
    Message<Proto::SCMsgIntimacyPrepareUpd>,   // INTIMACY_PREPARE_UPD
    Message<Proto::SCMsgIntimacyDoUpd>,        // INTIMACY_DO_UPD
    Message<Proto::SCMsgNotifyMsgUpd>,         // NOTIFY_MSG_UPD
    Message<Proto::SCMsgSelfChangeUpd>,        // SELF_CHANGE_UPD
    Message<Proto::SCMsgSpaceChangeUpd>,       // SPACE_CHANGE_UPD
    Message<Proto::CSCliPlayerWalkReq>,        // CLI_PLAYER_WALK_UPD
    Message<Proto::CSCliBodyPartChgPosReq>,    // CLI_BODY_PART_CHG_UPD
    Message<Proto::CSCliComposePosUpd>,        // CLI_COMPOSE_POS_UPD
    Message<Proto::SCMsgWorldTransNotifyUpd>,  // WORLD_TRANS_NOTIFY_UPD
    Message<Proto::SCMsgChangeSessionIDUpd>,   // SESSION_ID_UPD
};

void WorldEventCallback(int32_t type, int32_t errorCode, int32_t detailErrorCode, void* data, int32_t len,
                        void* host) {
    Frame::Common::ScopedIntPtr buffer(data);
    Frame::Common::CatchAtBorder("World.WorldEventCallback", [&] {
        const auto pb = Frame::Common::HostHandles::Resolve<WorldPb>(host);
        if (!pb) return;
        const Read read = type >= 0 && type < int32_t(Payloads.size()) ? Payloads[type] : Nothing;
        pb->WorldPbEvent.RaiseOrThrow(WorldEventType(type), WorldErrorCode(errorCode), detailErrorCode,
                                      read(data, len));
    });
}

}  // namespace

void WorldPb::Init() {
    handle.Alloc(this);
    Adapter::Init();
    Adapter::SetEventCallback(&WorldEventCallback, handle.Host());
}

void WorldPb::Uninit() {
    handle.Free();
    Adapter::Uninit();
}

}  // namespace Telvo::Zuzi::QEL::World::Core
