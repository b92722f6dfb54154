#pragma once

#include "engine/scene/MessageBus.h"

// Names on the message bus. Downloaded modules and scene scripts use the same texts, so never change a text,
// not even to correct a spelling mistake. SAME(x) defines x with the text "x", NAMED(x, text) with another
// text. MESSAGE_TYPED_TOPICS also lists the types of the payloads.
// clang-format off
#define MESSAGE_TYPED_TOPICS(TOPIC) \
    TOPIC(InternalCoreEvent, "NewInternalCoreEvent", std::shared_ptr<Message::CoreEvent>) \
    TOPIC(CoreEvent, "NewCoreEvent", std::shared_ptr<Message::CoreEvent>) \
    TOPIC(MovePlayer, "MovePlayer", std::shared_ptr<Message::MovePlayer>) \
    TOPIC(SyncPlayerPose, "SyncPlayerPose", std::shared_ptr<Message::SyncPlayerPose>) \
    TOPIC(SyncObject, "NewSyncObject", std::shared_ptr<Message::SyncObject>) \
    TOPIC(DestroyObject, "DestroyObject", std::shared_ptr<Message::DestroyObject>) \
    TOPIC(DeleteNpcFromServer, "DeleteNpcFromServer", engine::Ref<engine::Transform>) \
    TOPIC(NetworkTransferNPCAwake, "NewNetworkTransferNPCAwake", engine::Ref<engine::SceneObject>) \
    TOPIC(ActionEmojUpdateMsg, "ActionEmojUpdateMsg", std::string) \
    TOPIC(PostMsgToFlutter, "PostMsgToFlutter", std::string) \
    TOPIC(PermissionResult, "NewPermissionResult", std::shared_ptr<Message::PermissionResultData>) \
    TOPIC(DataAnalysisUpload, "NewDataAnalysisUpload", std::shared_ptr<Message::DataAnalysisUpload>) \
    TOPIC(DevelopCompanyChoosed, "DevelopCompanyChoosed", std::shared_ptr<Message::Args2>) \
    TOPIC(VoiceUserBan, "VoiceUserBan", void) \
    TOPIC(StartVoice, "StartVoice", std::shared_ptr<Message::StartVoice>) \
    TOPIC(EndVoice, "EndVoice", void) \
    TOPIC(EnableMic, "EnableMic", bool) \
    TOPIC(EnableSpeaker, "EnableSpeaker", bool) \
    TOPIC(OnVRHandLayerChanged, "OnVRHandLayerChanged", bool)

#define MESSAGE_TOPICS(SAME, NAMED) \
    SAME(LoadScene) SAME(GetAccountInfo) SAME(ApplyEnterWorldSpace) SAME(SwitchSpace) SAME(ApplyActive) \
    SAME(ApplyActiveFinished) SAME(GetRoleList) SAME(CheckUserName) SAME(CreateRole) SAME(ChangeRole) \
    SAME(GetWorldList) SAME(GetSpaceList) SAME(SimulateLoadSceneBegin) SAME(SimulateLoadSceneEnd) \
    SAME(AskForDealDownloadFailBegin) SAME(AskForDealDownloadFailEnd) SAME(OnStartNavi) \
    SAME(OnUpdateNavi) SAME(OnStopNavi) SAME(ReportPrivacyUsage) SAME(SwitchFakeFirstPersonCamera) \
    SAME(SwitchThirdPersonCamera) SAME(SwitchChatChangeCamera) SAME(SetPlayerCameraOffset) \
    SAME(SendChatMessage) SAME(ReadChatMessageByIds) SAME(ReadChatMessageByTimestamp) \
    SAME(PullPrivateChatMessage) SAME(PushChatMessageContent) SAME(PushFriendPivateSetting) \
    SAME(PullChannelList) SAME(LeaveChannel) SAME(NpcLoadComplete) SAME(InviteCodeBind) \
    SAME(PlayAudioEffect) NAMED(BigWorldAllLayerLoaded, "OnBigWorldAllLayerLoaded") \
    NAMED(CloseMapPage, "OnCloseMapPage") SAME(UpdateOstrelCoin) SAME(GotoGiftCenter) \
    SAME(MaterialUpload) SAME(GetMaterialDetail) SAME(GetMaterialList) SAME(MaterialShare) \
    SAME(GetMaterialShareList) SAME(MaterialDelete) SAME(ShareMaterialDelete) SAME(SendChannelMessage) \
    SAME(GlobalLeaveChannel) SAME(PullChannelMessage) SAME(PullSpaceInfo) NAMED(HTTP, "NewHTTP") \
    SAME(PushSpaceInfo) SAME(OpenVRMiniMap) SAME(OpenTakePhotoWindow) SAME(TakePhotoAndAddText) \
    SAME(InternalRpc) SAME(ControlPlayerCollider) SAME(OnEnterTransNpc) SAME(OnStartTransNpc) \
    SAME(OnStopTransNpc) SAME(OnHideBigVRMap) SAME(OnShowBigVRMap) SAME(GetConfig) SAME(PackItemsDelNew) \
    SAME(PackItemDelNew) SAME(QueryUserInfo) SAME(IntimacyDo) SAME(UploadPhoto) \
    NAMED(BigWorldFirstTimeLoadFinished, "OnBigWorldFirstTimeLoadFinished") SAME(SwitchMicrophone) \
    NAMED(MainUIDIY, "Type_MainUIDIY") SAME(GetActivityList) SAME(GetMapNaviData) \
    SAME(CreateAvatarSelectId) SAME(BraceletEnable) SAME(BraceletDisable) SAME(UIPoi) \
    SAME(AvatarToSmall) SAME(AvatarToRevert) SAME(BraceletOpenTip) SAME(BraceletOpenDIYTip) \
    NAMED(ClickAvatarClothItem, "OnClickAvatarClothItem") SAME(CreateObject) SAME(UIOpen) SAME(UIClose) \
    SAME(MessageNotify) NAMED(ASR, "NewASR") NAMED(TTS, "NewTTS") NAMED(OpenWeb, "NewOpenWeb") \
    SAME(SaveDevelopConfig) SAME(GetDevelopMaterialList) SAME(Rpc) SAME(OnCloseMapPage) \
    SAME(CloseLoadingPanel) SAME(OnDiskFull) SAME(OpenVaskUI) SAME(CloseVaskUI)

#define MESSAGE_CORE_EVENTS(SAME, NAMED) \
    SAME(EnterWorld) SAME(LeaveWorld) SAME(EnterSpace) SAME(LeaveSpace) SAME(SceneLoading) \
    SAME(ModelCreated) SAME(ModelDestroyed) SAME(GetRiskJson) SAME(RpcCallback) SAME(QueueConnected) \
    SAME(QueueDisconnected) SAME(QueueStarted) SAME(QueueProgress) SAME(QueueSuccessed) \
    SAME(QueueFailed) SAME(Connected) SAME(Reconnecting) SAME(ReconnectSussess) SAME(Disconnected) \
    SAME(GetAccountInfo) SAME(LoginSuccessed) SAME(LoginFailed) SAME(Logout) SAME(Restart) \
    SAME(CreateRole) SAME(ChangeRole) SAME(EnterWorldSpaceSuccessed) SAME(EnterWorldSpaceFailed) \
    SAME(SceneLoaded) SAME(SceneUnLoaded) SAME(GetRoleListSuccessed) SAME(GetRoleListFailed) \
    SAME(GetWorldListSuccessed) SAME(GetWorldListFailed) SAME(GetSpaceListSuccessed) \
    SAME(GetSpaceListFailed) SAME(CheckUserName) SAME(VoiceForbid) SAME(CoinOstrelUpd) SAME(CurrencyUpd) \
    SAME(PackageEnterWorldUpd) SAME(PackageUpd) SAME(InteractionUpd) SAME(UploadPhotoSuccessed) \
    SAME(UploadPhotoFailed) SAME(FriendListChangeUpd) SAME(FriendApplyListChangeUpd) \
    SAME(FriendApplyResponseUpd) SAME(MsgFromFlutter) SAME(PhoneCallUpd) SAME(PhoneAnswerUpd) \
    SAME(PhoneHungUpUpd) SAME(PhoneAbortUpd) SAME(AreaEnter) SAME(AreaUpd) SAME(AreaLeave) \
    SAME(NotifyMsg) SAME(ShowInviteCodeWindow) SAME(InviteCodeBindSuccessed) SAME(InviteCodeBindFailed) \
    SAME(VoteSucceed) SAME(VoteFailed) SAME(GetVoteNumSucceed) SAME(GetVoteNumFailed) \
    SAME(CancelVoteSucceed) SAME(CancelVoteFailed) SAME(CreateCouponSucceed) SAME(CreateCouponFailed) \
    NAMED(PlayerAdd, "NewPlayerAdd") NAMED(PlayerLeave, "NewPlayerLeave") SAME(HideJoystick) \
    SAME(ShowJoystick) SAME(HideMainUI) SAME(ShowMainUI) SAME(TaskList) SAME(TaskActivityList) \
    SAME(ScItemChangeUpd) SAME(PlayerBindInfoChanged) SAME(TaskActivityListQELBase) \
    SAME(ScItemChangeUpdQELBase) SAME(TaskListQELBase) SAME(InstantiateNPC) \
    SAME(ShowDevelopCompanyChooseWindow) SAME(OnReceiveChatMessage) SAME(OnChangeRoleNameNotify) \
    SAME(OnRoleOnOrOffLine) SAME(LeaveEnterChannel) SAME(NpcInfoUpd) SAME(CancelLoad) \
    SAME(SpaceParamChangeUpd) NAMED(ChannelMessageUpd, "ChannelMessageUpd_") SAME(StartSingleMode) \
    SAME(EndSingleMode) SAME(TakePhotoWindowOpened) SAME(TakePhotoWindowClosed)

#define MESSAGE_RPC_NAMES(SAME, NAMED) \
    SAME(GetRiskJson) SAME(GetEnvironment) SAME(SetEnvironment) SAME(Http) SAME(StartDownload) \
    SAME(StopDownload) SAME(CheckUpdate) SAME(RemoveCache) SAME(CheckUserName) SAME(ReConnect) \
    SAME(DisplayMainUIParts)
// clang-format on

namespace engine {
class SceneObject;
class Transform;
}  // namespace engine

namespace Telvo::Zuzi::QEL::MetaCore::Message {

// Defined in Message.h and CoreEvent.h.
struct Args2;
struct CoreEvent;
struct DataAnalysisUpload;
struct DestroyObject;
struct MovePlayer;
struct PermissionResultData;
struct StartVoice;
struct SyncObject;
struct SyncPlayerPose;

#define TOPIC(name, text, payload) static constexpr engine::Topic<payload> name{text};
#define SAME(name) static constexpr const char* name = #name;
#define NAMED(name, text) static constexpr const char* name = text;

/// Topics of the message bus.
struct Type {
    MESSAGE_TYPED_TOPICS(TOPIC)
    MESSAGE_TOPICS(SAME, NAMED)
};

/// Values of CoreEvent::type.
struct CoreEventType {
    MESSAGE_CORE_EVENTS(SAME, NAMED)
};

/// Values of `type` in RpcCall and RpcCallback: the calls that scripts make to each other.
struct RpcType {
    MESSAGE_RPC_NAMES(SAME, NAMED)
};

#undef TOPIC
#undef SAME
#undef NAMED

}  // namespace Telvo::Zuzi::QEL::MetaCore::Message
