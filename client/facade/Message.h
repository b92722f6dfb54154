#pragma once

#include "client/core/CoreEvent.h"
#include "client/core/Message.h"

// Names and payloads of the messages between scene scripts and the client. Each name is also used as text:
// as a topic of the message bus, as the type of a CoreEvent, or as the type of an RpcCall. So don't correct
// misspelt names. Payload types that are imported with `using` are the client's own.
// clang-format off
#define FACADE_INTERNAL_TOPICS(NAME) \
    NAME(InternalCoreEvent) NAME(LoadScene) NAME(GetAccountInfo) NAME(AnonymousLogin) NAME(AccountLogin) \
    NAME(AccountGetVerifyNumber) NAME(AccountVerifyNumberLogin) NAME(AccountLogout) \
    NAME(LoginWebViewLoadUrl) NAME(Connect) NAME(ApplyEnterWorldSpace) NAME(SwitchSpace) NAME(ApplyActive) \
    NAME(ApplyActiveFinished) NAME(GetRoleList) NAME(CheckUserName) NAME(CreateRole) NAME(ChangeRole) \
    NAME(GetWorldList) NAME(GetSpaceList) NAME(GetPlayerFacesData) NAME(PermissionResult) \
    NAME(GotoGiftCenter) NAME(UpdateOstrelCoin) NAME(StartVoice) NAME(EndVoice) NAME(EnableSpeaker) \
    NAME(EnableMic) NAME(PlayAudioEffect) NAME(UploadPhoto) NAME(GetFriendList) NAME(GetFriendApplyList) \
    NAME(GetFriendApplyHistoryList) NAME(FriendApply) NAME(FriendApplyReply) NAME(FriendDelete) \
    NAME(FriendSetNote) NAME(PackItemDelNew) NAME(PackItemsDelNew) NAME(QueryUserInfo) \
    NAME(PostMsgToFlutter) NAME(IntimacyDo) NAME(PhoneCall) NAME(PhoneAnswer) NAME(PhoneHungUp) \
    NAME(MaterialUpload) NAME(GetMaterialDetail) NAME(GetMaterialList) NAME(MaterialShare) \
    NAME(GetMaterialShareList) NAME(MaterialDelete) NAME(GetActivityList) NAME(GetMapNaviData) \
    NAME(OnStartNavi) NAME(OnUpdateNavi) NAME(OnStopNavi) NAME(InviteCodeBind) NAME(GetConfig) \
    NAME(VoiceUserBan) NAME(OtherPlayerSubscribeRtc) NAME(OtherPlayerStopSubscribeRtc) \
    NAME(ShareMaterialDelete) NAME(HTTP) NAME(DataAnalysisUpload) NAME(InternalRpc) NAME(OpenVRMiniMap) \
    NAME(OpenCloseBraceletMenu) NAME(OnCloseMapPage) NAME(OnHideBigVRMap) NAME(OnShowBigVRMap) \
    NAME(OnClickAvatarClothItem) NAME(OnBigWorldFirstTimeLoadFinished) NAME(OnBigWorldAllLayerLoaded) \
    NAME(OnEnterTransNpc) NAME(OnStartTransNpc) NAME(OnStopTransNpc) NAME(AvatarToSmall) \
    NAME(CreateAvatarSelectId) NAME(AvatarToRevert) NAME(SwitchFakeFirstPersonCamera) \
    NAME(SwitchThirdPersonCamera) NAME(SwitchChatChangeCamera) NAME(SetPlayerCameraOffset) \
    NAME(DeleteNpcFromServer) NAME(PullSpaceInfo) NAME(PushSpaceInfo) NAME(OnDiskFull) \
    NAME(ReportPrivacyUsage) NAME(Unknow) NAME(ControlPlayerCollider) NAME(SimulateLoadSceneBegin) \
    NAME(SimulateLoadSceneEnd) NAME(AskForDealDownloadFailBegin) NAME(AskForDealDownloadFailEnd)

#define FACADE_INTERNAL_EVENTS(NAME) \
    NAME(QueueConnected) NAME(QueueDisconnected) NAME(QueueStarted) NAME(QueueProgress) \
    NAME(QueueSuccessed) NAME(QueueFailed) NAME(Connected) NAME(Reconnecting) NAME(ReconnectSussess) \
    NAME(Disconnected) NAME(GetAccountInfo) NAME(LoginSuccessed) NAME(LoginFailed) NAME(Logout) \
    NAME(Restart) NAME(CreateRole) NAME(ChangeRole) NAME(EnterWorldSpaceSuccessed) \
    NAME(EnterWorldSpaceFailed) NAME(SceneLoaded) NAME(SceneUnLoaded) NAME(GetRoleListSuccessed) \
    NAME(GetRoleListFailed) NAME(GetWorldListSuccessed) NAME(GetWorldListFailed) \
    NAME(GetSpaceListSuccessed) NAME(GetSpaceListFailed) NAME(GetFriendListSuccessed) \
    NAME(GetFriendListFailed) NAME(GetFriendApplyListSuccessed) NAME(GetFriendApplyListFailed) \
    NAME(GetFriendApplyHistoryListSuccessed) NAME(GetFriendApplyHistoryListFailed) \
    NAME(QueryUserInfoSuccessed) NAME(QueryUserInfoFailed) NAME(CheckUserName) \
    NAME(AccountGetVerifyNumberSuccessed) NAME(LoginSMSError) NAME(SendAuthSMS) NAME(VoiceForbid) \
    NAME(CoinOstrelUpd) NAME(CurrencyUpd) NAME(PackageEnterWorldUpd) NAME(PackageUpd) NAME(InteractionUpd) \
    NAME(UploadPhotoSuccessed) NAME(UploadPhotoFailed) NAME(FriendListChangeUpd) \
    NAME(FriendApplyListChangeUpd) NAME(FriendApplyResponseUpd) NAME(MsgFromFlutter) NAME(PhoneCallUpd) \
    NAME(PhoneAnswerUpd) NAME(PhoneHungUpUpd) NAME(PhoneAbortUpd) NAME(AreaEnter) NAME(AreaUpd) \
    NAME(AreaLeave) NAME(NotifyMsg) NAME(ShowInviteCodeWindow) NAME(InviteCodeBindSuccessed) \
    NAME(InviteCodeBindFailed) NAME(VoteSucceed) NAME(VoteFailed) NAME(GetVoteNumSucceed) \
    NAME(GetVoteNumFailed) NAME(CancelVoteSucceed) NAME(CancelVoteFailed) NAME(CreateCouponSucceed) \
    NAME(CreateCouponFailed) NAME(PlayerAdd) NAME(PlayerLeave) NAME(StartSingleMode) NAME(EndSingleMode) \
    NAME(HideJoystick) NAME(ShowJoystick) NAME(HideMainUI) NAME(ShowMainUI) NAME(RpcCallback) \
    NAME(TaskList) NAME(TaskActivityList) NAME(ScItemChangeUpd) NAME(PlayerBindInfoChanged) \
    NAME(TaskActivityListQELBase) NAME(ScItemChangeUpdQELBase) NAME(TaskListQELBase)

#define FACADE_RPC_TYPES(NAME) \
    NAME(GetRiskJson) NAME(GetEnvironment) NAME(SetEnvironment) NAME(Http) NAME(StartDownload) \
    NAME(StopDownload) NAME(CheckUpdate) NAME(RemoveCache) NAME(CheckUserName) NAME(ReConnect) \
    NAME(DisplayMainUIParts) NAME(Unknow)

#define FACADE_GLOBAL_TOPICS(NAME) \
    NAME(CoreEvent) NAME(MovePlayer) NAME(SyncPlayerPose) NAME(CreateObject) NAME(DestroyObject) \
    NAME(SyncObject) NAME(UIOpen) NAME(UIClose) NAME(MessageNotify) NAME(ASR) NAME(TTS) NAME(OpenWeb) \
    NAME(SaveDevelopConfig) NAME(GetDevelopMaterialList) NAME(Rpc) NAME(Unknow)

#define FACADE_GLOBAL_EVENTS(NAME) \
    NAME(EnterWorld) NAME(LeaveWorld) NAME(EnterSpace) NAME(LeaveSpace) NAME(SceneLoading) \
    NAME(ModelCreated) NAME(ModelDestroyed) NAME(GetRiskJson) NAME(RpcCallback)
// clang-format on

namespace Telvo::VR::Vask {

class NetworkObject;

#define NAME(name) name,
#define TEXT(name) #name,
#define FACADE_ENUM(type, names)                              \
    enum class type : int32_t { names(NAME) };                \
    inline const char* ToString(type value) {                 \
        static constexpr const char* Texts[] = {names(TEXT)}; \
        return Texts[static_cast<size_t>(value)];             \
    }

namespace Internal::Message {

namespace Core = Zuzi::QEL::MetaCore::Message;

FACADE_ENUM(Type, FACADE_INTERNAL_TOPICS)
FACADE_ENUM(CoreEventType, FACADE_INTERNAL_EVENTS)
FACADE_ENUM(RpcType, FACADE_RPC_TYPES)

constexpr auto Type_DevelopCompanyChoosed = "DevelopCompanyChoosed";
constexpr auto Type_NetworkTransferNPCAwake = "NetworkTransferNPCAwake";
constexpr auto Type_SendChatMessage = "SendChatMessage";
constexpr auto Type_ReadChatMessageByIds = "ReadChatMessageByIds";
constexpr auto Type_ReadChatMessageByTimestamp = "ReadChatMessageByTimestamp";
constexpr auto Type_PullPrivateChatMessage = "PullPrivateChatMessage";
constexpr auto Type_PushChatMessageContent = "PushChatMessageContent";
constexpr auto Type_PushFriendPivateSetting = "PushFriendPivateSetting";
constexpr auto Type_PullChannelList = "PullChannelList";
constexpr auto Type_LeaveChannel = "LeaveChannel";
constexpr auto ActionEmojUpdateMsg = "ActionEmojUpdateMsg";
constexpr auto Type_NpcLoadComplete = "NpcLoadComplete";
constexpr auto CoreEventType_InstantiateNPC = "InstantiateNPC";
constexpr auto CoreEventType_ShowDevelopCompanyChooseWindow = "ShowDevelopCompanyChooseWindow";
constexpr auto CoreEventType_OnReceiveChatMessage = "OnReceiveChatMessage";
constexpr auto CoreEventType_OnChangeRoleNameNotify = "OnChangeRoleNameNotify";
constexpr auto CoreEventType_OnRoleOnOrOffLine = "OnRoleOnOrOffLine";
constexpr auto CoreEventType_LeaveEnterChannel = "LeaveEnterChannel";
constexpr auto CoreEventType_NpcInfoUpd = "NpcInfoUpd";
constexpr auto CoreEventType_CancelLoad = "CancelLoad";

using Core::AccountInfo;
using Core::AccountVerifyNumberLoginInfo;
using Core::ApplyActive;
using Core::ApplyEnterWorldSpace;
using Core::ChangeRole;
using Core::DataAnalysisUpload;
using Core::FriendApply;
using Core::FriendApplyReply;
using Core::FriendDelete;
using Core::FriendInfo;
using Core::FriendSetNote;
using Core::GetActivityList;
using Core::GetConfig;
using Core::GetMapNaviData;
using Core::GetMaterialDetail;
using Core::GetMaterialList;
using Core::GetMaterialShareList;
using Core::HTTP;
using Core::IntimacyDo;
using Core::InviteCodeBind;
using Core::LeaveChannel;
using Core::LoadScene;
using Core::MaterialDelete;
using Core::MaterialShare;
using Core::MaterialType;
using Core::MaterialUpload;
using Core::PackItemDelNew;
using Core::PackItemsDelNew;
using Core::PermissionResultData;
using Core::PhoneAnswer;
using Core::PhoneCall;
using Core::PhoneHungUp;
using Core::PlayAudioEffect;
using Core::PrivacyInfo;
using Core::PullChannelList;
using Core::PullPrivateChatMessage;
using Core::PushChatMessageContent;
using Core::PushFriendPivateSetting;
using Core::QueryUserInfo;
using Core::Queue;
using Core::ReadChatMessageByIds;
using Core::ReadChatMessageByTimestamp;
using Core::Role;
using Core::SendChatMessage;
using Core::SMSErrorInfo;
using Core::Space;
using Core::StartVoice;
using Core::SwitchSpace;
using Core::UploadPhoto;
using Core::VoiceForbid;
using Core::World;
using Core::WorldSpaceInfo;

/// Speech as audio data. Don't confuse this with Global::Message::TTS, which requests speech for a text.
struct TTS {
    std::string type;
    std::vector<uint8_t> data;
};

}  // namespace Internal::Message

namespace Global::Message {

namespace Core = Zuzi::QEL::MetaCore::Message;

FACADE_ENUM(Type, FACADE_GLOBAL_TOPICS)
FACADE_ENUM(CoreEventType, FACADE_GLOBAL_EVENTS)

constexpr auto CoreEventType_SpaceParamChangeUpd = "SpaceParamChangeUpd";
constexpr auto CoreEventType_ChannelMessageUpd = "ChannelMessageUpd_";
constexpr auto Type_OpenTakePhotoWindow = "OpenTakePhotoWindow";
constexpr auto Type_TakePhotoAndAddText = "TakePhotoAndAddText";
constexpr auto Type_UIPoi = "UIPoi";
constexpr auto Type_ReplaceSelfAniController = "Type_ReplaceSelfAniController";
constexpr auto Type_RevertSelfAniController = "Type_RevertSelfAniController";
constexpr auto Type_ChangeSelfEquipment = "Type_ChangeSelfEquipment";
constexpr auto Type_BraceletOpenTip = "Type_BraceletOpenTip";
constexpr auto Type_BraceletOpenDIYTip = "Type_BraceletOpenDIYTip";
constexpr auto Type_OpenClothingDIY = "Type_OpenClothingDIY";
constexpr auto Type_SwitchMicrophone = "Type_SwitchMicrophone";
constexpr auto Type_BraceletEnable = "BraceletEnable";
constexpr auto Type_BraceletDisable = "BraceletDisable";
constexpr auto Type_SendChannelMessage = "SendChannelMessage";
constexpr auto Type_GlobalLeaveChannel = "GlobalLeaveChannel";
constexpr auto Type_PullChannelMessage = "PullChannelMessage";
constexpr auto Type_MainUIDIY = "Type_MainUIDIY";
constexpr auto CoreEventType_TakePhotoWindowOpened = "TakePhotoWindowOpened";
constexpr auto CoreEventType_TakePhotoWindowClosed = "TakePhotoWindowClosed";

using Core::Args1;
using Core::Args2;
using Core::Args3;
using Core::Args4;
using Core::Args5;
using Core::Args6;
using Core::Args7;
using Core::Args8;
using Core::ASR;
using Core::CoreEvent;
using Core::DestroyObject;
using Core::GetDevelopMaterialList;
using Core::MessageNotify;
using Core::MovePlayer;
using Core::OpenWeb;
using Core::RpcCall;
using Core::RpcCallback;
using Core::SceneLoading;
using Core::SceneLoadingStatus;
using Core::SyncObject;
using Core::SyncPlayerPose;
using Core::TTS;

/// Request to create a networked object. Like the client's own CreateObject, but `response` gets the facade's
/// NetworkObject.
struct CreateObject {
    uint32_t staticid = 0;
    engine::Ref<engine::Transform> parent;
    engine::Vector3 position;
    engine::Vector3 rotation;
    engine::Delegate<void(Zuzi::QEL::MetaCore::NetworkErrorCode code, const Zuzi::QEL::MetaCore::Text& text,
                          NetworkObject* object)>
        response;
};

}  // namespace Global::Message

#undef FACADE_ENUM
#undef TEXT
#undef NAME

}  // namespace Telvo::VR::Vask
