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

}  // namespace

engine::Task<> MainEntry::Init(
    Telvo::Zuzi::QEL::MetaCore::IMetaLogic::ONINITQELBASEERROR onInitQELBaseError) {
    _started = true;
    const FrameOptions options{platform,
                               ak,
                               sk,
                               env,
                               dataPath,
                               deviceId,
                               deviceName,
                               clientVersion,
                               clientChannel,
                               apiGatewayDomain,
                               businessDomain,
                               log,
                               logLevel,
                               metaCapabilityDomain};
    const auto frame = ServiceManager::Get<IFrameService>();
    while (errorCode != 0) {
        callback = false;
        frame->Init(options, &MainEntry::FrameInitCallback);
        while (!callback) co_await engine::NextFrame();
        if (errorCode == 0) {
            const auto cloud = ServiceManager::Get<ICloudControllerManager>();
            if (!cloud->IsStarted()) cloud->Reconnect();
        } else {
            engine::Task<> errorStep = onInitQELBaseError();
            if (errorStep)
                co_await std::move(errorStep);
            else
                co_await engine::NextFrame();
            co_await engine::Seconds(2);
        }
    }
    frame->SetRisk(_risk);
}

void MainEntry::FrameInitCallback(int32_t code) {
    callback = true;
    errorCode = code;
    if (code != 0) return;
    NativeServices::ForEach([](auto get) { get()->Init(); });
}

void MainEntry::Setrisk(Text risk) {
    if (risk == _risk) return;
    _risk = std::move(risk);
    if (_started) ServiceManager::Get<IFrameService>()->SetRisk(_risk);
}

void MainEntry::OnFrame() { ServiceManager::Get<IFrameService>()->Update(); }

void MainEntry::OnDestroyed() {
    // If a service throws an exception, log it and stop the others.
    const auto stop = [](auto get) { engine::CatchAndLog("MainEntry.Uninit", [&] { get()->Uninit(); }); };
    NativeServices::ForEach(stop);
    stop([] { return ServiceManager::Get<IFrameService>(); });
    // Reset the result code, so that the next MainEntry starts the native core again.
    errorCode = -1;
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
