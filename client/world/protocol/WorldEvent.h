#pragma once

#include <cstdint>

#include "engine/base/Event.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// Types of world events. Listeners may also get numbers that aren't in this list.
enum class WorldEventType : int32_t {
    LOGIN_SUCCESS = 0,
    LOGIN_DIRECT_SUCCESS = 1,
    LOGIN_QUEUE_CONNECTED = 2,
    LOGIN_QUEUE_STARTED = 3,
    LOGIN_QUEUE_PROGRESS = 4,
    LOGIN_QUEUE_SUCCESS = 5,
    LOGIN_WORLD_CONNECTED = 6,
    LOGIN_FAILED = 7,
    ENTER_WORLD_SUCCESS = 8,
    ENTER_WORLD_FAILED = 9,
    WORLD_RECONNECTING = 10,
    WORLD_RECONNECT_SUCCESS = 11,
    WORLD_DISCONNECTED = 12,
    PACKAGE_UPD = 13,
    INTERACTION_UPD = 14,
    AREA_UPD = 15,
    NEARBY_UPD = 16,
    MASSIVE_NEARBY_UPD = 17,
    CLEAR_NEAR_BY_UPD = 18,
    NEAR_BY_HOT_UPD = 19,
    CHAT_FORBID_UPD = 20,
    INTIMACY_PREPARE_UPD = 21,
    INTIMACY_DO_UPD = 22,
    NOTIFY_MSG_UPD = 23,
    SELF_CHANGE_UPD = 24,
    SPACE_CHANGE_UPD = 25,
    CLI_PLAYER_WALK_UPD = 26,
    CLI_BODY_PART_CHG_UPD = 27,
    CLI_COMPOSE_POS_UPD = 28,
    WORLD_TRANS_NOTIFY_UPD = 29,
    SESSION_ID_UPD = 30,

    // The client raises the next events itself, while it processes NEARBY_UPD and INTERACTION_UPD.
    NEARBY_PLAYER_ENTER = 1000,
    NEARBY_NPC_ADD = 1001,
    NEARBY_PLAYER_LEAVE = 1002,
    NEARBY_NPC_DELETE = 1003,
    REPLACE_LOGOUT = 1004,
};

/// Reasons why a login or a connection failed. Listeners may also get numbers that aren't in this list.
enum class WorldErrorCode : int32_t {
    DEFAULT_ERROR = 0,
    LOGIN_GET_VR_TOKEN_FAILED = 10001,
    LOGIN_GET_TENANT_FAILED = 10002,
    LOGIN_GET_QUEUE_ADDRESS_FAILED = 10003,
    LOGIN_QUEUE_CONNECT_FAILED = 20001,
    LOGIN_QUEUE_DISCONNECTED = 20002,
    LOGIN_WORLD_CONNECT_FAILED = 20003,
    LOGIN_QUEUE_FAILED = 30001,
    LOGIN_WORLD_FAILED = 30002,
    WORLD_RECONNECT_FAILED = 30003,
    OTHER_FAILED = 99999,
};

/// The listeners for world events. Each listener gets the event's type, the error code, the native library's
/// own detail code, and the event's data: a record as `std::shared_ptr`, a text as std::string, or nothing.
///
///     service->WorldEvent() += {this, &Host::OnWorldEvent};
///
///     void Host::OnWorldEvent(WorldEventType type, WorldErrorCode, int32_t, const engine::Payload& data) {
///         if (type == WorldEventType::NEARBY_PLAYER_ENTER) Greet(data.Record<PlayerInfo>());
///     }
using WorldEventList = engine::Event<WorldEventType, WorldErrorCode, int32_t, const engine::Payload&>;

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
