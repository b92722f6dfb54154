#include "client/world/native/WorldPb.h"

#include <array>

namespace Telvo::Zuzi::QEL::World::Core {

namespace {

using Protocol::Defines::WorldErrorCode;
using Protocol::Defines::WorldEventType;
/// A function that reads the data of an event.
using PayloadReader = engine::Payload (*)(const void* data, int32_t length);

engine::Payload ReadNothing(const void*, int32_t) { return {}; }

engine::Payload ReadText(const void* data, int32_t length) {
    std::string text;
    Utils::DataParser::Parse(data, length, text);
    return text;
}

/// Parses an event's message. Never returns null: if the data is missing or damaged, the message is empty.
template <typename T>
engine::Payload ReadMessage(const void* data, int32_t length) {
    auto message = std::make_shared<T>();
    const bool isParsed = Utils::DataParser::Parse(data, length, message);
    const bool isDamaged = data && !isParsed;
    if (isDamaged) {
        engine::LogError("[QELBase][World.WorldEventCallback]Error:{0}",
                         Utils::DataParser::ErrorText<T>(length));
    }
    return message;
}

/// The index is the event's type number.
constexpr std::array<PayloadReader, 31> PayloadReaders = {
    ReadNothing,                                   // LOGIN_SUCCESS
    ReadMessage<Proto::CSMsgLoginRes>,             // LOGIN_DIRECT_SUCCESS
    ReadNothing,                                   // LOGIN_QUEUE_CONNECTED
    ReadNothing,                                   // LOGIN_QUEUE_STARTED
    ReadMessage<Proto::SCMsgLeftUsrCountUpd>,      // LOGIN_QUEUE_PROGRESS
    ReadNothing,                                   // LOGIN_QUEUE_SUCCESS
    ReadNothing,                                   // LOGIN_WORLD_CONNECTED
    ReadText,                                      // LOGIN_FAILED
    ReadMessage<Proto::SCEnterWordSpaceUpd>,       // ENTER_WORLD_SUCCESS
    ReadNothing,                                   // ENTER_WORLD_FAILED
    ReadNothing,                                   // WORLD_RECONNECTING
    ReadNothing,                                   // WORLD_RECONNECT_SUCCESS
    ReadNothing,                                   // WORLD_DISCONNECTED
    ReadMessage<Proto::SCMsgItemChangeUpd>,        // PACKAGE_UPD
    ReadMessage<Proto::SCInteractionUpd>,          // INTERACTION_UPD
    ReadMessage<Proto::SCMsgAreaUpd>,              // AREA_UPD
    ReadMessage<Proto::SCMsgNearbyUpd>,            // NEARBY_UPD
    ReadNothing,                                   // MASSIVE_NEARBY_UPD
    ReadNothing,                                   // CLEAR_NEAR_BY_UPD
    ReadMessage<Proto::SCMsgNearbyHotUpd>,         // NEAR_BY_HOT_UPD
    ReadMessage<Proto::SCMsgChatForbidUpd>,        // CHAT_FORBID_UPD
    ReadMessage<Proto::SCMsgIntimacyPrepareUpd>,   // INTIMACY_PREPARE_UPD
    ReadMessage<Proto::SCMsgIntimacyDoUpd>,        // INTIMACY_DO_UPD
    ReadMessage<Proto::SCMsgNotifyMsgUpd>,         // NOTIFY_MSG_UPD
    ReadMessage<Proto::SCMsgSelfChangeUpd>,        // SELF_CHANGE_UPD
    ReadMessage<Proto::SCMsgSpaceChangeUpd>,       // SPACE_CHANGE_UPD
    ReadMessage<Proto::CSCliPlayerWalkReq>,        // CLI_PLAYER_WALK_UPD
    ReadMessage<Proto::CSCliBodyPartChgPosReq>,    // CLI_BODY_PART_CHG_UPD
    ReadMessage<Proto::CSCliComposePosUpd>,        // CLI_COMPOSE_POS_UPD
    ReadMessage<Proto::SCMsgWorldTransNotifyUpd>,  // WORLD_TRANS_NOTIFY_UPD
    ReadMessage<Proto::SCMsgChangeSessionIDUpd>,   // SESSION_ID_UPD
};

/// Called by the native library. `host` is the handle of the WorldPb object.
void WorldEventCallback(int32_t type, int32_t errorCode, int32_t detailErrorCode, void* data, int32_t len,
                        void* host) {
    // Frees `data` at the end.
    const Frame::Common::ScopedIntPtr buffer(data);
    Frame::Common::LogExceptions("World.WorldEventCallback", [&] {
        const auto pb = Frame::Common::HostHandles::Resolve<WorldPb>(host);
        if (!pb) return;

        // Listeners also get events of unknown types, but without data.
        const bool isKnownType = type >= 0 && type < int32_t(PayloadReaders.size());
        const PayloadReader read = isKnownType ? PayloadReaders[type] : ReadNothing;
        const engine::Payload payload = read(data, len);
        pb->WorldPbEvent.RaiseOrThrow(WorldEventType(type), WorldErrorCode(errorCode), detailErrorCode,
                                      payload);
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
