#include "client/entrance/MainEntry.h"

#include "client/backend/ICloudControllerManager.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/rooms/IBgRoomRtcService.h"
#include "client/voice/rooms/ILiveRoomRtcService.h"
#include "client/voice/rooms/INearRoomRtcService.h"
#include "client/voice/rooms/IPhoneRoomRtcService.h"
#include "client/world/protocol/IFrameService.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "client/world/protocol/IPhoneService.h"
#include "client/world/protocol/IWorldService.h"
#include "engine/base/Log.h"

namespace QELBase::Plugin {

using Telvo::APPFramework::ServiceManager;
using Telvo::Zuzi::QEL::CloudController::Protocol::ICloudControllerManager;
using Telvo::Zuzi::QEL::Frame::Protocol::FrameOptions;
using Telvo::Zuzi::QEL::Frame::Protocol::IFrameService;
namespace World = Telvo::Zuzi::QEL::World::Protocol;
namespace Rtc = Telvo::Zuzi::QEL::Rtc::Protocol;

namespace {

template <typename... Services>
struct ServiceList {
    /// Calls `visit` once for each service, with a function that returns the service. So `visit` can also
    /// catch the exception of a service that isn't available.
    template <typename Visit>
    static void ForEach(Visit visit) {
        (visit([] { return ServiceManager::Get<Services>(); }), ...);
    }
};
/// The services that need the native core, because it handles their network traffic. They are started and
/// stopped in this order.
using NativeServices = ServiceList<World::IWorldService, World::IFriendService, World::IMessageService,
                                   World::IPhoneService, Rtc::INearRoomRtcService, Rtc::IPhoneRoomRtcService,
                                   Rtc::IBgRoomRtcService, Rtc::ILiveRoomRtcService>;

/// Returns the settings for the native core.
FrameOptions OptionsOf(const MainEntry& entry) {
    return {.platform = entry.platform,
            .ak = entry.ak,
            .sk = entry.sk,
            .env = entry.env,
            .data_path = entry.dataPath,
            .device_id = entry.deviceId,
            .device_name = entry.deviceName,
            .client_version = entry.clientVersion,
            .client_channel = entry.clientChannel,
            .api_gateway_domain = entry.apiGatewayDomain,
            .business_domain = entry.businessDomain,
            .log = entry.log,
            .log_level = entry.logLevel,
            .meta_capability_domain = entry.metaCapabilityDomain};
}

}  // namespace

engine::Task<> MainEntry::Init(Telvo::Zuzi::QEL::MetaCore::IMetaLogic::ONINITQELBASEERROR onError) {
    _started = true;
    const FrameOptions options = OptionsOf(*this);
    const auto frame = ServiceManager::Get<IFrameService>();

    // The result code is 0 once the native core is running.
    while (s_resultCode != 0) {
        // FrameInitCallback() sets `s_hasResult` and `s_resultCode` when the start has succeeded or failed.
        s_hasResult = false;
        frame->Init(options, &MainEntry::FrameInitCallback);
        while (!s_hasResult) co_await engine::NextFrame();

        if (s_resultCode == 0) {
            // Cloud control, the remote configuration, doesn't reconnect by itself.
            const auto cloud = ServiceManager::Get<ICloudControllerManager>();
            if (!cloud->IsStarted()) cloud->Reconnect();
        } else {
            // Wait until the caller has handled the error, then try again. The returned task is empty if the
            // caller has nothing to wait for.
            engine::Task<> errorStep = onError();
            if (errorStep)
                co_await std::move(errorStep);
            else
                co_await engine::NextFrame();
            constexpr double SecondsUntilRetry = 2;
            co_await engine::Seconds(SecondsUntilRetry);
        }
    }

    // Send the data for fraud detection, which Setrisk() may have stored before the start.
    frame->SetRisk(_risk);
}

/// Called by the native core with the result of its start, which is 0 for a success. Init() waits for this.
void MainEntry::FrameInitCallback(int32_t code) {
    s_hasResult = true;
    s_resultCode = code;
    if (code != 0) return;
    // Start the services that need the native core.
    NativeServices::ForEach([](auto getService) { getService()->Init(); });
}

void MainEntry::Setrisk(Text risk) {
    if (risk == _risk) return;
    _risk = std::move(risk);
    // Before the start, only store the data. Init() sends them to the native core.
    if (_started) ServiceManager::Get<IFrameService>()->SetRisk(_risk);
}

void MainEntry::OnFrame() { ServiceManager::Get<IFrameService>()->Update(); }

void MainEntry::OnDestroyed() {
    // If a service throws an exception, log it and stop the others.
    const auto stop = [](auto getService) {
        engine::CatchAndLog("MainEntry.Uninit", [&] { getService()->Uninit(); });
    };
    NativeServices::ForEach(stop);
    // Stop the native core last, because the other services need it.
    stop([] { return ServiceManager::Get<IFrameService>(); });
    // Reset the result code, so that the next MainEntry starts the native core again.
    s_resultCode = -1;
}

void MainEntry::FrameLogCallback(int32_t level, const std::string& text) {
    switch (level) {
        case 0:
            return engine::LogInfo("FrameLogCallback level=Debug {0}", text);
        case 1:
            return engine::LogInfo("FrameLogCallback level=Info {0}", text);
        case 2:
            return engine::LogWarning("FrameLogCallback level=Warn {0}", text);
        case 3:
            return engine::LogError("FrameLogCallback level=Error {0}", text);
        default:
            return engine::LogInfo("FrameLogCallback level=Unknown({0}) {1}", level, text);
    }
}

}  // namespace QELBase::Plugin
