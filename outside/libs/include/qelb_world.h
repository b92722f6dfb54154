#ifndef QELB_WORLD_H
#define QELB_WORLD_H

/*
 * libqelb_world: the client side of the world servers: session, roles, spaces, movement, items, friends, chat
 * and calls. Start libqelb_frame first, and call frame_update() every frame. The rules about threads in
 * qelb_frame.h apply here, too.
 *
 * Functions that end with (result_cb cb, void* host) are requests. `cb` is called exactly once, with this
 * `host`. The call comes from a later frame_update(), never from inside the request. If the connection
 * breaks, all open requests get an error status.
 *
 * Messages are protobuf bytes. The comment of each request names the message in its response; "status only"
 * means that there is none. A null pointer means "no message". An empty message is a non-null pointer with
 * length 0. The receiver owns every non-null buffer. It releases buffers of status-only responses with
 * world_memory_free(), and all others with frame_memory_free().
 *
 * Strings that you pass in are NUL-terminated UTF-8 or null, and have to be valid only during the call. For
 * an empty array, pass a pointer to one zero element, and count 0. Flags are 0 or 1.
 *
 * Getters return non-zero if they have written a value through their pointers.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* `status`: 0 is success. */
typedef void (*result_cb)(int32_t status, void* data, int32_t length, void* host);
/* For friend, message and phone events. */
typedef void (*event_cb)(int32_t type, void* data, int32_t length, void* host);
typedef void (*world_event_cb)(int32_t type, int32_t errorCode, int32_t detailErrorCode, void* data,
                               int32_t length, void* host);

/* ---- Start and end ------------------------------------------------------------------------------------- */

void world_init(void);
/* May be called without world_init(), and before another world_init(). */
void world_uninit(void);
void world_memory_free(void* buffer);
/* Sets the callback for world events, in place of the previous one. The other kinds of events work alike. */
void world_set_event_callback(world_event_cb cb, void* host);

/* ---- Session ------------------------------------------------------------------------------------------- */

/* Starts a login. Its progress and result arrive as events. */
void world_login(const char* kavro, int32_t debug, const char* extraInfo);
void world_login_by_vrtoken(const char* vrAccountId, const char* token, int32_t debug, const char* extraInfo);
/* Logs in directly at a world server, without the queue. */
void world_login_direct(const char* ip, uint16_t port, const char* vrAccountId, const char* token,
                        int32_t debug);
/* Sets for how long the library tries to restore a broken connection. */
void world_set_reconnect_timeout(int32_t seconds);
/* Response: status only */
void world_logout_world_server(result_cb cb, void* host);
/* Ends the connection without an event. */
void world_disconnect_world_server(void);

/* Gets the server's time in milliseconds since 1970. Returns 0 before the first login. */
int32_t world_get_svr_timestamp(uint64_t* out);
/* Gets how long the last response took, in milliseconds. */
int32_t world_get_svr_latency(uint32_t* out);

/* ---- Worlds and spaces --------------------------------------------------------------------------------- */

/* Response: SCWorldListRes */
void world_get_world_list(result_cb cb, void* host);
/* Response: SCSpaceListRes */
void world_get_space_list(uint64_t worldId, result_cb cb, void* host);
/* Response: SCEnterWorldRes */
void world_enter_world_space(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const char* msgEx,
                             result_cb cb, void* host);
/* Response: status only */
void world_leave_world(result_cb cb, void* host);
/* Response: SCInteractionRes */
void world_transfer_scene(uint64_t sceneId, result_cb cb, void* host);

/* ---- Roles --------------------------------------------------------------------------------------------- */

/* Response: SCRoleListRes */
void world_get_role_list(result_cb cb, void* host);
/* Response: SCUerNameCheckRes */
void world_check_role_name(const char* name, result_cb cb, void* host);
/* Response: SCCreateRoleRes */
void world_create_role(const char* name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                       const uint8_t* faces, int32_t facesLen, const char* equipment, const char* surfaceEx,
                       result_cb cb, void* host);
/* `staticId`, `gender` and `faceModeId` change only if their `has` flag is 1. Response: SCMsgChangeRoleRes */
void world_change_role(const char* name, int32_t hasStaticId, uint64_t staticId, int32_t hasGender,
                       int32_t gender, int32_t hasFaceModeId, uint32_t faceModeId, const uint8_t* faces,
                       int32_t facesLen, const char* equipment, const char* surfaceEx, result_cb cb,
                       void* host);
/* Makes the role active: from now on, events report what is near it. Response: status only */
void world_active_role(result_cb cb, void* host);
int32_t world_get_current_role_id(uint64_t* out);
/* Response: SCMsgPlayerFacesRes */
void world_get_player_faces(uint64_t roleId, result_cb cb, void* host);

/* ---- Movement (responses: status only) ----------------------------------------------------------------- */

void world_player_walk(float positionX, float positionY, float positionZ, float directionX, float directionY,
                       float directionZ, int32_t walkAction, result_cb cb, void* host);
/* Position and direction are relative to the vehicle that the player is in. */
void world_player_relative_walk(float positionX, float positionY, float positionZ, float directionX,
                                float directionY, float directionZ, int32_t walkAction, result_cb cb,
                                void* host);
void world_player_pose(int32_t partId, float positionX, float positionY, float positionZ, float directionX,
                       float directionY, float directionZ, result_cb cb, void* host);

/* ---- Items, tasks and greetings (responses: status only) ----------------------------------------------- */

void world_use_prop(uint64_t id, result_cb cb, void* host);
void world_pack_item_del_new(uint64_t itemId, result_cb cb, void* host);
void world_pack_items_del_new(const uint64_t* ids, int32_t count, result_cb cb, void* host);
/* The balance arrives as an event. */
void world_get_coin(result_cb cb, void* host);
void world_commit_task(uint64_t taskId, result_cb cb, void* host);
void world_friend_interaction_to_server(result_cb cb, void* host);
void world_share_to_server(result_cb cb, void* host);
void world_take_photo_to_server(result_cb cb, void* host);
void world_intimacy_do(uint64_t toRoleId, const char* actName, result_cb cb, void* host);

/* ---- Objects (responses: SCInteractionRes) ------------------------------------------------------------- */

void world_npc_request(const uint64_t* ids, int32_t count, const char* cmd, result_cb cb, void* host);
/* `type`: an EnumGameObjectType. */
void world_interaction_request(uint64_t id, const char* cmd, uint32_t type, result_cb cb, void* host);
void world_create_npc_object(uint32_t staticId, float positionX, float positionY, float positionZ,
                             float directionX, float directionY, float directionZ, result_cb cb, void* host);
void world_delete_npc_object(uint64_t id, result_cb cb, void* host);

/* ---- Voice rooms --------------------------------------------------------------------------------------- */

/* Response: SCMsgChatTokenRes */
void world_get_rtc_token(result_cb cb, void* host);
/* Response: SCChatForbidRes */
void world_chat_forbid(const char* forbidSrc, result_cb cb, void* host);

/* ---- Friends ------------------------------------------------------------------------------------------- */

void world_set_friend_event_callback(event_cb cb, void* host);
/* Response: SCMsgFriendApplyListRes */
void world_get_received_friend_requests(result_cb cb, void* host);
/* Response: SCMsgFriendListRes */
void world_get_friend_list(result_cb cb, void* host);
/* Response: SCMsgFriendApplyHistoryListRes */
void world_get_send_out_friend_requests_history(result_cb cb, void* host);
/* Response: SCMsgQueryUserRes */
void world_query_user_info(uint64_t roleId, const char* fuzzyName, result_cb cb, void* host);
/* Response: SCMsgFriendSetNoteRes */
void world_set_friend_note(uint64_t friendRoleId, const char* note, result_cb cb, void* host);
/* Response of the next three functions: status only */
void world_answer_friend_request(uint64_t fromRoleId, int32_t accept, result_cb cb, void* host);
void world_send_friend_request(uint64_t toRoleId, result_cb cb, void* host);
void world_delete_friend(uint64_t friendRoleId, result_cb cb, void* host);

/* The next three functions set what happens to friend requests for this role: the user decides, they are
 * accepted at once, or they are refused. */
void world_set_friend_private_verify(void);
void world_set_friend_private_no_verify(void);
void world_set_friend_private_refuse(void);
/* Gets this setting, as UTF-8 text without a terminator. */
int32_t world_get_current_friend_private_setting(void** buffer, int32_t* length);

/* ---- Chat ---------------------------------------------------------------------------------------------- */

void world_set_message_event_callback(event_cb cb, void* host);
/* Response of the next two functions: QELSendChatMessageRes */
void world_send_c2c_text_message(uint64_t toRoleId, const char* content, result_cb cb, void* host);
void world_send_c2c_rich_text_message(uint64_t toRoleId, const char* content, result_cb cb, void* host);
/* `path`: a recording on this device. `duration`: in seconds. Response: QELSendChatMessageRes */
void world_send_c2c_voice_message(uint64_t toRoleId, const char* path, int32_t duration, result_cb cb,
                                  void* host);
void world_mark_c2c_message_as_read_by_ids(uint64_t fromRoleId, const uint64_t* ids, int32_t idSize);
void world_mark_c2c_message_as_read_by_timestamp(uint64_t fromRoleId, int64_t deadline);
/* Response: QELUnReadChatMessageCount */
void world_get_unread_c2c_message_count(result_cb cb, void* host);
int32_t world_get_unread_c2c_message_count_sync(void** buffer, int32_t* length);
/* Response: QELChatRecordList */
void world_get_c2c_record_list(result_cb cb, void* host);
int32_t world_get_c2c_record_list_sync(void** buffer, int32_t* length);
/* Response: SCMsgPushChatMessageUpd with the last messages before `anchorTimestamp`, at most `size` */
void world_get_c2c_history_message(uint64_t roleId, int32_t size, int64_t anchorTimestamp, result_cb cb,
                                   void* host);
int32_t world_get_c2c_history_message_sync(uint64_t roleId, int32_t size, int64_t anchorTimestamp,
                                           void** buffer, int32_t* length);
/* Asks for the messages from the time when the user was offline. They arrive as events. */
void world_pull_c2c_offline_message(void);
/* Response: QELSendChatMessageRes */
void world_send_channel_text_message(const char* channelId, const char* content, result_cb cb, void* host);
/* Response: status only */
void world_leave_channel(const char* channelId, result_cb cb, void* host);
/* Response: SCMsgPullChannelListRes */
void world_get_channel_list(result_cb cb, void* host);
/* Response: SCMsgPullSystemChannelListRes */
void world_get_system_channel_list(result_cb cb, void* host);
/* Response: SCMsgPushChatMessageUpd */
void world_get_channel_history_message(const char* channelId, int32_t size, int64_t anchorTimestamp,
                                       result_cb cb, void* host);
int32_t world_get_channel_history_message_sync(const char* channelId, int32_t size, int64_t anchorTimestamp,
                                               void** buffer, int32_t* length);

/* ---- Calls --------------------------------------------------------------------------------------------- */

void world_set_phone_event_callback(event_cb cb, void* host);
/* Response: SCMsgPhoneCallRes */
void world_phone_call(uint64_t toRoleId, result_cb cb, void* host);
/* Response: SCMsgPhoneAnswerRes */
void world_phone_answer(uint64_t fromRoleId, int32_t accept, int32_t reason, result_cb cb, void* host);
void world_phone_hang_up(void);

#ifdef __cplusplus
}
#endif

#endif
