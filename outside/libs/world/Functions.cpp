// The functions in qelb_world.h. Nearly all of them just send their name and arguments to the server.

#include <charconv>
#include <fstream>
#include <vector>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/include/qelb_world.h"
#include "outside/libs/world/World.h"

using nlohmann::json;

namespace {

json TextOrNull(const char* text) { return text ? json(text) : json(); }
/// Returns the first `count` values as a JSON array.
template <typename T>
json List(const T* values, int32_t count) {
    return std::vector<T>(values, values + std::max(count, 0));
}

/// Asks the server to run `function`. `cb` gets the response.
void AskServer(const char* function, json::initializer_list_t arguments, result_cb cb, void* host) {
    World::Get().SendRequest(function, json::array(arguments), cb, host);
}
/// Asks the server to run `function`, which has no response.
void TellServer(const char* function, json::initializer_list_t arguments) {
    World::Get().SendCommand(function, json::array(arguments));
}
/// Asks the server to run `function`, and waits for the response. Returns 1 if it has data, which the caller
/// has to release, and otherwise 0.
int32_t AskServerAndWait(const char* function, json arguments, void** buffer, int32_t* length) {
    const std::optional<std::string> data = World::Get().RequestAndWait(function, std::move(arguments));
    if (!data) return 0;
    *buffer = qelb::NewBuffer(data);
    *length = static_cast<int32_t>(data->size());
    return 1;
}

/// Returns the recorded sound of a voice message. If it's too long, returns one byte more than allowed, so
/// that the server refuses it. Returns an empty string if the file can't be read.
std::string ReadRecording(const char* path) {
    constexpr std::streamsize MostAllowed = 2 << 20, MostRead = MostAllowed + 1;
    std::ifstream file(path ? path : "", std::ios::binary);
    std::string bytes(MostRead, '\0');
    file.read(bytes.data(), MostRead);
    bytes.resize(static_cast<size_t>(file.gcount()));
    return bytes;
}

void SetListener(const char* kind, void* callback, void* host) {
    World::Get().listeners[kind] = {callback, host};
}

}  // namespace

extern "C" {

void world_init(void) {}
void world_uninit(void) {
    World::Get().End();
    World::Get().listeners.clear();
}
void world_memory_free(void* buffer) { qelb::Release(buffer); }

void world_set_event_callback(world_event_cb cb, void* host) {
    SetListener("world", reinterpret_cast<void*>(cb), host);
}
void world_set_friend_event_callback(event_cb cb, void* host) {
    SetListener("friend", reinterpret_cast<void*>(cb), host);
}
void world_set_message_event_callback(event_cb cb, void* host) {
    SetListener("message", reinterpret_cast<void*>(cb), host);
}
void world_set_phone_event_callback(event_cb cb, void* host) {
    SetListener("phone", reinterpret_cast<void*>(cb), host);
}

// The arguments of a login are its kind, account, token, debug flag and extra information.

void world_login(const char* kavro, int32_t debug, const char* extraInfo) {
    World::Get().Login({"kavro", TextOrNull(kavro), "", debug, TextOrNull(extraInfo)});
}
void world_login_by_vrtoken(const char* vrAccountId, const char* token, int32_t debug,
                            const char* extraInfo) {
    World::Get().Login({"token", TextOrNull(vrAccountId), TextOrNull(token), debug, TextOrNull(extraInfo)});
}
// Ignores the address: there is only one server, and its address is in the options of frame_init().
void world_login_direct(const char*, uint16_t, const char* vrAccountId, const char* token, int32_t debug) {
    World::Get().Login({"direct", TextOrNull(vrAccountId), TextOrNull(token), debug, nullptr});
}
void world_set_reconnect_timeout(int32_t seconds) { World::Get().reconnectSeconds = seconds; }
void world_logout_world_server(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_disconnect_world_server(void) { World::Get().Disconnect(); }

int32_t world_get_svr_timestamp(uint64_t* out) {
    *out = World::Get().ServerTime();
    return *out != 0;
}
int32_t world_get_svr_latency(uint32_t* out) {
    *out = World::Get().Latency();
    return 1;
}

void world_get_world_list(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_get_space_list(uint64_t worldId, result_cb cb, void* host) {
    AskServer(__func__, {worldId}, cb, host);
}
void world_enter_world_space(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const char* msgEx,
                             result_cb cb, void* host) {
    AskServer(__func__, {worldId, spaceId, copyId, TextOrNull(msgEx)}, cb, host);
}
void world_leave_world(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_transfer_scene(uint64_t sceneId, result_cb cb, void* host) {
    AskServer(__func__, {sceneId}, cb, host);
}

void world_get_role_list(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_check_role_name(const char* name, result_cb cb, void* host) {
    AskServer(__func__, {TextOrNull(name)}, cb, host);
}
void world_create_role(const char* name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                       const uint8_t* faces, int32_t facesLen, const char* equipment, const char* surfaceEx,
                       result_cb cb, void* host) {
    AskServer(__func__,
              {TextOrNull(name), staticId, gender, faceModeId, List(faces, facesLen), TextOrNull(equipment),
               TextOrNull(surfaceEx)},
              cb, host);
}
// The role keeps everything for which the server gets null, and its faces if the list is empty.
void world_change_role(const char* name, int32_t hasStaticId, uint64_t staticId, int32_t hasGender,
                       int32_t gender, int32_t hasFaceModeId, uint32_t faceModeId, const uint8_t* faces,
                       int32_t facesLen, const char* equipment, const char* surfaceEx, result_cb cb,
                       void* host) {
    AskServer(__func__,
              {TextOrNull(name), hasStaticId ? json(staticId) : json(), hasGender ? json(gender) : json(),
               hasFaceModeId ? json(faceModeId) : json(), List(faces, facesLen), TextOrNull(equipment),
               TextOrNull(surfaceEx)},
              cb, host);
}
void world_active_role(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
// Leaves `out` unchanged and returns 0 if the server sends no id.
int32_t world_get_current_role_id(uint64_t* out) {
    const std::string id = World::Get().RequestAndWait(__func__, json::array()).value_or("");
    const auto parsed = std::from_chars(id.data(), id.data() + id.size(), *out);
    return parsed.ec == std::errc();
}
void world_get_player_faces(uint64_t roleId, result_cb cb, void* host) {
    AskServer(__func__, {roleId}, cb, host);
}

void world_player_walk(float px, float py, float pz, float dx, float dy, float dz, int32_t walkAction,
                       result_cb cb, void* host) {
    AskServer(__func__, {px, py, pz, dx, dy, dz, walkAction}, cb, host);
}
void world_player_relative_walk(float px, float py, float pz, float dx, float dy, float dz,
                                int32_t walkAction, result_cb cb, void* host) {
    AskServer(__func__, {px, py, pz, dx, dy, dz, walkAction}, cb, host);
}
void world_player_pose(int32_t partId, float px, float py, float pz, float dx, float dy, float dz,
                       result_cb cb, void* host) {
    AskServer(__func__, {partId, px, py, pz, dx, dy, dz}, cb, host);
}

void world_use_prop(uint64_t id, result_cb cb, void* host) { AskServer(__func__, {id}, cb, host); }
void world_pack_item_del_new(uint64_t itemId, result_cb cb, void* host) {
    AskServer(__func__, {itemId}, cb, host);
}
void world_pack_items_del_new(const uint64_t* ids, int32_t count, result_cb cb, void* host) {
    AskServer(__func__, {List(ids, count)}, cb, host);
}
void world_get_coin(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_commit_task(uint64_t taskId, result_cb cb, void* host) { AskServer(__func__, {taskId}, cb, host); }
void world_friend_interaction_to_server(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_share_to_server(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_take_photo_to_server(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_intimacy_do(uint64_t toRoleId, const char* actName, result_cb cb, void* host) {
    AskServer(__func__, {toRoleId, TextOrNull(actName)}, cb, host);
}

void world_npc_request(const uint64_t* ids, int32_t count, const char* cmd, result_cb cb, void* host) {
    AskServer(__func__, {List(ids, count), TextOrNull(cmd)}, cb, host);
}
void world_interaction_request(uint64_t id, const char* cmd, uint32_t type, result_cb cb, void* host) {
    AskServer(__func__, {id, TextOrNull(cmd), type}, cb, host);
}
void world_create_npc_object(uint32_t staticId, float px, float py, float pz, float dx, float dy, float dz,
                             result_cb cb, void* host) {
    AskServer(__func__, {staticId, px, py, pz, dx, dy, dz}, cb, host);
}
void world_delete_npc_object(uint64_t id, result_cb cb, void* host) { AskServer(__func__, {id}, cb, host); }

void world_get_rtc_token(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_chat_forbid(const char* forbidSrc, result_cb cb, void* host) {
    AskServer(__func__, {TextOrNull(forbidSrc)}, cb, host);
}

void world_get_received_friend_requests(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_get_friend_list(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_get_send_out_friend_requests_history(result_cb cb, void* host) {
    AskServer(__func__, {}, cb, host);
}
void world_query_user_info(uint64_t roleId, const char* fuzzyName, result_cb cb, void* host) {
    AskServer(__func__, {roleId, TextOrNull(fuzzyName)}, cb, host);
}
void world_set_friend_note(uint64_t friendRoleId, const char* note, result_cb cb, void* host) {
    AskServer(__func__, {friendRoleId, TextOrNull(note)}, cb, host);
}
void world_answer_friend_request(uint64_t fromRoleId, int32_t accept, result_cb cb, void* host) {
    AskServer(__func__, {fromRoleId, accept}, cb, host);
}
void world_send_friend_request(uint64_t toRoleId, result_cb cb, void* host) {
    AskServer(__func__, {toRoleId}, cb, host);
}
void world_delete_friend(uint64_t friendRoleId, result_cb cb, void* host) {
    AskServer(__func__, {friendRoleId}, cb, host);
}
void world_set_friend_private_verify(void) { TellServer(__func__, {}); }
void world_set_friend_private_no_verify(void) { TellServer(__func__, {}); }
void world_set_friend_private_refuse(void) { TellServer(__func__, {}); }
int32_t world_get_current_friend_private_setting(void** buffer, int32_t* length) {
    return AskServerAndWait(__func__, json::array(), buffer, length);
}

void world_send_c2c_text_message(uint64_t toRoleId, const char* content, result_cb cb, void* host) {
    AskServer(__func__, {toRoleId, TextOrNull(content)}, cb, host);
}
void world_send_c2c_rich_text_message(uint64_t toRoleId, const char* content, result_cb cb, void* host) {
    AskServer(__func__, {toRoleId, TextOrNull(content)}, cb, host);
}
void world_send_c2c_voice_message(uint64_t toRoleId, const char* path, int32_t duration, result_cb cb,
                                  void* host) {
    World::Get().SendRequest(__func__, {toRoleId, TextOrNull(path), duration}, cb, host, ReadRecording(path));
}
void world_mark_c2c_message_as_read_by_ids(uint64_t fromRoleId, const uint64_t* ids, int32_t idSize) {
    TellServer(__func__, {fromRoleId, List(ids, idSize)});
}
void world_mark_c2c_message_as_read_by_timestamp(uint64_t fromRoleId, int64_t deadline) {
    TellServer(__func__, {fromRoleId, deadline});
}
void world_get_unread_c2c_message_count(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
int32_t world_get_unread_c2c_message_count_sync(void** buffer, int32_t* length) {
    return AskServerAndWait("world_get_unread_c2c_message_count", json::array(), buffer, length);
}
void world_get_c2c_record_list(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
int32_t world_get_c2c_record_list_sync(void** buffer, int32_t* length) {
    return AskServerAndWait("world_get_c2c_record_list", json::array(), buffer, length);
}
void world_get_c2c_history_message(uint64_t roleId, int32_t size, int64_t anchorTimestamp, result_cb cb,
                                   void* host) {
    AskServer(__func__, {roleId, size, anchorTimestamp}, cb, host);
}
int32_t world_get_c2c_history_message_sync(uint64_t roleId, int32_t size, int64_t anchorTimestamp,
                                           void** buffer, int32_t* length) {
    return AskServerAndWait("world_get_c2c_history_message", {roleId, size, anchorTimestamp}, buffer, length);
}
void world_pull_c2c_offline_message(void) { TellServer(__func__, {}); }
void world_send_channel_text_message(const char* channelId, const char* content, result_cb cb, void* host) {
    AskServer(__func__, {TextOrNull(channelId), TextOrNull(content)}, cb, host);
}
void world_leave_channel(const char* channelId, result_cb cb, void* host) {
    AskServer(__func__, {TextOrNull(channelId)}, cb, host);
}
void world_get_channel_list(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_get_system_channel_list(result_cb cb, void* host) { AskServer(__func__, {}, cb, host); }
void world_get_channel_history_message(const char* channelId, int32_t size, int64_t anchorTimestamp,
                                       result_cb cb, void* host) {
    AskServer(__func__, {TextOrNull(channelId), size, anchorTimestamp}, cb, host);
}
int32_t world_get_channel_history_message_sync(const char* channelId, int32_t size, int64_t anchorTimestamp,
                                               void** buffer, int32_t* length) {
    return AskServerAndWait("world_get_channel_history_message",
                            {TextOrNull(channelId), size, anchorTimestamp}, buffer, length);
}

void world_phone_call(uint64_t toRoleId, result_cb cb, void* host) {
    AskServer(__func__, {toRoleId}, cb, host);
}
void world_phone_answer(uint64_t fromRoleId, int32_t accept, int32_t reason, result_cb cb, void* host) {
    AskServer(__func__, {fromRoleId, accept, reason}, cb, host);
}
void world_phone_hang_up(void) { TellServer(__func__, {}); }

}  // extern "C"
