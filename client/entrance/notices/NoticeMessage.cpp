#include "client/entrance/notices/NoticeMessage.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/core/Utils.h"
#include "client/framework/App.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/device/Device.h"

namespace Telvo::Zuzi::QEL::Notice {

std::string NoticeMessage::NOTICECONFIG() { return RestApi::Protocol::HttpProtocol::ANNOUNCEMENT_URL(); }

std::string NoticeMessage::GetAppVersion() {
    std::vector<std::string> parts =
        engine::Split(APPFramework::Native::DeviceInterface::Instance()->GetAppVersion(), ".");
    if (parts.size() > 3) parts.resize(3);
    // The localised text consists of a label, a colon and the version, for example "版本:2.5.1". Return the
    // part behind the colon; the whole text if there is no colon.
    const std::string text = MetaCore::Utils::GetText("WaitPanelVersion", engine::Join(parts, "."));
    const std::vector<std::string> pieces = engine::Split(text, ":");
    return pieces.size() > 1 ? pieces[1] : text;
}

void NoticeMessage::GetNotice(HttpCallBack onSuccess, HttpCallBack onError) {
    // All devices get the announcements for Android.
    engine::JsonData body;
    body["group_type"] = ANDROID_GROUP;
    body["filter_id"] = engine::Device::Get().UniqueId();
    body["id_type"] = "device";
    body["version"] = GetAppVersion();

    const auto onResponse = [onSuccess](int64_t, const engine::HttpHeaders&, const std::string& text) {
        onSuccess(text);
    };
    const auto onFailure = [onError](int64_t, const std::string& error) { onError(error); };
    // Without a timeout, the window for announcements could stay empty.
    constexpr int TimeoutSeconds = 30;
    constexpr bool WithAccount = true;
    APPFramework::Utility::App::Instance()->StartTask(
        RestApi::Protocol::RestApiManager::_http(NOTICECONFIG(), "POST", body.Write(), /*reqHeaders=*/{},
                                                 onResponse, onFailure, TimeoutSeconds, WithAccount));
}

}  // namespace Telvo::Zuzi::QEL::Notice
