#pragma once

#include "client/world/native/NativeFunction.h"
#include "outside/libs/include/qelb_frame.h"
#include "outside/libs/include/qelb_world.h"

// Tables of the C functions in the native libraries: the client's name for each function, and its name in the
// library. Each table becomes a struct below, with a member to call each function. Tests can replace a
// function: `WorldAdapter::GetCoin = &FakeCoin`.

#define FRAME_FUNCTIONS(FUNCTION)           \
    FUNCTION(Init, frame_init)              \
    FUNCTION(Update, frame_update)          \
    FUNCTION(Uninit, frame_uninit)          \
    FUNCTION(MemoryFree, frame_memory_free) \
    FUNCTION(SetRisk, frame_set_risk)       \
    FUNCTION(SetLogCallback, frame_set_log_callback)

#define WORLD_FUNCTIONS(FUNCTION)                                           \
    FUNCTION(Init, world_init)                                              \
    FUNCTION(Uninit, world_uninit)                                          \
    FUNCTION(MemoryFree, world_memory_free)                                 \
    FUNCTION(SetEventCallback, world_set_event_callback)                    \
    FUNCTION(Login, world_login)                                            \
    FUNCTION(LoginByVrToken, world_login_by_vrtoken)                        \
    FUNCTION(LoginDirect, world_login_direct)                               \
    FUNCTION(GetWorldList, world_get_world_list)                            \
    FUNCTION(GetSpaceList, world_get_space_list)                            \
    FUNCTION(GetSvrTimestamp, world_get_svr_timestamp)                      \
    FUNCTION(GetSvrLatency, world_get_svr_latency)                          \
    FUNCTION(SetReconnectTimeout, world_set_reconnect_timeout)              \
    FUNCTION(EnterWorld, world_enter_world_space)                           \
    FUNCTION(LeaveWorld, world_leave_world)                                 \
    FUNCTION(Logout, world_logout_world_server)                             \
    FUNCTION(DisconnectWorldServer, world_disconnect_world_server)          \
    FUNCTION(GetRoleList, world_get_role_list)                              \
    FUNCTION(CheckRoleName, world_check_role_name)                          \
    FUNCTION(CreateRole, world_create_role)                                 \
    FUNCTION(ChangeRole, world_change_role)                                 \
    FUNCTION(ActiveRole, world_active_role)                                 \
    FUNCTION(GetCurrentRoleId, world_get_current_role_id)                   \
    FUNCTION(PlayerWalk, world_player_walk)                                 \
    FUNCTION(PlayerRelativeWalk, world_player_relative_walk)                \
    FUNCTION(PlayerPose, world_player_pose)                                 \
    FUNCTION(GetPlayerFaces, world_get_player_faces)                        \
    FUNCTION(UseProp, world_use_prop)                                       \
    FUNCTION(PackItemDelNew, world_pack_item_del_new)                       \
    FUNCTION(PackItemsDelNew, world_pack_items_del_new)                     \
    FUNCTION(GetCoin, world_get_coin)                                       \
    FUNCTION(FriendInteractionToServer, world_friend_interaction_to_server) \
    FUNCTION(ShareToServer, world_share_to_server)                          \
    FUNCTION(TakePhotoToServer, world_take_photo_to_server)                 \
    FUNCTION(CommitTask, world_commit_task)                                 \
    FUNCTION(IntimacyDo, world_intimacy_do)                                 \
    FUNCTION(NpcRequest, world_npc_request)                                 \
    FUNCTION(InteractionRequest, world_interaction_request)                 \
    FUNCTION(CreateNpcObject, world_create_npc_object)                      \
    FUNCTION(DeleteNpcObject, world_delete_npc_object)                      \
    FUNCTION(TransferScene, world_transfer_scene)                           \
    FUNCTION(GetRtcToken, world_get_rtc_token)                              \
    FUNCTION(ChatForbid, world_chat_forbid)

#define FRIEND_FUNCTIONS(FUNCTION)                                                        \
    FUNCTION(SetEventCallback, world_set_friend_event_callback)                           \
    FUNCTION(GetReceivedFriendRequests, world_get_received_friend_requests)               \
    FUNCTION(GetFriendList, world_get_friend_list)                                        \
    FUNCTION(GetSendOutFriendRequestsHistory, world_get_send_out_friend_requests_history) \
    FUNCTION(QueryUserInfo, world_query_user_info)                                        \
    FUNCTION(SetFriendNote, world_set_friend_note)                                        \
    FUNCTION(AnswerFriendRequest, world_answer_friend_request)                            \
    FUNCTION(SendFriendRequest, world_send_friend_request)                                \
    FUNCTION(DeleteFriend, world_delete_friend)                                           \
    FUNCTION(SetFriendPrivateVerify, world_set_friend_private_verify)                     \
    FUNCTION(SetFriendPrivateNoVerify, world_set_friend_private_no_verify)                \
    FUNCTION(SetFriendPrivateRefuse, world_set_friend_private_refuse)                     \
    FUNCTION(GetCurrentFriendPrivateSetting, world_get_current_friend_private_setting)

#define MESSAGE_FUNCTIONS(FUNCTION)                                                        \
    FUNCTION(SetEventCallback, world_set_message_event_callback)                           \
    FUNCTION(SendC2CTextMessage, world_send_c2c_text_message)                              \
    FUNCTION(SendC2CRichTextMessage, world_send_c2c_rich_text_message)                     \
    FUNCTION(SendC2CVoiceMessage, world_send_c2c_voice_message)                            \
    FUNCTION(MarkC2CMessageAsReadByIds, world_mark_c2c_message_as_read_by_ids)             \
    FUNCTION(MarkC2CMessageAsReadByTimeStamp, world_mark_c2c_message_as_read_by_timestamp) \
    FUNCTION(GetUnreadC2CMessageCount, world_get_unread_c2c_message_count)                 \
    FUNCTION(GetUnreadC2CMessageCountSync, world_get_unread_c2c_message_count_sync)        \
    FUNCTION(GetC2CRecordList, world_get_c2c_record_list)                                  \
    FUNCTION(GetC2CRecordListSync, world_get_c2c_record_list_sync)                         \
    FUNCTION(GetC2CHistoryMessage, world_get_c2c_history_message)                          \
    FUNCTION(GetC2CHistoryMessageSync, world_get_c2c_history_message_sync)                 \
    FUNCTION(PullC2COfflineMessage, world_pull_c2c_offline_message)                        \
    FUNCTION(SendChannelTextMessage, world_send_channel_text_message)                      \
    FUNCTION(LeaveChannel, world_leave_channel)                                            \
    FUNCTION(GetChannelList, world_get_channel_list)                                       \
    FUNCTION(GetSystemChannelList, world_get_system_channel_list)                          \
    FUNCTION(GetChannelHistoryMessage, world_get_channel_history_message)                  \
    FUNCTION(GetChannelHistoryMessageSync, world_get_channel_history_message_sync)

#define PHONE_FUNCTIONS(FUNCTION)                              \
    FUNCTION(SetEventCallback, world_set_phone_event_callback) \
    FUNCTION(Call, world_phone_call)                           \
    FUNCTION(Answer, world_phone_answer)                       \
    FUNCTION(HangUp, world_phone_hang_up)

#define FRAME_FUNCTION(name, function) \
    inline static Frame::Common::NativeFunction<decltype(::function)> name{"qelb_frame", #function};
#define WORLD_FUNCTION(name, function) \
    inline static Frame::Common::NativeFunction<decltype(::function)> name{"qelb_world", #function};

namespace Telvo::Zuzi::QEL {

namespace Frame {

struct FrameAdapter {
    FRAME_FUNCTIONS(FRAME_FUNCTION)
};

}  // namespace Frame

namespace World::Core::Adapter {

struct WorldAdapter {
    WORLD_FUNCTIONS(WORLD_FUNCTION)
};
struct FriendAdapter {
    FRIEND_FUNCTIONS(WORLD_FUNCTION)
};
struct MessageAdapter {
    MESSAGE_FUNCTIONS(WORLD_FUNCTION)
};
struct PhoneAdapter {
    PHONE_FUNCTIONS(WORLD_FUNCTION)
};

}  // namespace World::Core::Adapter

}  // namespace Telvo::Zuzi::QEL

#undef FRAME_FUNCTION
#undef WORLD_FUNCTION
