#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "client/core/CoreEvent.h"
#include "client/core/SessionRecords.h"
#include "client/core/SpaceConfig.h"
#include "client/framework/Singleton.h"
#include "engine/base/Asset.h"

namespace engine {
class PipelineSettings;
}
namespace Telvo::Zuzi::QEL::Config::Protocol {
class IConfigManager;
}

namespace Telvo::Zuzi::QEL::MetaCore {

class NetworkPlayer;

/// The kind of device that a client runs on. The servers use the same numbers.
enum class EnumPlatformType : int32_t { VR = 0, MobilePhone = 1, PC = 2 };

/// Account data that the world server sends after NetworkManager::LoginDirect().
struct UserInfo {
    uint64_t UserId = 0;
    // The next two are in seconds since 1970.
    uint32_t LastLoginTime = 0;
    uint32_t LastLogoutTime = 0;
    std::string LastLoginIp;
    /// Whether this was the account's first login.
    bool IsFirst = false;
};

/// The state of the client's session with the servers: the account, its role (the character that the user
/// plays) and possessions, and the current world and space.
///
/// All parts of the client read it. Only the boot component (MetaEntrance), the login, NetworkManager and
/// downloaded modules change it. It lives until the process ends. Main thread only.
class GlobalData : public VR::Singleton<GlobalData> {
public:
    // --- The account

    /// The core event "LoginSuccessed" has this object as its payload.
    const std::shared_ptr<Message::AccountInfo> accountInfo = std::make_shared<Message::AccountInfo>();
    /// Whether the client is logged in to the world server.
    bool isNetworkLogin = false;
    bool isAnonymousLogin = false;
    /// Set when the session restarts after an anonymous visit. MetaEntrance::Initialize() then keeps the
    /// account data, and treats the user as signed in.
    bool bRestartFromAnonymous = false;
    /// Whether NetworkManager::SendVoiceUserBanEvent() has been called. Only downloaded modules do that.
    bool voiceUserBan = false;
    Text vr_account_id;
    /// Token for logging in to the world. Secret: never log it.
    Text vr_token;
    /// Whether the account is being deleted at the moment.
    bool isDealLogoff = false;
    /// Set only after NetworkManager::LoginDirect(); otherwise null.
    std::shared_ptr<UserInfo> CurrentUser;

    /// Returns whether the user is signed in and the client is logged in to the world server.
    bool IsLogin() const { return accountInfo->isLogin && isNetworkLogin; }
    void SetIsLogin(bool login) { accountInfo->isLogin = isNetworkLogin = login; }

    // --- The role, its currencies and its items. The keys of `mapCurrency` and `mapPackItem` are ids

    /// The account's roles: the characters from which the user chooses. Empty unless a downloaded module
    /// fills the map. The keys are up to that module.
    engine::OrderedMap<std::string, std::shared_ptr<Role>> roleMap;
    /// Amount of the main currency, which is the one with the id 1 in `mapCurrency`.
    uint64_t coinOstrel = 0;
    std::map<uint64_t, std::shared_ptr<Currency>> mapCurrency;
    std::map<uint64_t, std::shared_ptr<Defines::PackItem>> mapPackItem;
    /// The local player. Null until NetworkManager::CreatePlayer() has finished.
    std::shared_ptr<NetworkPlayer> Me;

    // --- The current world and space

    /// The core event "EnterWorldSpaceSuccessed" has this object as its payload.
    std::shared_ptr<Message::WorldSpaceInfo> worldSpaceInfo = std::make_shared<Message::WorldSpaceInfo>();
    uint64_t curWorldId = 0;
    uint64_t curSpaceId = 0;
    /// The settings of the current space. Null unless a downloaded module sets this.
    std::shared_ptr<SpaceConfig> CurSpaceConfig;
    MetaCore::Entrance Entrance;
    std::vector<MetaCore::Entrance> EntranceList;

    uint64_t GetCurWorldId() const { return curWorldId; }
    uint64_t GetCurSpaceId() const { return curSpaceId; }
    // The next two return the current world and space. Only their ids are filled in: the other fields stay
    // empty unless other code sets them. Each function always returns the same object.
    const std::shared_ptr<World>& GetCurWorld();
    const std::shared_ptr<Space>& GetCurSpace();

    // --- This client

    Text displayVersion;
    /// Number of the app store or partner that distributed this client. 0 if unknown.
    int32_t channel = 0;
    EnumPlatformType Platform = EnumPlatformType::VR;
    /// The configuration tables. Null until the downloaded session module has loaded them.
    std::shared_ptr<Config::Protocol::IConfigManager> MainConfig;
    // Only downloaded modules use the next three.
    bool IsVoiceListening = false;
    bool AllowSkiffApp = false;
    std::vector<std::string> PlayerWhiteDomains;

    /// The render pipeline settings with which the client started.
    engine::Asset<engine::PipelineSettings> urp;
    /// Name of the current render pipeline.
    std::string pipeline = "urp";
    /// Makes `urp`, the pipeline with which the client started, the current one again.
    void ResetDefaultPipline();

    // The next seven functions read and write values that are stored in NetworkManager.
    uint32_t VersionCliType() const;
    void SetVersionCliType(uint32_t type);
    uint32_t VersionChannelType() const;
    void SetVersionChannelType(uint32_t type);
    std::string VersionEquipType() const;
    void SetVersionEquipType(std::string type);
    /// Returns whether the user is banned from chat at the moment.
    bool ChatForbid() const;

    // The next three tell downloaded modules what kind of client this is, because the same modules also run
    // in other clients.
    bool Flutter() const { return true; }
    bool MetaStack() const { return false; }
    bool CloudPhone() const { return false; }

    /// Returns the device's time, in milliseconds since 1970 UTC.
    int64_t GetCurrentTime() const;

    /// Posts a CoreEvent. If `global` is true, its topic is Type::CoreEvent, for events that concern the
    /// scripts of spaces. Otherwise it's Type::InternalCoreEvent. The facade's ClientManager passes events of
    /// both topics on to scripts. All handlers have run when this returns; their exceptions are logged and
    /// not passed on.
    static void SendCoreEvent(std::string_view type, engine::Payload data = {}, bool global = false);

private:
    std::shared_ptr<World> currentWorld;
    std::shared_ptr<Space> currentSpace;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
