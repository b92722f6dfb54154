// The functions in qelb_world.h. Nearly all of them just send their name and arguments to the server.

#include <charconv>
#include <fstream>
#include <vector>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/include/qelb_world.h"
#include "outside/libs/world/World.h"

using nlohmann::json;

namespace {

json TextOrEmpty(const char* text) { return text ? json(text) : json(); }
template <typename T>
json List(const T* values, int32_t count) {
    return std::vector<T>(values, values + std::max(count, 0));
}

int32_t RequestSync(const char* call, json arguments, void** buffer, int32_t* length) {
    const std::optional<std::string> data = World::Get().RequestAndWait(call, std::move(arguments));
    if (!data) return 0;
    *buffer = qelb::NewBuffer(data);
    *length = static_cast<int32_t>(data->size());
    return 1;
}

/// Returns the bytes of a recording. If it's too long for a message, returns one byte more than allowed, so
/// that the server refuses it. Returns an empty string if the file can't be read.
std::string ReadRecording(const char* path) {
    constexpr std::streamsize Most = (2 << 20) + 1;
    std::ifstream file(path ? path : "", std::ios::binary);
    std::string bytes(Most, '\0');
    file.read(bytes.data(), Most);
    bytes.resize(static_cast<size_t>(file.gcount()));
    return bytes;
}

void SetListener(const char* kind, void* callback, void* host) {
    World::Get().listeners[kind] = {callback, host};
}

}  // namespace

#define ASK(...) World::Get().SendRequest(__func__, json::array({__VA_ARGS__}), cb, host)
#define TELL(...) World::Get().SendCommand(__func__, json::array({__VA_ARGS__}))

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

void world_login(const char* kavro, int32_t debug, const char* extraInfo) {
    World::Get().Login({"kavro", TextOrEmpty(kavro), "", debug, TextOrEmpty(extraInfo)});
}
void world_login_by_vrtoken(const char* vrAccountId, const char* token, int32_t debug,
                            const char* extraInfo) {
    World::Get().Login(
        {"token", TextOrEmpty(vrAccountId), TextOrEmpty(token), debug, TextOrEmpty(extraInfo)});
}
// Ignores the address: there is only one server, and its address is in the options of frame_init().
void world_login_direct(const char*, uint16_t, const char* vrAccountId, const char* token, int32_t debug) {
    World::Get().Login({"direct", TextOrEmpty(vrAccountId), TextOrEmpty(token), debug, nullptr});
}
void world_set_reconnect_timeout(int32_t seconds) { World::Get().reconnectSeconds = seconds; }
void world_logout_world_server(result_cb cb, void* host) { ASK(); }
void world_disconnect_world_server(void) { World::Get().Disconnect(); }

int32_t world_get_svr_timestamp(uint64_t* out) { return (*out = World::Get().ServerTime()) != 0; }
int32_t world_get_svr_latency(uint32_t* out) {
    *out = World::Get().Latency();
    return 1;
}

void world_get_world_list(result_cb cb, void* host) { ASK(); }
void world_get_space_list(uint64_t worldId, result_cb cb, void* host) { ASK(worldId); }
void world_enter_world_space(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const char* msgEx,
                             result_cb cb, void* host) {
    ASK(worldId, spaceId, copyId, TextOrEmpty(msgEx));
}
void world_leave_world(result_cb cb, void* host) { ASK(); }
void world_transfer_scene(uint64_t sceneId, result_cb cb, void* host) { ASK(sceneId); }

void world_get_role_list(result_cb cb, void* host) { ASK(); }
void world_check_role_name(const char* name, result_cb cb, void* host) { ASK(TextOrEmpty(name)); }
void world_create_role(const char* name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                       const uint8_t* faces, int32_t facesLen, const char* equipment, const char* surfaceEx,
                       result_cb cb, void* host) {
    ASK(TextOrEmpty(name), staticId, gender, faceModeId, List(faces, facesLen), TextOrEmpty(equipment),
        TextOrEmpty(surfaceEx));
}
void world_change_role(const char* name, int32_t hasStaticId, uint64_t staticId, int32_t hasGender,
                       int32_t gender, int32_t hasFaceModeId, uint32_t faceModeId, const uint8_t* faces,
                       int32_t facesLen, const char* equipment, const char* surfaceEx, result_cb cb,
                       void* host) {
    ASK(TextOrEmpty(name), hasStaticId ? json(staticId) : json(), hasGender ? json(gender) : json(),
        hasFaceModeId ? json(faceModeId) : json(), List(faces, facesLen), TextOrEmpty(equipment),
        TextOrEmpty(surfaceEx));
}
void world_active_role(result_cb cb, void* host) { ASK(); }
int32_t world_get_current_role_id(uint64_t* out) {
    const std::string id = World::Get().RequestAndWait(__func__, json::array()).value_or("");
    return std::from_chars(id.data(), id.data() + id.size(), *out).ec == std::errc();
}
void world_get_player_faces(uint64_t roleId, result_cb cb, void* host) { ASK(roleId); }

void world_player_walk(float px, float py, float pz, float dx, float dy, float dz, int32_t walkAction,
                       result_cb cb, void* host) {
    ASK(px, py, pz, dx, dy, dz, walkAction);
}
void world_player_relative_walk(float px, float py, float pz, float dx, float dy, float dz,
                                int32_t walkAction, result_cb cb, void* host) {
    ASK(px, py, pz, dx, dy, dz, walkAction);
}
void world_player_pose(int32_t partId, float px, float py, float pz, float dx, float dy, float dz,
                       result_cb cb, void* host) {
    ASK(partId, px, py, pz, dx, dy, dz);
}

void world_use_prop(uint64_t id, result_cb cb, void* host) { ASK(id); }
void world_pack_item_del_new(uint64_t itemId, result_cb cb, void* host) { ASK(itemId); }
void world_pack_items_del_new(const uint64_t* ids, int32_t count, result_cb cb, void* host) {
    ASK(List(ids, count));
}
void world_get_coin(result_cb cb, void* host) { ASK(); }
void world_commit_task(uint64_t taskId, result_cb cb, void* host) { ASK(taskId); }
void world_friend_interaction_to_server(result_cb cb, void* host) { ASK(); }
void world_share_to_server(result_cb cb, void* host) { ASK(); }
void world_take_photo_to_server(result_cb cb, void* host) { ASK(); }
void world_intimacy_do(uint64_t toRoleId, const char* actName, result_cb cb, void* host) {
    ASK(toRoleId, TextOrEmpty(actName));
}

void world_npc_request(const uint64_t* ids, int32_t count, const char* cmd, result_cb cb, void* host) {
    ASK(List(ids, count), TextOrEmpty(cmd));
}
void world_interaction_request(uint64_t id, const char* cmd, uint32_t type, result_cb cb, void* host) {
    ASK(id, TextOrEmpty(cmd), type);
}
void world_create_npc_object(uint32_t staticId, float px, float py, float pz, float dx, float dy, float dz,
                             result_cb cb, void* host) {
    ASK(staticId, px, py, pz, dx, dy, dz);
}
void world_delete_npc_object(uint64_t id, result_cb cb, void* host) { ASK(id); }

void world_get_rtc_token(result_cb cb, void* host) { ASK(); }
void world_chat_forbid(const char* forbidSrc, result_cb cb, void* host) { ASK(TextOrEmpty(forbidSrc)); }

void world_get_received_friend_requests(result_cb cb, void* host) { ASK(); }
void world_get_friend_list(result_cb cb, void* host) { ASK(); }
void world_get_send_out_friend_requests_history(result_cb cb, void* host) { ASK(); }
void world_query_user_info(uint64_t roleId, const char* fuzzyName, result_cb cb, void* host) {
    ASK(roleId, TextOrEmpty(fuzzyName));
}
void world_set_friend_note(uint64_t friendRoleId, const char* note, result_cb cb, void* host) {
    ASK(friendRoleId, TextOrEmpty(note));
}
void world_answer_friend_request(uint64_t fromRoleId, int32_t accept, result_cb cb, void* host) {
    ASK(fromRoleId, accept);
}
void world_send_friend_request(uint64_t toRoleId, result_cb cb, void* host) { ASK(toRoleId); }
void world_delete_friend(uint64_t friendRoleId, result_cb cb, void* host) { ASK(friendRoleId); }
void world_set_friend_private_verify(void) { TELL(); }
void world_set_friend_private_no_verify(void) { TELL(); }
void world_set_friend_private_refuse(void) { TELL(); }
int32_t world_get_current_friend_private_setting(void** buffer, int32_t* length) {
    return RequestSync(__func__, json::array(), buffer, length);
}

void world_send_c2c_text_message(uint64_t toRoleId, const char* content, result_cb cb, void* host) {
    ASK(toRoleId, TextOrEmpty(content));
}
void world_send_c2c_rich_text_message(uint64_t toRoleId, const char* content, result_cb cb, void* host) {
    ASK(toRoleId, TextOrEmpty(content));
}
void world_send_c2c_voice_message(uint64_t toRoleId, const char* path, int32_t duration, result_cb cb,
                                  void* host) {
    World::Get().SendRequest(__func__, {toRoleId, TextOrEmpty(path), duration}, cb, host,
                             ReadRecording(path));
}
void world_mark_c2c_message_as_read_by_ids(uint64_t fromRoleId, const uint64_t* ids, int32_t idSize) {
    TELL(fromRoleId, List(ids, idSize));
}
void world_mark_c2c_message_as_read_by_timestamp(uint64_t fromRoleId, int64_t deadline) {
    TELL(fromRoleId, deadline);
}
void world_get_unread_c2c_message_count(result_cb cb, void* host) { ASK(); }
int32_t world_get_unread_c2c_message_count_sync(void** buffer, int32_t* length) {
    return RequestSync("world_get_unread_c2c_message_count", json::array(), buffer, length);
}
void world_get_c2c_record_list(result_cb cb, void* host) { ASK(); }
int32_t world_get_c2c_record_list_sync(void** buffer, int32_t* length) {
    return RequestSync("world_get_c2c_record_list", json::array(), buffer, length);
}
void world_get_c2c_history_message(uint64_t roleId, int32_t size, int64_t anchorTimestamp, result_cb cb,
                                   void* host) {
    ASK(roleId, size, anchorTimestamp);
}
int32_t world_get_c2c_history_message_sync(uint64_t roleId, int32_t size, int64_t anchorTimestamp,
                                           void** buffer, int32_t* length) {
    return RequestSync("world_get_c2c_history_message", {roleId, size, anchorTimestamp}, buffer, length);
}
void world_pull_c2c_offline_message(void) { TELL(); }
void world_send_channel_text_message(const char* channelId, const char* content, result_cb cb, void* host) {
    ASK(TextOrEmpty(channelId), TextOrEmpty(content));
}
void world_leave_channel(const char* channelId, result_cb cb, void* host) { ASK(TextOrEmpty(channelId)); }
void world_get_channel_list(result_cb cb, void* host) { ASK(); }
void world_get_system_channel_list(result_cb cb, void* host) { ASK(); }
void world_get_channel_history_message(const char* channelId, int32_t size, int64_t anchorTimestamp,
                                       result_cb cb, void* host) {
    ASK(TextOrEmpty(channelId), size, anchorTimestamp);
}
int32_t world_get_channel_history_message_sync(const char* channelId, int32_t size, int64_t anchorTimestamp,
                                               void** buffer, int32_t* length) {
    return RequestSync("world_get_channel_history_message", {TextOrEmpty(channelId), size, anchorTimestamp},
                       buffer, length);
}

void world_phone_call(uint64_t toRoleId, result_cb cb, void* host) { ASK(toRoleId); }
void world_phone_answer(uint64_t fromRoleId, int32_t accept, int32_t reason, result_cb cb, void* host) {
    ASK(fromRoleId, accept, reason);
}
void world_phone_hang_up(void) { TELL(); }

}  // extern "C"
