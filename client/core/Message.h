#pragma once

#include <functional>

#include "client/core/ChatRecords.h"
#include "client/core/CoreEvent.h"
#include "client/core/NetworkEvent.h"
#include "engine/base/Vector.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::APPFramework::Native {
enum class PermissionType : int32_t;
}

namespace Telvo::Zuzi::QEL::MetaCore {

class NetworkObject;
enum class DataSource : int32_t;

/// Payloads of messages on the bus; MessageNames.h has their topics. They are posted as std::shared_ptr:
///
///     auto walk = std::make_shared<Message::MovePlayer>();
///     engine::MessageBus::Get().Post(Message::Type::MovePlayer, walk);
///
/// Requests have a callback, `response`, which may be null. It's called once, with the result.
namespace Message {

using engine::Payload;
using engine::Vector3;
using Bytes = std::vector<uint8_t>;
using Ids = std::vector<uint64_t>;

// The next two are callbacks for requests to the world server. Code 0 means success.
using TextResponse = engine::Delegate<void(NetworkErrorCode code, const Text& text)>;
using DataResponse = engine::Delegate<void(NetworkErrorCode code, const Payload& data)>;
// The next two are callbacks for requests to the back end, which has its own result codes.
using PlainTextResponse = engine::Delegate<void(int32_t code, const Text& text)>;
using PlainDataResponse = engine::Delegate<void(int32_t code, const Payload& data)>;

enum class MaterialType : int32_t { All = 0, Photo = 1, Video = 2, Audio = 3 };

enum class SceneLoadingStatus : int32_t {
    BeginDownload = 0,
    DownloadProgressing = 1,
    EndDownload = 2,
    BeginLoad = 3,
    LoadProgressing = 4,
    EndLoad = 5,
    BeginLoadCustom = 6,
    LoadProgressingCustom = 7,
    EndLoadCustom = 8,
};

// --- Players and objects

/// A move of the local player, which the downloaded session module sends to the server. Rotations are Euler
/// angles in degrees, here and in all other messages.
struct MovePlayer {
    uint64_t playerId = 0;
    Vector3 from;
    Vector3 position;
    Vector3 rotation;
    /// Whether `position` and `rotation` are relative to the player's vehicle.
    bool IsRelativeMove = false;
    EWalkAction walkAction{};
};

struct SyncPlayerPose {
    uint64_t playerId = 0;
    /// The body part, as an EnumBodyPart value.
    int32_t partId = 0;
    Vector3 position;
    Vector3 direction;
};

struct CreateObject {
    uint32_t staticid = 0;
    engine::Ref<engine::Transform> parent;
    Vector3 position;
    Vector3 rotation;
    engine::Delegate<void(NetworkErrorCode code, const Text& text, NetworkObject* object)> response;
};

struct DestroyObject {
    uint64_t instanceId = 0;
    EnumGameObjectType objectType{};
};

/// A text command for the objects in `instanceIds` or, if that is empty, for the object `id`.
struct SyncObject {
    Ids instanceIds;
    uint64_t id = 0;
    EnumGameObjectType objectType{};
    std::string cmd;
    TextResponse response;
};

// --- Scenes, worlds, spaces

struct LoadScene {
    std::string loadingScene;
    std::string loadingSceneDir;
    bool loadingStandard = false;
    std::string targetScene;
    std::string targetSceneDir;
    bool targetStandard = false;
    bool force = false;
    bool lerp = false;
    float speed = 10;
    float wait = 1;
    bool loadCustom = false;
    std::string extendRender;
};

struct SceneLoading {
    std::string targetScene;
    SceneLoadingStatus status{};
    /// Progress of the download or of the loading, from 0 to 1.
    float progress = 0;
};

struct Role {
    std::string name;
    int32_t gender = 0;
    uint64_t staticid = 0;
    uint32_t faceModeId = 0;
    std::string faces;
    std::string equipment;
    bool expire = false;
    std::string strSurfaceEx;
};

/// New values for the character that the user plays. A value whose `has_` flag is false stays unchanged.
struct ChangeRole {
    std::shared_ptr<Role> role;
    bool has_gender = false;
    bool has_staticid = false;
    bool has_faceModeId = false;
};

struct World {
    std::string name;
    std::string thumbnail;
};

struct Space {
    uint64_t id = 0;
    std::string name;
    std::string thumbnail;
};

struct ApplyEnterWorldSpace {
    uint64_t worldId = 0;
    uint64_t spaceId = 0;
    uint64_t zoneId = 0;
    TextResponse response;
};

struct SwitchSpace {
    uint64_t worldId = 0;
    uint64_t spaceId = 0;
    std::shared_ptr<LoadScene> loadScene;
};

struct ApplyActive {
    bool initPosition = false;
};

struct Queue {
    /// Number of users ahead in the login queue.
    uint32_t leftUsrCount = 0;
};

// --- Device, sound, voice

struct PermissionResultData {
    APPFramework::Native::PermissionType permissionType{};
    bool success = false;
};

struct VoiceForbid {
    bool forbid = false;
    /// How many times the user has been banned so far.
    int64_t num = 0;
    /// Seconds until the ban ends.
    int64_t countdown = 0;
};

struct UploadPhoto {
    std::string photo;
};

struct PlayAudioEffect {
    std::string name;
    std::function<void()> complete;
};

struct StartVoice {
    bool enableSpeaker = false;
    bool enableMic = false;
};

struct ASR {
    std::string audio;
    std::string type;
    PlainTextResponse response;
};

struct TTS {
    std::string text;
    engine::Delegate<void(int32_t code, const Bytes& sound)> response;
};

// --- Friends, calls, items

struct FriendInfo {
    uint64_t id = 0;
    DataResponse response;
};

struct FriendApply {
    uint64_t id = 0;
    TextResponse response;
};

struct FriendApplyReply {
    uint64_t id = 0;
    bool accept = false;
    TextResponse response;
};

struct FriendDelete {
    uint64_t id = 0;
    TextResponse response;
};

struct FriendSetNote {
    uint64_t id = 0;
    std::string note;
    TextResponse response;
};

struct PackItemDelNew {
    uint64_t id = 0;
    TextResponse response;
};

struct PackItemsDelNew {
    Ids ids;
    TextResponse response;
};

struct QueryUserInfo {
    uint64_t id = 0;
    std::string fuzzyName;
    DataResponse response;
};

struct IntimacyDo {
    uint64_t id = 0;
    std::string actName;
    TextResponse response;
};

struct PhoneCall {
    Ids ids;
    DataResponse response;
};

struct PhoneAnswer {
    uint64_t id = 0;
    bool accept = false;
    PhoneAnswerStatus status{};
    DataResponse response;
};

struct PhoneHungUp {
    TextResponse response;
};

// --- Photos, videos and recordings that the user keeps

struct MaterialUpload {
    MaterialType type{};
    Bytes bytes;
    std::string path;
    /// Called during the upload with the progress, from 0 to 1.
    engine::Delegate<void(float)> progress;
    PlainDataResponse response;
    int64_t duration = 0;
    int64_t createdTime = 0;
};

struct GetMaterialDetail {
    std::string materialId;
    bool isShare = false;
    PlainDataResponse response;
};

struct GetMaterialList {
    MaterialType type{};
    int32_t per_page = 0;
    int64_t from = 0;
    PlainDataResponse response;
};

struct MaterialShare {
    Ids userIds;
    std::vector<std::string> materialIds;
    PlainTextResponse response;
};

struct GetMaterialShareList {
    MaterialType type{};
    int32_t per_page = 0;
    int64_t offset = 0;
    bool auto_read = false;
    PlainDataResponse response;
};

struct MaterialDelete {
    std::string materialId;
    PlainTextResponse response;
};

struct GetDevelopMaterialList {
    PlainDataResponse response;
};

// --- Requests to the back end

struct GetActivityList {
    bool useSpaceId = false;
    uint64_t spaceId = 0;
    bool useAreaId = false;
    uint64_t areaId = 0;
    PlainDataResponse response;
};

struct GetMapNaviData {
    Vector3 startPos;
    Vector3 endPos;
    PlainDataResponse response;
};

struct GetConfig {
    std::string config_name;
    PlainDataResponse response;
};

struct HTTP {
    std::string url;
    std::string method;
    std::string param;
    PlainTextResponse response;
};

/// A usage report. It's lost unless a downloaded module handles this message and sends the report. The `has`
/// flags tell which values that module adds to `table`.
struct DataAnalysisUpload {
    engine::OrderedMap<std::string, Payload> table;
    DataSource source{};
    int32_t delay = 0;
    bool hasTimeStamp = false;
    bool hasSpaceId = false;
    bool hasSpaceName = false;
    bool hasUUID = false;
    bool immediately = false;
};

struct PrivacyInfo {
    std::string name;
    std::string content;
};

// --- Chat

struct SendChatMessage {
    std::vector<std::shared_ptr<ChatMessageInfo>> messages;
    std::string extendedData;
    DataResponse response;
};

struct ReadChatMessageByTimestamp {
    uint64_t senderId = 0;
    uint64_t senderRoleId = 0;
    MessageContentType contentType{};
    uint64_t deadline = 0;
    std::string extendedData;
    DataResponse response;
};

struct ReadChatMessageByIds {
    uint64_t senderId = 0;
    uint64_t senderRoleId = 0;
    Ids messageId;
    std::string extendedData;
    DataResponse response;
};

struct PullPrivateChatMessage {
    std::string extendedData;
    DataResponse response;
};

struct PushChatMessageContent {
    std::string extendedData;
    std::string path;
    MessageContentType contentType{};
    DataResponse response;
};

struct PushFriendPivateSetting {
    uint64_t id = 0;
    std::string key;
    std::string val;
    DataResponse response;
};

struct PullChannelList {
    DataResponse response;
};

struct LeaveChannel {
    std::string channelId;
    std::string extendedData;
    DataResponse response;
};

// --- Sign-in and the host application

/// Phone number and verification code for a sign-in. Both are secret.
struct AccountVerifyNumberLoginInfo {
    std::string phoneNumber;
    std::string verifyNumber;
};

struct SMSErrorInfo {
    bool needBack = false;
    int32_t resultCode = 0;
    std::string resultMsg;
};

struct InviteCodeBind {
    std::string code;
};

struct MessageNotify {
    int32_t type = 0;
    std::string text;
};

struct OpenWeb {
    std::string domain;
    std::string url;
    /// Whether the page is shown in landscape format.
    bool hor = false;
    bool lite = false;
};

// --- Calls between scripts

struct RpcCall {
    int32_t id = 0;
    /// The call's name: one of those in RpcType.
    std::string type;
    std::string param;
    /// Whether the caller waits for an RpcCallback with the same id.
    bool callback = false;
};

struct RpcCallback {
    int32_t id = 0;
    std::string type;
    int32_t errorCode = 0;
    std::string param;
    bool reserve = false;
};

// Args1 to Args8 contain one to eight values of any type.

struct Args1 {
    Payload arg1;
};
struct Args2 {
    Payload arg1, arg2;
};
struct Args3 {
    Payload arg1, arg2, arg3;
};
struct Args4 {
    Payload arg1, arg2, arg3, arg4;
};
struct Args5 {
    Payload arg1, arg2, arg3, arg4, arg5;
};
struct Args6 {
    Payload arg1, arg2, arg3, arg4, arg5, arg6;
};
struct Args7 {
    Payload arg1, arg2, arg3, arg4, arg5, arg6, arg7;
};
struct Args8 {
    Payload arg1, arg2, arg3, arg4, arg5, arg6, arg7, arg8;
};

}  // namespace Message

}  // namespace Telvo::Zuzi::QEL::MetaCore
