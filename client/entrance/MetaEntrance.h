#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/backend/IEnvironmentManager.h"
#include "client/core/IMetaLogic.h"
#include "client/core/Message.h"
#include "client/framework/EventManager.h"
#include "client/framework/Singleton.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/render/Pipeline.h"

namespace Telvo::Zuzi::QEL::RestApi::Protocol {
struct DevelopResponse;
}
namespace Telvo::APPFramework::Native {
struct PermissionResultData;
}

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// The boot component: starts the client in stages, and shuts the services down at the end. Its object
/// survives scene loads, and also has the components for voices and for the connection to the world server.
///
/// In the boot scene, this component is on the object "Client", together with MetaLogic. The start has three
/// stages, in the order of MetaEntrance.cpp. First, it adds components. Then it runs the scenes "Welcome" and
/// "Initialize", in which MainProcess calls QelComponentsSDKInit() and signs the user in. Finally, it loads
/// the session module, which is downloaded code. NetworkEvents.cpp has the other part of this class: it
/// passes on the events of the NetworkManager, and logs in to the world server.
class MetaEntrance : public VR::Singleton2<MetaEntrance> {
    using RunEnvironment = QEL::Environment::Protocol::RunEnvironment;
    using RunVersion = QEL::Environment::Protocol::RunVersion;

public:
    // File names of script modules and their debug symbols. The first two belong to the client's own content
    // package, the last two to the content packages of spaces.
    static constexpr const char* domainInternalDllName = "TLHotfix.dll";
    static constexpr const char* domainInternalPdbName = "TLHotfix.pdb";
    static constexpr const char* domainDllName = "Hotfix.dll";
    static constexpr const char* domainPdbName = "Hotfix.pdb";

    // --- Settings of the boot object

    /// Address of the world server to which LoginDirect() connects.
    std::string DirectConnectIP;
    uint16_t DirectConnectPort = 0;
    // Only used by downloaded modules that run in the developers' sandbox.
    std::string develop_vr_account_id, develop_project_name;
    /// Default settings of the render pipeline. A scene can replace them with its own.
    engine::Asset<engine::PipelineSettings> urp;

    // --- Start, reset, shutdown

    /// Initialises the back-end services, the analytics and the native core, then adds the components for
    /// voices and for the connection to the world server. Can be run again after an error.
    engine::Task<> QelComponentsSDKInit();
    bool sdkInited = false;

    /// Resets the client without restarting it: disconnects from the world server, then calls
    /// ClearAllResources().
    void Initialize(bool keepLogin);
    /// Clears the user's characters (roles), money and items. Also clears the account's id and token, unless
    /// `keepLogin` or GlobalData::bRestartFromAnonymous is true.
    void ClearAllResources(bool keepLogin);
    static void Shutdown();

    // --- Environment, versions, services

    static int32_t Environment();
    void SetEnvironment(int32_t environment);
    static RunVersion Version();
    void SetVersion(RunVersion version);
    void InitRunEnvironment();
    void InitRunVersion();
    static void EnableLog(bool enable);
    /// Sets GlobalData::channel, the number of the app store or partner that distributed this client, then
    /// calls `onFinish`. The number comes from the shipped file "channel.txt", and is 0 if the file contains
    /// none.
    void GetChannel(std::function<void()> onFinish = nullptr);
    /// Sets GlobalData::displayVersion to the text of the shipped file "displayversion.txt", then calls
    /// `onFinish`.
    void GetDisplayVersion(std::function<void()> onFinish = nullptr);
    /// Returns the version of the downloaded content, or "0.0.0.0" if there is none.
    static std::string GetVersion();
    static std::string GetAppVersion();
    /// Returns the path of the file "env.json" for the environment settings. Creates the file's folder if it
    /// doesn't exist.
    static std::string GetEnvironmentPath();
    /// Returns the transform of the player's head.
    static engine::Maybe<engine::Transform> GetHmdTrans();

    void _AddListener();
    void _RemoveListener();
    /// Connects to cloud control, the server for the remote configuration.
    void InitCloudController();
    /// Loads the session module. If `useLocalThirdparty` is true, the client uses the shipped files of the
    /// spaces' packages, even if it has downloaded newer ones. `useLocalTelvo` does the same for the client's
    /// own package.
    void InitAssetsManager(bool useLocalThirdparty, bool useLocalTelvo);
    /// Loads the session module: the downloaded one or, if there is none, the shipped one.
    void ResourceLoaderInit() { InitAssetsManager(false, false); }
    void ResourceLoaderReset() { assetsManager->Reset(); }
    /// Posts the result of a permission request on the message bus. Can be called on any thread.
    static void PermissionCallback(APPFramework::Native::PermissionResultData data);

    // --- Login to the world server (NetworkEvents.cpp)

    static void Login(bool isDebug);
    /// Connects to the world server at `DirectConnectIP`, without waiting in the login queue.
    void LoginDirect();
    static void SetReconnectTimeout(int32_t timeoutSec);
    /// Requests the addresses of the world servers in the developers' sandbox. If that fails, stores the
    /// reason in `errorTips` and `errorTipsReal`, and posts a CoreEvent of the type LoginFailed.
    void LoginDevelop(std::function<void(const RestApi::Protocol::DevelopResponse&)> onSuccessed);
    /// Returns data for the login queue as JSON. The stage is "dev" or "online".
    static std::string LoginExtraInfo();
    static std::string LoginFailedFormat(int64_t status_code, int32_t error_code, const std::string& message,
                                         const std::string& error_tips);
    /// Messages about the last failure of LoginDevelop(). `errorTips` is for the user, `errorTipsReal` for
    /// the log.
    std::string errorTips, errorTipsReal;

    /// Returns data about the device and the player as JSON. The native core sends it to the server, which
    /// uses it to detect fraud. If `whole` is false, most of the device's ids are left out.
    static std::string GetRiskJson(bool whole);
    /// Returns the player's coordinates for GetRiskJson(), as "x_y_z" with two decimals each. Returns zeros
    /// if there is no player.
    static std::string GetPlayerPosition();
    /// Returns a hash of the player's id, or an empty text if there is no player.
    static std::string GetHasRoleId();

    // --- Component callbacks

    void OnCreated() override;
    void OnStarted() override;
    void OnFocus(bool focused) override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(MetaEntrance, (VR::Singleton2<MetaEntrance>),
                         (DirectConnectIP, DirectConnectPort, develop_vr_account_id, develop_project_name,
                          urp),
                         (), ())

private:
    void _QelComponentsInit();
    void AddThirdPersonCamera();
    static void PrepareForHeadset();
    engine::Task<> InitMetaLogic();
    engine::Task<> _InitClient();
    engine::Task<> LoadSessionModule();
    void WarnIfDiskFull(bool);
    engine::Task<> _InitQELBase();
    void _QelComponentsUnInit();
    engine::Task<> UpdateQELBaseRisk(float interval);

    void _OnNetworkEvent(MetaCore::NetworkEvent e, const engine::Payload& data);
    void OnEntered(const engine::Payload& data, const char* message);
    void OnChatForbid();
    engine::Task<> CountDownChatBan();
    void PostVoiceForbid(bool forbid, int64_t countdown);

    engine::Ref<MetaCore::IMetaLogic> metaLogic;
    std::shared_ptr<APPFramework::Protocol::IEventManager> eventManager;
    std::shared_ptr<APPFramework::Protocol::IInternalEventManager> internalEventManager;
    std::shared_ptr<APPFramework::Protocol::IAssetsManager> assetsManager;
    std::shared_ptr<APPFramework::Protocol::IInternalAssetsManager> internalAssetsManager;
    engine::TaskHandle m_riskTask, m_chatBanCountdown;
    /// Payload of CoreEvents of the type VoiceForbid. The same object is updated and posted each time.
    const std::shared_ptr<MetaCore::Message::VoiceForbid> m_chatBan =
        std::make_shared<MetaCore::Message::VoiceForbid>();
    /// Whether cloud control has been initialised with the address of its server.
    bool m_cloudInitialised = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
