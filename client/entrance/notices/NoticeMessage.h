#pragma once

#include <functional>
#include <string>

namespace Telvo::Zuzi::QEL::Notice {

/// Asks the back end for the announcements that concern this device and this version of the client.
class NoticeMessage {
public:
    using HttpCallBack = std::function<void(const std::string& text)>;

    static constexpr const char *ANDROID_GROUP = "0010", *IOS_GROUP = "0001", *WINDOWS_GROUP = "1000",
                                *VR_GROUP = "0100";

    static std::string NOTICECONFIG();
    static void GetNotice(HttpCallBack onSuccess, HttpCallBack onError);
    /// As announcements are meant for it.
    static std::string GetAppVersion();
};

}  // namespace Telvo::Zuzi::QEL::Notice
