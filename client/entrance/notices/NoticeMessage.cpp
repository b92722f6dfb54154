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
    // Return the part behind the colon: the localised text consists of a label, a colon and the version. If
    // there is no colon, return all of it.
    const std::string text = MetaCore::Utils::GetText("WaitPanelVersion", engine::Join(parts, "."));
    const std::vector<std::string> pieces = engine::Split(text, ":");
    return pieces.size() > 1 ? pieces[1] : text;
}

void NoticeMessage::GetNotice(HttpCallBack onSuccess, HttpCallBack onError) {
    engine::JsonData body;
    body["group_type"] = ANDROID_GROUP;
    body["filter_id"] = engine::Device::Get().UniqueId();
    body["id_type"] = "device";
    body["version"] = GetAppVersion();

    const auto onResponse = [onSuccess](int64_t, const engine::HttpHeaders&, const std::string& text) {
        onSuccess(text);
    };
    const auto onFailure = [onError](int64_t, const std::string& error) { onError(error); };
    /// Timeout in seconds. The window for announcements stays empty until the request ends.
    constexpr int Timeout = 30;
    APPFramework::Utility::App::Instance()->StartTask(RestApi::Protocol::RestApiManager::_http(
        NOTICECONFIG(), "POST", body.Write(), /*reqHeaders=*/{}, onResponse, onFailure, Timeout,
        /*vrCookie=*/true));
}

}  // namespace Telvo::Zuzi::QEL::Notice
