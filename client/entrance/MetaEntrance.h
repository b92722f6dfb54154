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

/// The boot component: brings the client up in stages, keeps the session's objects alive across scene loads
/// and takes the services down at the end.
///
/// Stands on the boot scene's "Client" object beside the host logic (MetaLogic). A start runs downwards
/// through MetaEntrance.cpp: components, then the client stage, in the middle of which MainProcess runs the
/// SDK stage and signs in, then the session module. NetworkEvents.cpp is its second half: what the session
/// tells becomes core events for everybody, and the way to the world login.
class MetaEntrance : public VR::Singleton2<MetaEntrance> {
    using RunEnvironment = QEL::Environment::Protocol::RunEnvironment;
    using RunVersion = QEL::Environment::Protocol::RunVersion;

public:
    // The modules of the client's own content, and of a world's.
    static constexpr const char* domainInternalDllName = "TLHotfix.dll";
    static constexpr const char* domainInternalPdbName = "TLHotfix.pdb";
    static constexpr const char* domainDllName = "Hotfix.dll";
    static constexpr const char* domainPdbName = "Hotfix.pdb";

    // --- Settings of the boot object

    /// A world server to log in to directly; see LoginDirect().
    std::string DirectConnectIP;
    uint16_t DirectConnectPort = 0;
    // For session modules of the sandbox.
    std::string develop_vr_account_id, develop_project_name;
    /// How everything is drawn, unless a scene asks for something else.
    engine::Asset<engine::PipelineSettings> urp;

    // --- Stages

    /// Everything up to a running native core; safe to run again after an error. Services that a later call
    /// needs are there when it ends.
    engine::Task<> QelComponentsSDKInit();
    bool sdkInited = false;

    /// Back to a clean session without a new start: the account's data go unless it stays signed in.
    void Initialize(bool KeepLogin);
    void ClearAllResources(bool KeepLogin);
    static void Shutdown();

    // --- This client

    static int32_t Environment();
    void SetEnvironment(int32_t environment);
    static RunVersion Version();
    void SetVersion(RunVersion version);
    void InitRunEnvironment();
    void InitRunVersion();
    static void EnableLog(bool enable);
    /// Which store or partner it came through; 0 when the shipped file doesn't say.
    void GetChannel(std::function<void()> onFinish = nullptr);
    void GetDisplayVersion(std::function<void()> onFinish = nullptr);
    /// Of the installed content.
    static std::string GetVersion();
    static std::string GetAppVersion();
    /// Made when missing.
    static std::string GetEnvironmentPath();
    /// The rig's head.
    static engine::Maybe<engine::Transform> GetHmdTrans();

    void _AddListener();
    void _RemoveListener();
    void InitCloudController();
    /// Loads the session module, which takes over. `useLocal...`: the shipped files, whatever was downloaded.
    void InitAssetsManager(bool useLocalThirdparty, bool useLocalTelvo);
    void ResourceLoaderInit() { InitAssetsManager(false, false); }
    void ResourceLoaderReset() { assetsManager->Reset(); }
    /// From any thread.
    static void PermissionCallback(APPFramework::Native::PermissionResultData data);

    // --- The world login (NetworkEvents.cpp)

    static void Login(bool isDebug);
    void LoginDirect();
    static void SetReconnectTimeout(int32_t timeoutSec);
    /// Where the sandbox's world servers are.
    void LoginDevelop(std::function<void(const RestApi::Protocol::DevelopResponse&)> onSuccessed);
    static std::string LoginExtraInfo();
    static std::string LoginFailedFormat(int64_t status_code, int32_t error_code, const std::string& message,
                                         const std::string& error_tips);
    /// Of the last failure of LoginDevelop(): for the user, and for the log.
    std::string errorTips, errorTipsReal;

    /// What the native core sends along against fraud. Not `whole`: without what identifies the device.
    static std::string GetRiskJson(bool whole);
    static std::string GetPlayerPosition();
    static std::string GetHasRoleId();

    // --- The component's own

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
    void ShowPlayerFromBehind();
    /// In a headset.
    static void PointWithLasers();
    engine::Task<> InitHostComponents();
    engine::Task<> _InitClient();
    /// Hands over to the session module.
    engine::Task<> BeginSession();
    void TellOfFullDisk(bool);
    engine::Task<> _InitQELBase();
    void _QelComponentsUnInit();
    engine::Task<> UpdateQELBaseRisk(float interval);

    void _OnNetworkEvent(MetaCore::NetworkEvent e, const engine::Payload& data);
    void OnEntered(const engine::Payload& data, const char* message);
    void OnChatForbid();
    engine::Task<> CountChatForbid();
    void PostVoiceForbid(bool forbid, int64_t countdown);

    engine::Ref<MetaCore::IMetaLogic> metaLogic;
    std::shared_ptr<APPFramework::Protocol::IEventManager> eventManager;
    std::shared_ptr<APPFramework::Protocol::IInternalEventManager> internalEventManager;
    std::shared_ptr<APPFramework::Protocol::IAssetsManager> assetsManager;
    std::shared_ptr<APPFramework::Protocol::IInternalAssetsManager> internalAssetsManager;
    engine::TaskHandle m_riskTask, chatForbidCountdown;
    /// Every "VoiceForbid" brings this one.
    const std::shared_ptr<MetaCore::Message::VoiceForbid> voiceForbid =
        std::make_shared<MetaCore::Message::VoiceForbid>();
    /// Cloud control has been given its server.
    bool m_cloudKnown = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
