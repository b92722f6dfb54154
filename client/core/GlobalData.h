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

/// What a client runs on; the servers know the numbers.
enum class EnumPlatformType : int32_t { VR = 0, MobilePhone = 1, PC = 2 };

/// Facts of a login straight to a world server.
struct UserInfo {
    uint64_t UserId = 0;
    // In seconds since 1970.
    uint32_t LastLoginTime = 0;
    uint32_t LastLogoutTime = 0;
    std::string LastLoginIp;
    /// The account's first login.
    bool IsFirst = false;
};

/// The one record of the session: who is signed in, in which role and with what, and where.
///
/// Everybody reads it; the boot component, the login, the session facade and session modules write it. Lives
/// as long as the process. Main thread only.
class GlobalData : public VR::Singleton<GlobalData> {
public:
    // --- The account

    /// Also what the core event "LoginSuccessed" brings.
    const std::shared_ptr<Message::AccountInfo> accountInfo = std::make_shared<Message::AccountInfo>();
    /// The world connection is logged in.
    bool isNetworkLogin = false;
    bool isAnonymousLogin = false;
    /// A restart that came from a visit without account keeps the login.
    bool bRestartFromAnonymous = false;
    bool voiceUserBan = false;
    Text vr_account_id;
    /// A secret.
    Text vr_token;
    /// The account is being cancelled.
    bool isDealLogoff = false;
    /// None but for a login straight to a world server.
    std::shared_ptr<UserInfo> CurrentUser;

    /// Signed in, and logged in to the world.
    bool IsLogin() const { return accountInfo->isLogin && isNetworkLogin; }
    void SetIsLogin(bool login) { accountInfo->isLogin = isNetworkLogin = login; }

    // --- The role and what it has, by id

    /// The session module chooses the keys.
    engine::OrderedMap<std::string, std::shared_ptr<Role>> roleMap;
    /// Of the main currency, which has the id 1.
    uint64_t coinOstrel = 0;
    std::map<uint64_t, std::shared_ptr<Currency>> mapCurrency;
    std::map<uint64_t, std::shared_ptr<Defines::PackItem>> mapPackItem;
    /// The own player; none before it stands in a space.
    std::shared_ptr<NetworkPlayer> Me;

    // --- The place

    /// Also what the core event "EnterWorldSpaceSuccessed" brings.
    std::shared_ptr<Message::WorldSpaceInfo> worldSpaceInfo = std::make_shared<Message::WorldSpaceInfo>();
    uint64_t curWorldId = 0;
    uint64_t curSpaceId = 0;
    std::shared_ptr<SpaceConfig> CurSpaceConfig;
    MetaCore::Entrance Entrance;
    std::vector<MetaCore::Entrance> EntranceList;

    uint64_t GetCurWorldId() const { return curWorldId; }
    uint64_t GetCurSpaceId() const { return curSpaceId; }
    // One record each, with the id as it is now and nothing else.
    const std::shared_ptr<World>& GetCurWorld();
    const std::shared_ptr<Space>& GetCurSpace();

    // --- This client

    Text displayVersion;
    /// Through which store or partner it came.
    int32_t channel = 0;
    EnumPlatformType Platform = EnumPlatformType::VR;
    /// The configuration tables.
    std::shared_ptr<Config::Protocol::IConfigManager> MainConfig;
    bool IsVoiceListening = false;
    // For session modules.
    bool AllowSkiffApp = false;
    std::vector<std::string> PlayerWhiteDomains;

    /// The pipeline settings that the client started with.
    engine::Asset<engine::PipelineSettings> urp;
    /// Which pipeline is in use.
    std::string pipeline = "urp";
    /// Back to `urp`.
    void ResetDefaultPipline();

    // Facts that the session facade keeps.
    uint32_t VersionCliType() const;
    void SetVersionCliType(uint32_t type);
    uint32_t VersionChannelType() const;
    void SetVersionChannelType(uint32_t type);
    std::string VersionEquipType() const;
    void SetVersionEquipType(std::string type);
    /// The user is banned from chat at the moment.
    bool ChatForbid() const;

    // Answers for session modules, which run in other clients too.
    bool Flutter() const { return true; }
    bool MetaStack() const { return false; }
    bool CloudPhone() const { return false; }

    /// Milliseconds since 1970 in UTC, by this device's clock.
    int64_t GetCurrentTime() const;

    /// Posts a CoreEvent: to everybody, or only on the client's own topic. All listeners have heard it when
    /// the call returns; their errors don't reach the sender.
    static void SendCoreEvent(std::string_view type, engine::Payload data = {}, bool global = false);

private:
    std::shared_ptr<World> currentWorld;
    std::shared_ptr<Space> currentSpace;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
