#include "client/entrance/MetaEntrance.h"

#include <tuple>

#include "client/backend/HttpProtocol.h"
#include "client/backend/ICloudControllerManager.h"
#include "client/backend/IRestApiManager.h"
#include "client/core/GlobalData.h"
#include "client/core/Localization.h"
#include "client/core/analytics/DataAnalysis.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/MainEntry.h"
#include "client/entrance/checks/TryAgain.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/entrance/windows/FullDisk.h"
#include "client/framework/App.h"
#include "client/framework/HttpClient.h"
#include "client/framework/Loom.h"
#include "client/framework/PathUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/framework/update/HotfixUpdate.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/player/laser/VRInputModule.h"
#include "client/venue/skinning/ECS_LodGroupSystem.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/voice/record/AudioRecordManager.h"
#include "engine/base/Errors.h"
#include "engine/device/Device.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::ServiceManager;
using APPFramework::InputSDK::Player;
using APPFramework::Utility::App;
using APPFramework::Utility::PathUtils;
using CloudController::Protocol::ICloudControllerManager;
using MetaCore::GlobalData;
using MetaCore::NetworkManager;
using QEL::Environment::Protocol::IEnvironmentManager;
using QELBase::Plugin::MainEntry;

// ---- Start, in the order of its stages

void MetaEntrance::OnCreated() {
    // Create the microphone's recorder first, because other components subscribe to it in their OnCreated().
    Rtc::AudioRecordManager::Instance();
    metaLogic = GetComponent<MetaCore::IMetaLogic>();
    if (!metaLogic) engine::LogError("IMetaLogic Not Found");
    // Draw with the boot object's pipeline settings until a scene brings its own.
    GlobalData::Instance().urp = urp;
    GlobalData::Instance().ResetDefaultPipline();
}

void MetaEntrance::OnStarted() {
    ServiceManager::RegisterServiceStatic();
    _QelComponentsInit();
}

/// Sets up what the client needs before it starts, then begins the start.
void MetaEntrance::_QelComponentsInit() {
    Owner().SurviveSceneLoads();
    InitRunEnvironment();
    InitRunVersion();

    // The first call of Current() creates the queue with which other threads run functions on the main
    // thread.
    VR::Loom::Current();
    // The first call of Instance() loads the localised texts.
    MetaCore::Localization::Instance();
    eventManager = ServiceManager::Get<APPFramework::Protocol::IEventManager>();
    internalEventManager = ServiceManager::Get<APPFramework::Protocol::IInternalEventManager>();
    assetsManager = ServiceManager::Get<APPFramework::Protocol::IAssetsManager>();
    internalAssetsManager = ServiceManager::Get<APPFramework::Protocol::IInternalAssetsManager>();
    _AddListener();

    if (App::IsVR())
        PrepareForHeadset();
    else
        AddThirdPersonCamera();
    // Every device counts as a phone at first. In a headset, the session module changes this.
    GlobalData::Instance().Platform = MetaCore::EnumPlatformType::MobilePhone;

    engine::MessageBus::Get().Subscribe(Loading::LoadingMessages::OnLoadingPanelEnd,
                                        {this, &MetaEntrance::WarnIfDiskFull}, engine::Immediately);

    // Read the version to display and the channel (the app store or partner) into GlobalData. The start
    // continues when the channel is known.
    GetDisplayVersion();
    const auto continueStart = [self = engine::Ref(this)] {
        if (self && self->metaLogic) self->StartTask(TryUntilDone(self.Get(), &MetaEntrance::InitMetaLogic));
    };
    GetChannel(continueStart);
}

/// Lets MetaLogic prepare its components. MetaLogic then calls `startClient`, which begins the next stage of
/// the start.
engine::Task<> MetaEntrance::InitMetaLogic() {
    const auto startClient = [this] { StartTask(_InitClient()); };
    // Store the task before awaiting it, because of the fault in g++ 12 that engine::Task describes.
    engine::Task<> init = metaLogic->OnComponentsInit(startClient);
    co_await std::move(init);
}

/// Switches off the cameras for the player's eyes, which only headsets use, and adds a third-person camera.
void MetaEntrance::AddThirdPersonCamera() {
    const auto rig = Player::Instance();
    for (const engine::Ref<engine::SceneObject>& eye : {rig->leftEye, rig->rightEye}) {
        if (eye) eye->SetActive(false);
    }

    const auto view = rig->Owner().AddComponent<MetaCore::PlayerThirdCamera>();
    // The level of detail of an audience's figures depends on their distance from this camera.
    if (const auto camera = view->GetThirdCamera())
        ECS_LodGroupSystem::Instance()->Init(camera.Get(), &camera->Transform());
}

void MetaEntrance::PrepareForHeadset() {
    // The level of detail of an audience's figures depends on their distance from the user's head.
    if (const auto head = GetHmdTrans()) {
        const auto camera = head->Owner().GetComponentBelow<engine::Camera>();
        ECS_LodGroupSystem::Instance()->Init(camera.Get(), head.Get());
    }

    // Replace the input module for mouse and touchscreen by the one for lasers.
    const auto events = engine::ui::EventSystem::Current();
    if (!events) return;
    events->Owner().GetOrAddComponent<APPFramework::InputSDK::VRInputModule>();
    if (const auto standardInput = events->GetComponent<engine::ui::StandardInputModule>())
        standardInput->SetEnabled(false);
}

engine::Maybe<engine::Transform> MetaEntrance::GetHmdTrans() { return Player::Instance()->hmdTransform(); }

/// Runs the two scenes of the start, then loads the session module.
engine::Task<> MetaEntrance::_InitClient() {
    co_await TryUntilDone(metaLogic.Get(), &MetaCore::IMetaLogic::OnInitClient);
    co_await TryUntilDone(this, &MetaEntrance::LoadSessionModule);
}

/// Returns whether the error can go away by itself, such as a full disk or too little memory. All other
/// errors mean that the downloaded content is damaged.
static bool IsTemporary(const std::exception& error) {
    if (const auto* file = dynamic_cast<const engine::FileError*>(&error))
        return file->Code() != engine::FileError::NotFound;
    return dynamic_cast<const std::bad_alloc*>(&error) != nullptr;
}

/// Loads the session module. If the downloaded content can't be used, deletes it and loads the shipped
/// module.
engine::Task<> MetaEntrance::LoadSessionModule() {
    try {
        ResourceLoaderInit();
        co_return;
    } catch (const std::exception& error) {
        // After a temporary error, keep the download. The caller asks the user whether to try again.
        if (IsTemporary(error)) throw;
        engine::LogException("Start", error);
        // Delete the damaged download, so that the next attempt uses the shipped content.
        engine::CatchAndLog("Can't delete damaged downloads", [this] {
            APPFramework::Core::HotfixUpdate::Remove(
                PathUtils::GetPersistentDataPath(metaLogic->InternalResDir()));
        });
    }

    // Without a download, this loads the shipped module. If that fails, the caller asks the user what to do.
    ResourceLoaderInit();
}

void MetaEntrance::InitAssetsManager(bool useLocalThirdparty, bool useLocalTelvo) {
    assetsManager->Init(domainDllName, domainPdbName, useLocalThirdparty);
    internalAssetsManager->Init(domainInternalDllName, domainInternalPdbName, useLocalTelvo);

    // The session module is in the client's own package.
    constexpr bool IsInternal = true;
    internalAssetsManager->SetAssets(
        APPFramework::AssetsFactory::CreateAssets(metaLogic->InternalResDir(), IsInternal));
    internalAssetsManager->LoadScript();
}

/// Shows a toast if the disk is full. Called when a loading screen has closed: the new space's download may
/// have filled the disk, and some of the space's files may be missing.
void MetaEntrance::WarnIfDiskFull(bool) {
    if (!engine::folders::HasFreeSpace())
        APPFramework::Native::DeviceInterface::Instance()->ShowTosat(FullDisk::PartsMissing);
}

engine::Task<> MetaEntrance::QelComponentsSDKInit() {
    // Set up the back end, whose addresses are in the environment table.
    co_await ServiceManager::Get<IEnvironmentManager>()->InitLocalConfig();
    using RestApi::Protocol::RestApiManager;
    RestApiManager::SetAppId(metaLogic->AppId());
    RestApiManager::SetAppSecretId(metaLogic->AppSecretId());
    RestApiManager::SetTenantId(metaLogic->AppTenantId());
    InitCloudController();

    // Start the services, and the native core last.
    co_await metaLogic->OnSDKInit();
    APPFramework::Native::DeviceInterface::Instance()->SetPermissionCallback(PermissionCallback);
    co_await MetaCore::DataAnalysis::Get().StartAnalysis(metaLogic->AppTenantId());
    co_await _InitQELBase();

    // Add the components for voices and for the connection to the world server.
    Owner().GetOrAddComponent<Rtc::RtcClient>();
    Owner().GetOrAddComponent<Rtc::RtcManager>();
    const auto session = Owner().GetOrAddComponent<NetworkManager>();
    const NetworkManager::Listener listener{this, &MetaEntrance::_OnNetworkEvent};
    // If this function runs again after an error, the listener may have been added already.
    session->RemoveListener(listener);
    session->AddListener(listener);
    // Let the application create the avatars of other players.
    session->onCustomInstantiatePlayerAvatar = {metaLogic.Get(),
                                                &MetaCore::IMetaLogic::OnInstantiatePlayerAvatar};
    sdkInited = true;
}

void MetaEntrance::InitCloudController() {
    const auto environment = ServiceManager::Get<IEnvironmentManager>()->CurEnvironmentConfig();
    const bool hasServer = environment && !environment->cloudcontrol_ip.empty();
    if (!hasServer) {
        engine::LogWarning("The environment table has no cloud-control server, so cloud control stays off");
        return;
    }

    // These values are fixed: they don't depend on GlobalData::channel or on the environment.
    constexpr const char *Channel = "1", *OsVersion = "", *Stage = "online";
    ServiceManager::Get<ICloudControllerManager>()->Init(
        {environment->cloudcontrol_ip, environment->cloudcontrol_port}, metaLogic->AppId(),
        metaLogic->AppSecretId(), Channel, GetAppVersion(), engine::Device::Get().UniqueId(), OsVersion,
        App::InternalTarget(), Stage, /*clientHotFixVersion=*/GetVersion());
    m_cloudInitialised = true;
}

/// Configures and starts the native core.
engine::Task<> MetaEntrance::_InitQELBase() {
    using RestApi::Protocol::HttpProtocol;
    const engine::Device& device = engine::Device::Get();

    // Fill in the settings of the native core. OnInitQELBase() may change them.
    const auto core = Owner().GetOrAddComponent<MainEntry>();
    core->platform = "3";
    core->env = "200";
    core->ak = metaLogic->AppId();
    core->sk = metaLogic->AppSecretId();
    core->dataPath = engine::folders::Persistent();
    core->deviceId = device.UniqueId();
    core->deviceName = device.name;
    core->clientVersion = GetAppVersion();
    core->apiGatewayDomain = HttpProtocol::CUSTOM_APIGATEWAY_DOMAIN();
    core->businessDomain = HttpProtocol::CUSTOM_BUSINESS_DOMAIN();
    core->metaCapabilityDomain = HttpProtocol::CUSTOM_CAPABILITY_DOMAIN();
    metaLogic->OnInitQELBase(*core);

    // Send the data for fraud detection from now on. The task is already running if this stage of the start
    // is repeated after an error.
    constexpr float RiskIntervalSeconds = 1;
    if (!m_riskTask.Running()) m_riskTask = StartTask(UpdateQELBaseRisk(RiskIntervalSeconds));

    co_await core->Init({metaLogic.Get(), &MetaCore::IMetaLogic::OnInitQELBaseError});
}

/// Sends the data for fraud detection to the native core whenever it has changed. Checks this every
/// `interval` seconds, or every second if `interval` isn't positive.
engine::Task<> MetaEntrance::UpdateQELBaseRisk(float interval) {
    // The values in GetRiskJson()'s result that can change while the client runs. If one of them changes, the
    // whole result is sent again.
    std::tuple<uint64_t, std::string, std::string, std::string> sentValues;
    while (true) {
        co_await engine::Seconds(interval > 0 ? interval : 1);

        const auto core = GetComponent<MainEntry>();
        const auto& me = GlobalData::Instance().Me;
        std::tuple values(me ? me->NetworkId : 0, me ? me->name().value_or("") : "", GetPlayerPosition(),
                          MetaCore::DataAnalysis::Get().dataCommon.wifi_bssid.value_or(""));
        if (!core || values == sentValues) continue;

        sentValues = std::move(values);
        core->Setrisk(GetRiskJson(/*whole=*/true));
    }
}

void MetaEntrance::PermissionCallback(APPFramework::Native::PermissionResultData data) {
    VR::Loom::QueueOnMainThread([data] {
        const auto result = std::make_shared<MetaCore::Message::PermissionResultData>();
        result->permissionType = data.permissionType;
        result->success = data.success;
        engine::MessageBus::Get().Post(MetaCore::Message::Type::PermissionResult, result);
    });
}

// ---- Reset and shutdown

void MetaEntrance::OnDestroyed() {
    engine::CatchAndLog("Shutdown", [this] { _QelComponentsUnInit(); });
    MetaCore::DataAnalysis::Get().StopAnalysis();
    Singleton2::OnDestroyed();
}

/// Disconnects from the world server, and stops cloud control.
void MetaEntrance::_QelComponentsUnInit() {
    if (metaLogic) metaLogic->OnComponentsUnInit();
    if (NetworkManager* session = GetComponent<NetworkManager>()) {
        constexpr bool WithoutEvent = true;  // don't raise NetworkEvent::Disconnect
        session->RemoveListener({this, &MetaEntrance::_OnNetworkEvent});
        session->Disconnect(WithoutEvent);
    }
    _RemoveListener();

    if (!m_cloudInitialised) return;
    std::shared_ptr<ICloudControllerManager> cloud;
    const bool isRegistered = ServiceManager::TryGet(cloud);
    if (isRegistered) cloud->Dispose();
}

/// Despite its name, resets a running client.
void MetaEntrance::Initialize(bool keepLogin) {
    if (NetworkManager* session = GetComponent<NetworkManager>()) {
        constexpr bool WithoutEvent = true;  // don't raise NetworkEvent::Disconnect
        engine::CatchAndLog("Soft reset", [&] { session->Disconnect(WithoutEvent); });
        session->unForbidTime = 0;  // no chat ban
    }
    m_chatBanCountdown.Stop();
    ClearAllResources(keepLogin);
}

void MetaEntrance::ClearAllResources(bool keepLogin) {
    GlobalData& data = GlobalData::Instance();
    const bool keepsAccount = data.bRestartFromAnonymous || keepLogin;
    if (keepsAccount) {
        // The user stays signed in, but a lost connection to the world server may have set this to false.
        data.accountInfo->isLogin = true;
    } else {
        data.accountInfo->name = data.accountInfo->icon = "";
        data.vr_token = data.vr_account_id = "";
    }

    if (metaLogic) metaLogic->OnClearAllResources();
    data.roleMap.Clear();
    data.mapCurrency.clear();
    data.mapPackItem.clear();
}

void MetaEntrance::Shutdown() { engine::Application::Get().Quit(); }

/// Reconnects cloud control when the window gets the focus again.
void MetaEntrance::OnFocus(bool focused) {
    engine::LogInfo("Grpc ===== OnApplicationFocus : {0}", focused);
    // Ignore the focus at launch: the window gets it before cloud control has been initialised.
    if (!focused || !m_cloudInitialised) return;

    // Cloud control doesn't reconnect by itself.
    const auto reconnectIfStopped = [focused] {
        const auto cloud = ServiceManager::Get<ICloudControllerManager>();
        engine::LogInfo("Grpc ===== OnApplicationFocus: {0}  InvokeDelay isStarted:{1}", focused,
                        cloud->IsStarted());
        if (cloud->IsStarted()) return;
        engine::LogInfo("Grpc ===== OnApplicationFocus: {0} Reconnect()", focused);
        cloud->Reconnect();
    };
    constexpr float DelaySeconds = 1;
    NetworkManager::DelayInvoke(DelaySeconds, reconnectIfStopped);
}

// ---- Environment and versions

int32_t MetaEntrance::Environment() { return ServiceManager::Get<IEnvironmentManager>()->Environment(); }
void MetaEntrance::SetEnvironment(int32_t environment) {
    ServiceManager::Get<IEnvironmentManager>()->SetEnvironment(environment);
}
MetaEntrance::RunVersion MetaEntrance::Version() {
    return ServiceManager::Get<IEnvironmentManager>()->Version();
}
void MetaEntrance::SetVersion(RunVersion version) {
    ServiceManager::Get<IEnvironmentManager>()->SetVersion(version);
}
void MetaEntrance::InitRunEnvironment() {
    SetEnvironment(RunEnvironment::ONLINE_ENVIRONMENT);
    EnableLog(false);
}
void MetaEntrance::InitRunVersion() { SetVersion(RunVersion::NORMAL); }
void MetaEntrance::EnableLog(bool enable) { engine::Logger::Shared().SetEnabled(enable); }
void MetaEntrance::_AddListener() {
    if (metaLogic) metaLogic->OnAddListener();
}
void MetaEntrance::_RemoveListener() {
    if (metaLogic) metaLogic->OnRemoveListener();
}

namespace {

/// Reads a small file that was shipped with the application, and passes its text to `onRead`. The text is
/// empty if the file can't be read.
void ReadShippedFile(const std::string& name, std::function<void(const std::string&)> onRead) {
    const auto onFailure = [name, onRead](const std::string&) {
        engine::LogWarning("Can't read the shipped file \"{0}\"", name);
        onRead("");
    };
    // On some platforms, the location of a shipped file is a URL.
    VR::HttpClient::Get(PathUtils::GetStreamingFilePath(name), {}, onRead, onFailure);
}

}  // namespace

void MetaEntrance::GetChannel(std::function<void()> onFinish) {
    ReadShippedFile("channel.txt", [onFinish = std::move(onFinish)](const std::string& text) {
        const auto channel = engine::ParseInteger<int32_t>(text);
        if (!channel) engine::LogWarning("There is no number in channel.txt, so the client uses channel 0");
        GlobalData::Instance().channel = channel.value_or(0);
        if (onFinish) onFinish();
    });
}

void MetaEntrance::GetDisplayVersion(std::function<void()> onFinish) {
    ReadShippedFile("displayversion.txt", [onFinish = std::move(onFinish)](const std::string& text) {
        GlobalData::Instance().displayVersion = text;
        if (onFinish) onFinish();
    });
}

std::string MetaEntrance::GetVersion() {
    const std::string none = "0.0.0.0";
    const std::string path = PathUtils::GetPersistentDataPath("telvo/version_config.json");
    if (!engine::files::Exists(path)) return none;

    std::string version = none;
    engine::CatchAndLog("Can't read the version of the installed content", [&] {
        version = engine::JsonData::Parse(engine::files::Read(path)).GetValue("version_num", none);
    });
    return version;
}

std::string MetaEntrance::GetAppVersion() {
    const engine::Device& device = engine::Device::Get();
    return engine::Format("{0}.{1}", device.applicationVersion, device.applicationVersionCode);
}

std::string MetaEntrance::GetEnvironmentPath() {
    const std::string folder = PathUtils::GetPersistentDataPath("config");
    engine::files::CreateFolder(folder);
    return folder + "/env.json";
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
