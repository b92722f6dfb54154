#pragma once

#include <cstdint>
#include <string>

#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Events that NetworkManager sends to its listeners. Downloaded modules rely on the numbers, so keep all of
/// them, also those of events that are never sent any more.
enum class NetworkEvent : int32_t {
    None = 0,
    Connect = 1,
    Reconnecting = 2,
    ReconnectSussess = 3,
    Disconnect = 4,
    Login = 5,
    Logout = 6,
    LoginSuccess = 7,
    LoginFailed = 8,
    WorldList = 9,
    SpaceList = 10,
    SelectRole = 11,
    EnterWorld = 12,
    LeaveWorld = 13,
    SwitchScene = 14,
    ChatForbid = 15,
    Active = 16,
    InteractionUpd = 17,
    PackageEnterWorldUpd = 18,
    PackageUpd = 19,
    CurrencyUpd = 20,
    FriendApplyListChangeUpd = 21,
    FriendListChangeUpd = 22,
    FriendApplyResponseUpd = 23,
    PhoneCallUpd = 24,
    PhoneAnswerUpd = 25,
    PhoneHungUpUpd = 26,
    PhoneAbortUpd = 27,
    ConnectToProxySrvUpd = 28,
    LeftUsrCountUpd = 29,
    AreaEnter = 30,
    AreaUpd = 31,
    AreaLeave = 32,
    NotifyMsg = 33,
    PlayerAdd = 34,
    PlayerLeave = 35,
    TaskList = 36,
    TaskActivityList = 37,
    InstantiateNPC = 38,
    ScItemChangeUpd = 39,
    SpaceChangeUpd = 40,
    ChatMessageReceived = 41,
    ChangeRoleNameNotify = 42,
    RoleOnOrOffLine = 43,
    LeaveEnterChannel = 44,
    NpcInfoUpdPrev = 45,
    TaskActivityListQELBase = 46,
    ScItemChangeUpdQELBase = 47,
    TaskListQELBase = 48,
};
BOOST_DESCRIBE_ENUM(NetworkEvent, None, Connect, Reconnecting, ReconnectSussess, Disconnect, Login, Logout,
                    LoginSuccess, LoginFailed, WorldList, SpaceList, SelectRole, EnterWorld, LeaveWorld,
                    SwitchScene, ChatForbid, Active, InteractionUpd, PackageEnterWorldUpd, PackageUpd,
                    CurrencyUpd, FriendApplyListChangeUpd, FriendListChangeUpd, FriendApplyResponseUpd,
                    PhoneCallUpd, PhoneAnswerUpd, PhoneHungUpUpd, PhoneAbortUpd, ConnectToProxySrvUpd,
                    LeftUsrCountUpd, AreaEnter, AreaUpd, AreaLeave, NotifyMsg, PlayerAdd, PlayerLeave,
                    TaskList, TaskActivityList, InstantiateNPC, ScItemChangeUpd, SpaceChangeUpd,
                    ChatMessageReceived, ChangeRoleNameNotify, RoleOnOrOffLine, LeaveEnterChannel,
                    NpcInfoUpdPrev, TaskActivityListQELBase, ScItemChangeUpdQELBase, TaskListQELBase)

// Codes up to 1290 are those of the world servers (EnumErrorCode in the protocol); some have older names
// here. Codes from 30001 on are the client's own.
// clang-format off
#define NETWORK_ERROR_CODES(CODE) \
    CODE(Success, 0) CODE(Protobuff_Err, 1) CODE(SvrNoReady, 2) CODE(Connect_Err, 3) \
    CODE(Exception_Err, 4) CODE(Back_Protobuff_Err, 5) CODE(UserEntering, 6) CODE(Login_HasOnline, 1001) \
    CODE(Login_NameTooLong, 1002) CODE(Login_Kavro_Err, 1003) CODE(Login_Forbid, 1004) \
    CODE(Login_PassErr, 1005) CODE(Login_CommonError, 1006) CODE(Login_UserName, 1007) \
    CODE(Check_Version_E, 1008) CODE(NO_TESSERA_LOGIN, 1009) CODE(DB_Err_Connect, 1010) \
    CODE(DB_Err_Select, 1011) CODE(DB_Err_Operation, 1012) CODE(Login_DENY_IP, 1013) \
    CODE(Login_DENY_USERID, 1014) CODE(Login_DENY_HWID, 1015) CODE(Char_Add_NameErr, 1020) \
    CODE(Char_Add_NameRepeat, 1021) CODE(Char_Add_NumLmt, 1022) CODE(Char_Add_SexErr, 1023) \
    CODE(Char_Add_StaticErr, 1024) CODE(Char_Add_UserErr, 1025) CODE(User_No_Logined, 1030) \
    CODE(Char_NotExist, 1031) CODE(Char_EnterRepeat, 1032) CODE(Player_NoFind, 1040) \
    CODE(Interaction_CmdErr, 1041) CODE(HasOnline, 1042) CODE(CharIdError, 1043) CODE(NoMoreItem, 1044) \
    CODE(SrvNotFound, 1045) CODE(FilterText, 1046) CODE(NotAvailableSrv, 1047) \
    CODE(NoFindNpcRefID, 1048) CODE(OwnerHasPick, 1049) CODE(CanNotPick, 1050) \
    CODE(CacheSaveEmpty, 1051) CODE(CacheCreateExisted, 1052) CODE(CacheNotExisted, 1053) \
    CODE(CacheCloseSaving, 1054) CODE(ServerTooBusy, 1055) CODE(NotFoundGameObject, 1056) \
    CODE(GameObjectAlreadyExisted, 1057) CODE(InvalidProxySession, 1058) CODE(InvalidQueueToken, 1059) \
    CODE(SrvFull, 1060) CODE(NetLockInUsing, 1061) CODE(NotFoundBlockImage, 1062) \
    CODE(BlockImageFull, 1063) CODE(FriendApplyNotExisted, 1064) CODE(RoleNotExisted, 1065) \
    CODE(AlreadyFriends, 1066) CODE(FriendNotExisted, 1067) CODE(ItemNumNotEnough, 1068) \
    CODE(PackSpaceNotEnough, 1069) CODE(MoneyNumNotEnough, 1070) CODE(InvalidParam, 1071) \
    CODE(RedisException, 1072) CODE(RedisBadData, 1073) CODE(PhoneRoomUserLimit, 1074) \
    CODE(PhoneRoomNumLimit, 1075) CODE(PhoneAlreadyInRoom, 1076) CODE(PhoneRoomNotExist, 1077) \
    CODE(PhoneRoomIllegalAccess, 1078) CODE(AreaNotFind, 1079) CODE(AreaNoHaveVarMgr, 1080) \
    CODE(AreaReadVarErr, 1081) CODE(ScriptVarMsgErr, 1082) CODE(ObyTypeNoFind, 1083) \
    CODE(ObyTypeErr, 1084) CODE(VoiceTypeNotSupport, 1085) CODE(RalRequest, 1086) \
    CODE(VoiceUserBan, 1087) CODE(CacheLoadErr, 1088) CODE(NotifyMsgTypeNotSupport, 1089) \
    CODE(QueueUserFullLimit, 1090) CODE(HttpRequestCreate, 1091) CODE(HttpDoRequest, 1092) \
    CODE(HttpResponseStatus, 1093) CODE(HttpResponseJsonParse, 1094) CODE(HttpResponseLogicCode, 1095) \
    CODE(HttpResponseLogicData, 1096) CODE(RecoveryAlreadyExisted, 1097) CODE(RecoveryNotExisted, 1098) \
    CODE(PhoneRoleNotExisted, 1099) CODE(Reg_Pos_Out_Of_Range, 1100) CODE(Unsupported_Obj, 1101) \
    CODE(Reg_Pos_Obj_Exists, 1102) CODE(Cell_Not_Exists, 1103) CODE(Block_Img_Exists, 1104) \
    CODE(Block_Img_Init_Failed, 1105) CODE(Msg_Res_Timeout, 1106) CODE(Server_ID_Is_Zero, 1107) \
    CODE(Invalid_IP_Address, 1108) CODE(Server_Connect_Failed, 1109) CODE(Space_Not_Exists, 1110) \
    CODE(Conn_ID_Is_Zero, 1111) CODE(Static_Npc_Not_Exists, 1112) CODE(Load_Cache_Failed, 1113) \
    CODE(Load_Cache_Zero, 1114) CODE(ServerConfigError, 1115) CODE(HttpResponseError, 1116) \
    CODE(LeaveScnPosUnInit, 1117) CODE(TransferDistanceErr, 1118) CODE(TransferParamsErr, 1119) \
    CODE(GetCurSpaceErr, 1120) CODE(InteractionParamErr, 1121) CODE(ClientCmdTypeErr, 1122) \
    CODE(RiskControl, 1123) CODE(GlobalVarListEmpty, 1124) CODE(CollectActionParamsErr, 1125) \
    CODE(CollectTryCollect, 1126) CODE(AddItemFail, 1127) CODE(ChgMoneyFail, 1128) CODE(NoFindObj, 1140) \
    CODE(GetSeatErr, 1141) CODE(SetSeatErr, 1142) CODE(CollectMax, 1143) CODE(Trigger_Time_Err, 1144) \
    CODE(Trigger_Not_Allow_Item, 1216) CODE(SpaceTimeLimit, 1257) CODE(TriggerDistanceErr, 1282) \
    CODE(NaviPathErr, 1283) CODE(InteractionFail, 1284) CODE(CarAndPassengerMatchErr, 1285) \
    CODE(LocalNpcCreatMaxNumErr, 1290) CODE(LocalError, 30001) CODE(InvalidInputData, 30002) \
    CODE(InvalidResData, 30003) CODE(NullResponse, 30004) CODE(Timeout, 30005) \
    CODE(NullNetworker, 30006)
// clang-format on

/// Result of a request through NetworkManager. It may have values that aren't listed here: unknown codes of
/// the servers are passed on unchanged.
enum class NetworkErrorCode : int32_t {
#define CODE(name, value) name = value,
    NETWORK_ERROR_CODES(CODE)
#undef CODE
    /// The name that the servers and scripts use for RalRequest.
    RovRequest = RalRequest,
};

/// Returns the name of the code, which is also its key in Lang::error_langs. Returns the number if the code
/// isn't listed.
std::string ToString(NetworkErrorCode code);

}  // namespace Telvo::Zuzi::QEL::MetaCore
